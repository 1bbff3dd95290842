/*
 * Maps the letter that /proc shows for a thread to one of three answers, with Runs wherever the
 * letter can't be had.
 */
#include "core/thread_state.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>

ThreadState GetThreadState(int process, int thread) {
  char text[256];
  snprintf(text, sizeof text, "/proc/%d/task/%d/stat", process, thread);
  const int file = open(text, O_RDONLY | O_CLOEXEC);
  if (file < 0) {
    return errno == ENOENT ? ThreadState::Ended : ThreadState::Runs;
  }
  const ssize_t size = read(file, text, sizeof text - 1);
  // The call to close may change errno.
  const int error = errno;
  close(file);
  if (size < 0) {
    return error == ESRCH ? ThreadState::Ended : ThreadState::Runs;
  }
  text[size] = 0;
  // The state follows the name, which may hold anything.
  const char* const name_end = strrchr(text, ')');
  // The letter comes two places after the bracket: in "7 (a) b) T 1" it is the T.
  switch (name_end ? name_end[2] : 0) {
    case 'T':
    case 't':
      return ThreadState::Stopped;
    case 'Z':
    case 'X':
      return ThreadState::Ended;
    default:
      return ThreadState::Runs;
  }
}
