#include "common/process.h"

#include <poll.h>
#include <signal.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>

bool ProcessLives(int process) {
  const int fd = static_cast<int>(syscall(SYS_pidfd_open, process, 0));
  if (fd < 0) {  // there is none, or a container forbids the call
    return process > 0 && (kill(process, 0) == 0 || errno == EPERM);
  }
  pollfd end = {.fd = fd, .events = POLLIN, .revents = 0};
  const bool lives = poll(&end, 1, 0) == 0;
  close(fd);
  return lives;
}
