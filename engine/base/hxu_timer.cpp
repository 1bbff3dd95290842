/*
 * Measures how long events take and keeps their count, total, extremes and the number outside two
 * bounds. A start() and stop() pair yields one duration, which add_event() works into the figures;
 * to_string() then reports them. Times are kept as whole microseconds and become timeval or
 * seconds only at the interface.
 */
#include "base/hxu_timer.h"

#include <algorithm>
#include <chrono>
#include <cmath>

#include "base/hxu_utils.h"

namespace {

// The steady clock never runs backwards, so a change of the time of day can't make a duration
// negative.
int64_t Now() {
  using namespace std::chrono;
  return duration_cast<microseconds>(steady_clock::now().time_since_epoch()).count();
}

int64_t ToMicroseconds(timeval time) { return time.tv_sec * 1000000 + time.tv_usec; }
timeval ToTimeval(int64_t time) { return {time / 1000000, time % 1000000}; }

int64_t ToMicroseconds(double seconds) {
  // floor() keeps the fraction positive for negative values as well: -0.25 becomes -1000000 +
  // 750000 = -250000.
  const double whole = std::floor(seconds);
  return static_cast<int64_t>(whole) * 1000000 + static_cast<int64_t>((seconds - whole) * 1e6);
}

}  // namespace

// The bounds return to 0 as well, so they must be set again after a reset.
void EVENT_DURATION_TIMER::reset() {
  start_ = min_ = max_ = lower_bound_ = upper_bound_ = 0;
  total_ = last_ = 0;
  events_ = over_ = under_ = 0;
}

void EVENT_DURATION_TIMER::start() { start_ = Now(); }
// Counts from the latest start(); a second start() discards the earlier moment.
void EVENT_DURATION_TIMER::stop() { add_event(Now() - start_); }

void EVENT_DURATION_TIMER::add_event(int64_t microseconds) {
  last_ = microseconds * 1e-6;
  total_ += last_;
  // The minimum starts at 0, which no duration could go below, so the first event has to replace
  // it.
  min_ = events_ == 0 ? microseconds : std::min(min_, microseconds);
  max_ = std::max(max_, microseconds);
  events_++;
  // An event equal to a bound is counted on neither side.
  if (microseconds < lower_bound_) under_++;
  if (microseconds > upper_bound_) over_++;
}

void EVENT_DURATION_TIMER::set_lower_bound(timeval bound) { lower_bound_ = ToMicroseconds(bound); }
void EVENT_DURATION_TIMER::set_upper_bound(timeval bound) { upper_bound_ = ToMicroseconds(bound); }
void EVENT_DURATION_TIMER::set_lower_bound_seconds(double s) { lower_bound_ = ToMicroseconds(s); }
void EVENT_DURATION_TIMER::set_upper_bound_seconds(double s) { upper_bound_ = ToMicroseconds(s); }
timeval EVENT_DURATION_TIMER::lower_bound() const { return ToTimeval(lower_bound_); }
timeval EVENT_DURATION_TIMER::upper_bound() const { return ToTimeval(upper_bound_); }
timeval EVENT_DURATION_TIMER::min_duration() const { return ToTimeval(min_); }

std::string EVENT_DURATION_TIMER::to_string() const {
  const auto count = [](const char* label, long events) {
    return label + hxu_number_to_string(events);
  };
  const auto bound = [](int64_t microseconds) {
    return " (" + hxu_number_to_string(microseconds * 1e-6, 8) + "sec)\n";
  };
  const auto duration = [](const char* label, double seconds) {
    return label + hxu_number_to_string(seconds, 16) + "\n";
  };
  return name_ + ":\n" + count("Number of events: ", events_) + "\n" +
         count("Events over bound: ", over_) + bound(upper_bound_) +
         count("Events under bound: ", under_) + bound(lower_bound_) +
         duration("Min duration in seconds: ", min_duration_seconds()) +
         duration("Max duration in seconds: ", max_duration_seconds()) +
         duration("Average duration in seconds: ", average_duration_seconds()) +
         duration("Duration of last event: ", last_);
}
