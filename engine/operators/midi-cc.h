#pragma once

#include "audioio/midi-client.h"
#include "operators/controller-source.h"
#include "operators/parameter-table.h"

/// Follows a MIDI controller. Until its first message comes, the controlled parameter stays where
/// it is.
class MIDI_CONTROLLER : public PARAMETERS<MIDI_CONTROLLER, CONTROLLER_SOURCE>, public MIDI_CLIENT {
 public:
  /// The channel counts from 0 here, and from 1 as a parameter.
  explicit MIDI_CONTROLLER(int controller = 0, int channel = 0)
      : controller_(controller), channel_(channel) {}
  static std::span<const PARAMETER<MIDI_CONTROLLER>> parameters();

  std::string name() const override { return "MIDI-Controller"; }
  void set_parameter(int param, float value) override;
  void init() override;
  double value() override;
  void set_initial_value(float value) override;

 private:
  void set_controller(int controller);
  void set_channel(int channel);
  void register_value();

  int controller_, channel_;
  float value_ = 0;
  bool registration_pending_ = false;
};
