#pragma once

#include <immintrin.h>
#include <unistd.h>

#include <atomic>
#include <csetjmp>
#include <csignal>
#include <ctime>

/// Runs work that may get a signal for what it does, such as SIGFPE for a division by zero. The
/// signal ends that work, not the program; other code gets it as before. The handler comes with a
/// guard and stays: make one before the audio thread needs it.
template <int SIGNAL>
class SignalGuard {
 public:
  SignalGuard() { TakeSignal(); }

  /// Takes SIGNAL back from whoever took it since, such as a plug-in that has just started: its
  /// handler would end the program when another one fails.
  void TakeSignal() const {
    struct sigaction before;
    if (SetHandler(SIGNAL, EndWork, &before) && before.sa_handler != EndWork) others_ = before;
  }

  /// From now on, work for which this thread has computed for seconds is ended, too: it would never
  /// end by itself. In one program only guards for the same SIGNAL may watch.
  void WatchTime() const { thread_local const Timer timer; }

  /// Answers whether the work came to its end. Nothing is cleaned up behind work that did not.
  template <typename Work>
  bool Run(const Work& work) const {
    const unsigned float_mode = _mm_getcsr();
    sigjmp_buf place;
    place_ = &place;
    timer_signals_ = 0;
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

  /// Whether this thread's last work was ended for its time.
  bool WasEndless() const { return timer_signals_ >= 2; }

 private:
  /// Sends its thread a signal each time that this has computed for two seconds. Not SIGNAL, which
  /// plug-ins may take for themselves: their handler would end the program.
  class Timer {
   public:
    Timer() {
      const int signal = SIGRTMAX - 1;
      SetHandler(signal, EndEndlessWork);
      sigevent event = {};
      event.sigev_notify = SIGEV_THREAD_ID;
      event.sigev_signo = signal;
      event._sigev_un._tid = gettid();
      const itimerspec seconds = {{2, 0}, {2, 0}};
      exists_ = timer_create(CLOCK_THREAD_CPUTIME_ID, &event, &timer_) == 0 &&
                timer_settime(timer_, 0, &seconds, nullptr) == 0;
    }
    ~Timer() {
      if (exists_) timer_delete(timer_);
    }
    Timer(const Timer&) = delete;
    Timer& operator=(const Timer&) = delete;

   private:
    timer_t timer_;
    bool exists_;
  };

  static void EndWork(int) {
    if (place_ != nullptr) siglongjmp(*place_, 1);
    sigaction(SIGNAL, &others_, nullptr);  // which gets the same signal again
  }

  // The first one may come at any moment, the second one only to work that goes on and on.
  static void EndEndlessWork(int) {
    if (place_ != nullptr && ++timer_signals_ == 2) siglongjmp(*place_, 1);
  }

  static bool SetHandler(int signal, void (*handler)(int), struct sigaction* old = nullptr) {
    struct sigaction action = {};
    action.sa_handler = handler;
    action.sa_flags = SA_RESTART | SA_NODEFER;  // it may not return
    return sigaction(signal, &action, old) == 0;
  }

  static inline thread_local constinit sigjmp_buf* place_ = nullptr;
  static inline thread_local constinit int timer_signals_ = 0;  ///< during this work
  static inline struct sigaction others_;
};
