/*
 * Holds signals back by blocking them in the process's mask; the destructor restores the mask that
 * the constructor saved, so those that arrived meanwhile act there.
 */
#include "system/blocksettle/signals.h"

#include <cstdio>
#include <initializer_list>

Signals::Signals() {
  sigprocmask(SIG_SETMASK, nullptr, &mask_before_);
  sigemptyset(&set_);
}

Signals::~Signals() {
  std::fflush(nullptr);  // one of them may end the program right here
  sigprocmask(SIG_SETMASK, &mask_before_, nullptr);
}

void Signals::hold() {
  sigfillset(&set_);
  for (const int harmless : {SIGCHLD, SIGCONT, SIGTSTP, SIGTTIN, SIGTTOU, SIGURG, SIGWINCH})
    sigdelset(&set_, harmless);
  // A blocked signal can stay pending even though it is ignored, and is_waiting() would then
  // report it for nothing.
  for (int signal = 1; signal <= SIGRTMAX; ++signal) {
    struct sigaction action;
    if (sigaction(signal, nullptr, &action) == 0 && action.sa_handler == SIG_IGN)
      sigdelset(&set_, signal);
  }
  sigprocmask(SIG_BLOCK, &set_, nullptr);
}

bool Signals::is_waiting() const {
  sigset_t waiting;
  sigpending(&waiting);
  sigandset(&waiting, &waiting, &set_);
  return !sigisemptyset(&waiting);
}
