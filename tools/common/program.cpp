/*
 * Lets signal handlers and the audio thread reach the main thread without a lock. They leave a
 * signal number or a report in shared variables and then write to `event`, on which
 * `wait_for_events` sleeps; once awake, it prints the reports and looks for a signal.
 */
#include "tools/common/program.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdio>

namespace {

constexpr unsigned LONGEST_END = 10;  // seconds

// Non-blocking, so that reading it after a timeout returns at once.
const int event = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
std::atomic<int> caught_signal = 0;

struct Report {
  void (*print)(int, int);
  int first, second;
};
std::array<Report, 256> reports;
// Both only grow, and their difference is the number of waiting reports: 300 and 44 mean that all
// 256 places are taken.
std::atomic<size_t> reported = 0, printed = 0;

void print_reports() {
  for (; printed != reported; ++printed) {
    const Report& report = reports[printed % reports.size()];
    report.print(report.first, report.second);
  }
}

}  // namespace

void fail(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::vfprintf(stderr, format, arguments);
  va_end(arguments);
  // `_exit` doesn't flush the streams itself.
  std::fflush(nullptr);
  _exit(1);
}

void try_print(int file, const char* format, ...) {
  pollfd out = {.fd = file, .events = POLLOUT, .revents = 0};
  if (poll(&out, 1, 0) != 1) return;
  va_list arguments;
  va_start(arguments, format);
  vdprintf(file, format, arguments);
  va_end(arguments);
}

void signal_setup(std::initializer_list<int> end_signals) {
  for (const int signal : {SIGHUP, SIGINT, SIGQUIT, SIGUSR1, SIGUSR2, SIGPIPE, SIGTERM}) {
    std::signal(signal, SIG_IGN);
  }
  std::signal(SIGALRM, SIG_DFL);
  struct sigaction action = {};
  action.sa_handler = [](int signal) {
    const int error = errno;
    // Only the first signal starts the alarm, so later ones can't put off the end.
    if (caught_signal.exchange(signal) == 0) alarm(LONGEST_END);
    wake_up();
    errno = error;
  };
  for (const int signal : end_signals) {
    // A terminal that is closed sends HUP twice.
    action.sa_flags = signal == SIGHUP ? SA_RESTART : SA_RESTART | SA_RESETHAND;
    sigaction(signal, &action, nullptr);
  }
}

bool wait_for_events(std::initializer_list<int> sources, int milliseconds) {
  std::vector<pollfd> inputs = {{.fd = event, .events = POLLIN, .revents = 0}};
  for (const int source : sources) inputs.push_back({.fd = source, .events = POLLIN, .revents = 0});
  poll(inputs.data(), inputs.size(), milliseconds);
  eventfd_t count;
  // Cleared before the reports are printed: a wake-up that comes meanwhile ends the next `poll` at
  // once.
  eventfd_read(event, &count);
  print_reports();
  return end_signal() == 0;
}

int end_signal() { return caught_signal; }

void wake_up() { eventfd_write(event, 1); }

void report(void (*print)(int, int), int first, int second) {
  if (reported - printed < reports.size()) {
    reports[reported % reports.size()] = {print, first, second};
    // Counted only once the entry is complete, since the main thread may read it from here on.
    ++reported;
  }
  wake_up();
}
