#pragma once

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>

/// A process of its own that runs `body` and ends with its answer (0 to 255).
class Child {
 public:
  explicit Child(const std::function<int()>& body) : pid_(fork()) {
    if (pid_ == 0) {
      _exit(body());
    }
  }
  ~Child() { Kill(); }

  /// The body's answer, or -1 when the process did not end by itself.
  int Wait() {
    int status = 0;
    waitpid(pid_, &status, 0);
    pid_ = 0;
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  }

  void Kill() {
    if (pid_ > 0) {
      kill(pid_, SIGKILL);
      Wait();
    }
  }

 private:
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
