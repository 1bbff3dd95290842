#pragma once

#include <immintrin.h>

#include <atomic>
#include <csetjmp>
#include <csignal>

/// Runs work that may get a signal for what it does, such as SIGFPE for a division by zero. The
/// signal ends that work, not the program; other code gets it as before. The handler comes with the
/// first guard for SIGNAL and stays: make one before the audio thread needs it.
template <int SIGNAL>
class SIGNAL_GUARD {
 public:
  SIGNAL_GUARD() { [[maybe_unused]] static const bool is_installed = install(); }

  /// Answers whether the work came to its end. Nothing is cleaned up behind work that did not.
  template <typename WORK>
  bool run(const WORK& work) const {
    const unsigned float_mode = _mm_getcsr();
    sigjmp_buf place;
    place_ = &place;
    const bool is_possible = sigsetjmp(place, 0) == 0;
    std::atomic_signal_fence(std::memory_order_seq_cst);
    if (is_possible)
      work();
    else
      _mm_setcsr(float_mode);  // handlers begin with the usual one
    std::atomic_signal_fence(std::memory_order_seq_cst);
    place_ = nullptr;
    return is_possible;
  }

 private:
  static void handle(int) {
    if (place_ != nullptr) siglongjmp(*place_, 1);
    sigaction(SIGNAL, &others_, nullptr);  // which gets the same signal again
  }

  static bool install() {
    struct sigaction ours = {};
    ours.sa_handler = handle;
    ours.sa_flags = SA_NODEFER;  // it doesn't return
    return sigaction(SIGNAL, &ours, &others_) == 0;
  }

  static inline thread_local constinit sigjmp_buf* place_ = nullptr;
  static inline struct sigaction others_;
};
