#include "system/sealpipe/waiting.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <csignal>
#include <cstdlib>

#include "system/sealpipe/daemon.h"
#include "system/sealpipe/log.h"
#include "system/sealpipe/settings.h"

namespace {

int signal_ends[2];

void pass_on(int signal) {
  const int error = errno;
  const char byte = static_cast<char>(signal);
  (void)!write(signal_ends[1], &byte, 1);
  errno = error;
}

}  // namespace

void catch_signals() {
  if (pipe2(signal_ends, O_CLOEXEC | O_NONBLOCK) != 0) {
    log_errno("pipe");
    std::exit(1);
  }
  struct sigaction action = {};
  action.sa_handler = pass_on;
  for (const int signal : {SIGTERM, SIGQUIT, SIGINT, SIGHUP, SIGCHLD})
    sigaction(signal, &action, nullptr);
  std::signal(SIGPIPE, SIG_IGN);
}

int signal_pipe() { return signal_ends[0]; }

void take_signals() {
  char signals[16];
  const ssize_t count = read(signal_ends[0], signals, sizeof signals);
  for (ssize_t i = 0; i < count; ++i) {
    if (signals[i] == SIGCHLD) continue;
    write_log(LOG_ERR, "Received signal %d; terminating", signals[i]);
    end_process(3);
  }
}

int wait_ready(std::span<pollfd> descriptors, double seconds) {
  std::array<pollfd, 5> all;
  const size_t count = descriptors.size();
  for (;;) {
    std::copy(descriptors.begin(), descriptors.end(), all.begin());
    all[count] = {settings.listen ? -1 : signal_pipe(), POLLIN, 0};
    const int ready = poll(all.data(), count + 1, static_cast<int>(seconds * 1000));
    if (ready < 0 && errno == EINTR) continue;
    if (ready > 0 && all[count].revents) {
      take_signals();
      continue;
    }
    std::copy_n(all.begin(), count, descriptors.begin());
    return ready;
  }
}

int wait_ready(int descriptor, short events, double seconds) {
  pollfd wanted = {descriptor, events, 0};
  return wait_ready({&wanted, 1}, seconds);
}
