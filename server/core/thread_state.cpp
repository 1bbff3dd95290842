#include "core/thread_state.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>

char GetThreadState(int process, int thread) {
  char text[256];
  snprintf(text, sizeof text, "/proc/%d/task/%d/stat", process, thread);
  const int file = open(text, O_RDONLY | O_CLOEXEC);
  if (file < 0) {
    return errno == ENOENT ? 'X' : 0;
  }
  const ssize_t size = read(file, text, sizeof text - 1);
  const int error = errno;
  close(file);
  if (size < 0) {
    return error == ESRCH ? 'X' : 0;
  }
  text[size] = 0;
  // The state follows the name, which may hold anything.
  const char* const name_end = strrchr(text, ')');
  return name_end ? name_end[2] : 0;
}
