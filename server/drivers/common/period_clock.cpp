/*
 * Sleeps until absolute deadlines of the monotonic clock, so the time a caller spends between two
 * calls of Wait doesn't lengthen the period.
 */
#include "drivers/common/period_clock.h"

#include <cerrno>
#include <ctime>

namespace {

constexpr int64_t kSecond = 1'000'000'000;

int64_t Now() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec * kSecond + now.tv_nsec;
}

}  // namespace

void PeriodClock::Start(jack_nframes_t frames, jack_nframes_t rate) {
  fFrames = frames;
  fRate = rate;
  fPeriod = 0;
  fStart = Now();
}

bool PeriodClock::Wait() {
  fPeriod++;
  // A caller less than a period late is let through: its deadline has passed, so the sleep returns
  // at once.
  if (Now() <= PeriodStart(fPeriod + 1)) {
    const Nanoseconds time = PeriodStart(fPeriod);
    const timespec until = {time / kSecond, time % kSecond};
    while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &until, nullptr) == EINTR) {
    }
    if (Now() <= PeriodStart(fPeriod + 2)) {  // else the next call would come too late
      return true;
    }
  }
  fStart = Now();
  fPeriod = 0;
  return false;
}

// Whole seconds are split off before multiplying: at 48000 Hz, all frames times kSecond would
// overflow 64 bits after some 53 hours.
PeriodClock::Nanoseconds PeriodClock::PeriodStart(int64_t period) const {
  const int64_t frames = period * fFrames;
  return fStart + frames / fRate * kSecond + frames % fRate * kSecond / fRate;
}
