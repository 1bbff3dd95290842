#pragma once

#include <string>

#include "base/vmr-object.h"

class SAMPLE_BUFFER;

/// Base of chain operators and controller sources: everything whose parameters are numbers.
class OPERATOR : public DYNAMIC_OBJECT<float> {
 public:
  struct PARAMETER_INFO {
    float default_value = 0;
    std::string description;
    bool bounded_above = false;
    float upper_bound = 0;
    bool bounded_below = false;
    float lower_bound = 0;
    bool toggled = false;
    bool integer = false;
    bool logarithmic = false;
    /// The operator writes this parameter: a result, not a control.
    bool output = false;
  };

  int number_of_params() const;

  /// Fills `info` for parameter `param`, counted from 1. Without knowledge of its own an operator
  /// answers the parameter's name, its current value as the default and no bounds.
  virtual void describe_parameter(int param, PARAMETER_INFO* info) const;

  /// Whether parameter `param` says how many others there are. It may only be set while nobody
  /// processes.
  virtual bool is_parameter_count(int) const { return false; }

  /// Allocates now what set_parameter() will need for values up to this one, because within a
  /// period it may not. Nothing else changes.
  virtual void make_room(int /*param*/, float /*value*/) {}

  /// Sets a parameter by hand while the operator is heard. One that would burst when the value
  /// jumps may take a moment to get there; get_parameter() answers the new value at once.
  virtual void glide_parameter(int param, float value) { set_parameter(param, value); }

  OPERATOR* clone() const override = 0;
  OPERATOR* new_instance() const override = 0;
};

/// An operator that processes a chain's buffer in place.
class CHAIN_OPERATOR : public OPERATOR {
 public:
  /// Binds the operator to the chain's buffer; it stays bound until release().
  virtual void init(SAMPLE_BUFFER* sbuf) = 0;
  virtual void release() {}

  /// Processes the bound buffer (engine thread).
  virtual void process() = 0;

  /// The song begins anew, and all that counts from its start. What still sounds fades away.
  virtual void restart() {}
  /// The same behind a stop or into a file, where nothing sounds that could fade away: like a new
  /// one with the same values.
  virtual void forget_sound() {}

  /// Text for the listing of operators.
  virtual std::string status() { return {}; }

  /// How many samples and channels come out when so many go in.
  virtual long output_samples(long input_samples) const { return input_samples; }
  virtual int output_channels(int input_channels) const { return input_channels; }

  CHAIN_OPERATOR* clone() const override = 0;
  CHAIN_OPERATOR* new_instance() const override = 0;
};
