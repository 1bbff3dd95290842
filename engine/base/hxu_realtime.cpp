/*
 * Finds out what real-time rights the process has by using them briefly and undoing that, and
 * wraps calls for scheduling, signals, sleep and time.
 */
#include "base/hxu_realtime.h"

#include <pthread.h>
#include <sched.h>
#include <sys/mman.h>
#include <sys/time.h>

#include <csignal>
#include <cstdio>
#include <ctime>

bool hxu_can_lock_memory() {
  // The static keeps the first answer, so munlockall() runs at most once from here.
  static const bool can = mlockall(MCL_CURRENT) == 0 && munlockall() == 0;
  return can;
}

bool hxu_can_use_sched_fifo() { return hxu_can_use_sched_policy(SCHED_FIFO); }
bool hxu_can_use_sched_rr() { return hxu_can_use_sched_policy(SCHED_RR); }

bool hxu_can_use_sched_policy(int policy) {
  sched_param old_parameters;
  const int old_policy = sched_getscheduler(0);
  if (old_policy < 0 || sched_getparam(0, &old_parameters) != 0) return false;
  sched_param highest{};
  // The test uses the highest priority, so a process that is limited to lower ones gets false.
  highest.sched_priority = sched_get_priority_max(policy);
  if (sched_setscheduler(0, policy, &highest) != 0) return false;
  sched_setscheduler(0, old_policy, &old_parameters);
  return true;
}

int hxu_set_current_thread_scheduling(int policy, int priority) {
  sched_param parameters{};
  parameters.sched_priority = priority;
  return pthread_setschedparam(pthread_self(), policy, &parameters);
}

void hxu_leave_interrupts() {
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGINT);
  // Adds SIGINT to the thread's mask and leaves other signals alone. Threads that this one creates
  // later inherit the mask.
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

void hxu_sleep(long seconds, long nanoseconds) {
  const timespec time{seconds, nanoseconds};
  nanosleep(&time, nullptr);
}

void hxu_print_timestamp() {
  timeval now;
  gettimeofday(&now, nullptr);
  // Set on the first call only, which therefore reports a delta of 0.
  static timeval last = now;
  const long delta = (now.tv_sec - last.tv_sec) * 1000000 + now.tv_usec - last.tv_usec;
  last = now;
  std::fprintf(stderr, "(timestamp) %ldsec, %ldmsec. Delta %ldmsec.\n", now.tv_sec, now.tv_usec,
               delta);
}
