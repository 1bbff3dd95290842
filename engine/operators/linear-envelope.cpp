/*
 * Rises in a straight line from 0 over the given length, by the position at which value() is
 * called. Past the end it keeps its last value, unless the position has jumped.
 */
#include "operators/linear-envelope.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

constexpr MODULE_LOG Log("linear-envelope");

std::span<const PARAMETER<LINEAR_ENVELOPE>> LINEAR_ENVELOPE::parameters() {
  static constexpr PARAMETER<LINEAR_ENVELOPE> table[] = {
      {"length-sec", [](const LINEAR_ENVELOPE& e) { return e.length_; },
       [](LINEAR_ENVELOPE& e, float value) { e.set_length(value); }},
  };
  return table;
}

void LINEAR_ENVELOPE::set_length(float seconds) {
  length_ = seconds;
  set_length_in_seconds(seconds);
  set_position_in_samples(0);
  // With a length of 0 there is no rise, and this is the value from the start.
  value_ = 1;
}

void LINEAR_ENVELOPE::init() {
  period_ = most_samples;
  Log(VMR_LOGGER::OBJECTS, "Fade-in enveloped initialized; length ", length_, " seconds.");
}

double LINEAR_ENVELOPE::value() {
  const int64_t position = position_in_samples();
  const int64_t step = std::abs(position - std::exchange(last_position_, position));
  // The shortest move between two calls counts as the period. Calls without a move are left out,
  // or it would become 0.
  if (step > 0) period_ = std::min(period_, step);

  const auto now = static_cast<float>(position_in_seconds());
  if (length_ > 0 && now <= length_)
    value_ = now / length_;
  else if (step > std::min(period_, length_in_samples()))  // a jump, or the whole rise at once
    value_ = 1;
  return value_;
}
