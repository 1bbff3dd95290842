#pragma once

#include <string>
#include <vector>

#include "operators/controller-source.h"

/// Straight lines through points, whose positions are in seconds and rise. Outside of them it has
/// the value of the first or last point, and before init() always that of the first.
class GENERIC_LINEAR_ENVELOPE : public CONTROLLER_SOURCE {
 public:
  std::string name() const override { return "Generic linear envelope"; }
  std::string parameter_names() const override { return parameter_names_; }
  /// The number of points gives their parameters.
  void set_parameter(int param, float value) override;
  float get_parameter(int param) const override;
  bool is_parameter_count(int param) const override { return param == 1; }
  GENERIC_LINEAR_ENVELOPE* clone() const override { return new GENERIC_LINEAR_ENVELOPE(*this); }
  GENERIC_LINEAR_ENVELOPE* new_instance() const override { return new GENERIC_LINEAR_ENVELOPE; }

  void init() override;
  double value() override;

 private:
  struct Point {
    float position = 0, value = 0;
  };

  std::vector<Point> points_ = {{}};
  std::string parameter_names_ = "point_count";
  bool initialized_ = false;
};
