/*
 * Predicts the driver's wake-ups and works out from them which frame plays at a given time.
 * Writers copy the current state, change the copy and hand it to Publish; readers take a
 * consistent copy and call FrameAt on that.
 */
#include "common/frame_timer.h"

#include <cmath>

jack_nframes_t JackTimer::FrameAt(jack_time_t now, jack_nframes_t buffer_size) const {
  if (!fInitialized) {
    return 0;
  }
  // Pause makes both times equal, so the period is 0 and the count stands still.
  const int64_t period = fNextWakeUp - fCurrentWakeup;
  if (period <= 0) {
    return fFrames;
  }
  // The wake-up is predicted, so `now` may come before it.
  const int64_t elapsed = now - fCurrentWakeup;
  // With 1000 frames, a period of 5000 and a buffer of 240, a time 500 early gives 1000 - 24 =
  // 976.
  return fFrames + static_cast<int64_t>(rint(double(buffer_size) * elapsed / period));
}

void JackFrameTimer::Pause(jack_time_t now, jack_nframes_t nframes) {
  if (fFirstWakeUp) {  // stopped again before it had a period
    return;
  }
  JackTimer timer = *ReadCurrentState();
  timer.fFrames += nframes;
  timer.fCurrentWakeup = timer.fNextWakeUp = now;
  Publish(timer);
}

void JackFrameTimer::IncFrameTime(jack_nframes_t nframes, jack_time_t callback_usecs,
                                  jack_time_t period_usecs) {
  JackTimer timer = *ReadCurrentState();
  timer.fCurrentCallback = callback_usecs;
  if (fFirstWakeUp) {
    fFirstWakeUp = false;
    timer.fNextWakeUp = callback_usecs + period_usecs;
    timer.fSecondOrderIntegrator = 0;
  } else {
    // The unsigned difference is made signed, so an early wake-up counts as negative.
    const float delta = static_cast<int64_t>(callback_usecs - timer.fNextWakeUp);
    timer.fCurrentWakeup = timer.fNextWakeUp;
    timer.fFrames += nframes;
    // From 0, a delta of 100 adds 0.5 here and moves the next wake-up by floor(0.01 * 100.5) = 1
    // beyond the period.
    timer.fSecondOrderIntegrator += 0.5f * timer.fFilterCoefficient * delta;
    timer.fNextWakeUp += period_usecs;
    timer.fNextWakeUp += static_cast<int64_t>(
        floorf(timer.fFilterCoefficient * (delta + timer.fSecondOrderIntegrator)));
    timer.fInitialized = true;
  }
  Publish(timer);
}

void JackFrameTimer::ResetFrameTime(jack_nframes_t frame_rate, jack_time_t callback_usecs,
                                    jack_time_t period_usecs) {
  if (fFirstWakeUp) {
    return;
  }
  JackTimer timer = *ReadCurrentState();
  const int64_t late = callback_usecs - timer.fNextWakeUp;
  if (late > 0) {
    // Rounds to the nearest frame: 1990 microseconds at 48000 are 95.52, so 96.
    timer.fFrames += (frame_rate * late + 500000) / 1000000;
  }
  timer.fCurrentWakeup = timer.fCurrentCallback = callback_usecs - period_usecs;
  // IncFrameTime with the same time then finds a delta of 0 and makes this the current wake-up.
  timer.fNextWakeUp = callback_usecs;
  timer.fSecondOrderIntegrator = 0;
  Publish(timer);
}

void JackFrameTimer::ReadFrameTime(JackTimer* timer) const {
  *timer = ReadConsistent([](const JackTimer& current) {
    JackTimer copy;
    CopyRecord(current, copy);
    return copy;
  });
}

void JackFrameTimer::Publish(const JackTimer& timer) {
  CopyRecord(timer, *WriteNextStateStart());
  WriteNextStateStop();
  TrySwitchState();
}
