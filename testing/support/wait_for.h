#pragma once

#include <unistd.h>

#include <chrono>

namespace house {

/// Waits for something that happens in another thread or process; false when it didn't within a
/// time that only a fault takes.
template <class Condition>
bool WaitFor(Condition condition) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
  while (!condition()) {
    if (std::chrono::steady_clock::now() > end) return false;
    usleep(1000);
  }
  return true;
}

}  // namespace house
