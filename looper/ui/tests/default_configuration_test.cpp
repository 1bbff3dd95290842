// The configuration that everybody gets at first, as its user meets it.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <string>
#include <vector>

#include "looper/ui/gyrel_configfile.h"
#include "looper/ui/gyrel_configreader.h"
#include "looper/ui/gyrel_sdlio.h"
#include "looper/ui/tests/text_events.h"
#include "support/scratch_folder.h"

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

// Reads the default configuration anew for each test, then feeds it events as text and compares
// the text of the events that it sends in answer. No looper stands behind it: the system variables
// are plain members here, and a test changes them itself when the looper would have. The steps
// inside a test build on each other, because the configuration remembers things such as the last
// loop, so their order is part of what is tested.
class DefaultConfigurationTest : public testing::Test {
 protected:
  DefaultConfigurationTest() {
    // Must come before Parse(), so that the configuration is looked for in the scratch folder and
    // not in the home of whoever runs the tests.
    setenv("HOME", home_.path().c_str(), 1);
    const std::pair<const char*, int> browsers[] = {
        {"BROWSE_loop_tray", 1}, {"BROWSE_loop", 3}, {"BROWSE_scene", 4}, {"BROWSE_patch", 5}};
    // These variables and the ones below have to exist before Parse(), since the configuration
    // refers to them by name.
    for (const auto& [name, type] : browsers) {
      config_.im.AddEmptyVariable(name) = UserVariable(type);
    }
    for (const char* const name :
         {"num_midi_outs", "midi_transpose", "master_in_volume", "master_out_volume",
          "cur_pitchbend", "bender_tune", "cur_limiter_gain", "audio_cpu_load", "sync_active",
          "sync_transmit", "midisync_transmit", "fluidsynth_enabled", "num_help_pages",
          "num_loops_in_map", "num_recording_loops_in_map", "num_patchbanks", "cur_pulse"}) {
      config_.im.AddEmptyVariable(std::string("SYSTEM_") + name);
    }
    // Captures only what parsing prints, which IsRight then searches.
    testing::internal::CaptureStdout();
    config_.Parse();
    output_ = testing::internal::GetCapturedStdout();
    // From here on the configuration reads these members, so a test that sets pulse_ changes what
    // the bindings see.
    config_.im.LinkSystemVariable("SYSTEM_master_out_volume", volume_);
    config_.im.LinkSystemVariable("SYSTEM_num_help_pages", help_pages_);
    config_.im.LinkSystemVariable("SYSTEM_cur_pulse", pulse_);
    events_.Follow(config_.im);
  }

  /// A key of an American keyboard.
  static std::string Describe(const std::string& name) {
    // Each row with the position of its first key; the others count on from there. So w is 24 + 1
    // = 25.
    static const std::pair<int, std::string> kRows[] = {
        {10, "1234567890-="}, {24, "qwertyuiop[]"}, {38, "asdfghjkl;'"}, {52, "zxcvbnm,./"}};
    const int key = GetSDLKey(name);
    std::string text = " key=" + std::to_string(key);
    for (const auto& [first, row] : kRows) {
      const size_t place = row.find(static_cast<char>(key));
      // The first test is needed because the cast cuts larger numbers down: 306, the left Ctrl
      // key, would become 50, the sign 2, and get a position. Keys outside the rows, such as
      // space, are described by their number alone.
      if (key > 127 || place == row.npos) continue;
      text += " position=" + std::to_string(first + place) + " typed=" + std::to_string(key);
    }
    return text;
  }
  /// Holds all keys but the last one, and answers what that one does: "leftctrl s".
  std::string Press(const std::string& keys) {
    std::vector<std::string> names;
    for (const std::string_view name : Split(keys, " ")) names.emplace_back(name);
    std::string sent;
    // Each press overwrites the answer, so only the last key's remains; what the held keys do on
    // their way down is not checked, but it does take effect.
    for (const std::string& name : names) sent = events_.Send("key keydown=1" + Describe(name));
    // Without keydown=1 this is a release. All keys are let go, in the order of pressing, so that
    // the next step starts with none held; what the releases send is ignored.
    for (const std::string& name : names) events_.Send("key" + Describe(name));
    return sent;
  }

  const house::ScratchFolder home_;
  TextEvents events_;
  // Takes a part of events_, which therefore has to be declared first.
  ConfigFile config_{events_.app};
  std::string output_;
  // A pulse of -1 means that none is selected.
  Relaxed<int32_t> help_pages_ = 2, pulse_ = -1;
  Relaxed<float> volume_ = 1;
};

TEST_F(DefaultConfigurationTest, IsRight) {
  // The terminal's code for bold red.
  EXPECT_THAT(output_, Not(HasSubstr("\033[31;1m")));
  EXPECT_THAT(output_, Not(HasSubstr("ERR")));
  // Without its first letter, to find it with a capital or a small one.
  EXPECT_THAT(output_, Not(HasSubstr("nvalid")));
  EXPECT_THAT(output_, HasSubstr("-set 'jumpadjust' = -1\n"));
  // Every event type in this range must be the output of some binding, so a new type fails here
  // until the default configuration uses it.
  for (int type = T_EV_SetVariable; type < T_EV_Last; ++type) {
    const std::string name = Event::GetEventName(static_cast<EventType>(type));
    EXPECT_THAT(output_, HasSubstr("       -> output '" + name + "'"));
  }
}

// Four rows of eight keys are the slots: one is slot 0, which the text leaves out, q is 8 and
// comma is 31. After home the same keys begin at 32, so q becomes 40.
TEST_F(DefaultConfigurationTest, PlaysLoops) {
  // Space means the last loop: 9 after the move from 8 to 9, and 41 once period has gone one
  // further. Escape alternates between silencing what plays and starting it again, but while help
  // is shown it only puts help away. An echo means that no binding took the key.
  const std::pair<const char*, const char*> steps[] = {
      {"one", "trigger-loop overdubfeedback=1.00"},
      {"comma", "trigger-loop loopid=31 overdubfeedback=1.00"},
      {"leftshift q", "trigger-loop loopid=8 overdub=1 overdubfeedback=1.00"},
      {"delete q", "erase-loop loopid=8"},
      {"leftctrl q", "echo key keydown=1 key=113 position=24 typed=113"},
      {"insert q w", "move-loop oldloopid=8 newloopid=9"},
      {"space", "trigger-loop loopid=9 engage=2 overdub=1 overdubfeedback=1.00"},
      {"insert w", ""},
      {"insert w e", "move-loop oldloopid=9 newloopid=10"},
      {"end e", "toggle-select-loop loopid=10"},
      {"home",
       "video-show-loop loopid=32>63 | video-show-loop layoutid=1 loopid=32>39 | "
       "set-default-loop-placement looprange=32>63"},
      {"q", "trigger-loop loopid=40 overdubfeedback=1.00"},
      {"space", "trigger-loop loopid=40 engage=2 overdub=1 overdubfeedback=1.00"},
      {"backspace", "trigger-loop loopid=40 engage=0"},
      {"space", "trigger-loop loopid=40 engage=2 overdub=1 overdubfeedback=1.00"},
      {"period", ""},
      {"space", "trigger-loop loopid=41 engage=2 overdub=1 overdubfeedback=1.00"},
      {"escape",
       "select-only-playing-loops setid=9 playing=1 | "
       "trigger-selected-loops setid=9 toggleloops=1 recordings=1"},
      {"escape", "trigger-selected-loops setid=9 | select-all-loops setid=9"},
      {"escape",
       "select-only-playing-loops setid=9 playing=1 | "
       "trigger-selected-loops setid=9 toggleloops=1 recordings=1"},
      {"q", "trigger-loop loopid=40 overdubfeedback=1.00 | select-all-loops setid=9"},
      {"f1", "video-show-help page=1"},
      {"escape", "video-show-help"},
  };
  for (const auto& [keys, sent] : steps) EXPECT_EQ(Press(keys), sent) << keys;
}

/// Places are where the keys are, and signs are what is typed.
TEST_F(DefaultConfigurationTest, WorksOnKeyboardsOfOtherLanguages) {
  // Position 52 gives slot 24 although the key says y. A minus typed at position 15 triggers slot
  // 5, whereas one from the keypad, at position 82, slides the volume. The last three rows act on
  // loop 24 because the fourth one triggered it.
  const std::pair<const char*, const char*> steps[] = {
      // French 1 and 6, the second with the minus sign; Turkish dotless i; German Y
      {"key=38 position=10 typed=38", "trigger-loop overdubfeedback=1.00"},
      {"key=45 position=15 typed=45", "trigger-loop loopid=5 overdubfeedback=1.00"},
      {"position=31 typed=305", "trigger-loop loopid=15 overdubfeedback=1.00"},
      {"key=121 position=52 typed=121", "trigger-loop loopid=24 overdubfeedback=1.00"},
      // German =, and the keypad's minus
      {"key=48 position=19 typed=61", "slide-loop-amplifier loopid=24 slide=0.70"},
      {"key=269 position=82 typed=45", "slide-loop-amplifier loopid=24 slide=-0.70"},
      {"key=224 position=19 typed=224", "set-loop-amplifier loopid=24 amp=1.00"},
  };
  for (const auto& [key, sent] : steps)
    EXPECT_EQ(events_.Send(std::string("key keydown=1 ") + key), sent) << key;
  // The release carries nothing but the sign, and either sign ends the slide.
  for (const char* const sign : {"typed=45", "typed=61"})
    EXPECT_EQ(events_.Send(std::string("key ") + sign), "slide-loop-amplifier-stop-all") << sign;
  // However often it is typed, it never reaches the place behind it.
  for (int i = 0; i < 12; ++i)
    EXPECT_EQ(events_.Send("key keydown=1 key=56 position=17 typed=91"), "") << i;
}

// The key o turns the tempo off when one is selected, and otherwise calls back the last one
// chosen.
TEST_F(DefaultConfigurationTest, KnowsWhetherATempoGoverns) {
  EXPECT_THAT(Press("leftctrl three"), HasSubstr("select-pulse pulse=2 fromloop=0"));
  EXPECT_EQ(Press("o"), "select-pulse pulse=2");  // there was none to choose
  // Selecting a pulse only sends an event, and nobody here carries it out, so the test reports the
  // new pulse itself.
  pulse_ = 2;
  EXPECT_EQ(Press("o"), "select-pulse pulse=-1");
}

// The metronome's state is kept across changes of tempo: tapping with p sends it again, and
// choosing pulse 2 first switches it off where it was and then on for that pulse.
TEST_F(DefaultConfigurationTest, TheMetronomeFollowsTheTempo) {
  EXPECT_EQ(Press("l"), "switch-metronome metronome=1");
  EXPECT_EQ(Press("p"), "tap-pulse newlen=1 | switch-metronome metronome=1");
  EXPECT_THAT(Press("leftctrl three"),
              StartsWith("switch-metronome | switch-metronome pulse=2 metronome=1 | "));
  // Sends just the release of o, without a press before it.
  EXPECT_EQ(events_.Send("key" + Describe("o")), "switch-metronome pulse=2 metronome=1");
  EXPECT_EQ(Press("l"), "switch-metronome pulse=2");
}

// Covers pedals, notes, knobs and clicks. An event that no binding wants comes back as an echo, as
// when the pedal of controller 64 is released or note 50 comes on a channel other than 9.
TEST_F(DefaultConfigurationTest, FollowsMidiAndTheMouse) {
  const std::pair<const char*, std::string> steps[] = {
      {"midicontroller controlnum=64 controlval=127",
       "trigger-loop engage=2 overdub=1 overdubfeedback=1.00"},
      {"midicontroller controlnum=64", "echo midicontroller controlnum=64"},
      {"midicontroller controlnum=67 controlval=127", "tap-pulse newlen=1 | switch-metronome"},
      {"midikey keydown=1 midichannel=9 notenum=38 velocity=90",
       "trigger-loop loopid=2 overdubfeedback=1.00"},
      {"midikey keydown=1 notenum=50", "echo midikey keydown=1 notenum=50"},
      {"midiprogramchange programval=5", "echo midiprogramchange programval=5"},
      // The volume is 1: a knob only moves it from there.
      {"midicontroller controlnum=20 controlval=50", "set-master-out-volume vol=1.00"},
      {"midicontroller controlnum=20 controlval=95", "set-master-out-volume vol=0.95"},
      {"midicontroller controlnum=24 controlval=50", "set-in-volume input=3 vol=0.50"},
      {"loop-clicked down=1 button=3 loopid=7",
       "trigger-loop loopid=7 overdub=1 overdubfeedback=1.00"},
      {"loop-clicked button=3 loopid=7", "echo loop-clicked button=3 loopid=7"},
      {"loop-clicked down=1 button=5 loopid=7", "adjust-loop-amplifier loopid=7 damp=-0.10"},
  };
  for (const auto& [event, sent] : steps) EXPECT_EQ(events_.Send(event), sent) << event;
}

}  // namespace
