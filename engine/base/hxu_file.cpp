/*
 * Replaces a file's content as a whole: the new text goes into a new file in the same directory,
 * and rename() puts it in the old one's place.
 */
#include "base/hxu_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>

namespace {

// Call it right after the failure, before another call changes errno.
std::error_code LastError() { return {errno, std::generic_category()}; }

std::error_code WriteAndClose(int fd, std::string_view content, bool sync) {
  std::error_code error;
  while (!content.empty() && !error) {
    // write() may take only a part; the loop sends the rest, and tries again after an interrupt.
    const ssize_t written = write(fd, content.data(), content.size());
    if (written >= 0)
      content.remove_prefix(written);
    else if (errno != EINTR)
      error = LastError();
  }
  if (!error && sync && fsync(fd) != 0) error = LastError();
  // close() can report a late write error, but an earlier error takes precedence.
  if (close(fd) != 0 && !error) error = LastError();
  return error;
}

}  // namespace

std::error_code hxu_replace_file(const std::string& path, std::string_view content) {
  std::error_code error;
  // Without resolving links, rename() would replace the link instead of its target. The file
  // itself needn't exist yet.
  const std::string target = std::filesystem::weakly_canonical(path, error).string();
  if (error) return error;

  struct stat old;
  const bool exists = stat(target.c_str(), &old) == 0;
  if (exists && !S_ISREG(old.st_mode)) {  // a pipe or a terminal
    const int fd = open(target.c_str(), O_WRONLY | O_CLOEXEC);
    return fd < 0 ? LastError() : WriteAndClose(fd, content, false);
  }

  std::string beside;
  int fd = -1;
  for (int i = 0; fd < 0 && i < 100; i++) {
    beside = target + ".new" + std::to_string(i);
    // O_EXCL keeps a file that already has this name untouched; the loop goes on to the next
    // number.
    fd = open(beside.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    if (fd < 0 && errno != EEXIST) break;
  }
  if (fd < 0) return LastError();
  // Only root can keep another owner; for everybody else the file is theirs anyway.
  if (exists && (fchown(fd, old.st_uid, old.st_gid) == 0 || errno == EPERM))
    fchmod(fd, old.st_mode & 07777);
  error = WriteAndClose(fd, content, true);
  if (!error && rename(beside.c_str(), target.c_str()) != 0) error = LastError();
  if (error) unlink(beside.c_str());
  return error;
}
