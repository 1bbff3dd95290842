#pragma once

#include "operators/controller-source.h"
#include "operators/parameter-table.h"

/// Waits at 0 during its first stage and rises to 1 during the second.
class TWO_STAGE_LINEAR_ENVELOPE : public PARAMETERS<TWO_STAGE_LINEAR_ENVELOPE, CONTROLLER_SOURCE> {
 public:
  TWO_STAGE_LINEAR_ENVELOPE() { restart(); }
  static std::span<const PARAMETER<TWO_STAGE_LINEAR_ENVELOPE>> parameters();

  std::string name() const override { return "Two-stage linear envelope"; }
  void init() override;
  double value() override;

 private:
  void restart();

  float first_stage_ = 0, second_stage_ = 0;  // seconds
};
