#pragma once

#include <atomic>

/// A value that one thread writes while others read it: they see it whole, in no particular order
/// with other values. It is used like a plain T.
template <typename T>
class Relaxed {
 public:
  Relaxed(T value = {}) : value_(value) {}
  Relaxed(const Relaxed& other) : value_(T(other)) {}
  Relaxed& operator=(const Relaxed& other) { return *this = T(other); }

  operator T() const { return value_.load(std::memory_order_relaxed); }
  Relaxed& operator=(T value) {
    value_.store(value, std::memory_order_relaxed);
    return *this;
  }
  /// For the one thread that writes.
  Relaxed& operator+=(T delta) { return *this = *this + delta; }

 private:
  std::atomic<T> value_;
};
