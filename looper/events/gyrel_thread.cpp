/*
 * Runs a stored function in a POSIX thread, and builds on that a worker that sleeps until its
 * count of wake-ups changes and then works once.
 */
#include "looper/events/gyrel_thread.h"

#include <cstdio>
#include <utility>

namespace {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr size_t kStackFactor = 16;  // sanitizers make frames larger
#else
constexpr size_t kStackFactor = 1;
#endif

}  // namespace

bool Thread::Start(const char* module, size_t stacksize, std::function<void()> run) {
  std::printf("%s: Stacksize: %zu.\n", module, stacksize);
  run_ = std::move(run);
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, stacksize * kStackFactor);
  const auto body = [](void* self) -> void* {
    static_cast<Thread*>(self)->run_();
    return nullptr;
  };
  started_ = pthread_create(&thread_, &attributes, body, this) == 0;
  pthread_attr_destroy(&attributes);
  return started_;
}

void Thread::Join() {
  if (std::exchange(started_, false)) pthread_join(thread_, nullptr);
}

bool Worker::Start(const char* module, size_t stacksize, std::function<void()> work) {
  return thread_.Start(module, stacksize, [this, work = std::move(work)] {
    uint32_t seen = 0;
    while (true) {
      wakeups_.wait(seen);
      // Read after the wait, so wake-ups that come together cost one round: if seen is 3 and two
      // more come during work, it becomes 5 and work runs once more.
      seen = wakeups_;
      if (stop_) return;
      work();
    }
  });
}

void Worker::WakeUp() {
  ++wakeups_;
  wakeups_.notify_one();
}

void Worker::Stop() {
  // Set before the wake-up, or the thread could wake, miss it and sleep on.
  stop_ = true;
  WakeUp();
  thread_.Join();
}
