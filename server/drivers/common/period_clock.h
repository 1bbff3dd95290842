#pragma once

#include <jack/types.h>

#include <cstdint>

/// Wakes its caller once a period by the machine's clock. Each wake-up is computed from the start,
/// in whole numbers, so it does not drift.
class PeriodClock {
 public:
  void Start(jack_nframes_t frames, jack_nframes_t rate);

  /// Sleeps until the next period begins. False when the caller or its wake-up came too late for
  /// that: the clock starts anew then, with a period that begins now.
  bool Wait();

 private:
  using Nanoseconds = int64_t;

  Nanoseconds PeriodStart(int64_t period) const;

  int64_t fFrames = 1, fRate = 1;
  Nanoseconds fStart = 0;
  int64_t fPeriod = 0;
};
