/*
 * Once a period value() moves the source to the controller's own position, reads it, stretches the
 * result to the range and sets the target's parameter. init() goes the other way and turns the
 * parameter's present value into a part of the range for the source to begin with. The latest
 * reading is kept so that status() needn't touch a source that is being driven.
 */
#include "operators/generic-controller.h"

#include <algorithm>

#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "operators/parameter-table.h"

namespace {
constexpr char kUnit[] = "generic-controller";
}

GENERIC_CONTROLLER::GENERIC_CONTROLLER(std::unique_ptr<CONTROLLER_SOURCE> source, OPERATOR* target,
                                       int target_parameter, double range_low, double range_high)
    : target_(target),
      source_(std::move(source)),
      target_parameter_(target_parameter),
      range_low_(range_low),
      range_high_(range_high) {}

void GENERIC_CONTROLLER::assign_source(std::unique_ptr<CONTROLLER_SOURCE> source) {
  source_ = std::move(source);
  // The stored reading came from the former source. Until value() runs again, status() asks the
  // new one itself.
  driven_ = false;
  if (source_) source_->set_samples_per_second(samples_per_second());
}

// Before a sample rate is set the source isn't read, and its value is shown as -1.
std::string GENERIC_CONTROLLER::status() {
  if (!is_valid()) return "Controller not valid.";
  // Reading the source moves it on, which only the engine's thread may do once it runs.
  if (!driven_) source_value_ = samples_per_second() > 0 ? source_->value() : -1;
  return (STRING_BUILDER(2) << "Source \"" << source_->name() << "\" connected to target \""
                            << target_->name() << "\". Current source value is " << source_value_
                            << " and target " << target_->get_parameter(target_parameter_) << ".")
      .text();
}

std::string GENERIC_CONTROLLER::name() const { return source_ ? source_->name() : ""; }

std::string GENERIC_CONTROLLER::parameter_names() const {
  return "param-id,range-low,range-high," + (source_ ? source_->parameter_names() : "");
}

void GENERIC_CONTROLLER::set_parameter(int param, float value) {
  switch (param) {
    case 1:
      target_parameter_ = whole_number(value);
      break;
    case 2:
      range_low_ = value;
      break;
    case 3:
      range_high_ = value;
      break;
    default:
      // The source counts its own parameters from 1, so number 4 here is its first.
      if (source_) source_->set_parameter(param - 3, value);
  }
}

float GENERIC_CONTROLLER::get_parameter(int param) const {
  switch (param) {
    case 1:
      return static_cast<float>(target_parameter_);
    case 2:
      return static_cast<float>(range_low_);
    case 3:
      return static_cast<float>(range_high_);
    default:
      return source_ ? source_->get_parameter(param - 3) : 0;
  }
}

void GENERIC_CONTROLLER::init() {
  if (!is_valid()) return;
  source_->init();
  const float value = target_->get_parameter(target_parameter_);
  // In a range from 200 to 1000 a parameter at 400 gives 0.25; value() turns 0.25 back into 400.
  source_->set_initial_value(static_cast<float>((value - range_low_) / (range_high_ - range_low_)));
  // The range may run downwards, so the greater end is the one that needs room.
  target_->make_room(target_parameter_, static_cast<float>(std::max(range_low_, range_high_)));
}

double GENERIC_CONTROLLER::value() {
  DBC_REQUIRE(is_valid(), "is_valid() == true");
  if (!is_valid()) return 0;
  source_->seek_position_in_samples(position_in_samples());
  const double value = source_->value();
  source_value_ = value;
  driven_ = true;
  // Not clamped: a source that leaves 0 to 1 also leaves the range. If range-low is above
  // range-high, the parameter falls as the source rises.
  const auto result = static_cast<float>(range_low_ + value * (range_high_ - range_low_));
  // A parameter that says how many others there are, like the point count of an envelope, is left
  // alone, since setting it would add or remove parameters. The computed value is returned all the
  // same.
  if (!target_->is_parameter_count(target_parameter_))
    target_->set_parameter(target_parameter_, result);
  return result;
}

void GENERIC_CONTROLLER::set_samples_per_second(int rate) {
  if (source_) source_->set_samples_per_second(rate);
  VMR_SAMPLERATE_AWARE::set_samples_per_second(rate);
}

void GENERIC_CONTROLLER::seek_position() {
  if (source_) source_->seek_position_in_samples(position_in_samples());
}
