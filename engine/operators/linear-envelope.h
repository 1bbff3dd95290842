#pragma once

#include "operators/controller-source.h"
#include "operators/parameter-table.h"

/// Rises from 0 to 1. After its end it stays at the last value from before.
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
};
