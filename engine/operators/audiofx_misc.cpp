/*
 * Adds constants to channels, changes pitch by resampling, and hands passing buffers to an audio
 * stamp. `init` binds an effect to a buffer and has to come before `process`. The pitch shifter's
 * target rate depends on both the shift and the bound buffer, so `set_shift` and `init` each
 * recompute it. `process` then resamples in a buffer of its own and copies the result back.
 */
#include "operators/audiofx_misc.h"

#include <algorithm>
#include <climits>

#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

namespace {

constexpr char kUnit[] = "audiofx_misc";
constexpr double kLowestShift = 12.5;

constexpr MODULE_LOG Log(kUnit);

}  // namespace

// Follows the current list: two channels give channel-count,delta-ch1,delta-ch2.
std::string EFFECT_DCFIX::parameter_names() const {
  std::string names = "channel-count";
  for (size_t n = 1; n <= deltas_.size(); ++n) names += ",delta-ch" + std::to_string(n);
  return names;
}

void EFFECT_DCFIX::set_parameter(int param, float value) {
  // Parameter 1 resizes the list, where new entries start at 0. Parameter 2 is the first channel's
  // delta, at index 0; numbers beyond the list are ignored.
  if (param == 1)
    deltas_.resize(std::clamp(whole_number(value), 0, kMaxChannels));
  else if (param >= 2 && param - 2 < static_cast<int>(deltas_.size()))
    deltas_[param - 2] = value;
}

float EFFECT_DCFIX::get_parameter(int param) const {
  if (param == 1) return deltas_.size();
  return param >= 2 && param - 2 < static_cast<int>(deltas_.size()) ? deltas_[param - 2] : 0;
}

void EFFECT_DCFIX::init(SAMPLE_BUFFER* sbuf) {
  bind(sbuf);
  // Only grows, so that deltas given for more channels than the buffer has are kept.
  if (static_cast<int>(deltas_.size()) < channels()) deltas_.resize(channels());
}

void EFFECT_DCFIX::process() {
  for (int c = 0; c < std::min<int>(bound_channels(), deltas_.size()); ++c) {
    const float delta = deltas_[c];
#pragma GCC unroll 4
    for (float& sample : samples(c)) sample += delta;
  }
}

std::span<const PARAMETER<EFFECT_PITCH_SHIFT>> EFFECT_PITCH_SHIFT::parameters() {
  using E = EFFECT_PITCH_SHIFT;
  static constexpr PARAMETER<E> table[] = {
      {"change-%", [](const E& e) { return e.shift_; },
       [](E& e, float value) { e.set_shift(value); },
       PARAMETER_RANGE{.default_value = 100, .lower = kLowestShift, .upper = 10000}},
  };
  return table;
}

void EFFECT_PITCH_SHIFT::set_shift(float shift) {
  shift_ = shift;
  // Written as a negation so that NaN is caught too.
  if (!(shift > kLowestShift)) {
    Log(VMR_LOGGER::INFO, "WARNING! Shift-% must be greater than ",
        hxu_number_to_string(kLowestShift, 2), "%! Limiting to the low-limit.");
    shift_ = kLowestShift;
  }
  compute_target_rate();
}

void EFFECT_PITCH_SHIFT::compute_target_rate() {
  // A shift of 200 at 48000 samples per second gives 24000: half the length, and so an octave
  // higher at the unchanged playing rate. The lower bound of 1 keeps a huge shift from giving a
  // rate of 0.
  target_rate_ =
      sbuf_repp ? std::max(1, static_cast<int>(samples_per_second() * 100.0 / shift_)) : 0;
}

void EFFECT_PITCH_SHIFT::init(SAMPLE_BUFFER* sbuf) {
  sbuf_repp = sbuf;
  compute_target_rate();
  // The lowest shift makes a buffer eight times as long.
  const int room = std::min<long>(8L * sbuf->length_in_samples(), INT_MAX);
  sbuf->reserve_length_in_samples(room);
  Log(VMR_LOGGER::SYSTEM, "Setting resampling lowlimit to ", room, " bytes.");
  resampled_.reserve_length_in_samples(room);
  resampled_.set_length_in_samples(sbuf->length_in_samples());
  resampled_.set_resample_quality(50);
  // Operators before this one may add channels while they run.
  resampled_.set_number_of_channels(static_cast<int>(sbuf->buffer.size()));
  resampled_.prepare_resampling(samples_per_second(), target_rate_);
  Log(VMR_LOGGER::OBJECTS, "Resampling from ", samples_per_second(), " to ", target_rate_, ".");
}

void EFFECT_PITCH_SHIFT::process() {
  resampled_.set_number_of_channels(sbuf_repp->number_of_channels());
  resampled_.copy_matching_channels(*sbuf_repp);
  resampled_.resample(samples_per_second(), target_rate_);
  sbuf_repp->copy_matching_channels(resampled_);
}

long EFFECT_PITCH_SHIFT::output_samples(long input_samples) const {
  DBC_REQUIRE(sbuf_repp != nullptr, "sbuf_repp != 0");
  // Computed in double, then cut to whole samples: 1024 samples going from 48000 to 24000 give
  // 512.
  return static_cast<double>(target_rate_) * input_samples / samples_per_second();
}

std::span<const PARAMETER<EFFECT_AUDIO_STAMP>> EFFECT_AUDIO_STAMP::parameters() {
  using E = EFFECT_AUDIO_STAMP;
  static constexpr PARAMETER<E> table[] = {
      {"stamp-id", [](const E& e) { return static_cast<float>(e.id()); },
       [](E& e, float value) { e.set_id(whole_number(value)); },
       PARAMETER_RANGE{.default_value = 1, .lower = 1, .integer = true}},
  };
  return table;
}

void EFFECT_AUDIO_STAMP::init(SAMPLE_BUFFER* sbuf) {
  sbuf_repp = sbuf;
  reserve_stamp(*sbuf);
}
