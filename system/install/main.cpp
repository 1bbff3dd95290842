// Copies files to where they are used, with the mode, owner and group that they need there, and
// makes directories.

#include <fcntl.h>
#include <getopt.h>
#include <grp.h>
#include <libintl.h>
#include <pwd.h>
#include <selinux/selinux.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "system/install/copy.h"
#include "system/tillbox/io.h"
#include "system/tillbox/message.h"
#include "system/tillbox/mkdirs.h"
#include "system/tillbox/modes.h"
#include "system/tillbox/names.h"
#include "system/tillbox/number.h"

namespace {

constexpr char USAGE[] =
    "Usage: %s [OPTION]... [-T] SOURCE DEST\n"
    "  or:  %s [OPTION]... SOURCE... DIRECTORY\n"
    "  or:  %s [OPTION]... -t DIRECTORY SOURCE...\n"
    "  or:  %s [OPTION]... -d DIRECTORY...\n";

constexpr char HELP[] = R"(
The first three forms copy SOURCE to DEST, or several to an existing DIRECTORY, and set modes,
owners and groups. The last one makes directories, with all that are missing above them.

      --backup[=CONTROL]        keep a backup of each file that is replaced
  -b                            the same, without CONTROL
  -c                            (ignored)
  -d, --directory               make directories
  -D                            make the missing directories above DEST, then copy
  -g, --group=GROUP             set the group
  -m, --mode=MODE               set the mode, written as for chmod; without it rwxr-xr-x
  -o, --owner=OWNER             set the owner (only root may)
  -p, --preserve-timestamps     keep the times of the SOURCE files
  -P, --preserve_context        keep their SELinux security context
  -s, --strip                   remove the symbol tables of programs
  -S, --suffix=SUFFIX           end the names of backups with SUFFIX
  -t, --target-directory=DIRECTORY
                                copy into DIRECTORY
  -T, --no-target-directory     treat DEST as a file, even if it is a directory
  -v, --verbose                 print the name of each file and directory
  -Z, --context=CONTEXT         set the SELinux security context
      --help                    print this text and exit
      --version                 print the version and exit

The suffix of backups is "~", unless --suffix or SIMPLE_BACKUP_SUFFIX says another one. CONTROL, or
else VERSION_CONTROL, says which backups are made:

  none, off       none, even if --backup is given
  numbered, t     numbered ones
  existing, nil   numbered if there are numbered ones already, else simple ones
  simple, never   always simple ones

Report faults to <root@localhost>.
)";

// These start above the values of a `char`, so that `getopt_long` can't return them for an option
// letter.
enum : int { HELP_OPTION = 256, VERSION_OPTION };

// A long option with a short form returns its letter, so both reach the same `case` in
// `read_options`. The empty entry at the end tells `getopt_long` where to stop.
constexpr option OPTIONS[] = {{"backup", optional_argument, nullptr, 'b'},
                              {"context", required_argument, nullptr, 'Z'},
                              {"directory", no_argument, nullptr, 'd'},
                              {"group", required_argument, nullptr, 'g'},
                              {"mode", required_argument, nullptr, 'm'},
                              {"no-target-directory", no_argument, nullptr, 'T'},
                              {"owner", required_argument, nullptr, 'o'},
                              {"preserve-timestamps", no_argument, nullptr, 'p'},
                              {"preserve_context", no_argument, nullptr, 'P'},
                              {"strip", no_argument, nullptr, 's'},
                              {"suffix", required_argument, nullptr, 'S'},
                              {"target-directory", required_argument, nullptr, 't'},
                              {"verbose", no_argument, nullptr, 'v'},
                              {"help", no_argument, nullptr, HELP_OPTION},
                              {"version", no_argument, nullptr, VERSION_OPTION},
                              {}};

// Filled in stages: `read_options` takes the options, `check_operands` may add `target_directory`,
// and `read_permissions` turns the texts for mode, owner and group into values. Until then `mode`,
// `owner` and `group` hold their defaults.
struct Settings {
  copy_options copying;
  const char *mode_text = nullptr, *owner_name = nullptr, *group_name = nullptr;
  mode_t mode = 0755;
  uid_t owner = -1;  ///< -1: stays as it is
  gid_t group = -1;
  bool strips = false;
  bool makes_directories = false;
  bool makes_parents = false;
  bool has_plain_destination = false;
  bool has_selinux = is_selinux_enabled() > 0;
  bool gives_default_context = true;
  std::string target_directory;  ///< empty: none
};

[[noreturn]] void refuse() {
  std::fprintf(stderr, gettext("Try `%s --help' for more information.\n"), program_name);
  std::exit(1);
}

[[noreturn]] void refuse_operands(const char* message,
                                  std::initializer_list<std::string_view> names = {}) {
  report(0, message, names);
  refuse();
}

[[noreturn]] void show_help() {
  std::printf(gettext(USAGE), program_name, program_name, program_name, program_name);
  std::fputs(gettext(HELP), stdout);
  std::exit(0);
}

[[noreturn]] void show_version() {
  print_version("install", "tillbox", "5.97", {"the workstation's developers"});
  std::exit(0);
}

/// The id that `text` spells. The highest one stands for "unchanged" and is nobody's.
template <typename Id>
Id read_id(const char* text, const char* message) {
  // A plus sign is refused wherever it stands. With 32-bit ids 4294967294 is the highest that
  // passes, since 4294967295 equals `static_cast<Id>(-1)`, which `fchown` takes as "leave it".
  const NumberRead number = xstrtoul(text, 0);
  const bool has_sign = std::string_view(text).find('+') != std::string_view::npos;
  if (number.faults != 0 || has_sign || number.value >= static_cast<Id>(-1))
    fail(0, message, {text});
  return static_cast<Id>(number.value);
}

// Names win over numbers: a user who is called `100` is found before the text is read as the id
// 100. The id is copied out before `endpwent` closes the user database.
uid_t find_owner(const char* name) {
  const passwd* user = getpwnam(name);
  const uid_t id = user ? user->pw_uid : read_id<uid_t>(name, "invalid user %s");
  endpwent();
  return id;
}

gid_t find_group(const char* name) {
  const group* entry = getgrnam(name);
  const gid_t id = entry ? entry->gr_gid : read_id<gid_t>(name, "invalid group %s");
  endgrent();
  return id;
}

// Runs while the options are read, so a wrong directory ends the program before anything is
// copied. `stat` follows links, so a link to a directory will do. It fails for an empty name,
// which keeps the empty string free to mean "none".
void set_target_directory(Settings& settings, const char* name) {
  if (!settings.target_directory.empty()) fail(0, "multiple target directories specified");
  struct stat status;
  if (stat(name, &status) != 0) fail(errno, "accessing %s", {name});
  if (!S_ISDIR(status.st_mode)) fail(0, "target %s is not a directory", {name});
  settings.target_directory = name;
}

// -P and -Z exclude each other in either order: the second one finds the flag of the first and
// ends the program. Without SELinux each just warns and leaves the settings alone, so the
// installation goes on.
void keep_context(Settings& settings) {
  if (!settings.has_selinux) {
    std::fputs(gettext("Warning:  ignoring --preserve_context (-P) because the kernel is not "
                       "selinux-enabled.\n"),
               stderr);
    return;
  }
  if (settings.copying.set_context) {
    std::fprintf(stderr, gettext("%s: cannot force target context and preserve it\n"),
                 program_name);
    std::exit(1);
  }
  settings.copying.keep_context = true;
  settings.gives_default_context = false;
}

void set_context(Settings& settings, const char* context) {
  if (!settings.has_selinux) {
    std::fputs(gettext("Warning:  ignoring --context (-Z) because the kernel is not "
                       "selinux-enabled.\n"),
               stderr);
    return;
  }
  const char* message = nullptr;
  // Tested first, so that `setfscreatecon` isn't called for a refused pair. That call changes what
  // the process gives to the files it makes later, not only a setting in here.
  if (settings.copying.keep_context) {
    message = "%s: cannot force target context == '%s' and preserve it\n";
  } else if (setfscreatecon(context) != 0) {
    message = "%s: cannot setup default context == '%s'\n";
  }
  if (message) {
    std::fprintf(stderr, gettext(message), program_name, context);
    std::exit(1);
  }
  settings.copying.set_context = true;
  settings.gives_default_context = false;
}

/// Reads the options and leaves `optind` at the first operand.
Settings read_options(int argc, char** argv) {
  Settings settings;
  copy_options& copying = settings.copying;
  // An installed file is a new one with the contents of its source: devices and pipes are read,
  // and an old file gives way instead of being written into. A program that is running from the
  // old file keeps what it has.
  copying.read_as_regular = copying.remove_before_open = true;
  copying.follow_links = FOLLOW_ALWAYS;
  copying.owner_change_privileged = geteuid() == 0;
  copying.force_mode = true;

  // The environment only supplies a suffix, and -S overrides it. Backups are made only if -b,
  // --backup or -S is given.
  const char *backups = nullptr, *suffix = std::getenv("SIMPLE_BACKUP_SUFFIX");
  bool makes_backups = false;
  for (int letter;
       (letter = getopt_long(argc, argv, "bcsDdg:m:o:pPt:TvS:Z:", OPTIONS, nullptr)) != -1;) {
    switch (letter) {
      case 'b':
        makes_backups = true;
        // Null for a plain `-b`, which leaves the CONTROL of an earlier `--backup` in force.
        if (optarg) backups = optarg;
        break;
      case 'c':
        break;
      case 's':
        settings.strips = true;
        std::signal(SIGCHLD, SIG_DFL);  // or else nobody could wait for `strip`
        break;
      case 'D':
        settings.makes_parents = true;
        break;
      case 'd':
        settings.makes_directories = true;
        break;
      case 'g':
        settings.group_name = optarg;
        break;
      case 'm':
        settings.mode_text = optarg;
        break;
      case 'o':
        settings.owner_name = optarg;
        break;
      case 'p':
        copying.keep_times = true;
        break;
      case 'P':
        keep_context(settings);
        break;
      case 't':
        set_target_directory(settings, optarg);
        break;
      case 'T':
        settings.has_plain_destination = true;
        break;
      case 'v':
        copying.verbose = true;
        break;
      case 'S':
        makes_backups = true;
        suffix = optarg;
        break;
      case 'Z':
        set_context(settings, optarg);
        break;
      case HELP_OPTION:
        show_help();
      case VERSION_OPTION:
        show_version();
      default:
        refuse();
    }
  }

  if (settings.strips && settings.makes_directories)
    fail(0, "the strip option may not be used when installing a directory");
  if (!settings.target_directory.empty() && settings.makes_directories)
    fail(0, "target directory not allowed when installing a directory");
  // An empty one would make the old file its own backup.
  if (suffix && *suffix) simple_backup_suffix = suffix;
  if (makes_backups) copying.backup_type = choose_backups("backup type", backups, refuse);
  return settings;
}

/// Takes the last operand away when it is the directory to copy into.
void find_target_directory(Settings& settings, std::vector<std::string>& operands) {
  const std::string& last = operands.back();
  struct stat status;
  const int error = stat(last.c_str(), &status) == 0 ? 0 : errno;
  if (error != 0 && error != ENOENT) fail(error, "accessing %s", {last});
  if (error == 0 && S_ISDIR(status.st_mode)) {
    settings.target_directory = last;
    operands.pop_back();
  } else if (last.empty() || last.back() == '/') {
    // A final slash asks for a directory, so `new/` isn't taken as the name of a file to make.
    fail(error, "target %s is not a directory", {last});
  } else if (operands.size() > 2) {
    fail(0, "target %s is not a directory", {last});
  }
}

// Settles which form of the command this is. Without -d, it leaves either a `target_directory`
// with nothing but sources among the operands, or exactly two operands, source and destination.
// `install_files` relies on that when it takes `names[0]` and `names[1]`.
void check_operands(Settings& settings, std::vector<std::string>& operands) {
  if (settings.makes_directories && operands.empty()) return;
  const bool has_target = settings.makes_directories || !settings.target_directory.empty();
  if (operands.empty()) refuse_operands("missing file operand");
  if (operands.size() == 1 && !has_target)
    refuse_operands("missing destination file operand after %s", {operands[0]});
  // -T keeps `find_target_directory` from looking at DEST, so for `a dir` the destination stays
  // `dir` and doesn't become a place to put `a` into.
  if (settings.has_plain_destination) {
    if (!settings.target_directory.empty())
      fail(0, "Cannot combine --target-directory (-t) and --no-target-directory (-T)");
    if (operands.size() > 2) refuse_operands("extra operand %s", {operands[2]});
  } else if (!has_target) {
    find_target_directory(settings, operands);
  }
}

void read_permissions(Settings& settings) {
  if (settings.mode_text) {
    const auto changes = compile_mode(settings.mode_text);
    if (!changes) fail(0, "invalid mode %s", {settings.mode_text});
    // Nothing of the default 0755 remains: the changes start from no permissions at all, so
    // `u=rw,g=r` gives 0640.
    settings.mode = apply_mode(0, *changes, 0);
  }
  // `strip` must be able to write, and nobody else may see a file before it has its owner.
  settings.copying.mode = 0600;

  if (settings.owner_name) settings.owner = find_owner(settings.owner_name);
  if (settings.group_name) settings.group = find_group(settings.group_name);
}

// Goes on after a failure, so one bad name doesn't stop the others. `return_error` outlasts each
// round: once the way back to the working directory is lost, relative names would mean other
// places and are refused, while absolute ones still work.
bool make_wanted_directories(const Settings& settings, const std::vector<std::string>& names) {
  const NewDirectories wanted = {
      .mode = settings.mode,
      .parent_mode = settings.mode,
      .owner = settings.owner,
      .group = settings.group,
      .announcement = settings.copying.verbose ? "creating directory %s" : nullptr};
  bool success = true;
  int return_error = 0;
  for (const std::string& name : names) {
    if (return_error != 0 && !name.starts_with('/')) {
      report(return_error, "cannot return to working directory");
      success = false;
    } else if (!make_directories(name, wanted, return_error)) {
      success = false;
    }
  }
  return success;
}

// Works on the copy before it has its final name, and waits for the result. A failure ends the
// whole program, not just the work on this file.
void strip(const std::string& file) {
  // Never an option.
  std::string program = "strip", argument = file.starts_with('-') ? "./" + file : file;
  char* const arguments[] = {program.data(), argument.data(), nullptr};
  pid_t child;
  if (const int error = posix_spawnp(&child, "strip", nullptr, nullptr, arguments, environ)) {
    if (error == EAGAIN || error == ENOMEM) fail(error, "fork system call failed");
    report(error, "cannot run strip");
    fail(0, "strip failed");
  }
  int status = 0;
  // A signal can interrupt the wait, which then starts again. `status` is nonzero after a failed
  // exit as well as after a death by signal.
  while (waitpid(child, &status, 0) < 0 && errno == EINTR) {
  }
  if (status != 0) fail(0, "strip failed");
}

// The context depends on the path and the type of the file, so this needs the final name and runs
// after `copy`. Trouble here doesn't make the installation fail: without a match it returns
// quietly, and a refused change brings a warning.
void give_default_context(const std::string& file) {
  struct stat status;
  char* context = nullptr;
  if (lstat(file.c_str(), &status) != 0) return;
// What the library has in its place asks for a state of its own.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
  if (matchpathcon(file.c_str(), status.st_mode, &context) != 0) return;
#pragma GCC diagnostic pop
  if (std::string_view(context) != "<<none>>" && lsetfilecon(file.c_str(), context) != 0 &&
      errno != ENOTSUP) {
    const char* const error = std::strerror(errno);
    std::fprintf(stderr, gettext("%s: warning: failed to change context of %s to %s: %s\n"),
                 program_name, file.c_str(), context, error);
  }
  freecon(context);
}

/// Gives a copy that hasn't its name yet all that the installed file needs.
bool finish_copy(const Settings& settings, const std::string& copy, const std::string& destination,
                 const struct stat& source) {
  // Comes before the open, since `strip` may put a new file under this name, and owner, mode and
  // times must go to that one.
  if (settings.strips) strip(copy);

  // Whoever else can write to the directory may have put a link there.
  const int file = safe_open(copy, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
  // Each step below runs only if those before it went well. `errno` must last until `report`, so
  // the file is closed after that.
  const char* failure = nullptr;
  // In this order: a new owner takes set-id bits away.
  if (file < 0 || fchown(file, settings.owner, settings.group) != 0) {
    failure = "cannot change ownership of %s";
  } else if (fchmod(file, settings.mode) != 0) {
    failure = "cannot change permissions of %s";
  } else if (settings.copying.keep_times && (settings.strips || !S_ISREG(source.st_mode))) {
    // The copy of a regular file has its times already, unless `strip` has written to it.
    const timespec times[] = {source.st_atim, source.st_mtim};
    if (set_times(file, nullptr, times) != 0) failure = "cannot set time stamps for %s";
  }
  // A power cut leaves the old file or the new one.
  struct stat old;
  // Only an existing destination has old contents to lose, so a new name is spared the wait for
  // the disk.
  if (!failure && lstat(destination.c_str(), &old) == 0 && fsync(file) != 0) failure = "writing %s";
  if (failure) report(errno, failure, {destination});
  if (file >= 0) close(file);
  return !failure;
}

// Gives `copy` a callback that completes the file before it gets its name, so nobody finds it
// there with the wrong owner or mode. Only the default context is set afterwards.
bool install_file(Settings& settings, const std::string& source, const std::string& destination) {
  struct stat status;
  // Taken before the copy, because reading the source may change its access time. Without -p
  // `status` stays unset, and `finish_copy` looks into it only if `keep_times` is on.
  if (settings.copying.keep_times && stat(source.c_str(), &status) != 0) {
    report(errno, "cannot stat %s", {source});
    return false;
  }
  // Refers to locals of this call and is no use after it; the next call puts its own in place
  // before it uses `copy`.
  settings.copying.finish = [&](const std::string& copy) {
    return finish_copy(settings, copy, destination, status);
  };
  bool copy_into_self;
  if (!copy(source, destination, false, settings.copying, copy_into_self)) return false;
  if (settings.gives_default_context && settings.has_selinux) give_default_context(destination);
  return true;
}

// New directories get the owner and group, but not the mode from -m, which is for the file. A lost
// working directory matters only if one of the paths is relative, since absolute ones lead to the
// same place from anywhere.
bool make_parents(const Settings& settings, const std::string& source,
                  const std::string& destination) {
  const std::string directory = directory_name(destination);
  if (directory == ".") return true;
  const NewDirectories wanted = {
      .owner = settings.owner,
      .group = settings.group,
      .keeps_existing = true,
      .announcement = settings.copying.verbose ? "creating directory %s" : nullptr};
  int return_error = 0;
  if (!make_directories(directory, wanted, return_error)) return false;
  if (return_error == 0 || (source.starts_with('/') && destination.starts_with('/'))) return true;
  report(return_error, "cannot return to current directory");
  return false;
}

// Takes the settings by value, because they get a pointer to the local `created`, which must not
// outlive this function.
bool install_files(Settings settings, const std::vector<std::string>& names) {
  new_link_table();
  if (settings.target_directory.empty()) {
    return (!settings.makes_parents || make_parents(settings, names[0], names[1])) &&
           install_file(settings, names[0], names[1]);
  }
  // Sources such as `x/a` and `y/a` lead to the same name in the directory. The table keeps the
  // second from replacing the first.
  NameTable created = new_dest_table();
  settings.copying.dest_table = &created;
  bool success = true;
  for (const std::string& name : names) {
    if (!install_file(settings, name, join_names(settings.target_directory, last_component(name))))
      success = false;
  }
  return success;
}

/// A user who stops the program finds nothing half made.
void clean_up_after_signals() {
  struct sigaction action = {};
  // The default action is back when the handler starts, so `raise` ends the program by the same
  // signal and its parent can see which. The signal stays blocked until the handler returns.
  action.sa_flags = SA_RESETHAND;
  action.sa_handler = [](int signal) {
    remove_unfinished_copy();
    raise(signal);
  };
  for (const int signal : {SIGHUP, SIGINT, SIGPIPE, SIGQUIT, SIGTERM, SIGXFSZ}) {
    struct sigaction old;
    // A signal that is ignored from the start, as SIGHUP is under `nohup`, stays ignored.
    if (sigaction(signal, nullptr, &old) == 0 && old.sa_handler != SIG_IGN)
      sigaction(signal, &action, nullptr);
  }
}

}  // namespace

int main(int argc, char** argv) {
  begin_program(argv[0]);
  clean_up_after_signals();
  std::atexit(remove_unfinished_copy);
  // A mask would take bits away from the modes that are asked for when files and directories are
  // made.
  umask(0);
  Settings settings = read_options(argc, argv);
  // `getopt_long` moves the options in front of the operands and sets `optind`, so `read_options`
  // must have run before this.
  std::vector<std::string> operands(argv + optind, argv + argc);
  check_operands(settings, operands);
  read_permissions(settings);
  const bool success = settings.makes_directories ? make_wanted_directories(settings, operands)
                                                  : install_files(settings, operands);
  return success ? 0 : 1;
}
