// Small things that the engine's threads share state through.
#pragma once

#include <pthread.h>

#include <atomic>
#include <cerrno>
#include <cstdint>
#include <ctime>
#include <string>

#include "base/dbc.h"

/// Holds a mutex that it doesn't own for as long as it lives.
class SCOPED_MUTEX_LOCK {
 public:
  explicit SCOPED_MUTEX_LOCK(pthread_mutex_t* lock) : lock_(lock) {
    if (pthread_mutex_lock(lock_) != 0)
      dbc_warn("DBC_CHECK", "pthread_mutex_lock(lock_repp) == 0", "hxu_locks.h", __LINE__);
  }
  ~SCOPED_MUTEX_LOCK() {
    if (pthread_mutex_unlock(lock_) != 0)
      dbc_warn("DBC_CHECK", "pthread_mutex_unlock(lock_repp) == 0", "hxu_locks.h", __LINE__);
  }
  SCOPED_MUTEX_LOCK(const SCOPED_MUTEX_LOCK&) = delete;
  SCOPED_MUTEX_LOCK& operator=(const SCOPED_MUTEX_LOCK&) = delete;

 private:
  pthread_mutex_t* const lock_;
};

/// A flag or counter that one thread writes and others poll. What was written before `set` is
/// seen by whoever gets that value.
class ATOMIC_INTEGER {
 public:
  explicit ATOMIC_INTEGER(int32_t value = 0) : value_(value) {}
  int32_t get() const { return value_.load(std::memory_order_acquire); }
  void set(int32_t value) { value_.store(value, std::memory_order_release); }

 private:
  std::atomic<int32_t> value_;
};

/// Makes a mutex whose holder inherits the priority of a real-time thread that waits for it.
void hxu_init_realtime_mutex(pthread_mutex_t* mutex);

/// The moment `seconds` and `microseconds` from now, for `pthread_cond_clockwait` with
/// CLOCK_MONOTONIC: steps of the time of day neither cut a wait short nor prolong it.
timespec hxu_deadline(long seconds, long microseconds = 0);

/// Locks the mutex, waits once on the condition, unlocks. Answers 0 when signalled (also when
/// woken for no reason), ETIMEDOUT when the time has passed, else another error.
int hxu_pthread_timed_wait(pthread_mutex_t* mutex, pthread_cond_t* condition, long seconds);

/// Waits until `done()` is true, which is asked under the mutex: a signal given before the wait
/// begins isn't missed. Answers 0 when it is true, else ETIMEDOUT or another error.
template <typename Done>
int hxu_pthread_timed_wait(pthread_mutex_t* mutex, pthread_cond_t* condition, long seconds,
                           Done done) {
  const timespec deadline = hxu_deadline(seconds);
  SCOPED_MUTEX_LOCK lock(mutex);
  int result = 0;
  while (!done()) {
    if (result != 0) return result;
    result = pthread_cond_clockwait(condition, mutex, CLOCK_MONOTONIC, &deadline);
  }
  return 0;
}

/// Tries the lock `tries` times before it blocks. Answers 0 when the lock was taken.
int hxu_pthread_mutex_spinlock(pthread_mutex_t* mutex, int tries);

/// `text` followed by " ok", " failed; timeout" or " failed", for the log.
std::string hxu_timed_wait_result_text(int result, const std::string& text);
