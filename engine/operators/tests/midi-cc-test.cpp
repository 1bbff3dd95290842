/*
 * Checks how a MIDI source, its server and a generic controller agree on a starting value. On
 * init() the target's parameter decides that value and the server receives it; afterwards the
 * server's values drive the target.
 */
#include "operators/midi-cc.h"

#include <gmock/gmock.h>

#include "audioio/midi-server.h"
#include "operators/audiofx_amplitude.h"
#include "operators/generic-controller.h"

TEST(MidiController, FollowsTheServerFromWhereTheParameterStands) {
  MIDI_SERVER server;
  EFFECT_AMPLIFY amplifier(50);
  auto source = std::make_unique<MIDI_CONTROLLER>();
  source->set_initial_value(0.25);
  testing::internal::CaptureStderr();
  EXPECT_EQ(source->value(), 0.25) << "it may get its server later";
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  source->register_server(&server);
  GENERIC_CONTROLLER controller(std::move(source), &amplifier, 1, 0, 100);
  controller.set_parameter(4, 7);
  controller.set_parameter(5, 16);
  controller.init();
  // 50 in the range 0 to 100 is 0.5, and 0.5 * 127 = 63.5 is cut to 63. This replaces the initial
  // 0.25. Channel 16 is index 15 in the server.
  EXPECT_EQ(server.last_controller_value(15, 7), 63);
  EXPECT_FLOAT_EQ(controller.value(), 100 * 63 / 127.0);
  for (const int value : {127, 64, 0}) {
    server.set_last_controller_value(15, 7, value);
    controller.value();
    EXPECT_FLOAT_EQ(amplifier.get_parameter(1), 100 * value / 127.0);
  }

  // Another controller begins with the initial value again.
  controller.set_parameter(4, 8);
  EXPECT_FLOAT_EQ(controller.value(), 100 * 63 / 127.0);
  // A parameter outside of its range stays there too.
  amplifier.set_parameter(1, 200);
  controller.init();
  EXPECT_FLOAT_EQ(controller.value(), 200);
}

TEST(MidiController, FallsBackFromNumbersThatMidiDoesNotHave) {
  MIDI_CONTROLLER controller;
  for (const float number : {128.0f, -1.0f, 1e30f}) {
    // A valid number goes in first, so that the fallback shows as a change.
    controller.set_parameter(1, 5);
    controller.set_parameter(1, number);
    EXPECT_EQ(controller.get_parameter(1), 0);
  }
  for (const float channel : {0.0f, 17.0f, -1e30f}) {
    controller.set_parameter(2, 5);
    controller.set_parameter(2, channel);
    EXPECT_EQ(controller.get_parameter(2), 1);
  }
}
