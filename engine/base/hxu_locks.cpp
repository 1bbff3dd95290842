/*
 * Sets up mutexes and timed waits for threads of different priority, with deadlines on the
 * monotonic clock.
 */
#include "base/hxu_locks.h"

void hxu_init_realtime_mutex(pthread_mutex_t* mutex) {
  pthread_mutexattr_t attributes;
  pthread_mutexattr_init(&attributes);
  pthread_mutexattr_setprotocol(&attributes, PTHREAD_PRIO_INHERIT);
  pthread_mutex_init(mutex, &attributes);
  pthread_mutexattr_destroy(&attributes);
}

timespec hxu_deadline(long seconds, long microseconds) {
  timespec time;
  clock_gettime(CLOCK_MONOTONIC, &time);
  // Carries into the seconds: 900000000 ns plus 1500000 us gives 1400000000 here, so the seconds
  // grow by 2 and 400000000 ns remain.
  const long nanoseconds = time.tv_nsec + microseconds % 1000000 * 1000;
  time.tv_sec += seconds + microseconds / 1000000 + nanoseconds / 1000000000;
  time.tv_nsec = nanoseconds % 1000000000;
  return time;
}

int hxu_pthread_timed_wait(pthread_mutex_t* mutex, pthread_cond_t* condition, long seconds) {
  // Taken before the lock, so time spent waiting for the mutex counts too.
  const timespec deadline = hxu_deadline(seconds);
  SCOPED_MUTEX_LOCK lock(mutex);
  return pthread_cond_clockwait(condition, mutex, CLOCK_MONOTONIC, &deadline);
}

int hxu_pthread_mutex_spinlock(pthread_mutex_t* mutex, int tries) {
  for (int i = 0; i < tries; i++) {
    const int result = pthread_mutex_trylock(mutex);
    // Only a busy mutex is worth another try; success and other errors go straight back.
    if (result != EBUSY) return result;
  }
  return pthread_mutex_lock(mutex);
}

std::string hxu_timed_wait_result_text(int result, const std::string& text) {
  if (result == 0) return text + " ok";
  return text + (result == ETIMEDOUT ? " failed; timeout" : " failed");
}
