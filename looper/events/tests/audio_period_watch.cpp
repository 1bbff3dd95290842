/*
 * Defines C library functions for heap, mutex, sleep, output and system calls anew, so that calls
 * to them pass through here first. Inside an AudioPeriod they raise a count that belongs to the
 * thread, then the library does the real work. AudioPeriodFaults hands out that count and sets it
 * back to 0.
 */
#include "looper/events/tests/audio_period_watch.h"

#include <dlfcn.h>
#include <linux/futex.h>
#include <pthread.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cstdarg>
#include <cstddef>
#include <cstdio>
#include <ctime>
#include <utility>

#include "looper/events/gyrel_mem.h"

static thread_local int faults = 0;

int AudioPeriodFaults() { return std::exchange(faults, 0); }

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

static void CountFault() {
  if (AudioPeriod::Here()) ++faults;
}

/// The function that ours hides. It is kept without a guard: two threads that came at once would
/// wait for each other by the very functions below, without end.
template <typename Function>
static Function Find(std::atomic<Function>& hidden, const char* name) {
  if (!hidden) hidden = reinterpret_cast<Function>(dlsym(RTLD_NEXT, name));
  return hidden;
}

extern "C" {

// The heap is reached by glibc's own names and not by Find: dlsym may allocate, and would come
// back here.
void* __libc_malloc(size_t size);
void* __libc_calloc(size_t count, size_t size);
void* __libc_realloc(void* memory, size_t size);
void __libc_free(void* memory);

void* malloc(size_t size) {
  CountFault();
  return __libc_malloc(size);
}
void* calloc(size_t count, size_t size) {
  CountFault();
  return __libc_calloc(count, size);
}
void* realloc(void* memory, size_t size) {
  CountFault();
  return __libc_realloc(memory, size);
}
void free(void* memory) {
  CountFault();
  __libc_free(memory);
}

int pthread_mutex_lock(pthread_mutex_t* mutex) {
  // The constant nullptr is what lets this static do without a guard.
  static std::atomic<int (*)(pthread_mutex_t*)> hidden = nullptr;
  CountFault();
  return Find(hidden, "pthread_mutex_lock")(mutex);
}
int nanosleep(const timespec* time, timespec* rest) {
  static std::atomic<int (*)(const timespec*, timespec*)> hidden = nullptr;
  CountFault();
  return Find(hidden, "nanosleep")(time, rest);
}
int puts(const char* text) {
  static std::atomic<int (*)(const char*)> hidden = nullptr;
  CountFault();
  return Find(hidden, "puts")(text);
}
int printf(const char* format, ...) {
  CountFault();
  va_list list;
  va_start(list, format);
  // Variable arguments can't be handed on to another printf, but vprintf takes them as a list.
  const int length = std::vprintf(format, list);
  va_end(list);
  return length;
}

/// The standard library waits and wakes by it.
long syscall(long number, ...) {
  static std::atomic<long (*)(long, ...)> hidden = nullptr;
  va_list list;
  va_start(list, number);
  long arguments[6];
  for (long& argument : arguments) argument = va_arg(list, long);
  va_end(list);
  // The mask drops flags such as the private one: 129 becomes 1, which is FUTEX_WAKE. Waking
  // doesn't block, so Worker::WakeUp is allowed in an audio period, while a futex wait counts as a
  // fault.
  const bool wakes = number == SYS_futex && (arguments[1] & FUTEX_CMD_MASK) == FUTEX_WAKE;
  if (!wakes) CountFault();
  return Find(hidden, "syscall")(number, arguments[0], arguments[1], arguments[2], arguments[3],
                                 arguments[4], arguments[5]);
}

}  // extern "C"

#endif
