// Moves a folder with all that is in it, also to another disk, and keeps the owners and modes of
// its folders.

#include <fcntl.h>
#include <ftw.h>
#include <getopt.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <set>
#include <string>
#include <system_error>
#include <vector>

#include "system/tillbox/names.h"
#include "system/treemove/messages.h"
#include "system/treemove/other_disk.h"
#include "system/treemove/signal_delay.h"
#include "system/treemove/workshop.h"

namespace {

constexpr option OPTIONS[] = {
    {"verbose", no_argument, nullptr, 'v'}, {"help", no_argument, nullptr, 'h'}, {}};

struct Folder {
  std::string path;
  mode_t mode;
};

// nftw hands nothing on to its callbacks.
std::string from, to;
bool verbose = false;
std::vector<Folder> closed;     ///< new ones, open until all is in them; parents first
std::set<std::string> unmoved;  ///< folders of `from` that have no counterpart

void set_mode(const std::string& folder, mode_t mode) {
  if (chmod(folder.c_str(), mode) != 0) warn("Could not set mode of %s: %s\n", folder, errno);
}

/// Answers an error, or 0.
int create_folder(const char* path, const std::string& destination, mode_t mode,
                  const struct stat& source) {
  const SignalDelay delay;
  Workshop workshop(workshop_folder(path, destination));
  if (exists(destination)) {
    // It goes, if another run has left it empty, and so does the one for the folder's files.
    Workshop(workshop_folder(path, join_names(destination, "."))).enter(false);
    return workshop.enter(false) == EWOULDBLOCK ? EWOULDBLOCK : EEXIST;
  }
  if (const int error = workshop.enter(true)) return error;
  const std::string folder = join_names(workshop.folder(), last_component(destination));
  if (mkdir(folder.c_str(), S_IRWXU) != 0 && errno != EEXIST) return errno;
  if (lchown(folder.c_str(), source.st_uid, source.st_gid) != 0)
    warn("Could not set owner of %s: %s\n", destination, errno);
  set_mode(folder, mode);
  const int error = rename_new(folder, destination);
  if (error) rmdir(folder.c_str());
  return error;
}

void make_folder(const char* path, const std::string& destination, const struct stat& status) {
  const mode_t mode = status.st_mode & 07777, open_mode = mode | S_IRWXU;
  int error;
  while ((error = create_folder(path, destination, open_mode, status)) == EWOULDBLOCK)
    wait_for_other_run();
  if (error) {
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

void move_file(const std::string& path, const std::string& destination, const struct stat& status) {
  const int error = rename_new(path, destination);
  if (error == EXDEV) {
    move_to_other_disk(path, destination, status);
  } else if (error) {
    report("Could not move to %s: %s\n", destination, error);
  }
}

/// Whether the walk has come to TO, by another mount of its disk.
bool is_destination(const struct stat& folder) {
  struct stat there;
  return stat(to.c_str(), &there) == 0 && there.st_ino == folder.st_ino &&
         there.st_dev == folder.st_dev;
}

int move_entry(const char* path, const struct stat* status, int type, FTW* place) {
  if (verbose) std::puts(path);
  const std::string destination = to + (path + from.size());
  const bool is_folder = type == FTW_D || type == FTW_DNR;
  if (place->level > 0 && unmoved.contains(std::string(path, place->base - 1))) {
    if (is_folder) unmoved.insert(path);
  } else if (is_folder && place->level > 0 && is_destination(*status)) {
    std::fprintf(stderr, "Could not move %s into itself\n", path);
    failed = true;
    unmoved.insert(path);
  } else if (is_folder) {
    make_folder(path, destination, *status);
  } else {
    move_file(path, destination, *status);
  }
  return 0;
}

int remove_folder(const char* path, const struct stat*, int type, FTW*) {
  if (type != FTW_D && type != FTW_DP && type != FTW_DNR) return 0;
  // What came to TO meanwhile is below one of them, if TO's disk is mounted in FROM, too.
  for (std::string folder = path;; folder = directory_name(folder)) {
    if (unmoved.contains(folder)) return 0;
    if (folder.size() <= from.size()) break;  // "." is its own parent
  }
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
  begin_moves(argv[0]);
  const int walk = nftw(from.c_str(), move_entry, 100, FTW_PHYS);
  if (walk != 0) warn("Could not move %s: %s\n", from, errno);
  finish_moves();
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
