/*
 * Tests the operations on chainsetups, chains, inputs, outputs, chain operators and controllers.
 * Most operations act on what is selected, so the tests select first, act, and then compare names,
 * positions or the last error. The first part works mostly without an engine; the later tests
 * change values, operators and positions while an engine exists. Such changes may take effect
 * later, so those tests call settle() before they read a result back.
 */
#include "control/vmr-control-objects.h"

#include "audioio/audioio.h"
#include "control/tests/control-fixture.h"
#include "operators/audiofx_amplitude.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

class ControlObjectsTest : public CONTROL_TEST {
 protected:
  // Reads a value from the operator itself, past the control's own getters. The chain has to be
  // selected for that, so the earlier selection is put back afterwards.
  float parameter(const std::string& chain, int chainop, int param) {
    const std::vector<std::string> selected = control.selected_chains();
    control.select_chain(chain);
    // Operators count from 1 here but from 0 in the vector, hence the - 1. An operator that
    // doesn't exist throws.
    const float value =
        control.get_chain()->chain_operators().at(chainop - 1)->get_parameter(param);
    control.select_chains(selected);
    return value;
  }
  // Acts on the selected chain and leaves the operator and the parameter selected, on which later
  // checks rely.
  void set(int chainop, int param, float value) {
    control.select_chain_operator(chainop);
    control.select_chain_operator_parameter(param);
    control.set_chain_operator_parameter(value);
  }
};

}  // namespace

TEST_F(ControlObjectsTest, AddsSelectsAndRemovesChainsetups) {
  EXPECT_EQ(logged([&] { control.add_chainsetup("a"); }),
            "Added a new chainsetup with name \"a\".\n");
  control.add_chainsetup("b");
  control.add_chainsetup("a");
  EXPECT_EQ(control.last_error(), "Unable to add chainsetup with name \"a\".");
  // The refused name also cost "b" its selection.
  EXPECT_FALSE(control.is_selected());
  control.select_chainsetup_by_index(1);
  EXPECT_EQ(control.selected_chainsetup(), "a");
  // Indices count from 1. With two chainsetups both 0 and 3 are out of range and leave the
  // selection alone.
  control.select_chainsetup_by_index(0);
  control.select_chainsetup_by_index(3);
  EXPECT_EQ(control.selected_chainsetup(), "a");
  // Unlike a bad index, an unknown name clears the selection.
  EXPECT_EQ(logged([&] { control.select_chainsetup("c"); }), "Chainsetup \"c\" doesn't exist!\n");
  EXPECT_EQ(control.last_error(), "Chainsetup \"c\" doesn't exist!");
  EXPECT_EQ(control.selected_chainsetup(), "");
  control.select_chainsetup("b");
  control.remove_chainsetup();
  EXPECT_THAT(control.chainsetup_names(), ElementsAre("a"));
  EXPECT_EQ(control.selected_chainsetup(), "");
}

TEST_F(ControlObjectsTest, SavesAndLoads) {
  add("a");
  const std::string file = directory.path("a.vmc");
  EXPECT_EQ(logged([&] { control.save_chainsetup(file); }), "Saved selected chainsetup \"a\".\n");
  // The directory "none" doesn't exist, so the file can't be created.
  control.save_chainsetup(directory.path("none/a.vmc"));
  EXPECT_THAT(control.last_error(), HasSubstr(": \"Couldn't open setup save file: \""));

  // Three ways to fail: the name is still taken, the text holds an unknown object, or there is no
  // file.
  const struct {
    std::string file;
    const char* error;
  } refused[] = {
      {file, "Another chainsetup has the name \"a\"."},
      {directory.write("bad.vmc", "-i:in.xyz"), "Audio object 'in.xyz' does not match"},
      {directory.path("missing.vmc"), "Couldn't open setup read file"},
  };
  for (const auto& each : refused) {
    // Cleared so that an error left by the previous case can't pass for this one's.
    control.clear_last_values();
    EXPECT_THAT(logged([&] { control.load_chainsetup(each.file); }),
                testing::Not(HasSubstr("Loaded chainsetup")));
    EXPECT_THAT(control.last_error(), HasSubstr(each.error));
  }
  control.select_chainsetup("a");
  // The file that was refused above loads once its name is free again.
  control.remove_chainsetup();
  EXPECT_EQ(logged([&] { control.load_chainsetup(file); }),
            "Loaded chainsetup from file \"" + file + "\".\n");
  EXPECT_EQ(control.selected_chainsetup(), "a");
  // A loaded chainsetup can be found by the file it came from.
  EXPECT_EQ(control.chainsetup_by_filename(file), control.selected_chainsetup_object());
}

TEST_F(ControlObjectsTest, ConnectsInPlaceOfTheRunningChainsetup) {
  add("a");
  control.connect_chainsetup();
  control.start();
  wait_until_running();
  // wav() makes an ordinary file, and no path can lead through a file as if it were a directory,
  // so opening this output fails.
  add("b", "null", wav("no-directory", 44100) + "/out.wav");
  control.connect_chainsetup();
  EXPECT_THAT(control.last_error(), testing::StartsWith(" Connecting chainsetup failed: \""));
  // "a" was disconnected before "b" was tried and isn't brought back after the failure, so neither
  // is connected.
  EXPECT_FALSE(control.is_connected());
  EXPECT_FALSE(control.is_engine_started());

  control.select_chainsetup("a");
  EXPECT_EQ(logged([&] { control.connect_chainsetup(); }), "Connected chainsetup:  \"a\".\n");
  control.start();
  add("c");
  // Compares the end of the log, since the running engine may write messages of its own first. "a"
  // must be let go before "c" is connected.
  EXPECT_THAT(logged([&] { control.connect_chainsetup(); }),
              testing::EndsWith("Disconnecting chainsetup:  \"a\".\n"
                                "Connected chainsetup:  \"c\".\n"));
  EXPECT_EQ(control.connected_chainsetup(), "c");
  EXPECT_FALSE(control.is_engine_started());
}

TEST_F(ControlObjectsTest, WhatIsConnectedStaysWhole) {
  const std::string file = wav("in.wav", 44100);
  add("a", file);
  control.connect_chainsetup();
  // Each of these would change the structure under the engine. The last two pass chainsetup
  // options off as chain operators and must be refused just the same.
  const std::function<void()> refused[] = {
      [&] { control.remove_chainsetup(); },
      [&] { control.remove_chains(); },
      [&] { control.add_chain("2"); },
      [&] { control.add_audio_input("null"); },
      [&] { control.remove_audio_output(); },
      [&] { control.set_chainsetup_parameter("-z:db"); },
      [&] { control.set_processing_length(1); },
      [&] { control.add_chain_operator("-i:null"); },
      [&] { control.add_chain_operator("-a:2"); },
  };
  for (const auto& act : refused) {
    control.clear_last_values();
    act();
    EXPECT_THAT(control.last_error(), HasSubstr("is connected"));
  }
  EXPECT_THAT(control.chain_names(), ElementsAre("1"));
  EXPECT_THAT(control.audio_input_names(), ElementsAre(file));
  // The refused calls have done no harm if the chainsetup still runs to its end.
  control.run(false);
  EXPECT_EQ(control.engine_status(), "finished");
}

TEST_F(ControlObjectsTest, OperationsWithoutTheirObjectsLeaveAnError) {
  // No chainsetup is selected here, so each operation has to notice that before it reaches for an
  // object.
  const std::function<void()> operations[] = {
      [&] { control.remove_chainsetup(); },
      [&] { control.save_chainsetup(""); },
      [&] { control.connect_chainsetup(); },
      [&] { control.set_chainsetup_parameter("-b:64"); },
      [&] { control.set_default_audio_format("s16_le,2,44100"); },
      [&] { control.set_chainsetup_position(1); },
      [&] { control.change_chainsetup_position_samples(1); },
      [&] { control.toggle_looping(); },
      [&] { control.add_chains({"1"}); },
      [&] { control.select_all_chains(); },
      [&] { control.clear_chains(); },
      [&] { control.rename_chain("x"); },
      [&] { control.toggle_chain_muting(); },
      [&] { control.add_chain_operator("-ea:1"); },
      [&] { control.add_chain_operator(std::make_unique<EFFECT_AMPLIFY>()); },
      [&] { control.remove_chain_operator(); },
      [&] { control.select_chain_operator(1); },
      [&] { control.set_chain_operator_parameter(1); },
      [&] { control.add_controller("-kos:1,0,100,1,0"); },
      [&] { control.remove_controller(); },
      [&] { control.set_controller_parameter(1); },
      [&] { control.add_default_output(); },
      [&] { control.attach_audio_input(); },
      [&] { control.remove_audio_output(); },
      [&] { control.audio_object_forward(1); },
  };
  const auto all_fail = [&](size_t except_before) {
    for (size_t n = except_before; n < std::size(operations); ++n) {
      control.clear_last_values();
      operations[n]();
      // The index in the message tells which operation of the table has failed to report.
      EXPECT_EQ(control.last_value_type(), "e") << n;
    }
  };
  all_fail(0);
  // Queries answer with an empty list, 0 or null when nothing is selected.
  EXPECT_THAT(control.chain_operator_names(), IsEmpty());
  EXPECT_THAT(control.controller_parameter_names(), IsEmpty());
  EXPECT_EQ(control.get_chain_operator_parameter(), 0);
  EXPECT_EQ(control.get_audio_input(), nullptr);
}

TEST_F(ControlObjectsTest, SelectsChains) {
  control.add_chainsetup("a");
  // Empty names between, before and after the commas are dropped.
  EXPECT_EQ(logged([&] { control.add_chains_from_string(",x,,y,"); }), "Added chains: x, y.\n");
  // "x" exists already, so just "z" is created, but both end up selected.
  control.add_chains({"x", "z"});
  EXPECT_THAT(control.chain_names(), ElementsAre("x", "y", "z"));
  EXPECT_THAT(control.selected_chains(), ElementsAre("x", "z"));
  // The duplicate 3 counts once, 7 is out of range, and the result follows the order of the chains
  // rather than that of the indices.
  control.select_chains_by_index({3, 1, 3, 7});
  EXPECT_THAT(control.selected_chains(), ElementsAre("x", "z"));
  // Selects x and y, the repeated x counting once; taking x away leaves y.
  control.select_chains({"x", "y", "x"});
  control.deselect_chains({"x"});
  EXPECT_THAT(control.selected_chains(), ElementsAre("y"));
  // The chain keeps its place in the list under its new name.
  control.rename_chain("w");
  EXPECT_THAT(control.chain_names(), ElementsAre("x", "w", "z"));
  control.select_chain("w");
  EXPECT_EQ(logged([&] { control.remove_chains(); }),
            "(vmr-controlled) Removed selected chains.\n");
  EXPECT_THAT(control.selected_chains(), IsEmpty());
  control.select_all_chains();
  EXPECT_THAT(control.selected_chains(), ElementsAre("x", "z"));
}

TEST_F(ControlObjectsTest, SelectsInputsAndOutputs) {
  control.add_chainsetup("a");
  control.add_chain("1");
  control.add_audio_input("null");
  // The new chain becomes the selected one, so the second input is attached to "2" and the first
  // stays with "1".
  control.add_chain("2");
  EXPECT_EQ(logged([&] { control.add_audio_input("null"); }), "Added audio input \"null\".\n");
  VMR_CHAINSETUP& csetup = *control.selected_chainsetup_object();
  // Both inputs are labelled "null", so they can be told apart by their addresses alone.
  AUDIO_IO* const first = csetup.inputs[0];
  AUDIO_IO* const second = csetup.inputs[1];
  EXPECT_EQ(control.get_audio_input(), second);
  // A name that matches no input clears the selection.
  control.select_audio_input("none");
  EXPECT_EQ(control.get_audio_input(), nullptr);
  control.select_audio_input("null");
  // Of two inputs with the same label, the one added later is selected.
  EXPECT_EQ(control.get_audio_input(), second);

  // Removes the one that is meant, though both have the same label.
  control.audio_input_as_selected();
  control.remove_audio_input();
  EXPECT_THAT(csetup.inputs, ElementsAre(first));
  EXPECT_EQ(control.input_chains_text(first), "1");
  EXPECT_EQ(control.get_audio_input(), nullptr);
  control.audio_object_forward(1);
  EXPECT_THAT(control.last_error(), HasSubstr("no audio object selected"));

  // Attaching takes over all selected chains, so the remaining input now feeds "1" and "2".
  control.select_all_chains();
  control.select_audio_input_by_index(1);
  control.attach_audio_input();
  EXPECT_EQ(control.input_chains_text(first), "1,2");
  // One input is left, so index 2 is out of range and clears the selection, unlike a bad index for
  // a chainsetup.
  control.select_audio_input_by_index(2);
  EXPECT_EQ(control.get_audio_input(), nullptr);

  control.add_audio_output("nonsense.xyz");
  EXPECT_THAT(control.last_error(), HasSubstr("does not match any"));
  EXPECT_EQ(control.get_audio_output(), nullptr);
}

TEST_F(ControlObjectsTest, ReadsTheFormatOfAFile) {
  add("a", wav("in.wav", 48000, 48000 * 3));
  AUDIO_IO* input = control.get_audio_input();
  control.set_default_audio_format("s32_le", 4, 8000, false);
  EXPECT_EQ(control.default_audio_format().format_string(), "s32_le");
  EXPECT_FALSE(control.default_audio_format().interleaved_channels());
  control.set_default_audio_format_to_selected_input();
  // The file has to be opened to learn its format and must be closed again afterwards.
  EXPECT_FALSE(input->is_open());
  EXPECT_EQ(control.default_audio_format().samples_per_second(), 48000);
  EXPECT_EQ(control.default_audio_format().channels(), 2);

  control.audio_input_as_selected();
  control.set_audio_object_position_samples(72000);
  control.audio_object_forward(1);
  control.audio_object_rewind(0.25);
  // At 48000 Hz, 72000 plus one second is 120000, and a quarter of a second back makes 108000.
  EXPECT_EQ(input->position_in_samples(), 108000);

  control.clear_last_values();
  control.set_default_audio_format("nonsense,2,44100");
  EXPECT_EQ(control.last_value_type(), "e");
  // A format that can't be parsed leaves the old default whole, its valid parts being ignored too.
  EXPECT_EQ(control.default_audio_format().samples_per_second(), 48000);
}

TEST_F(ControlObjectsTest, ListsLeaveTheSelectionAlone) {
  add("a");
  for (const char* option : {"-ea:50", "-eac:50,2", "-ea:1"}) control.add_chain_operator(option);
  // The controller goes to the operator added last, the third, as selected_controller_target()
  // confirms below.
  control.add_controller("-kos:1,0,100,1,0");
  control.select_chain_operator(2);
  EXPECT_EQ(control.chain_operator_names().size(), 3);
  // The second operator, -eac, has two parameters.
  EXPECT_EQ(control.chain_operator_parameter_names().size(), 2);
  EXPECT_EQ(control.selected_chain_operator(), 2);
  control.select_chain_operator(4);
  // There is no fourth operator, so the second stays selected.
  EXPECT_EQ(control.selected_chain_operator(), 2);
  control.select_controller(1);
  EXPECT_EQ(control.selected_controller_target(), 3);
  EXPECT_EQ(control.controller_parameter_names().size(), 5);
  control.remove_chain_operator();
  // Removing the selected operator selects none; the next one doesn't take its place.
  EXPECT_EQ(control.selected_chain_operator(), 0);
  EXPECT_THAT(control.chain_operator_parameter_names(), IsEmpty());
  // The controller belongs to the "-ea:1" operator, which is still there, and so it could stay
  // selected.
  control.remove_controller();
  EXPECT_THAT(control.controller_names(), IsEmpty());
  control.add_chain_operator("-eunknown");
  EXPECT_EQ(control.last_value_type(), "e");
}

// A running engine.

TEST_F(ControlObjectsTest, ValuesReachTheirParameters) {
  add("a", "null", "null", {"1", "2"});
  for (const char* chain : {"1", "2"}) {
    control.select_chain(chain);
    for (int n = 0; n < 2; ++n) control.add_chain_operator("-eac:0,1");
  }
  control.add_controller("-kos:1,0,100,1,0");
  control.connect_chainsetup();
  control.start();
  wait_until_running();
  // Each round sends six different numbers to six targets, so a value that lands in the wrong
  // place shows. In round 4 they are 4 to 9.
  for (float value = 1; value < 100; ++value) {
    control.select_chain("1");
    set(1, 1, value);
    set(1, 2, value + 1);
    set(2, 1, value + 2);
    // The selection moves on while earlier values may still be on their way; they must reach the
    // chain that was selected when they were set.
    control.select_chain("2");
    set(2, 2, value + 3);
    control.select_controller(1);
    // Parameter 4 of the oscillator is its frequency.
    control.select_controller_parameter(4);
    control.set_controller_parameter(value + 4);
    set(1, 2, value + 5);
    // Selecting a controller and setting its value hasn't disturbed the selection of the operator.
    EXPECT_EQ(control.selected_chain_operator(), 1);
    // Settles in rounds 4, 8 and so on up to 96. In between, values for the same parameter pile
    // up, and the latest must win.
    if (static_cast<int>(value) % 4 != 0) continue;
    control.settle();
    ASSERT_FLOAT_EQ(parameter("1", 1, 1), value);
    ASSERT_FLOAT_EQ(parameter("1", 1, 2), value + 1);
    ASSERT_FLOAT_EQ(parameter("1", 2, 1), value + 2);
    ASSERT_FLOAT_EQ(parameter("2", 2, 2), value + 3);
    ASSERT_FLOAT_EQ(control.get_controller_parameter(), value + 4);
    ASSERT_FLOAT_EQ(parameter("2", 1, 2), value + 5);
  }
}

TEST_F(ControlObjectsTest, OperatorsComeAndGoDuringARun) {
  add("a");
  control.connect_chainsetup();
  control.start();
  // Changes follow each other without a pause, so operators are removed while values for them may
  // still be under way.
  for (int n = 0; n < 30; ++n) {
    control.add_chain_operator("-ea:50");
    control.add_controller("-kos:1,0,100,1,0");
    set(1, 1, 5);
    // This overload takes ownership of a finished operator.
    control.add_chain_operator(std::make_unique<EFFECT_AMPLIFY>());
    control.select_chain_operator(1);
    control.set_chain_operator_parameter(7);
    control.remove_chain_operator();
    // Takes away what is left, so the next round's operator is number 1 again.
    control.clear_chains();
  }
  wait_until_running();

  // What was stopped stays so, and its values may still be on their way.
  control.stop();
  // Changing the chains needs the engine at rest. As it was stopped before, it mustn't be started
  // again afterwards.
  control.add_chain_operator("-ea:50");
  control.settle();
  EXPECT_EQ(control.engine_status(), "stopped");
  for (int n = 0; n < 30; ++n) {
    set(1, 1, 5);
    control.remove_chain_operator();
    control.add_chain_operator("-ea:50");
  }
  EXPECT_FALSE(control.is_engine_busy());
}

TEST_F(ControlObjectsTest, MutesAndBypassesAllSelectedChains) {
  add("a", "null", "null", {"1", "2", "3"});
  for (const char* chain : {"1", "2", "3"}) {
    control.select_chain(chain);
    control.add_chain_operator("-ea:100");
  }
  // The unknown "none" is ignored, and the order of the names doesn't matter.
  control.select_chains({"3", "none", "1"});
  const auto muted = [&] {
    // Toggles may still be on their way to the engine; without this the flags could be read too
    // early.
    control.settle();
    std::string names;
    // Names a chain if it is both muted and bypassed, in the order of the chains, so 3 and 1 give
    // "13".
    for (const auto& chain : control.selected_chainsetup_object()->chains)
      if (chain->is_muted() && !chain->is_processing()) names += chain->name();
    return names;
  };
  const auto toggle = [&] {
    control.toggle_chain_muting();
    control.toggle_chain_bypass();
  };
  // Toggled without an engine first, then twice while it runs: on, off and on again. Chain "2"
  // isn't selected and must not turn up.
  toggle();
  EXPECT_EQ(muted(), "13");
  control.connect_chainsetup();
  control.start();
  toggle();
  EXPECT_EQ(muted(), "");
  toggle();
  EXPECT_EQ(muted(), "13");
}

TEST_F(ControlObjectsTest, SeeksOnceWhateverIsSelected) {
  add("a", wav("in.wav", 44100, 44100 * 30), "null", {"1", "2"});
  // The same seeks first without a connection, then with an engine that has been launched but not
  // started.
  for (const bool connected : {false, true}) {
    if (connected) {
      control.connect_chainsetup();
      control.launch_engine();
    }
    // With two chains selected, a seek done once per chain would move twice, and with none not at
    // all. The second list is spelled out because a braced list has no type to deduce the loop's
    // from.
    for (const std::vector<std::string>& chains : {{"1", "2"}, std::vector<std::string>()}) {
      control.select_chains(chains);
      const auto position = [&] {
        control.settle();
        return control.position_in_samples();
      };
      control.set_chainsetup_position(2.25);
      // 2.25 s at 44100 Hz are 99225 samples.
      EXPECT_EQ(position(), 99225);
      control.change_chainsetup_position(5);  // from the next whole second
      // 2.25 s is first rounded up to 3 s, and 5 more make 8.
      EXPECT_EQ(position(), 8 * 44100);
      control.change_chainsetup_position(-2.5);
      // 8 s is a whole second already, so 2.5 s back gives 5.5 s, or 242550 samples.
      EXPECT_EQ(position(), 5.5 * 44100);
      control.set_chainsetup_position_samples(12347);
      EXPECT_EQ(position(), 12347);
      // Sample 12347 is about 0.28 s, so ten seconds back would be before the start; the position
      // stops at 0.
      control.change_chainsetup_position(-10);
      EXPECT_EQ(position(), 0);
    }
  }
}
