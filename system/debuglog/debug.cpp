// build/lib/debug.o, for the C programs of the backup suite.

#include "system/debuglog/debug.h"

#include <dirent.h>
#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>

#include "system/debuglog/cratevault.h"

int debug = 1;

namespace {

constexpr char LOG_FOLDER[] = "/var/log/cratevault";
constexpr char SUFFIX[] = ".debug";
constexpr time_t KEPT = 4 * 24 * 60 * 60;
constexpr int MOST_NAMES = 1000, FIRST_DESCRIPTOR = 10;

int db_fd = STDERR_FILENO;
std::FILE* db_file = nullptr;
char* db_filename = nullptr;  ///< the open file's whole path
char* db_name = nullptr;      ///< without the folder
char* dbgdir = nullptr;       ///< ends with a slash
time_t curtime = 0;
pid_t debug_prefix_pid = 0;

class KeepErrno {
 public:
  KeepErrno() : saved_(errno) {}
  ~KeepErrno() { errno = saved_; }
  KeepErrno(const KeepErrno&) = delete;
  KeepErrno& operator=(const KeepErrno&) = delete;

 private:
  const int saved_;
};

/// New text, to be freed.
[[gnu::format(printf, 1, 2)]] char* text(const char* format, ...) {
  char* result;
  va_list arguments;
  va_start(arguments, format);
  if (vasprintf(&result, format, arguments) < 0)
    error("Cannot allocate %s debug file name memory", get_pname());
  va_end(arguments);
  return result;
}

void replace(char*& variable, char* value) {
  std::free(variable);
  variable = value;
}

/// The name of the nth file of that time, to be freed; null when there is none.
char* get_debug_name(time_t time, int n) {
  if (n > MOST_NAMES) return nullptr;
  const char* const stamp = construct_timestamp(&time);
  if (n == 0) return text("%s.%s%s", get_pname(), stamp, SUFFIX);
  return text("%s.%s%03d%s", get_pname(), stamp, n - 1, SUFFIX);
}

/// Gives a file of older naming the name that its time gives. One that has vanished is no error.
void rename_old(const char* path, time_t time) {
  for (int n = 0;; ++n) {
    char* const name = get_debug_name(time, n);
    if (!name) error("cannot rename old debug file \"%s\"", path);
    char* const target = text("%s%s", dbgdir, name);
    std::free(name);
    const bool done =
        access(target, F_OK) != 0 && (std::rename(path, target) == 0 || errno == ENOENT);
    std::free(target);
    if (done) return;
  }
}

void clean_up(const char* entry, const char* limit) {
  const char* const program = get_pname();
  const size_t length = std::strlen(entry), program_length = std::strlen(program);
  if (std::strncmp(entry, program, program_length) != 0 || entry[program_length] != '.' ||
      length < std::strlen(SUFFIX) ||
      std::strcmp(entry + length - std::strlen(SUFFIX), SUFFIX) != 0)
    return;
  char* const path = text("%s%s", dbgdir, entry);
  const bool is_old_style = length < std::strlen(limit);
  struct stat status = {};
  if (!is_old_style || stat(path, &status) == 0) {
    char* const name = is_old_style ? get_debug_name(status.st_mtime, 0) : text("%s", entry);
    if (std::strcmp(name, limit) < 0) {
      unlink(path);
    } else if (is_old_style) {
      rename_old(path, status.st_mtime);
    }
    std::free(name);
  }
  std::free(path);
}

/// Makes the folder and removes what is too old in it.
void debug_setup_1(const char* config, const char* subdir) {
  if (client_uid == static_cast<uid_t>(-1)) {
    if (const passwd* user = getpwnam("backup")) {
      client_uid = user->pw_uid;
      client_gid = user->pw_gid;
    }
  }
  const char* const safe = config ? sanitise_filename(config) : "";
  replace(dbgdir, text("%s/%s%s%s%s", LOG_FOLDER, subdir ? subdir : "", subdir ? "/" : "", safe,
                       config ? "/" : ""));
  if (mkpdir(dbgdir, 02700, client_uid, client_gid) != 0)
    error("create debug directory \"%s\": %s", dbgdir, std::strerror(errno));

  std::time(&curtime);
  DIR* const folder = opendir(dbgdir);
  if (!folder) error("open debug directory \"%s\": %s", dbgdir, std::strerror(errno));
  char* const limit = get_debug_name(curtime - KEPT, 0);
  while (const dirent* entry = readdir(folder)) clean_up(entry->d_name, limit);
  std::free(limit);
  closedir(folder);
}

void print(const char* format, va_list arguments) {
  if (!db_file && db_fd == STDERR_FILENO) db_file = stderr;
  if (!db_file) return;
  std::vfprintf(db_file, format, arguments);
  std::fflush(db_file);
}

/// Also when debugging is off.
[[gnu::format(printf, 1, 2)]] void print_always(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  print(format, arguments);
  va_end(arguments);
}

/// Takes over the path, and the descriptor unless it is -1.
void debug_setup_2(char* path, int descriptor, const char* notation) {
  replace(db_filename, path);
  replace(db_name, text("%s", std::strrchr(path, '/') + 1));
  // The folder is the client user's: a name in it may be a link by now.
  if (fchown(descriptor >= 0 ? descriptor : db_fd, client_uid, client_gid) != 0) {
    debug_printf("chown(%s, %d, %d) failed. <%s>", path, static_cast<int>(client_uid),
                 static_cast<int>(client_gid), std::strerror(errno));
  }
  if (descriptor >= 0) {  // the program may give the low numbers a meaning
    db_fd = fcntl(descriptor, F_DUPFD, FIRST_DESCRIPTOR);
    close(descriptor);
    db_file = db_fd >= 0 ? fdopen(db_fd, "a") : nullptr;
    if (!db_file) error("cannot reopen %s debug file %s", get_pname(), path);
  }
  if (notation) {
    print_always("%s: debug %d pid %ld ruid %ld euid %ld: %s at %s", get_pname(), debug,
                 static_cast<long>(getpid()), static_cast<long>(getuid()),
                 static_cast<long>(geteuid()), notation, ctime(&curtime));
  }
}

/// Creates a file that doesn't exist yet. -1 with errno.
int create(const char* path) {
  const mode_t mask = umask(037);
  const int descriptor = open(path, O_WRONLY | O_CREAT | O_EXCL | O_APPEND, 0640);
  const KeepErrno keep;
  umask(mask);
  return descriptor;
}

/// The first free name of the current time, and its path. -1 with errno; EEXIST: all are taken.
int create_next(char*& path) {
  for (int n = 0;; ++n) {
    char* const name = get_debug_name(curtime, n);
    if (!name) {
      errno = EEXIST;
      return -1;
    }
    path = text("%s%s", dbgdir, name);
    std::free(name);
    const int descriptor = create(path);
    if (descriptor >= 0) return descriptor;
    const KeepErrno keep;
    std::free(path);
    if (errno != EEXIST) return -1;
  }
}

}  // namespace

void debug_open(const char* subdir) {
  const KeepErrno keep;
  debug_setup_1(nullptr, subdir);
  char* path;
  const int descriptor = create_next(path);
  if (descriptor < 0 && errno == EEXIST) error("Cannot create %s debug file", get_pname());
  if (descriptor < 0) error("Cannot create %s debug file: %s", get_pname(), std::strerror(errno));
  debug_setup_2(path, descriptor, "start");
}

void debug_reopen(const char* file, const char* notation) {
  if (!file) return;
  const KeepErrno keep;
  debug_setup_1(nullptr, nullptr);
  char* const path = *file == '/' ? text("%s", file) : text("%s%s", dbgdir, file);
  const int descriptor = open(path, O_RDWR | O_APPEND | O_NOFOLLOW);
  if (descriptor < 0) error("cannot reopen %s debug file %s", get_pname(), path);
  debug_setup_2(path, descriptor, notation);
}

void debug_rename(const char* config, const char* subdir) {
  if (!db_filename) return;
  const KeepErrno keep;
  debug_setup_1(config, subdir);
  char* path = text("%s%s", dbgdir, db_name);
  if (std::strcmp(path, db_filename) == 0) {
    std::free(path);
    return;
  }
  // Nobody else can take the name then.
  int placeholder = create(path);
  if (placeholder < 0) {
    std::free(path);
    placeholder = create_next(path);
  }
  if (placeholder < 0) {
    if (errno == EEXIST) {
      debug_printf("Cannot create %s debug file\n", get_pname());
    } else {
      debug_printf("Cannot create %s debug file: %s\n", get_pname(), std::strerror(errno));
    }
    return;
  }
  close(placeholder);
  if (std::rename(db_filename, path) != 0) {
    debug_printf("Cannot create %s debug file: %s\n", get_pname(), std::strerror(errno));
    unlink(path);
    std::free(path);
    return;
  }
  debug_setup_2(path, -1, "rename");
}

void debug_close() {
  const KeepErrno keep;
  time_t now;
  std::time(&now);
  const pid_t shown = debug_prefix_pid;
  debug_prefix_pid = 0;
  print_always("%s: pid %ld finish time %s", debug_prefix_time(nullptr),
               static_cast<long>(getpid()), ctime(&now));
  debug_prefix_pid = shown;
  if (db_file && db_file != stderr && std::fclose(db_file) != 0)
    std::fprintf(stderr, "close debug file: %s\n", std::strerror(errno));
  db_file = nullptr;
  db_fd = -1;
  replace(db_filename, nullptr);
  replace(db_name, nullptr);
}

void debug_printf(const char* format, ...) {
  if (debug == 0) return;
  const KeepErrno keep;
  va_list arguments;
  va_start(arguments, format);
  print(format, arguments);
  va_end(arguments);
}

int debug_fd() { return db_fd; }
std::FILE* debug_fp() { return db_file; }
const char* debug_fn() { return db_filename; }

void set_debug_prefix_pid(pid_t pid) { debug_prefix_pid = pid; }

const char* debug_prefix(const char* suffix) {
  static char* prefix = nullptr;
  const KeepErrno keep;
  if (!suffix) suffix = "";
  replace(prefix, debug_prefix_pid == 0 ? text("%s%s", get_pname(), suffix)
                                        : text("%s%s[%ld]", get_pname(), suffix,
                                               static_cast<long>(debug_prefix_pid)));
  return prefix;
}

const char* debug_prefix_time(const char* suffix) {
  static char* prefix = nullptr;
  const KeepErrno keep;
  const char* const name = debug_prefix(suffix);
  replace(prefix, clock_is_running() ? text("%s: time %s", name, walltime_str(curclock()))
                                     : text("%s", name));
  return prefix;
}
