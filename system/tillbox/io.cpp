/*
 * Wraps system calls whose bare results are easily misread: short writes, cut link texts, and a
 * null that means either end or error. The functions don't depend on each other and keep no state,
 * but most report failures through errno, so its value is cleared or saved where another call
 * could blur it.
 */
#include "system/tillbox/io.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <memory>

int safe_open(const std::string& name, int flags, mode_t mode) {
  const int descriptor = open(name.c_str(), flags, mode);
  if (descriptor < 0 || descriptor > STDERR_FILENO) return descriptor;
  // Asks for the lowest free descriptor from 3 upwards.
  const int higher = fcntl(descriptor, F_DUPFD, STDERR_FILENO + 1);
  // `close` may change errno, and the caller needs the one from `fcntl`.
  const int error = errno;
  close(descriptor);
  errno = error;
  return higher;
}

size_t full_write(int descriptor, std::string_view data) {
  constexpr size_t MOST = 0x7FFFE000;  // some systems refuse to write more at once
  size_t total = 0;
  while (total < data.size()) {
    const size_t size = std::min(data.size() - total, MOST);
    const ssize_t written = write(descriptor, data.data() + total, size);
    if (written < 0 && errno == EINTR) continue;
    // A write of nothing sets no errno and would repeat for ever, so it is reported as a full
    // disk.
    if (written == 0) errno = ENOSPC;
    if (written <= 0) break;
    total += written;
  }
  return total;
}

std::optional<std::string> read_link(const std::string& name) {
  std::string text(128, '\0');
  for (;;) {
    const ssize_t length = readlink(name.c_str(), text.data(), text.size());
    if (length < 0) return {};
    // A text that fills the buffer may have been cut, so it is read again with twice the room: 128
    // bytes need the buffer of 256.
    if (static_cast<size_t>(length) < text.size()) {
      text.resize(length);
      return text;
    }
    text.resize(text.size() * 2);
  }
}

std::optional<std::vector<std::string>> read_directory(const std::string& name) {
  const std::unique_ptr<DIR, int (*)(DIR*)> directory(opendir(name.c_str()), closedir);
  if (!directory) return {};
  std::vector<std::string> names;
  errno = 0;
  while (const dirent* entry = readdir(directory.get())) {
    const std::string_view text = entry->d_name;
    if (text != "." && text != "..") names.emplace_back(text);
    // `readdir` answers null at the end and on errors alike. Only errno tells them apart, and
    // storing the name may have changed it.
    errno = 0;
  }
  if (errno != 0) return {};
  return names;
}

int set_times(int descriptor, const char* name, const timespec* times) {
  timeval values[2];
  if (times) {
    // Cuts off what is below a microsecond: 1999 nanoseconds become 1 microsecond.
    for (int i = 0; i < 2; ++i) TIMESPEC_TO_TIMEVAL(&values[i], &times[i]);
  }
  const timeval* const chosen = times ? values : nullptr;
  if (descriptor >= 0 && futimes(descriptor, chosen) == 0) return 0;
  if (name) return utimes(name, chosen);
  if (descriptor < 0) errno = EBADF;
  return -1;
}

bool read_yes() {
  std::string line;
  // `c` is an int to keep EOF apart from every byte. At the end of input the line is empty, which
  // is no yes.
  for (int c; (c = std::getchar()) != EOF && c != '\n';) line += static_cast<char>(c);
  return rpmatch(line.c_str()) == 1;
}
