#include "basics/safe_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <utility>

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
  if (error_) return;
  for (int i = 0; descriptor_ < 0 && i < 100; i++) {
    path_ = target_ + ".new" + std::to_string(i);
    descriptor_ = open(path_.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    if (descriptor_ < 0 && errno != EEXIST) break;
  }
  if (descriptor_ < 0) {
    error_ = LastError();
    path_.clear();
    return;
  }
  // Only root can keep another owner; for everybody else the file is theirs anyway.
  struct stat old;
  if (stat(target_.c_str(), &old) == 0 &&
      (fchown(descriptor_, old.st_uid, old.st_gid) == 0 || errno == EPERM))
    fchmod(descriptor_, old.st_mode & 07777);
}

FileReplacement::~FileReplacement() {
  if (descriptor_ >= 0) close(descriptor_);
  if (!path_.empty()) unlink(path_.c_str());
}

std::error_code FileReplacement::Write(std::string_view content) {
  if (!error_) error_ = WriteAll(descriptor_, content);
  return error_;
}

std::error_code FileReplacement::Commit() {
  if (error_) return error_;
  if (fsync(descriptor_) != 0) return error_ = LastError();
  if (close(std::exchange(descriptor_, -1)) != 0) return error_ = LastError();
  if (rename(path_.c_str(), target_.c_str()) != 0) return error_ = LastError();
  path_.clear();
  return {};
}
