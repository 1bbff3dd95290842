// Moves a folder with all that is in it, also to another disk, and keeps the owners and modes of
// its folders.

#include <fcntl.h>
#include <ftw.h>
#include <getopt.h>
#include <linux/magic.h>
#include <spawn.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <set>
#include <string>
#include <system_error>
#include <vector>

namespace {

constexpr option OPTIONS[] = {
    {"verbose", no_argument, nullptr, 'v'}, {"help", no_argument, nullptr, 'h'}, {}};

struct Folder {
  std::string path;
  mode_t mode;
};

// nftw hands nothing on to its callbacks.
std::string from, to;
bool verbose = false, failed = false;
std::vector<Folder> closed;     ///< new ones, open until all is in them; parents first
std::set<std::string> unmoved;  ///< folders of `from` that have no counterpart

/// For what is moved, but couldn't keep everything.
void warn(const char* format, const std::string& path, int error) {
  std::fprintf(stderr, format, path.c_str(), std::strerror(error));
}

void report(const char* format, const std::string& path, int error) {
  warn(format, path, error);
  failed = true;
}

void set_mode(const std::string& folder, mode_t mode) {
  if (chmod(folder.c_str(), mode) != 0) warn("Could not set mode of %s: %s\n", folder, errno);
}

bool exists(const std::string& path) {
  struct stat status;
  return lstat(path.c_str(), &status) == 0;
}

/// Answers an error, or 0. What stands at `destination` already stays there.
int rename_new(const std::string& path, const std::string& destination) {
  if (renameat2(AT_FDCWD, path.c_str(), AT_FDCWD, destination.c_str(), RENAME_NOREPLACE) == 0)
    return 0;
  if (errno != EINVAL) return errno;
  // Some file systems don't know the flag.
  if (exists(destination)) return EEXIST;
  return rename(path.c_str(), destination.c_str()) == 0 ? 0 : errno;
}

/// The folder that a path lies in, with a dot behind it: "a/." of "a/b".
std::string folder_of(const std::string& path) { return path.substr(0, path.rfind('/') + 1) + '.'; }

/// Where a new folder is until it has its owner and mode, and a file from another disk until it is
/// complete: in a folder beside the destination, named after the one that they come from. One run
/// at a time has it. The `cp` that it started goes on when the run is killed, and keeps it.
class Workshop {
 public:
  Workshop(const std::string& path, const std::string& destination) {
    struct stat source = {};
    stat(folder_of(path).c_str(), &source);
    folder_ = folder_of(destination) + "moving-" + std::to_string(source.st_dev) + '-' +
              std::to_string(source.st_ino);
    file_ = folder_ + '/' + destination.substr(destination.rfind('/') + 1);
  }
  ~Workshop() {
    if (lock_ < 0) return;
    leave();
    close(lock_);
  }
  Workshop(const Workshop&) = delete;
  Workshop& operator=(const Workshop&) = delete;

  /// Waits for another run. False when there is no such folder, and none could be made.
  bool enter(bool makes) {
    struct stat status;
    do {
      if (makes && mkdir(folder_.c_str(), S_IRWXU) != 0 && errno != EEXIST) return false;
      if (lock_ >= 0) close(lock_);
      lock_ = open(folder_.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
    } while (lock_ >= 0 && flock(lock_, LOCK_EX) == 0 && fstat(lock_, &status) == 0 &&
             status.st_nlink == 0);  // the other one has removed it
    return lock_ >= 0;
  }
  /// False when the disk takes no more changes.
  bool leave() const { return rmdir(folder_.c_str()) == 0 || errno == ENOTEMPTY; }
  int descriptor() const { return lock_; }
  const std::string& file() const { return file_; }

 private:
  std::string folder_, file_;
  int lock_ = -1;
};

/// Answers an error, or 0.
int create_folder(const char* path, const std::string& destination, mode_t mode,
                  const struct stat& source) {
  Workshop workshop(path, destination);
  if (exists(destination)) {
    workshop.enter(false);  // it goes, if another run has left it empty
    return EEXIST;
  }
  if (!workshop.enter(true)) return errno;
  if (mkdir(workshop.file().c_str(), S_IRWXU) != 0 && errno != EEXIST) return errno;
  if (lchown(workshop.file().c_str(), source.st_uid, source.st_gid) != 0)
    warn("Could not set owner of %s: %s\n", destination, errno);
  set_mode(workshop.file(), mode);
  return rename_new(workshop.file(), destination);
}

void make_folder(const char* path, const std::string& destination, const struct stat& status) {
  const mode_t mode = status.st_mode & 07777, open_mode = mode | S_IRWXU;
  if (const int error = create_folder(path, destination, open_mode, status)) {
    report("Could not make directory %s: %s\n", destination, error);
    // Only the user's own TO may be a link to a folder: others can lead anywhere.
    const auto examine = path == from ? stat : lstat;
    struct stat existing;
    if (examine(destination.c_str(), &existing) != 0 || !S_ISDIR(existing.st_mode)) {
      unmoved.insert(path);
      return;
    }
    // A run that was killed has left it like this.
    if (existing.st_uid != status.st_uid || (existing.st_mode & 07777) != open_mode) return;
  }
  if (mode != open_mode) closed.push_back({destination, mode});
}

/// While it exists, the signals that would end this program wait. Ignored ones stay ignored.
class SignalDelay {
 public:
  SignalDelay() {
    std::signal(SIGCHLD, SIG_DFL);  // ignored, it would hide how `cp` ends
    sigemptyset(&signals_);
    sigaddset(&signals_, SIGCHLD);
    for (const int signal : {SIGHUP, SIGINT, SIGTERM}) {
      struct sigaction action;
      if (sigaction(signal, nullptr, &action) == 0 && action.sa_handler != SIG_IGN)
        sigaddset(&signals_, signal);
    }
    sigprocmask(SIG_BLOCK, &signals_, &mask_);
  }
  ~SignalDelay() { sigprocmask(SIG_SETMASK, &mask_, nullptr); }
  SignalDelay(const SignalDelay&) = delete;
  SignalDelay& operator=(const SignalDelay&) = delete;

  /// Answers the child's exit status, or -1 when a signal came first: that ends the child at once.
  int wait_for(pid_t child) const {
    int status = 0, signal = 0, ending = 0;
    while (waitpid(child, &status, WNOHANG) == 0 && sigwait(&signals_, &signal) == 0) {
      if (signal == SIGCHLD) continue;
      ending = signal;
      kill(child, SIGKILL);
    }
    if (ending) raise(ending);  // it waits again
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  }

 private:
  sigset_t signals_, mask_;
};

/// Answers its exit status, or -1 when it came to no end.
int run_cp(const char* mode, const char* option, const std::string& path, const std::string& copied,
           const SignalDelay& signals) {
  std::string arguments[] = {"cp", mode, option, "--", path, copied};
  char* texts[std::size(arguments) + 1] = {};
  for (size_t i = 0; i < std::size(arguments); ++i) texts[i] = arguments[i].data();
  pid_t child;
  if (const int error = posix_spawn(&child, "/bin/cp", nullptr, nullptr, texts, environ)) {
    std::fprintf(stderr, "Could not exec /bin/cp: %s\n", std::strerror(error));
    return -1;
  }
  return signals.wait_for(child);
}

/// Answers whether the copy is good: it is, too, where the disk knows no owners or access lists.
bool copy(const std::string& path, const std::string& copied, mode_t mode,
          const SignalDelay& signals) {
  if (run_cp("-dR", "-T", path, copied, signals) != 0) return false;
  const bool is_file = S_ISREG(mode);
  if (is_file) chmod(copied.c_str(), S_IRUSR | S_IWUSR);  // `cp` opens it once more
  const char* const option = is_file ? "--attributes-only" : "--remove-destination";
  const int status = run_cp("-aT", option, path, copied, signals);
  // Without the owner, `cp` gives it no mode either. A foreign program gets no rights of this user.
  if (status > 0) fchmodat(AT_FDCWD, copied.c_str(), mode & 01777, AT_SYMLINK_NOFOLLOW);
  return status >= 0;
}

/// Whether somebody has the file open to write on: then it gets no lease.
bool is_written(const std::string& path) {
  const int descriptor = open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
  fcntl(descriptor, F_SETSIG, SIGURG);  // which is ignored, should somebody open it just now
  bool is_refused = fcntl(descriptor, F_SETLEASE, F_RDLCK) != 0 && errno == EAGAIN;
  struct statfs disk;
  // Servers refuse it for reasons of their own.
  if (is_refused && fstatfs(descriptor, &disk) == 0)
    is_refused = disk.f_type != NFS_SUPER_MAGIC && disk.f_type != CIFS_SUPER_MAGIC &&
                 disk.f_type != SMB2_SUPER_MAGIC;
  close(descriptor);
  return is_refused;
}

/// Whether a file can go when it is copied. What was or will be written meanwhile would be lost.
bool may_go(const std::string& path, const struct stat& before) {
  struct stat now;
  if (lstat(path.c_str(), &now) != 0 || access(folder_of(path).c_str(), W_OK) != 0) {
    report("Could not remove %s: %s\n", path, errno);
    return false;
  }
  if (now.st_size == before.st_size && now.st_mtim.tv_sec == before.st_mtim.tv_sec &&
      now.st_mtim.tv_nsec == before.st_mtim.tv_nsec && !(S_ISREG(now.st_mode) && is_written(path)))
    return true;
  std::fprintf(stderr, "Could not move %s: somebody writes to it\n", path.c_str());
  failed = true;
  return false;
}

/// Answers an error, or 0. The source goes when the copy is on the disk, under its name.
int move_to_other_disk(const std::string& path, const std::string& destination,
                       const struct stat& status) {
  if (!may_go(path, status)) return 0;
  Workshop workshop(path, destination);
  if (!workshop.enter(true)) return errno;
  std::string copied = workshop.file();
  std::remove(copied.c_str());  // a run that was killed has left it
  if (exists(destination)) return EEXIST;
  const SignalDelay signals;
  const auto flush = [&] { return syncfs(workshop.descriptor()) == 0 ? 0 : errno; };
  int error = 0;
  if (!copy(path, copied, status.st_mode, signals)) {
    failed = true;
  } else if (!(error = flush()) && !(error = rename_new(copied, destination))) {
    copied = destination;
    // When the disk's journal breaks off, the next change is refused, but not always the flush.
    error = flush();
    if (!error && !workshop.leave()) error = errno;
    if (!error && may_go(path, status)) {
      if (std::remove(path.c_str()) == 0) return 0;
      error = errno;
    }
  }
  std::remove(copied.c_str());
  workshop.leave();
  return error;
}

void move_file(const std::string& path, const std::string& destination, const struct stat& status) {
  int error = rename_new(path, destination);
  if (error == EXDEV) error = move_to_other_disk(path, destination, status);
  if (error) report("Could not move to %s: %s\n", destination, error);
}

int move_entry(const char* path, const struct stat* status, int type, FTW* place) {
  if (verbose) std::puts(path);
  const std::string destination = to + (path + from.size());
  const bool is_folder = type == FTW_D || type == FTW_DNR;
  if (place->level > 0 && unmoved.contains(std::string(path, place->base - 1))) {
    if (is_folder) unmoved.insert(path);
  } else if (is_folder) {
    make_folder(path, destination, *status);
  } else {
    move_file(path, destination, *status);
  }
  return 0;
}

int remove_folder(const char* path, const struct stat*, int type, FTW*) {
  if (type != FTW_D && type != FTW_DP && type != FTW_DNR) return 0;
  if (unmoved.contains(path)) return 0;
  if (verbose) std::puts(path);
  if (rmdir(path) != 0) report("Could not remove directory %s: %s\n", path, errno);
  return 0;
}

/// Whether all new folders are, if this isn't the disk that they come from.
bool is_on_disk(const std::string& folder, dev_t source) {
  struct stat status;
  const int descriptor = open(folder.c_str(), O_RDONLY | O_DIRECTORY);
  const bool is_written =
      fstat(descriptor, &status) != 0 || status.st_dev == source || syncfs(descriptor) == 0;
  if (!is_written) report("Could not write %s to the disk: %s\n", folder, errno);
  close(descriptor);
  return is_written;
}

bool is_inside(const std::string& inner, const std::string& outer) {
  std::error_code error;
  std::filesystem::path path =
      std::filesystem::weakly_canonical(std::filesystem::absolute(inner, error), error);
  for (;; path = path.parent_path()) {
    if (std::filesystem::equivalent(path, outer, error)) return true;
    if (path == path.parent_path()) return false;
  }
}

/// Whether something in `from` would get a place there: the walk would meet it again, or it would
/// replace what is yet to be moved.
bool meets_itself() {
  if (is_inside(to, from)) return true;
  std::error_code error;
  const std::filesystem::path way = std::filesystem::relative(from, to, error);
  return !way.empty() && *way.begin() != ".." &&
         std::filesystem::exists(std::filesystem::symlink_status(from / way, error));
}

[[noreturn]] void refuse(const char* program) {
  std::fprintf(stderr, "Usage: %s [-v] FROM TO\nTry '%s --help' for more information.\n", program,
               program);
  std::exit(1);
}

}  // namespace

int main(int argc, char** argv) {
  opterr = 0;
  for (int letter; (letter = getopt_long(argc, argv, "v", OPTIONS, nullptr)) != -1;) {
    switch (letter) {
      case 'v':
        verbose = true;
        break;
      case 'h':
        std::fprintf(stderr,
                     "Usage: %s [-v] FROM TO\n"
                     "\n  -v, --verbose                 list all processed files\n"
                     "      --help                    show this help\n\n",
                     argv[0]);
        return 0;
      default:
        refuse(argv[0]);
    }
  }
  // Files of an empty TO would go to "/".
  if (optind + 2 != argc || !*argv[optind + 1]) refuse(argv[0]);
  from = argv[optind];
  to = argv[optind + 1];
  for (std::string* const path : {&from, &to}) {
    while (path->size() > 1 && path->back() == '/') path->pop_back();
  }

  struct stat status;
  const bool is_folder = lstat(from.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
  if (is_folder && meets_itself()) {
    std::fprintf(stderr, "Could not move %s into itself\n", from.c_str());
    return 1;
  }
  const int walk = nftw(from.c_str(), move_entry, 100, FTW_PHYS);
  for (auto folder = closed.rbegin(); folder != closed.rend(); ++folder)
    set_mode(folder->path, folder->mode);
  if (walk != 0) return walk;
  if (is_folder) {
    if (!is_on_disk(to, status.st_dev)) return 1;
    const int second = nftw(from.c_str(), remove_folder, 100, FTW_PHYS | FTW_DEPTH);
    if (second != 0) return second;
  }
  return failed ? 1 : 0;
}
