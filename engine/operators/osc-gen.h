#pragma once

#include <string>
#include <vector>

#include "operators/controller-source.h"

/// Its cycle is drawn by points: in steps (mode 0), or in straight lines from the start value
/// through the points to the end value. A point's position is a part of the cycle.
///
/// value() answers the value for the position of the call before, and passes at most one point.
class GENERIC_OSCILLATOR : public OSCILLATOR {
 public:
  explicit GENERIC_OSCILLATOR(float frequency = 0, int mode = 0);

  std::string name() const override { return "Generic oscillator"; }
  std::string parameter_names() const override { return parameter_names_; }
  /// A higher number of points gives more parameters; a lower one leaves the points as they are.
  void set_parameter(int param, float value) override;
  float get_parameter(int param) const override;
  bool is_parameter_count(int param) const override { return param == 3; }
  GENERIC_OSCILLATOR* clone() const override { return new GENERIC_OSCILLATOR(*this); }
  GENERIC_OSCILLATOR* new_instance() const override { return clone(); }

  void init() override;
  double value() override;

 protected:
  /// Positions and values in turn.
  void set_points(std::vector<double> points);
  void set_start_value(double value) { start_value_ = value; }
  void set_end_value(double value) { end_value_ = value; }

 private:
  double position(size_t point) const;
  double value_after(size_t passed) const;
  double present_value() const;

  std::vector<double> points_;
  int mode_;
  double start_value_ = 0, end_value_ = 0;
  std::string parameter_names_;
  int named_points_ = 0;

  double cycle_time_ = 0;  // seconds since the cycle began
  double previous_position_ = 0;
  size_t passed_points_ = 0;
};
