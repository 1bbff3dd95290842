// The looper's own threads, and what they get their work by.
#pragma once

#include <pthread.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>

/// A thread with a small stack, since all of the process's memory is locked.
class Thread {
 public:
  Thread() = default;
  ~Thread() { Join(); }
  Thread(const Thread&) = delete;
  Thread& operator=(const Thread&) = delete;

  /// Prints "MODULE: Stacksize: N." first. False when the system gives no thread.
  [[nodiscard]] bool Start(const char* module, size_t stacksize, std::function<void()> run);
  /// Waits for its end; at once when there is none.
  void Join();

 private:
  std::function<void()> run_;
  pthread_t thread_{};
  bool started_ = false;
};

/// A thread that works each time it is woken.
class Worker {
 public:
  ~Worker() { Stop(); }

  /// See Thread::Start.
  [[nodiscard]] bool Start(const char* module, size_t stacksize, std::function<void()> work);
  /// Any thread, never waits. `work` begins at least once after this.
  void WakeUp();
  /// Waits until it rests, then ends it: what it was woken for since isn't done.
  void Stop();

 private:
  std::atomic<uint32_t> wakeups_ = 0;
  std::atomic<bool> stop_ = false;
  Thread thread_;
};

/// Objects on their way to the thread that takes them all, linked by their member `next`. It owns
/// none.
template <typename T, T* T::*next>
class Inbox {
 public:
  /// Any thread, never waits.
  void Push(T* object) {
    object->*next = newest_.load(std::memory_order_relaxed);
    while (!newest_.compare_exchange_weak(object->*next, object, std::memory_order_release,
                                          std::memory_order_relaxed)) {
    }
  }

  /// The oldest, with the later ones linked to it in their order. Null when there is none.
  T* TakeAll() {
    T* oldest = nullptr;
    for (T* object = newest_.exchange(nullptr, std::memory_order_acquire); object;) {
      T* const before = object->*next;
      object->*next = oldest;
      oldest = object;
      object = before;
    }
    return oldest;
  }

 private:
  std::atomic<T*> newest_ = nullptr;
};
