/*
 * Sums up the phase from the time between calls instead of computing it from the position, so a
 * change of frequency bends the wave without a jump. The sine is moved from -1...1 to 0...1.
 */
#include "operators/osc-sine.h"

#include <cmath>
#include <numbers>

#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

constexpr MODULE_LOG Log("osc-sine");

using std::numbers::pi;

std::span<const PARAMETER<SINE_OSCILLATOR>> SINE_OSCILLATOR::parameters() {
  static constexpr PARAMETER<SINE_OSCILLATOR> table[] = {
      {"freq", [](const SINE_OSCILLATOR& o) { return o.frequency(); },
       [](SINE_OSCILLATOR& o, float value) {
         o.set_frequency(value);
         // Needs the new frequency to be set first, since it reads the period.
         o.angular_speed_ = 2 * pi / o.period();
       }},
      {"phase-offset",
       [](const SINE_OSCILLATOR& o) { return static_cast<float>(o.phase_offset_ / pi); },
       [](SINE_OSCILLATOR& o, float value) {
         // Puts the running phase there too, so the wave starts anew from the offset: 0.5 becomes
         // pi / 2, where value() gives 1.
         o.phase_ = value * pi;
         o.phase_offset_ = static_cast<float>(o.phase_);
       }},
  };
  return table;
}

void SINE_OSCILLATOR::init() {
  Log(VMR_LOGGER::OBJECTS, "(osc-sine) Sine oscillator created; frequency ", frequency(),
      " and initial phase of ", phase_offset_, ".");
}

double SINE_OSCILLATOR::value() {
  const double value = (std::sin(phase_) + 1) * 0.5;
  const double now = position_in_seconds();
  phase_ += angular_speed_ * (now - previous_position_);
  previous_position_ = now;
  return value;
}
