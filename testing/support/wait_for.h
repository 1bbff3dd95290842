#pragma once

#include <unistd.h>

namespace house {

/// Waits for something that happens in another thread or process; false when it didn't within a
/// time that only a fault takes.
template <class Condition>
bool WaitFor(Condition condition) {
  for (int i = 0; i < 60'000; i++) {
    if (condition()) {
      return true;
    }
    usleep(1000);
  }
  return false;
}

}  // namespace house
