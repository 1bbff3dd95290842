/*
 * Gives the last value the server holds for one controller on one channel, divided by 127. The
 * server has to be told which controller to follow and what value to start from, and this
 * registration is either done at once or marked as pending. value() makes up for a pending one
 * before it reads, so parameters and initial value can be set before the server is there.
 */
#include "operators/midi-cc.h"

#include "audioio/midi-server.h"
#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

namespace {

constexpr MODULE_LOG Log("midi-cc");

}  // namespace

std::span<const PARAMETER<MIDI_CONTROLLER>> MIDI_CONTROLLER::parameters() {
  static constexpr PARAMETER<MIDI_CONTROLLER> table[] = {
      {"controller", [](const MIDI_CONTROLLER& c) { return static_cast<float>(c.controller_); },
       [](MIDI_CONTROLLER& c, float value) { c.set_controller(whole_number(value)); }},
      {"channel", [](const MIDI_CONTROLLER& c) { return static_cast<float>(c.channel_ + 1); },
       [](MIDI_CONTROLLER& c, float value) { c.set_channel(whole_number(value)); }},
  };
  return table;
}

void MIDI_CONTROLLER::set_parameter(int param, float value) {
  PARAMETERS::set_parameter(param, value);
  // Only a mark, since the other parameter may still change. The next value() registers the new
  // pair with the value from set_initial_value(), not with the position of the old controller.
  registration_pending_ = true;
}

void MIDI_CONTROLLER::set_controller(int controller) {
  const bool is_valid = controller >= 0 && controller <= 127;
  controller_ = is_valid ? controller : 0;
  if (!is_valid)
    Log(VMR_LOGGER::INFO,
        "(midi-cc) Controller number must be a number between 0 and 127. Defaulting to controller "
        "0");
}

void MIDI_CONTROLLER::set_channel(int channel) {
  const bool is_valid = channel >= 1 && channel <= 16;
  // Kept from 0, so 16 becomes 15. Both 0 and 17 are out of range and end up as 0, the first
  // channel.
  channel_ = is_valid ? channel - 1 : 0;
  if (!is_valid)
    Log(VMR_LOGGER::INFO,
        "(midi-cc) MIDI-channel must be a number between 1 and 16. Defaulting to channel 1.");
}

void MIDI_CONTROLLER::init() {
  Log(VMR_LOGGER::OBJECTS, "(midi-cc) MIDI-controller initialized using controller ", controller_,
      " and channel ", channel_, ".");
}

void MIDI_CONTROLLER::set_initial_value(float value) {
  value_ = value;
  if (server())
    register_value();
  else
    registration_pending_ = true;
}

/// Tells the server to follow the controller, and where it stands.
void MIDI_CONTROLLER::register_value() {
  // Truncates: 0.5 becomes 63, which value() gives back as about 0.496. Negative values start at
  // 0.
  server()->set_last_controller_value(channel_, controller_,
                                      std::max(whole_number(value_ * 127), 0));
  registration_pending_ = false;
}

double MIDI_CONTROLLER::value() {
  if (!server()) return value_;  // a preset's controllers get it after they were made
  if (registration_pending_) register_value();
  return server()->last_controller_value(channel_, controller_) / 127.0;
}
