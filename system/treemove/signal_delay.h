// Work that a signal must not break off.
#pragma once

#include <csignal>

constexpr int ENDING_SIGNALS[] = {SIGHUP, SIGINT, SIGPIPE, SIGQUIT, SIGTERM};

/// While it exists, the signals that end this program wait.
class SignalDelay {
 public:
  SignalDelay() {
    sigset_t signals;
    sigemptyset(&signals);
    for (const int signal : ENDING_SIGNALS) sigaddset(&signals, signal);
    sigprocmask(SIG_BLOCK, &signals, &mask_);
  }
  ~SignalDelay() { sigprocmask(SIG_SETMASK, &mask_, nullptr); }
  SignalDelay(const SignalDelay&) = delete;
  SignalDelay& operator=(const SignalDelay&) = delete;

 private:
  sigset_t mask_;
};
