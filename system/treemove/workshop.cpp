/*
 * Gives files and folders their final names where these are still free, and keeps the hidden
 * folder that they wait in. `enter` makes or opens that folder and locks it against other runs.
 * `leave`, which the destructor calls as well, removes it if it is empty, and unlocks it.
 */
#include "system/treemove/workshop.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <utility>

#include "system/tillbox/names.h"

bool exists(const std::string& path) {
  struct stat status;
  return lstat(path.c_str(), &status) == 0;
}

int rename_new(const std::string& path, const std::string& destination) {
  if (renameat2(AT_FDCWD, path.c_str(), AT_FDCWD, destination.c_str(), RENAME_NOREPLACE) == 0)
    return 0;
  if (errno != EINVAL) return errno;
  // Some file systems don't know the flag.
  if (exists(destination)) return EEXIST;
  // `errno` is from the `lstat` in `exists`: with ENOENT the name is free, but with EACCES, say,
  // that isn't known.
  if (errno != ENOENT) return errno;
  return rename(path.c_str(), destination.c_str()) == 0 ? 0 : errno;
}

std::string workshop_folder(const std::string& source_folder, const std::string& destination) {
  struct stat source = {};
  stat(source_folder.c_str(), &source);
  return join_names(directory_name(destination), ".moving-" + std::to_string(source.st_dev) + '-' +
                                                     std::to_string(source.st_ino));
}

int Workshop::enter(bool makes) {
  struct stat status;
  do {
    if (makes && mkdir(folder_.c_str(), S_IRWXU) != 0 && errno != EEXIST) return errno;
    close(lock_);
    lock_ = open(folder_.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    if (lock_ < 0) return errno;
    if (flock(lock_, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
      close(std::exchange(lock_, -1));
      return EWOULDBLOCK;
    }
  } while (fstat(lock_, &status) == 0 && status.st_nlink == 0);  // the other one has removed it
  return 0;
}

int Workshop::leave() {
  if (lock_ < 0) return 0;
  // Removed while still locked, so that a run which has opened it meanwhile finds a link count of
  // 0 in `enter` and starts again.
  const int error = rmdir(folder_.c_str()) == 0 ? 0 : errno;
  close(std::exchange(lock_, -1));
  return error == ENOTEMPTY ? 0 : error;
}
