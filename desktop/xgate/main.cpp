// What users run as the X server. It is installed set-user-ID root: it decides who may start the
// real server, and becomes that.
//
// Of its caller it uses the arguments, standard input (is it a console?), the mask for new files,
// and the variables in KEPT_VARIABLES. All else comes from /etc/X11.

#include <fcntl.h>
#include <strings.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

namespace {

constexpr char CONFIG[] = "/etc/X11/xgate.config", SERVER[] = "/etc/X11/X", FOLDER[] = "/etc/X11",
               SOCKETS[] = "/tmp/.X11-unix", GRAPHICS[] = "/dev/dri", OWN_FILE[] = "/proc/self/exe";
constexpr const char* OURSELVES[] = {"/usr/bin/X11/X", "/usr/X11R6/bin/X"};
constexpr const char* KEPT_VARIABLES[] = {"DISPLAY", "HOME", "LANG", "LC_ALL",
                                          "LOGNAME", "TERM", "USER", "XAUTHORITY"};
constexpr char PATH[] = "PATH=/usr/sbin:/usr/bin:/sbin:/bin";
constexpr mode_t SOCKETS_MODE = 01777, GRAPHICS_MODE = 0755;
constexpr size_t LONGEST_ARGUMENT = 256;

[[noreturn, gnu::format(printf, 1, 2)]] void fail(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::vfprintf(stderr, format, arguments);
  va_end(arguments);
  std::exit(1);
}

// The configuration.

enum class Allowed { ROOT_ONLY, CONSOLE, ANYBODY };

struct Config {
  Allowed allowed = Allowed::ROOT_ONLY;
  int nice_value = 0;
};

/// A line "KEY = VALUE". False for one that has no key.
bool read_line(const char* line, std::string& key, std::string& value) {
  constexpr size_t LONGEST_KEY = 64, LONGEST_VALUE = 256;
  const auto skip_blanks = [&] {
    while (std::isspace(static_cast<unsigned char>(*line))) ++line;
  };
  const auto take = [&](size_t most, const char* others) {
    const char* const begin = line;
    while (*line && static_cast<size_t>(line - begin) < most &&
           (std::isalnum(static_cast<unsigned char>(*line)) || std::strchr(others, *line)))
      ++line;
    return std::string(begin, line);
  };
  skip_blanks();
  key = take(LONGEST_KEY, "_");
  value.clear();
  if (key.empty()) return false;
  skip_blanks();
  if (*line != '=') return true;
  ++line;
  skip_blanks();
  value = take(LONGEST_VALUE, "_ -");
  while (value.size() > 1 && value.back() == ' ') value.pop_back();
  return true;
}

Allowed read_allowed(const std::string& value) {
  if (strncasecmp(value.c_str(), "CONSOLE", 7) == 0) return Allowed::CONSOLE;
  if (strncasecmp(value.c_str(), "ANYBODY", 7) == 0) return Allowed::ANYBODY;
  return Allowed::ROOT_ONLY;
}

Config read_config() {
  Config config;
  std::FILE* const file = std::fopen(CONFIG, "re");
  if (!file) {
    std::fprintf(stderr, "X: unable to open wrapper config file %s\n", CONFIG);
    return config;
  }
  char line[1024];
  std::string key, value;
  while (std::fgets(line, sizeof line, file)) {
    if (!read_line(line, key, value)) continue;
    if (strcasecmp(key.c_str(), "allowed_users") == 0) {
      config.allowed = read_allowed(value);
    } else if (strcasecmp(key.c_str(), "nice_value") == 0) {
      const long nice_value = std::strtol(value.c_str(), nullptr, 10);
      config.nice_value = nice_value >= -20 && nice_value <= 19 ? static_cast<int>(nice_value) : 0;
    }
  }
  std::fclose(file);
  return config;
}

/// Whether standard input is one of the machine's own consoles.
bool is_on_console() {
  struct stat status;
  if (fstat(STDIN_FILENO, &status) != 0) {
    std::fputs("X: cannot stat stdin\n", stderr);
    return false;
  }
  // Everybody can have a descriptor that only names a console.
  return (fcntl(STDIN_FILENO, F_GETFL) & O_PATH) == 0 && S_ISCHR(status.st_mode) &&
         major(status.st_rdev) == 4 && minor(status.st_rdev) < 64;
}

bool is_admitted(Allowed allowed) {
  if (getuid() == 0 || allowed == Allowed::ANYBODY) return true;
  return allowed == Allowed::CONSOLE && is_on_console();
}

// The server.

/// Where the link leads, which may be seen from /etc/X11.
std::string find_server() {
  struct stat status;
  if (lstat(SERVER, &status) != 0)
    fail("X: cannot stat %s (%s), aborting.\n", SERVER, std::strerror(errno));
  char target[1024];
  const ssize_t length = readlink(SERVER, target, sizeof target - 1);
  if (length < 0)
    fail("X: cannot read %s symbolic link (%s), aborting.\n", SERVER, std::strerror(errno));
  target[length] = 0;
  // Other paths can lead here too.
  struct stat own;
  if (stat(OWN_FILE, &own) != 0)
    fail("X: cannot stat %s (%s), aborting.\n", OWN_FILE, std::strerror(errno));
  bool is_own =
      stat(SERVER, &status) == 0 && status.st_dev == own.st_dev && status.st_ino == own.st_ino;
  for (const char* ourselves : OURSELVES) is_own |= std::strcmp(target, ourselves) == 0;
  if (is_own) fail("X: %s points back to X wrapper executable, aborting.\n", SERVER);
  if (access(SERVER, X_OK) != 0) fail("%s is not executable\n", SERVER);
  return target;
}

/// Answers only when the server can't be started.
void become(const std::string& server, char** argv) {
  const std::string path = server[0] == '/' ? server : std::string(FOLDER) + "/" + server;
  std::vector<char*> environment;
  for (char** variable = environ; *variable; ++variable) {
    const size_t length = std::strcspn(*variable, "=");
    if (std::any_of(std::begin(KEPT_VARIABLES), std::end(KEPT_VARIABLES), [&](const char* kept) {
          return std::strlen(kept) == length && std::strncmp(kept, *variable, length) == 0;
        }))
      environment.push_back(*variable);
  }
  environment.push_back(const_cast<char*>(PATH));
  environment.push_back(nullptr);
  execve(path.c_str(), argv, environment.data());
}

void drop_privileges(const char* message) {
  if (setuid(getuid()) == 0) return;
  std::perror(message);
  std::exit(1);
}

/// Everybody puts sockets there, and nobody may touch another one's.
void prepare_sockets() {
  const mode_t mask = umask(0);
  if (mkdir(SOCKETS, SOCKETS_MODE) == 0) {
    // It has the caller's group.
    (void)!chown(SOCKETS, 0, 0);
    (void)!chmod(SOCKETS, SOCKETS_MODE);
  }
  // What the server writes as root stays root's.
  umask(mask | 022);
  struct stat status;
  if (lstat(SOCKETS, &status) != 0)
    fail("X: cannot stat %s (%s), aborting.\n", SOCKETS, std::strerror(errno));
  if (status.st_uid != 0 || status.st_gid != 0)
    fail("X: %s has suspicious ownership (not root:root), aborting.\n", SOCKETS);
  if (status.st_mode != (S_IFDIR | SOCKETS_MODE)) {
    fail("X: %s has suspicious mode (not %o) or is not a directory, aborting.\n", SOCKETS,
         SOCKETS_MODE);
  }
  if (lstat(GRAPHICS, &status) == 0 && status.st_mode != (S_IFDIR | GRAPHICS_MODE)) {
    std::fprintf(stderr, "X: warning; %s has unusual mode (not %o) or is not a directory.\n",
                 GRAPHICS, GRAPHICS_MODE);
  }
}

void set_priority(int wanted) {
  (void)!seteuid(0);  // fails where the privileges were dropped
  errno = 0;
  const int priority = nice(wanted);
  if (priority == -1 && errno != 0) {
    std::perror("X: warning; nice() of process failed");
  } else if (priority != wanted) {
    std::fprintf(stderr,
                 "X: warning; process set to priority %d instead of requested priority %d\n",
                 priority, wanted);
  }
}

bool only_asks(int argc, char** argv) {
  if (argc != 2) return false;
  const std::string argument = argv[1];
  return argument.starts_with("-help") || argument.starts_with("-showconfig") ||
         argument.starts_with("-version");
}

}  // namespace

int main(int argc, char** argv) {
  const Config config = read_config();
  const std::string server = find_server();
  if (!is_admitted(config.allowed)) {
    if (!only_asks(argc, argv)) fail("X: user not authorized to run the X server, aborting.\n");
    drop_privileges("X unable to drop setuid privileges");
    become(server, argv);
    fail("X: unprivileged exec of %s failed, aborting.\n", server.c_str());
  }
  prepare_sockets();
  for (int i = 1; i < argc; ++i) {
    if (std::strcmp(argv[i], "-config") == 0) {
      drop_privileges("X unable to drop setuid privileges for alternate config");
    } else if (std::strlen(argv[i]) > LONGEST_ARGUMENT) {
      drop_privileges("X unable to drop setuid privileges for suspiciously long argument");
    }
  }
  set_priority(config.nice_value);
  if (chdir(FOLDER) != 0)
    fail("X: cannot chdir() to %s (%s), aborting.\n", FOLDER, std::strerror(errno));
  become(server, argv);
  fail("X: exec of %s failed\n", server.c_str());
}
