#pragma once

#include <sys/time.h>

#include <cstdint>
#include <string>

/// Statistics of an event that happens again and again, such as one cycle of the engine. Belongs to
/// the thread that measures; others may read it while that thread stands still.
class EVENT_DURATION_TIMER {
 public:
  explicit EVENT_DURATION_TIMER(int id) : name_("Timer-" + std::to_string(id)) {}

  void reset();
  void start();
  void stop();

  /// Events strictly outside the bounds are counted.
  void set_lower_bound(timeval bound);
  void set_upper_bound(timeval bound);
  void set_lower_bound_seconds(double seconds);
  void set_upper_bound_seconds(double seconds);
  timeval lower_bound() const;
  timeval upper_bound() const;

  long event_count() const { return events_; }
  long events_over_upper_bound() const { return over_; }
  long events_under_lower_bound() const { return under_; }
  timeval min_duration() const;
  double min_duration_seconds() const { return min_ * 1e-6; }
  double max_duration_seconds() const { return max_ * 1e-6; }
  double average_duration_seconds() const { return total_ / static_cast<double>(events_); }

  /// The report, one line for each figure.
  std::string to_string() const;

 protected:
  void add_event(int64_t microseconds);

 private:
  std::string name_;
  // Microseconds, but for the doubles, which are seconds.
  int64_t start_ = 0, min_ = 0, max_ = 0, lower_bound_ = 0, upper_bound_ = 0;
  double total_ = 0, last_ = 0;
  long events_ = 0, over_ = 0, under_ = 0;
};
