#include "operators/burst-limiter.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>

#include "base/samplebuffer.h"

namespace {

/// So much louder it may get at once.
constexpr float kHeadroom = 1.5f;
/// Below this nothing hurts.
constexpr float kLowestLimit = 0.25f;
/// Above this there is nothing left to hold.
constexpr float kHighestLimit = 100;
/// In which the limit doubles, and the gain when a burst is over.
constexpr float kSecondsToRise = 0.4f, kSecondsToRecover = 0.03f;
/// So long after the last one a value is no longer being drawn.
constexpr float kSecondsToSettle = 0.3f;
/// In which half of the loudness is forgotten: who turns a knob in a rest gets the next note whole.
constexpr float kSecondsToForget = 5;
/// Where the gain's way back begins at the latest, however high a single sample was.
constexpr float kLowestGain = 0.01f;

/// Without signs the numbers are in order as integers, too; there the compiler can use vectors.
float LoudestSample(const SAMPLE_BUFFER& sound) {
  int32_t loudest = 0;
  for (int c = 0; c < sound.number_of_channels(); ++c) {
    const float* samples = sound.buffer[c].get();
    for (int n = 0; n < sound.length_in_samples(); ++n)
      loudest = std::max(loudest, std::bit_cast<int32_t>(samples[n]) & 0x7FFFFFFF);
  }
  return std::bit_cast<float>(loudest);
}

}  // namespace

void BURST_LIMITER::expect_burst(bool is_drawn_to_and_fro) {
  is_drawn_to_and_fro_ = is_drawn_to_and_fro;
  seconds_held_ = 0;
  limit_ = std::min(limit_, std::max(kHeadroom * loudness_, kLowestLimit));
}

bool BURST_LIMITER::is_at_rest() const { return seconds_held_ >= kSecondsToSettle; }

void BURST_LIMITER::hear_input(const SAMPLE_BUFFER& sound) {
  if (limit_ < kNone) input_ = LoudestSample(sound);
}

void BURST_LIMITER::limit_output(SAMPLE_BUFFER& sound) {
  const float seconds = static_cast<float>(sound.length_in_samples()) / rate_;
  const float limit = std::max(limit_, kHeadroom * input_);
  float output = LoudestSample(sound);
  if (output > limit || gain_ < 1) {
    turn_down(sound, limit);
    output = std::min(output, limit);
  }
  loudness_ = std::max(output, loudness_ * std::exp2(-seconds / kSecondsToForget));
  seconds_held_ += seconds;
  if (is_at_rest()) is_drawn_to_and_fro_ = false;
  if (!is_drawn_to_and_fro_) limit_ *= std::exp2(seconds / kSecondsToRise);
  if (limit_ > kHighestLimit) limit_ = kNone;
}

void BURST_LIMITER::turn_down(SAMPLE_BUFFER& sound, float limit) {
  const float recovery = std::exp2(1 / (kSecondsToRecover * rate_));
  const int channels = sound.number_of_channels();
  for (int n = 0; n < sound.length_in_samples(); ++n) {
    float loudest = 0;
    for (int c = 0; c < channels; ++c) loudest = std::max(loudest, std::fabs(sound.buffer[c][n]));
    const float gain = std::min({gain_ * recovery, 1.0f, limit / loudest});
    for (int c = 0; c < channels; ++c) sound.buffer[c][n] *= gain;
    gain_ = std::max(gain, kLowestGain);
  }
}
