#pragma once

#include <memory>
#include <string>

#include "basics/relaxed.h"
#include "operators/controller-source.h"

/// Drives one parameter of an operator, or of another controller, with a controller source: once a
/// period the source's value, 0 to 1, becomes a value between range-low and range-high.
///
/// Parameters 1 to 3 are the number of the driven parameter and the range; the source's follow.
class GENERIC_CONTROLLER : public CONTROLLER_SOURCE {
 public:
  /// The target is borrowed: whoever removes it removes its controllers too.
  explicit GENERIC_CONTROLLER(std::unique_ptr<CONTROLLER_SOURCE> source = nullptr,
                              OPERATOR* target = nullptr, int target_parameter = 0,
                              double range_low = 0, double range_high = 0);

  /// The source gets the controller's sample rate.
  void assign_source(std::unique_ptr<CONTROLLER_SOURCE> source);
  void assign_target(OPERATOR* target) { target_ = target; }
  CONTROLLER_SOURCE* source() const { return source_.get(); }
  OPERATOR* target() const { return target_; }
  /// Has a source and a target.
  bool is_valid() const { return source_ && target_; }

  /// One line for listings: source, target and their present values. Any thread may ask while the
  /// engine runs.
  std::string status();

  /// The source's name.
  std::string name() const override;
  std::string parameter_names() const override;
  void set_parameter(int param, float value) override;
  float get_parameter(int param) const override;
  bool is_parameter_count(int param) const override {
    return source_ && source_->is_parameter_count(param - 3);
  }
  /// None: a controller is bound to its target and is not copied.
  GENERIC_CONTROLLER* clone() const override { return nullptr; }
  /// Without source and target.
  GENERIC_CONTROLLER* new_instance() const override { return new GENERIC_CONTROLLER; }

  /// Tells the source where the target's parameter stands.
  void init() override;
  /// Sets the target's parameter and answers what it was set to (engine thread).
  double value() override;

  /// The source's position and length keep their time, the controller's position its sample.
  void set_samples_per_second(int rate) override;
  void seek_position() override;

 private:
  OPERATOR* target_;
  std::unique_ptr<CONTROLLER_SOURCE> source_;
  int target_parameter_;
  double range_low_, range_high_;

  // The source's latest value, for status().
  Relaxed<bool> driven_ = false;
  Relaxed<double> source_value_ = 0;
};
