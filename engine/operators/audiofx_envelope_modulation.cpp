/*
 * Scales each frame with a gain that repeats in time. The tremolo takes it from the phase of a
 * sine, the gates from a frame count within a period; both go on from buffer to buffer until
 * restart(). EFFECT_PULSE_GATE_BPM only converts the tempo and leaves the work to a gate of its
 * own. A gate's open time is computed from its period, so the frequency has to be set first.
 */
#include "operators/audiofx_envelope_modulation.h"

#include <algorithm>
#include <cmath>

#include "base/vmr-logger.h"

namespace {

/// Keeps frame counts far from overflow.
constexpr double kLongestPeriod = 1e15;

constexpr MODULE_LOG Log("audiofx_envelope_modulation");

}  // namespace

std::span<const PARAMETER<EFFECT_TREMOLO>> EFFECT_TREMOLO::parameters() {
  using E = EFFECT_TREMOLO;
  static constexpr PARAMETER<E> table[] = {
      {"bpm", [](const E& e) { return e.frequency_ * 120; },
       [](E& e, float value) {
         // 60 bpm become 0.5 Hz. NaN fails the comparison too, and the old frequency stays.
         if (value > 0)
           e.frequency_ = value * (1.0f / 120);
         else
           Log(VMR_LOGGER::INFO,
               "(audiofx_envelope_modulation) WARNING! bpm must be greater than 0! ");
       }},
      percent<&E::depth_>("depth-%"),
  };
  return table;
}

void EFFECT_TREMOLO::process() {
  // Not quite 2 pi.
  const double step = 6.2832 * frequency_ / samples_per_second();
  const double depth = depth_;
  constexpr int kPart = 256;
  float envelope[kPart];
  const int length = sbuf_repp->length_in_samples();
  for (int start = 0; start < length; start += kPart) {
    const int count = std::min(kPart, length - start);
    for (int n = 0; n < count; ++n) {
      // A depth of 0.4 lets the gain swing between 0.6 and 1. One above 1 would turn it negative
      // and flip the audio, so the next line stops at 0.
      const double gain = 1 - depth + depth * std::fabs(std::sin(phase_ += step));
      envelope[n] = std::max(gain, 0.0);
    }
    for (int c = 0; c < bound_channels(); ++c) {
      float* const channel = samples(c).data() + start;
      for (int n = 0; n < count; ++n) channel[n] *= envelope[n];
    }
  }
}

std::span<const PARAMETER<EFFECT_PULSE_GATE>> EFFECT_PULSE_GATE::parameters() {
  using E = EFFECT_PULSE_GATE;
  static constexpr PARAMETER<E> table[] = {
      {"freq-Hz", [](const E& e) { return e.frequency_; },
       [](E& e, float value) { e.set_frequency(value); }},
      {"on-time-%", [](const E& e) { return e.on_time_; },
       [](E& e, float value) { e.set_on_time(value); }},
  };
  return table;
}

void EFFECT_PULSE_GATE::set_frequency(float frequency) {
  // Written so that NaN is refused too.
  if (!(frequency > 0))
    return Log(VMR_LOGGER::OBJECTS,
               "(audiofx_envelope_modulation) WARNING! Frequency must be greater than 0! ");
  frequency_ = frequency;
  // A frequency above twice the sample rate rounds to a period of 0.
  period_ = std::llround(std::min(double{1} * samples_per_second() / frequency, kLongestPeriod));
}

void EFFECT_PULSE_GATE::set_on_time(float percent) {
  if (!(percent >= 0 && percent <= 100))
    return Log(VMR_LOGGER::OBJECTS,
               "(audiofx_envelope_modulation) WARNING! on time must be between 0 and 100 "
               "inclusive! ");
  on_time_ = percent;
  on_ = std::llround(percent * (period_ * 0.01));
}

void EFFECT_PULSE_GATE::process() {
  const int length = sbuf_repp->length_in_samples();
  for (int n = 0; n < length;) {
    position_ = position_ + 1 < period_ ? position_ + 1 : 0;
    // All frames up to the end of this state or period are alike.
    const bool open = position_ <= on_;
    // The last position of the run. With a period of 10 and on_ at 5, position 1 runs to 5 and
    // position 6 to 9. A period of 0 would give -1; the outer max keeps the run one frame long,
    // without which the loop would never end.
    const int64_t last = std::max(position_, (open ? std::min(on_ + 1, period_) : period_) - 1);
    const int count = std::min<int64_t>(last - position_ + 1, length - n);
    if (!open)
      for (int c = 0; c < bound_channels(); ++c)
        std::ranges::fill(samples(c).subspan(n, count), 0.0f);
    // Leaves the position on the run's last frame, since the loop begins with a step.
    position_ += count - 1;
    n += count;
  }
}

std::span<const PARAMETER<EFFECT_PULSE_GATE_BPM>> EFFECT_PULSE_GATE_BPM::parameters() {
  using E = EFFECT_PULSE_GATE_BPM;
  static constexpr PARAMETER<E> table[] = {
      {"bpm", [](const E& e) { return e.gate_.get_parameter(1) * 60; },
       [](E& e, float value) { e.gate_.set_parameter(1, value * (1.0f / 60)); }},
      {"on-time-msec", [](const E& e) { return e.gate_.get_parameter(2); },
       [](E& e, float value) { e.gate_.set_parameter(2, value); }},
  };
  return table;
}

void EFFECT_PULSE_GATE_BPM::init(SAMPLE_BUFFER* sbuf) {
  // The inner gate changes the buffer, so it must be bound too.
  gate_.init(sbuf);
  EFFECT_BASE::init(sbuf);
}

void EFFECT_PULSE_GATE_BPM::set_samples_per_second(int rate) {
  // The gate turns Hz into frames with its own rate.
  gate_.set_samples_per_second(rate);
  EFFECT_BASE::set_samples_per_second(rate);
}
