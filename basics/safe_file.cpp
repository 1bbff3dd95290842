#include "basics/safe_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>

namespace {

std::error_code LastError() { return {errno, std::generic_category()}; }

std::error_code WriteAll(int descriptor, std::string_view content) {
  while (!content.empty()) {
    const ssize_t written = write(descriptor, content.data(), content.size());
    if (written >= 0)
      content.remove_prefix(written);
    else if (errno != EINTR)
      return LastError();
  }
  return {};
}

/// A pipe or a terminal can't be replaced.
std::error_code WriteInPlace(const std::string& path, std::string_view content) {
  const int descriptor = open(path.c_str(), O_WRONLY | O_CLOEXEC);
  if (descriptor < 0) return LastError();
  const std::error_code error = WriteAll(descriptor, content);
  if (close(descriptor) != 0 && !error) return LastError();
  return error;
}

/// Why the file there may not be replaced; the folder's rights alone would allow it.
std::error_code CheckOld(const std::string& path, mode_t mode) {
  if (S_ISDIR(mode)) return std::make_error_code(std::errc::is_a_directory);
  if (!S_ISREG(mode)) return std::make_error_code(std::errc::operation_not_supported);
  return access(path.c_str(), W_OK) == 0 ? std::error_code() : LastError();
}

/// A new file, or what a killed program has left of one. EWOULDBLOCK: it is somebody else's.
int OpenOwn(const std::string& path) {
  struct stat opened, present;
  const int descriptor = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0666);
  if (descriptor < 0) {
    const int error = errno;
    errno = lstat(path.c_str(), &present) == 0 ? EWOULDBLOCK : error;
    return -1;
  }
  if (flock(descriptor, LOCK_EX | LOCK_NB) == 0 && fstat(descriptor, &opened) == 0) {
    // The one before may have put it in its target's place just now.
    if (stat(path.c_str(), &present) == 0 && present.st_ino == opened.st_ino &&
        ftruncate(descriptor, 0) == 0)
      return descriptor;
    errno = EWOULDBLOCK;
  }
  const int error = errno;
  close(descriptor);
  errno = error;
  return -1;
}

}  // namespace

std::error_code ReplaceFile(const std::string& path, std::string_view content) {
  struct stat old;
  if (stat(path.c_str(), &old) == 0 && !S_ISREG(old.st_mode)) return WriteInPlace(path, content);
  FileReplacement file(path);
  file.Write(content);
  return file.Commit();
}

FileReplacement::FileReplacement(const std::string& target) {
  target_ = std::filesystem::weakly_canonical(target, error_).string();
  struct stat old;
  const bool replaces = !error_ && stat(target_.c_str(), &old) == 0;
  if (replaces) error_ = CheckOld(target_, old.st_mode);
  for (int i = 0; !error_ && descriptor_ < 0; i++) {
    path_ = target_ + ".new" + std::to_string(i);
    descriptor_ = OpenOwn(path_);
    if (descriptor_ < 0 && errno != EWOULDBLOCK) error_ = LastError();
  }
  if (error_) {
    path_.clear();
    return;
  }
  // Only root can keep another owner, but every member can keep the group that shares the file.
  if (replaces && (fchown(descriptor_, old.st_uid, old.st_gid) == 0 ||
                   fchown(descriptor_, -1, old.st_gid) == 0 || errno == EPERM))
    fchmod(descriptor_, old.st_mode & 07777);
}

FileReplacement::~FileReplacement() {
  if (!path_.empty()) unlink(path_.c_str());
  if (descriptor_ >= 0) close(descriptor_);
}

std::error_code FileReplacement::Write(std::string_view content) {
  if (!error_) error_ = WriteAll(descriptor_, content);
  return error_;
}

std::error_code FileReplacement::Commit() {
  if (error_) return error_;
  if (fsync(descriptor_) != 0) return error_ = LastError();
  // While it is still open, and so still ours.
  if (rename(path_.c_str(), target_.c_str()) != 0) return error_ = LastError();
  path_.clear();
  return {};
}
