/*
 * Keeps a position and a length in samples and converts them to and from seconds at the current
 * rate. Conversions limit their results before the cast to a whole number, because casting a
 * double that doesn't fit is undefined.
 */
#include "base/vmr-audio-position.h"

#include <cmath>
#include <limits>

#include "base/dbc.h"

namespace {

constexpr char kUnit[] = "vmr-audio-position";

int Ceiling(double seconds) {
  return static_cast<int>(std::min<double>(std::ceil(seconds), std::numeric_limits<int>::max()));
}

}  // namespace

void VMR_AUDIO_POSITION::set_samples_per_second(int rate) {
  // A rate that is not set yet tells nothing about the time.
  if (rate > 0 && samples_per_second() > 0) {
    // From 44100 to 88200 the ratio is 2, and position 1000 becomes 2000. Fractions of a sample
    // are cut off.
    const double ratio = static_cast<double>(rate) / samples_per_second();
    set_position_in_samples(static_cast<int64_t>(static_cast<double>(position_) * ratio));
    if (length_set_) length_ = static_cast<int64_t>(static_cast<double>(length_) * ratio);
  }
  // Comes last, because the ratio needs the old rate.
  VMR_SAMPLERATE_AWARE::set_samples_per_second(rate);
}

void VMR_AUDIO_POSITION::set_length_in_samples(int64_t length) {
  length_ = std::min(length, most_samples);
  length_set_ = true;
}

void VMR_AUDIO_POSITION::seek_position_in_samples(int64_t position) {
  // The position changes first, so that the hook finds the new one, already limited to the valid
  // range.
  set_position_in_samples(position);
  seek_position();
}

int VMR_AUDIO_POSITION::position_in_seconds_ceiling() const {
  return Ceiling(position_in_seconds());
}

int VMR_AUDIO_POSITION::length_in_seconds_ceiling() const { return Ceiling(length_in_seconds()); }

double VMR_AUDIO_POSITION::to_seconds(int64_t samples) const {
  DBC_REQUIRE(samples_per_second() != 0, "samples_per_second() != 0");
  if (samples_per_second() == 0) return 0;
  return static_cast<double>(samples) / samples_per_second();
}

int64_t VMR_AUDIO_POSITION::to_samples(double seconds) const {
  DBC_REQUIRE(samples_per_second() != 0, "samples_per_second() != 0");
  constexpr double most = most_samples;
  // Negative results are kept for relative moves: -0.5 seconds at 44100 is -22050 samples.
  return static_cast<int64_t>(std::clamp(seconds * samples_per_second(), -most, most));
}
