/*
 * Keeps the processing length both in samples and in seconds, so that a new sample rate can work
 * out the samples again from the seconds.
 */
#include "setup/vmr-chainsetup-position.h"

#include <algorithm>
#include <cmath>

void VMR_CHAINSETUP_POSITION::set_max_length_in_samples(int64_t samples) {
  max_length_rep = std::clamp(samples, -most_samples, most_samples);
  max_seconds_rep = static_cast<double>(max_length_rep) / samples_per_second();
  max_length_set_rep = samples != -int64_t{samples_per_second()};
}

void VMR_CHAINSETUP_POSITION::set_max_length_in_seconds(double seconds) {
  constexpr double longest = most_samples;
  // The time of a sample, written with some decimals, may lie a little before it.
  const double samples = std::floor(seconds * samples_per_second() + 0.02);
  set_max_length_in_samples(static_cast<int64_t>(std::clamp(samples, -longest, longest)));
  // Puts the exact seconds back in place of those computed from whole samples, so rate changes add
  // no rounding. A clamped length keeps the computed ones.
  if (std::abs(samples) < longest) max_seconds_rep = seconds;
}

void VMR_CHAINSETUP_POSITION::set_samples_per_second(int rate) {
  VMR_AUDIO_POSITION::set_samples_per_second(rate);
  if (max_length_set_rep) set_max_length_in_seconds(max_seconds_rep);
}
