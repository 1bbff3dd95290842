#pragma once

#include "base/vmr-audio-position.h"
#include "base/vmr-operator.h"

/// Something whose value changes with time: an oscillator, an envelope, a MIDI controller. Its own
/// position is its "now"; whoever uses the source moves it, and then asks for the value.
class CONTROLLER_SOURCE : public OPERATOR, public VMR_AUDIO_POSITION {
 public:
  /// Before processing starts, when rate and parameters are set.
  virtual void init() = 0;
  /// From 0 to 1 by convention, but not limited to that. Not a plain function of the position:
  /// sources go on from the call before.
  virtual double value() = 0;
  /// Where the controlled parameter stands at first, as a part of its range.
  virtual void set_initial_value(float) {}

  CONTROLLER_SOURCE* clone() const override = 0;
  CONTROLLER_SOURCE* new_instance() const override = 0;
};

/// Base of the periodic sources.
class OSCILLATOR : public CONTROLLER_SOURCE {
 public:
  /// In Hz.
  float frequency() const { return frequency_; }
  /// In seconds; infinite at frequency 0.
  double period() const { return 1.0 / frequency_; }

 protected:
  void set_frequency(float frequency) { frequency_ = frequency; }

 private:
  float frequency_ = 0;
};
