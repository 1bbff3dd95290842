#pragma once

#include <atomic>

/// A value that one thread writes while others read it: they see it whole, in no particular order
/// with other values. It is used like a plain T.
template <typename T>
class RELAXED {
 public:
  RELAXED(T value = {}) : value_(value) {}
  RELAXED(const RELAXED& other) : value_(T(other)) {}
  RELAXED& operator=(const RELAXED& other) { return *this = T(other); }

  operator T() const { return value_.load(std::memory_order_relaxed); }
  RELAXED& operator=(T value) {
    value_.store(value, std::memory_order_relaxed);
    return *this;
  }
  /// For the one thread that writes.
  RELAXED& operator+=(T delta) { return *this = *this + delta; }

 private:
  std::atomic<T> value_;
};
