// The clock, waits and timers. Time is the machine's own: it stands still while code runs, and
// moves with each access to a device and with each wait.
#pragma once

#include <cstdint>

#include "drivers/kern/place.h"

namespace kern {

constexpr uint32_t TICKS_PER_SECOND = 1000;

/// Ticks since the machine was started; wraps.
uint32_t ticks();

/// Whether tick `a` comes after `b`, also across the wrap.
constexpr bool is_after(uint32_t a, uint32_t b) { return static_cast<int32_t>(b - a) < 0; }

/// Busy waits, allowed everywhere.
void delay_microseconds(uint32_t microseconds);
void delay_milliseconds(uint32_t milliseconds);

/// Processes only, without a spin lock.
void sleep_milliseconds(uint32_t milliseconds, Place place = Place::current());
/// Lets others run.
void yield(Place place = Place::current());

/// Calls a function once, like an interrupt handler: it may not sleep.
class Timer {
 public:
  using Function = void (*)(void* context);
  constexpr Timer() = default;
  Timer(const Timer&) = delete;
  Timer& operator=(const Timer&) = delete;

  /// Before `start`.
  void set_up(Function function, void* context) {
    function_ = function;
    context_ = context;
  }
  /// At that tick; moves it when it runs already.
  void start(uint32_t tick, Place place = Place::current());
  /// Answers whether it was running. Its function isn't called any more, nor is it in the middle.
  bool stop();
  bool is_running() const { return running_; }

 private:
  friend struct Clock;
  Function function_ = nullptr;
  void* context_ = nullptr;
  uint32_t tick_ = 0;
  bool running_ = false;
};

}  // namespace kern
