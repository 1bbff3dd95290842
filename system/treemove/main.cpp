// Moves a folder with all that is in it, also to another disk, and keeps the owners and modes of
// its folders.

#include <fcntl.h>
#include <ftw.h>
#include <getopt.h>
#include <spawn.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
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

void report(const char* format, const std::string& path, int error) {
  std::fprintf(stderr, format, path.c_str(), std::strerror(error));
  failed = true;
}

void set_mode(const std::string& folder, mode_t mode) {
  if (chmod(folder.c_str(), mode) != 0) report("Could not set mode of %s: %s\n", folder, errno);
}

bool exists(const std::string& path) {
  struct stat status;
  return lstat(path.c_str(), &status) == 0;
}

bool is_regular(const std::string& path) {
  return std::filesystem::is_regular_file(std::filesystem::symlink_status(path));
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
/// at a time has it. The `mv` that it started goes on when the run is killed, and keeps it.
class Workshop {
 public:
  Workshop(const std::string& path, const std::string& destination) {
    struct stat source = {};
    stat(folder_of(path).c_str(), &source);
    folder_ = folder_of(destination) + "treemove-" + std::to_string(source.st_dev) + '-' +
              std::to_string(source.st_ino);
    file_ = folder_ + '/' + destination.substr(destination.rfind('/') + 1);
  }
  ~Workshop() {
    if (lock_ < 0) return;
    rmdir(folder_.c_str());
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
  const std::string& folder() const { return folder_; }
  const std::string& file() const { return file_; }

 private:
  std::string folder_, file_;
  int lock_ = -1;
};

/// Whether all that is in a file also stands at the beginning of another one.
bool is_beginning(const std::string& file, const std::string& whole) {
  if (!is_regular(whole)) return false;
  std::ifstream part(file, std::ios::binary), other(whole, std::ios::binary);
  std::vector<char> bytes(1 << 16), others(bytes.size());
  do {
    part.read(bytes.data(), bytes.size());
    other.read(others.data(), part.gcount());
    if (other.gcount() != part.gcount() ||
        !std::equal(bytes.begin(), bytes.begin() + part.gcount(), others.begin()))
      return false;
  } while (part);
  return part.eof();
}

/// Sees to what a run that was killed has left in its workshop. `mv` removes the source when the
/// file is complete; a new one may have its name by now.
void finish(const std::string& file, const std::string& path, const std::string& destination) {
  if (exists(path) && (!is_regular(file) || is_beginning(file, path))) {
    std::remove(file.c_str());
  } else if (const int error = rename_new(file, destination)) {
    report("Could not rename %s: %s\n", file, error);
  }
}

void finish_files(const std::string& path, const std::string& destination) {
  Workshop workshop(path + '/', destination + '/');
  if (!workshop.enter(false)) return;
  std::error_code ignored;
  for (const auto& file : std::filesystem::directory_iterator(workshop.folder(), ignored)) {
    const std::string name = '/' + file.path().filename().string();
    finish(file.path(), path + name, destination + name);
  }
}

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
    report("Could not set owner of %s: %s\n", destination, errno);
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
    finish_files(path, destination);
    // A run that was killed has left it like this.
    if (existing.st_uid != status.st_uid || (existing.st_mode & 07777) != open_mode) return;
  }
  if (mode != open_mode) closed.push_back({destination, mode});
}

/// `mv` keeps owner, times and attributes as far as the other disk can.
bool run_mv(const std::string& path, const std::string& destination) {
  std::string arguments[] = {"mv", "-fT", "--", path, destination};
  char* texts[std::size(arguments) + 1] = {};
  for (size_t i = 0; i < std::size(arguments); ++i) texts[i] = arguments[i].data();
  pid_t child;
  if (const int error = posix_spawn(&child, "/bin/mv", nullptr, nullptr, texts, environ)) {
    std::fprintf(stderr, "Could not exec /bin/mv: %s\n", std::strerror(error));
    return false;
  }
  int status = 0;
  while (waitpid(child, &status, 0) < 0 && errno == EINTR) {
  }
  return status == 0;
}

/// The source is gone: a power cut must not take what the system hasn't written yet.
void flush(const std::string& file, const std::string& destination) {
  if (!is_regular(file)) return;
  const int descriptor = open(file.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC);
  if (descriptor < 0 || fsync(descriptor) != 0)
    report("Could not write %s to the disk: %s\n", destination, errno);
  if (descriptor >= 0) close(descriptor);
}

/// Answers an error, or 0.
int move_to_other_disk(const std::string& path, const std::string& destination) {
  Workshop workshop(path, destination);
  if (!workshop.enter(true)) return errno;
  if (exists(workshop.file())) finish(workshop.file(), path, destination);
  if (exists(destination)) return EEXIST;
  if (!run_mv(path, workshop.file())) {
    failed = true;
    if (exists(path)) {
      unlink(workshop.file().c_str());
      return 0;
    }
  }
  flush(workshop.file(), destination);
  return rename_new(workshop.file(), destination);
}

void move_file(const std::string& path, const std::string& destination) {
  int error = rename_new(path, destination);
  if (error == EXDEV) error = move_to_other_disk(path, destination);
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
    move_file(path, destination);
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
  if (Workshop workshop(from, to);
      !exists(from) && workshop.enter(false) && exists(workshop.file())) {
    finish(workshop.file(), from, to);
    return failed ? 1 : 0;
  }
  const int walk = nftw(from.c_str(), move_entry, 100, FTW_PHYS);
  for (auto folder = closed.rbegin(); folder != closed.rend(); ++folder)
    set_mode(folder->path, folder->mode);
  if (walk != 0) return walk;
  if (is_folder) {
    const int second = nftw(from.c_str(), remove_folder, 100, FTW_PHYS | FTW_DEPTH);
    if (second != 0) return second;
  }
  return failed ? 1 : 0;
}
