#pragma once

#include <jack/types.h>

#include "common/atomic_state.h"

/// What the server knows about the present period. Times are microseconds of the monotonic clock.
struct JackTimer {
  jack_nframes_t fFrames = 0;        // counted up to the current wake-up
  jack_time_t fCurrentWakeup = 0;    // as it was predicted
  jack_time_t fCurrentCallback = 0;  // as it was
  jack_time_t fNextWakeUp = 0;       // predicted
  float fSecondOrderIntegrator = 0;
  bool fInitialized = false;  // the times above hold
  float fFilterCoefficient = 0.01f;

  /// The frame that plays at the time `now`; 0 before the first period.
  jack_nframes_t FrameAt(jack_time_t now, jack_nframes_t buffer_size) const;
};

/// Estimates how many frames have been played at any moment. Smoothes the jitter of the driver's
/// wake-ups. The driver's thread writes, everybody reads.
class JackFrameTimer : private JackAtomicState<JackTimer> {
 public:
  /// The next period starts the prediction anew; for a driver that was stopped.
  void InitFrameTime() { fFirstWakeUp = true; }
  /// For a driver that was stopped: its last period counts in full, then time stands still until
  /// the next one.
  void Pause(jack_time_t now, jack_nframes_t nframes);
  /// Once a period, with the time at which the driver woke.
  void IncFrameTime(jack_nframes_t nframes, jack_time_t callback_usecs, jack_time_t period_usecs);
  /// After lost sound, right before IncFrameTime with the same time: counts what was lost and
  /// starts the prediction anew.
  void ResetFrameTime(jack_nframes_t frame_rate, jack_time_t callback_usecs,
                      jack_time_t period_usecs);
  void ReadFrameTime(JackTimer* timer) const;

 private:
  void Publish(const JackTimer& timer);

  Shared<bool> fFirstWakeUp{true};
};
