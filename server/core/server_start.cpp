/*
 * Brings the one server of this process up and down and looks after its directory. Init and
 * Destroy count clients under a lock and call Start and Stop at the edges of that count. Start
 * settles the driver and its parameters first, then registers, clears away leftovers and lets
 * JackStart fill fServer. Stop closes the server before it removes shared memory, files and the
 * registration.
 */
#include "core/server_start.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <new>
#include <string>

#include "common/files.h"
#include "common/log.h"
#include "common/shm.h"
#include "common/sockets.h"
#include "common/time.h"

namespace {

constexpr char kTemporaryDir[] = "/tmp";
constexpr char kDefaultName[] = "default";
constexpr int kPatientTimeOut = 500;  // milliseconds, for clients without real-time scheduling

// What the server of a client's own process is started with.
const std::vector<std::string> kBuiltInOptions = {"tessaly", "-R",        "-S", "-v",
                                                  "-d",      "portaudio", "-p", "512"};

struct DirectoryCloser {
  void operator()(DIR* dir) const { closedir(dir); }
};
using Directory = std::unique_ptr<DIR, DirectoryCloser>;

// The owner is checked on the opened descriptor, not on the path, so the directory that was
// checked is the one that gets used. O_NOFOLLOW refuses a link in the last place of the path.
Directory OpenOwnDirectory(int parent, const char* path) {
  const int fd = openat(parent, path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
  struct stat status;
  if (fd >= 0 && fstat(fd, &status) == 0 && status.st_uid == getuid()) {
    // The stream owns the descriptor from here on; closedir closes both.
    return Directory(fdopendir(fd));
  }
  if (fd >= 0) {
    close(fd);
  }
  return nullptr;
}

/// Makes this process the machine's server. The registry may name a server that has died and whose
/// process id another program has now, or none that ever was: the socket tells. Who has registered
/// and doesn't listen is only just starting or ending.
int Register() {
  const std::string socket = std::string(SERVER_DIR) + "/" + JackFileName(0);
  const jack_time_t end = GetMicroSeconds() + kPatience;
  while (GetMicroSeconds() < end) {
    // This is asked anew in each round, as a server that was only starting may listen by now.
    if (JackServerSocket::IsServed(socket)) {
      return EEXIST;
    }
    const int result = jack_register_server(kDefaultName);
    // Success and errors that waiting can't cure go straight back. The other two mean that the
    // registry has no place at the moment, which may change when a server ends.
    if (result != EEXIST && result != ENOSPC) {
      return result;
    }
    usleep(10'000);
  }
  // Nobody has listened for the whole time, so the entries count as dead and give way to one last
  // attempt.
  jack_forget_others();
  return jack_register_server(kDefaultName);
}

std::mutex clientCountLock;  // also held while the server starts and stops

}  // namespace

int JackServerGlobals::fClientCount = 0;
std::unique_ptr<JackServer> JackServerGlobals::fServer;

bool JackServerGlobals::Init() {
  std::lock_guard lock(clientCountLock);
  // A server that runs already, though no client is counted, is used as it is.
  if (fClientCount == 0 && !fServer) {
    JackLog("JackServerGlobals Init\n");
    for (size_t i = 0; i < kBuiltInOptions.size(); i++) {
      printf("arg %zu %s\n", i, kBuiltInOptions[i].c_str());
    }
    ServerOptions options;
    // Start also answers 0 when the driver only printed its help, so fServer has to be looked at
    // too.
    if (ParseServerOptions(kBuiltInOptions, &options) != ServerCommand::Start ||
        Start(options) != 0 || !fServer) {
      return false;
    }
  }
  fClientCount++;
  return true;
}

void JackServerGlobals::Destroy() {
  std::lock_guard lock(clientCountLock);
  if (--fClientCount == 0 && fServer) {
    JackLog("JackServerGlobals Destroy\n");
    Stop();
  }
}

const JSList* JackServerGlobals::GetDrivers() {
  // The search runs once, even if it finds nothing: a null result is kept like any other.
  static const JSList* const drivers = jack_drivers_load(nullptr);
  return drivers;
}

int JackServerGlobals::Start(const ServerOptions& wanted) {
  // A copy, because the driver's parser gets writable strings and refused rights are switched off
  // below.
  ServerOptions options = wanted;
  const JSList* const drivers = GetDrivers();
  if (!drivers) {
    fprintf(stderr, "tessaly: no drivers found; exiting\n");
    return 1;
  }
  if (options.driver.empty()) {
    fprintf(stderr, "tessaly: no driver was named; use -d with one of these: %s\n",
            jack_driver_names(drivers).c_str());
    return 1;
  }
  const jack_driver_desc_t* driver =
      jack_find_driver_descriptor(drivers, options.driver[0].c_str());
  if (!driver) {
    fprintf(stderr, "tessaly: unknown driver '%s'; there are: %s\n", options.driver[0].c_str(),
            jack_driver_names(drivers).c_str());
    return 1;
  }

  // The pointers lead into options.driver, which must not change while they are in use. The
  // driver's name stands where a program's name would.
  std::vector<char*> argv;
  for (std::string& argument : options.driver) {
    argv.push_back(argument.data());
  }
  const int argc = static_cast<int>(argv.size());
  argv.push_back(nullptr);
  JSList* params = nullptr;
  // This comes before registering, so that a request for help or a bad option leaves the registry
  // alone.
  switch (jack_parse_driver_params(driver, argc, argv.data(), &params)) {
    case DRIVER_PARAMS_HELP:
      return 0;
    case DRIVER_PARAMS_BAD:
      return 1;
    case DRIVER_PARAMS_OK:
      break;
  }

  int result = Register();
  if (result != 0) {
    // The first text has no place for strerror's answer; printf ignores surplus arguments.
    fprintf(stderr,
            result == EEXIST ? "tessaly: an audio server is running already\n"
                             : "tessaly: cannot register the audio server: %s\n",
            strerror(result));
  } else {
    // Only the registered server may clean up: before that, these could be the memory and files of
    // a running one.
    jack_cleanup_shm();
    jack_cleanup_files(kDefaultName);
    DropForbiddenOptions(&options);
    // Without real-time scheduling clients get 500 ms, unless a time-out was given: -t 200 stays
    // 200.
    if (!options.realtime && options.timeout == 0) {
      options.timeout = kPatientTimeOut;
    }
    result = JackStart(driver, params, options.sync, options.timeout, options.realtime,
                       options.priority, options.loopback, options.verbose, options.memoryLock);
    // JackStart has left no server, so the name is released for the next attempt.
    if (result < 0) {
      jack_error("Cannot start server... exit");
      jack_unregister_server(kDefaultName);
    }
  }
  jack_free_driver_params(params);
  return result == 0 ? 0 : 1;
}

void JackServerGlobals::Stop() {
  JackStop();
  jack_cleanup_shm();
  jack_cleanup_files(kDefaultName);
  jack_unregister_server(kDefaultName);
}

// Each failure undoes the steps before it: a server that didn't open is only deleted, one that
// didn't start is closed first. Either way fServer is empty again.
int JackStart(const jack_driver_desc_t* driver_desc, const JSList* driver_params, int sync,
              int time_out_ms, int rt, int priority, int loopback, int verbose, int memory_lock) {
  JackLog("Tessaly: sync = %d timeout = %d rt = %d priority = %d verbose = %d memlock = %d \n",
          sync, time_out_ms, rt, priority, verbose, memory_lock);
  std::unique_ptr<JackServer>& server = JackServerGlobals::fServer;
  try {
    server = std::make_unique<JackServer>(sync, time_out_ms, rt, priority, loopback, verbose,
                                          memory_lock);
  } catch (const std::bad_alloc&) {
    jack_error("Cannot create the server's shared records");
    return -1;
  }
  if (server->Open(driver_desc, driver_params) < 0) {
    JackDelete();
    return -1;
  }
  if (server->Start() < 0) {
    server->Close();
    JackDelete();
    return -1;
  }
  return 0;
}

int JackStop() {
  // The condition tests whether fServer holds a server, so a second call does nothing.
  if (std::unique_ptr<JackServer>& server = JackServerGlobals::fServer) {
    server->Stop();
    server->Close();
    JackLog("Tessaly: server close\n");
    JackDelete();
  }
  return 0;
}

int JackDelete() {
  JackServerGlobals::fServer.reset();
  JackLog("Tessaly: delete server\n");
  return 0;
}

// The server's directory

const char* jack_user_dir() {
  // For user 1000 this is /tmp/jack-1000. The string is static, so the pointer stays valid after
  // the call.
  static const std::string dir = std::string(kTemporaryDir) + "/jack-" + std::to_string(getuid());
  return dir.c_str();
}

const char* get_jack_server_dir(const char*) {
  static const std::string dir = std::string(jack_user_dir()) + "/" + kDefaultName;
  return dir.c_str();
}

void jack_cleanup_files(const char* server_name) {
  // Anybody can put a link or a directory of his own there: nothing is followed, and only what the
  // user owns is touched.
  const Directory user = OpenOwnDirectory(AT_FDCWD, jack_user_dir());
  // It is looked up within the directory that was just checked, not by its full path.
  const Directory server = user ? OpenOwnDirectory(dirfd(user.get()), kDefaultName) : nullptr;
  if (!server) {
    return;
  }
  const char* path = get_jack_server_dir(server_name);
  while (const dirent* entry = readdir(server.get())) {
    const char* name = entry->d_name;
    // With flags of 0, unlinkat removes no directories; one in there is reported and also keeps
    // its parent from going.
    if (strcmp(name, ".") != 0 && strcmp(name, "..") != 0 &&
        unlinkat(dirfd(server.get()), name, 0) < 0) {
      jack_error("cannot unlink `%s/%s' (%s)", path, name, strerror(errno));
    }
  }
  if (unlinkat(dirfd(user.get()), kDefaultName, AT_REMOVEDIR) < 0) {
    jack_error("cannot remove `%s' (%s)", path, strerror(errno));
  }
  // ENOTEMPTY is no error here: something else may lie beside the server's directory.
  if (rmdir(jack_user_dir()) < 0 && errno != ENOTEMPTY) {
    jack_error("cannot remove `%s' (%s)", jack_user_dir(), strerror(errno));
  }
}
