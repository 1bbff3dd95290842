#pragma once

#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>
#include <type_traits>

namespace house {

/// Another process. It runs `body`, ends with its answer (0 to 255, or nothing for 0), and lives no
/// longer than this object.
class Process {
 public:
  template <class Body>
  explicit Process(const Body& body) : pid_(fork()) {
    if (pid_ < 0) {  // for kill() that number stands for everybody
      throw std::system_error(errno, std::generic_category(), "fork");
    }
    if (pid_ == 0) {
      prctl(PR_SET_PDEATHSIG, SIGKILL);
      signal(SIGHUP, SIG_DFL);  // the test itself may run under nohup
      _exit(Run(body));
    }
  }
  ~Process() { End(SIGKILL); }
  Process(const Process&) = delete;
  Process& operator=(const Process&) = delete;

  /// Does nothing after its end was waited for.
  void Signal(int signal) {
    if (pid_ > 0) kill(pid_, signal);
  }
  bool HasEnded() const {
    siginfo_t info = {};
    return waitid(P_PID, pid_, &info, WEXITED | WNOHANG | WNOWAIT) == 0 && info.si_pid == pid_;
  }
  /// Waits for its end; answers the body's answer, or -1 after a violent death.
  int Wait() {
    int status = 0;
    while (waitpid(pid_, &status, 0) < 0 && errno == EINTR) {
    }
    pid_ = 0;
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  }
  /// The same after a signal.
  int End(int signal) {
    if (pid_ == 0) return -1;
    Signal(signal);
    return Wait();
  }

 private:
  /// No exception may lead back into the parent's code.
  template <class Body>
  static int Run(const Body& body) noexcept {
    if constexpr (std::is_void_v<std::invoke_result_t<Body>>) {
      body();
      return 0;
    } else {
      return body();
    }
  }

  pid_t pid_;
};

/// Lets one process or thread wait until another says so.
class Gate {
 public:
  Gate() { (void)!pipe(ends_); }
  ~Gate() {
    close(ends_[0]);
    close(ends_[1]);
  }
  void Open() { (void)!write(ends_[1], "", 1); }
  void Wait() {
    char byte;
    (void)!read(ends_[0], &byte, 1);
  }

 private:
  int ends_[2];
};

}  // namespace house
