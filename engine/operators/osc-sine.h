#pragma once

#include "operators/controller-source.h"
#include "operators/parameter-table.h"

/// A sine between 0 and 1. The phase offset is given in half cycles: 0.5 starts at the top.
///
/// value() answers the value for the position of the call before; at the first call that is 0. A
/// second call at the same position gives the value that belongs to it.
class SINE_OSCILLATOR : public PARAMETERS<SINE_OSCILLATOR, OSCILLATOR> {
 public:
  explicit SINE_OSCILLATOR(float frequency = 0, float phase_offset = 0) {
    set_parameters({frequency, phase_offset});
  }
  static std::span<const PARAMETER<SINE_OSCILLATOR>> parameters();

  std::string name() const override { return "Sine oscillator"; }
  void init() override;
  double value() override;

 private:
  float phase_offset_ = 0;  // radians
  double phase_ = 0;        // radians, not reduced to one cycle
  double angular_speed_ = 0;
  double previous_position_ = 0;
};
