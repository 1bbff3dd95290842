#pragma once

#include "operators/controller-source.h"
#include "operators/parameter-table.h"

/// Rises from 0 to 1. Where its end lies within a period it stays at the value from before; who
/// jumps behind the end, or goes over the whole rise in one period, finds 1.
class LINEAR_ENVELOPE : public PARAMETERS<LINEAR_ENVELOPE, CONTROLLER_SOURCE> {
 public:
  LINEAR_ENVELOPE() { set_length(0); }
  static std::span<const PARAMETER<LINEAR_ENVELOPE>> parameters();

  std::string name() const override { return "Linear envelope"; }
  LINEAR_ENVELOPE* new_instance() const override { return new LINEAR_ENVELOPE(*this); }
  void init() override;
  double value() override;

 private:
  void set_length(float seconds);

  float length_ = 0;  // seconds, as it was given
  float value_ = 0;
  // Samples.
  int64_t last_position_ = 0;
  int64_t period_ = most_samples;  // the shortest step since init()
};
