#include "drivers/common/period_clock.h"

#include <cerrno>
#include <ctime>

namespace {

constexpr int64_t SECOND = 1'000'000'000;

int64_t Now() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec * SECOND + now.tv_nsec;
}

}  // namespace

void PeriodClock::Start(jack_nframes_t frames, jack_nframes_t rate) {
  frames_ = frames;
  rate_ = rate;
  period_ = 0;
  start_ = Now();
}

bool PeriodClock::Wait() {
  period_++;
  const Nanoseconds now = Now();
  if (now > PeriodStart(period_ + 1)) {
    period_ = PeriodAt(now);
    return false;
  }
  const Nanoseconds time = PeriodStart(period_);
  const timespec until = {time / SECOND, time % SECOND};
  while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &until, nullptr) == EINTR) {
  }
  return true;
}

PeriodClock::Nanoseconds PeriodClock::PeriodStart(int64_t period) const {
  const int64_t frames = period * frames_;
  return start_ + frames / rate_ * SECOND + frames % rate_ * SECOND / rate_;
}

int64_t PeriodClock::PeriodAt(Nanoseconds time) const {
  const Nanoseconds passed = time - start_;
  return (passed / SECOND * rate_ + passed % SECOND * rate_ / SECOND) / frames_;
}
