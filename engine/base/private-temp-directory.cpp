/*
 * Makes a directory that only its owner can enter, and finds unused file names in it.
 * `create_directory` decides whether the directory is valid; until it is, `new_file_name` gives
 * empty text. Removal uses rmdir, which fails on a directory that still holds files.
 */
#include "base/private-temp-directory.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

PRIVATE_TEMP_DIRECTORY::~PRIVATE_TEMP_DIRECTORY() {
  if (valid_) remove_directory();
}

std::string PRIVATE_TEMP_DIRECTORY::base_directory() const {
  if (!base_.empty()) return base_;
  // A program that runs with more rights than its caller has must not trust the environment.
  if (getuid() == geteuid() && getgid() == getegid()) {
    for (const char* name : {"TMPDIR", "TMP"})
      if (const char* path = std::getenv(name)) return path;
  }
  return "/tmp";
}

void PRIVATE_TEMP_DIRECTORY::create_directory(const std::string& name) {
  if (valid_) remove_directory();
  path_ = base_directory() + "/" + name;
  if (mkdir(path_.c_str(), 0700) != 0 && errno != EEXIST) return;
  struct stat entry;
  // The directory may have been there before, so it's examined in any case. lstat doesn't follow a
  // symbolic link, so a link fails the directory test. Mode 0755 leaves 0055 under the mask and is
  // refused.
  valid_ = lstat(path_.c_str(), &entry) == 0 && S_ISDIR(entry.st_mode) &&
           entry.st_uid == geteuid() && (entry.st_mode & 0077) == 0;
  if (!valid_) rmdir(path_.c_str());
}

void PRIVATE_TEMP_DIRECTORY::remove_directory() {
  rmdir(path_.c_str());
  valid_ = false;
}

std::string PRIVATE_TEMP_DIRECTORY::new_file_name(const std::string& prefix,
                                                  const std::string& suffix) {
  if (!valid_) return "";
  const std::string stem = path_ + "/" + prefix + "-" + std::to_string(getpid()) + "-";
  for (int tries = 0; tries < 512; tries++) {
    std::string name = stem + std::to_string(counter_) + suffix;
    // The counter lives on between calls, so the next search starts behind the last name. After
    // 513 it returns to 1.
    counter_ = counter_ > 512 ? 1 : counter_ + 1;
    struct stat entry;
    if (lstat(name.c_str(), &entry) != 0 && errno == ENOENT) return name;
  }
  return "";
}
