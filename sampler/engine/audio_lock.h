#pragma once

#include <atomic>
#include <chrono>
#include <thread>

/// Guards what the audio thread uses and another thread replaces. The audio thread only calls
/// try_lock, and its unlock wakes nobody: neither can hold it up. The others wait in short sleeps,
/// so they load, allocate and free outside of the lock: inside, they take microseconds.
class AudioLock {
 public:
  bool try_lock() { return !held_.exchange(true, std::memory_order_acquire); }
  void lock() {
    while (!try_lock()) std::this_thread::sleep_for(std::chrono::microseconds(50));
  }
  void unlock() { held_.store(false, std::memory_order_release); }

 private:
  std::atomic<bool> held_ = false;
};
