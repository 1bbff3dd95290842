// Load for trying out a real-time watchdog: a process with real-time priority that keeps its
// processor to itself for some 20 seconds.

#include <pthread.h>
#include <sched.h>
#include <unistd.h>

#include <cstdint>
#include <cstdio>

int main() {
  sched_param priority = {};
  priority.sched_priority = 1;
  pthread_setschedparam(pthread_self(), SCHED_FIFO, &priority);
  priority.sched_priority = sched_get_priority_min(SCHED_FIFO);
  if (sched_setscheduler(0, SCHED_FIFO, &priority) != 0) {
    std::fputs(
        "Rtguard: Unable to set SCHED_FIFO realtime priority for the watchdog thread. Exiting.\n",
        stderr);
    return 0;
  }
  std::printf("My pid is %d\n", getpid());
  std::fflush(stdout);
  sleep(1);
  volatile uint64_t count = 0;  // in memory, so that the compiler keeps the loop
  while (count < 10'000'000'000) count = count + 1;
}
