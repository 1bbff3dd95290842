#include "setup/vmr-chainsetup-position.h"

#include <algorithm>

double VMR_CHAINSETUP_POSITION::max_length_in_seconds() const {
  return static_cast<double>(max_length_in_samples()) / samples_per_second();
}

void VMR_CHAINSETUP_POSITION::set_max_length_in_samples(int64_t samples) {
  max_length_rep = std::clamp(samples, -most_samples, most_samples);
  max_length_set_rep = samples != -int64_t{samples_per_second()};
}

void VMR_CHAINSETUP_POSITION::set_max_length_in_seconds(double seconds) {
  constexpr double longest = most_samples;
  set_max_length_in_samples(
      static_cast<int64_t>(std::clamp(seconds * samples_per_second(), -longest, longest)));
}

void VMR_CHAINSETUP_POSITION::set_samples_per_second(int rate) {
  if (max_length_set_rep) {
    const double ratio = static_cast<double>(rate) / samples_per_second();
    set_max_length_in_samples(static_cast<int64_t>(max_length_in_samples() * ratio));
  }
  VMR_AUDIO_POSITION::set_samples_per_second(rate);
}
