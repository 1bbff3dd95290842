/*
 * Plays a cycle made of points that are kept as position and value in turn in one vector. Each
 * call of value() first works out the value from the cycle time and the number of points passed,
 * and only then moves both on to the present position. The two must fit together: whenever the
 * time wraps, the count of passed points starts again from 0.
 */
#include "operators/osc-gen.h"

#include <algorithm>
#include <cmath>

#include "base/vmr-logger.h"
#include "operators/envelope-points.h"
#include "operators/parameter-table.h"

constexpr MODULE_LOG Log("osc-gen");

namespace {
constexpr char kFixedNames[] = "freq,mode,pcount,start_val,end_val";
constexpr int kFixedParameters = 5;
}  // namespace

GENERIC_OSCILLATOR::GENERIC_OSCILLATOR(float frequency, int mode)
    : mode_(mode), parameter_names_(kFixedNames) {
  set_frequency(frequency);
}

void GENERIC_OSCILLATOR::set_parameter(int param, float value) {
  switch (param) {
    case 1:
      set_frequency(value);
      return;
    case 2:
      mode_ = whole_number(value);
      return;
    case 3:
      // Changes the names alone. The points themselves grow when they are written, and playing
      // goes by their own number.
      named_points_ = std::clamp(whole_number(value), 0, kMaxEnvelopePoints);
      parameter_names_ = envelope_parameter_names(kFixedNames, named_points_);
      return;
    case 4:
      start_value_ = value;
      return;
    case 5:
      end_value_ = value;
      return;
  }
  // Parameter 6 is the position of the first point (index 0), 7 its value, 8 the position of the
  // second.
  const int index = param - kFixedParameters - 1;
  if (index < 0 || index >= 2 * kMaxEnvelopePoints) return;
  // Grows by whole pairs, so that a position never lacks its value: index 2 makes the size 4, with
  // zeros in the gaps.
  if (index >= static_cast<int>(points_.size())) points_.resize((index / 2 + 1) * 2);
  points_[index] = value;
}

float GENERIC_OSCILLATOR::get_parameter(int param) const {
  switch (param) {
    case 1:
      return frequency();
    case 2:
      return static_cast<float>(mode_);
    case 3:
      return static_cast<float>(named_points_);
    case 4:
      return static_cast<float>(start_value_);
    case 5:
      return static_cast<float>(end_value_);
  }
  const int index = param - kFixedParameters - 1;
  return index >= 0 && index < static_cast<int>(points_.size()) ? static_cast<float>(points_[index])
                                                                : 0;
}

void GENERIC_OSCILLATOR::init() { Log(VMR_LOGGER::OBJECTS, "(osc-gen) Generic oscillator init."); }

void GENERIC_OSCILLATOR::set_points(std::vector<double> points) {
  points_ = std::move(points);
  if (points_.size() % 2 == 1) points_.push_back(0);
}

/// Of a point counted from 0; behind the last one comes the cycle's end.
double GENERIC_OSCILLATOR::position(size_t point) const {
  return point < points_.size() / 2 ? points_[2 * point] : 1;
}

/// The value that the cycle has at the last of so many points.
double GENERIC_OSCILLATOR::value_after(size_t passed) const {
  if (passed == 0) return start_value_;
  return passed <= points_.size() / 2 ? points_[2 * passed - 1] : end_value_;
}

// With start 0, end 1 and one point 0.8 at 0.5, three quarters into the cycle lie halfway between
// point and end: 0.8 + (1 - 0.8) * 0.5 = 0.9. Mode 0 would give 0.8.
double GENERIC_OSCILLATOR::present_value() const {
  const double from = value_after(passed_points_);
  if (mode_ == 0) return from;
  const double begin = passed_points_ == 0 ? 0 : position(passed_points_ - 1);
  const double length = position(passed_points_) - begin;
  // More than one point can lie behind; the value waits at the next one then.
  const double part =
      length > 0 ? std::clamp((cycle_time_ / period() - begin) / length, 0.0, 1.0) : 1;
  return from + (value_after(passed_points_ + 1) - from) * part;
}

double GENERIC_OSCILLATOR::value() {
  const double value = present_value();
  const double now = position_in_seconds(), elapsed = now - previous_position_;
  previous_position_ = now;
  cycle_time_ += elapsed;
  if (cycle_time_ > period() || elapsed < 0) {
    // fmod() by 0 would give NaN, which would stay in the cycle time for good.
    const bool is_periodic = period() > 0 && std::isfinite(period());
    cycle_time_ = is_periodic ? std::fmod(cycle_time_, period()) : 0;
    // After a jump backwards fmod() keeps the sign: with a period of 2 s, -0.5 becomes 1.5.
    if (cycle_time_ < 0) cycle_time_ += period();
    passed_points_ = 0;
  }
  if (cycle_time_ / period() >= position(passed_points_)) ++passed_points_;
  return value;
}
