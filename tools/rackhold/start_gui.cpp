/*
 * Finds and starts a plug-in's GUI, and tells whether a UDP port belongs to it. startGUI looks
 * through a folder for a fitting program and spawns it at the head of a process group of its own.
 * The group's number, which it answers, is what has_port takes to find the processes in /proc.
 * Where no program can be started, the answer is empty.
 */
#include "tools/rackhold/start_gui.h"

#include <spawn.h>
#include <unistd.h>

#include <csignal>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <set>

#include "basics/number_text.h"
#include "tools/rackhold/say.h"

namespace fs = std::filesystem;

namespace {

/// The first program in the folder with such a name; an empty path when there is none.
fs::path find_program(const fs::path& folder, const std::string& begin, std::error_code& error) {
  // The order of a folder's entries isn't defined, so of several fitting programs any may be the
  // one.
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    const std::string name = entry->path().filename();
    if (name.starts_with('.') || name.find('_') == name.npos) continue;
    if (verbose) {
      std::fprintf(stderr, "checking %s against %s\n", name.c_str(), begin.c_str());
    }
    // With the underscore, the label "one" fits "one_gui" but not "one2_gui".
    if (!name.starts_with(begin + "_")) continue;
    std::error_code failure;
    const fs::file_status status = entry->status(failure);
    if (failure) {
      std::fprintf(stderr, "stat failed: %s\n", failure.message().c_str());
    } else if (fs::is_regular_file(status) &&
               (status.permissions() & fs::perms(0111)) != fs::perms::none) {
      return entry->path();
    }
  }
  return {};
}

/// With none of our files, without our ways with signals, and out of reach of Ctrl-C.
std::optional<pid_t> start(const char* const* arguments) {
  sigset_t all, none;
  sigfillset(&all);
  sigemptyset(&none);
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  // SETPGROUP with the default group of 0 makes the child the leader of a new group, so its pid is
  // the group's number too. Without the other two flags the program would inherit which signals
  // are ignored and blocked here.
  posix_spawnattr_setflags(&attributes,
                           POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETPGROUP);
  posix_spawnattr_setsigdefault(&attributes, &all);
  posix_spawnattr_setsigmask(&attributes, &none);
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
  pid_t process;
  // posix_spawn answers the error itself and not through errno; process has a value only on
  // success.
  const int error = posix_spawn(&process, arguments[0], &files, &attributes,
                                const_cast<char* const*>(arguments), environ);
  if (error != 0) std::fprintf(stderr, "exec failed: %s\n", std::strerror(error));
  posix_spawn_file_actions_destroy(&files);
  posix_spawnattr_destroy(&attributes);
  return error == 0 ? std::optional(process) : std::nullopt;
}

}  // namespace

std::optional<pid_t> startGUI(const host_plugin_t& plugin, const std::string& url,
                              const std::string& tag) {
  std::printf("\n%s: OSC URL is:\n%s\n\n", program_invocation_short_name, url.c_str());
  const std::string label = plugin.ladspa().Label;
  // When the library was given as a whole path, base is one too, and the / operator then drops the
  // directory in front of it.
  const fs::path folder = fs::path(plugin.dll.directory) / plugin.dll.base;
  std::error_code error;
  fs::path program = find_program(folder, label, error);
  if (program.empty() && !error) program = find_program(folder, folder.filename(), error);
  if (!program.empty()) {
    if (verbose) say(stderr, "trying to execute GUI at \"%s\"\n", program.c_str());
    const char* const arguments[] = {program.c_str(), url.c_str(), plugin.dll.name.c_str(),
                                     label.c_str(),   tag.c_str(), nullptr};
    return start(arguments);
  }
  if (verbose && error) {
    say(stderr, "can't open plugin GUI directory \"%s\"\n", folder.c_str());
  } else if (verbose) {
    say(stderr, "no GUI found for plugin \"%s\" in \"%s/\"\n", label.c_str(), folder.c_str());
  }
  return {};
}

bool has_port(pid_t group, unsigned port) {
  std::set<fs::path> sockets;
  for (const char* table : {"/proc/net/udp", "/proc/net/udp6"}) {
    std::ifstream file(table);
    for (std::string line; std::getline(file, line);) {
      unsigned local;
      unsigned long inode;
      // The second column is address:port in hexadecimal: "0100007F:1F90" gives 0x1F90 = 8080. The
      // inode comes eight columns later. The heading has no colon and so yields nothing.
      const int found = std::sscanf(line.c_str(), "%*s %*[^:]:%x %*s %*s %*s %*s %*s %*s %*s %lu",
                                    &local, &inode);
      if (found == 2 && local == port) sockets.insert("socket:[" + std::to_string(inode) + "]");
    }
  }
  std::error_code error;
  for (fs::directory_iterator process("/proc", error), end; !error && process != end;
       process.increment(error)) {
    const auto id = ReadNumber<pid_t>(process->path().filename().string());
    if (!id || getpgid(*id) != group) continue;
    std::error_code gone;  // Programs end, and files are closed meanwhile.
    for (fs::directory_iterator file(process->path() / "fd", gone); !gone && file != end;
         file.increment(gone)) {
      // A file that was closed meanwhile gives an empty path, which isn't in the set, and the next
      // increment resets the error.
      if (sockets.contains(fs::read_symlink(*file, gone))) return true;
    }
  }
  return false;
}
