/*
 * Compares the synthesizer processor with the library itself, sample by sample. Render() plays a
 * fixed phrase straight through the library, while Studio sends MIDI events to the processor
 * inside a looper rig and collects what arrives on the rig's last input. Both go on in periods of
 * 256 frames and change notes between periods, so the results line up to the frame. Further tests
 * disable the processor while notes ring, and look at the patches it lists for its fonts.
 */
#include "looper/core/gyrel_fluidsynth.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "looper/core/tests/looper_rig.h"
#include "looper/events/tests/audio_period_watch.h"

namespace {

using Samples = std::vector<sample_t>;

constexpr nframes_t kPeriod = 256;
constexpr char kFont[] = "/usr/share/sounds/sf2/default-GM.sf2";

float GetPeak(const Samples& sound) {
  float peak = 0;
  for (const sample_t sample : sound) peak = std::max(peak, std::abs(sample));
  return peak;
}

/// A looper of which only the synthesizer is heard, and what it is made from.
struct Studio {
  explicit Studio(bool stereo, nframes_t srate = 44100) : rig(kPeriod, {false, stereo}) {
    rig.app.srate = srate;
    // The gain is the one Render() uses. The rate differs from the rig's 44100, yet the output has
    // to match a rendering at 44100, so the looper's rate must win over the configured one.
    rig.cfg.fsparam = {{"synth.gain", 0.5}, {"synth.sample-rate", 22050.0}};
    rig.cfg.fsfont = {kFont};
    synth =
        rig.app.rp->AddChild(std::make_unique<FluidSynthProcessor>(rig.app), ProcessorKind::kInput);
  }

  /// What it plays in that many periods.
  std::pair<Samples, Samples> Run(int periods) {
    std::pair<Samples, Samples> sound;
    for (int i = 0; i < periods; ++i) {
      AudioPeriodFaults();
      rig.Run();
      EXPECT_EQ(AudioPeriodFaults(), 0);
      const StereoBuffer& in = rig.ab->ins.back();
      sound.first.insert(sound.first.end(), in.left, in.left + kPeriod);
      // A mono input has no right side; then second stays empty.
      if (in.right) sound.second.insert(sound.second.end(), in.right, in.right + kPeriod);
    }
    return sound;
  }

  void Play(int notenum, bool down, int transpose = 0) const {
    MIDIKeyInputEvent key;
    key.notenum = notenum;
    key.vel = 100;
    key.down = down;
    synth->ReceiveMIDIEvent(key, transpose);
  }
  void Move(int ctrl, int val) const {
    MIDIControllerInputEvent controller;
    controller.ctrl = ctrl;
    controller.val = val;
    synth->ReceiveMIDIEvent(controller, 0);
  }
  void Bend(int val) const {
    MIDIPitchBendInputEvent bend;
    bend.val = val;
    synth->ReceiveMIDIEvent(bend, 0);
  }
  void Enable(bool enable) {
    auto ev = NewEvent<FluidSynthEnableEvent>(true);
    ev->enable = enable;
    rig.app.emg->BroadcastEventNow(std::move(ev), nullptr);
  }

  LooperRig rig;
  // Borrowed: the rig's root processor owns it.
  FluidSynthProcessor* synth;
};

/// The same notes, played by the library alone.
std::pair<Samples, Samples> Render(int periods, double srate = 44100) {
  fluid_settings_t* const settings = new_fluid_settings();
  fluid_settings_setnum(settings, "synth.gain", 0.5);
  fluid_settings_setnum(settings, "synth.sample-rate", srate);
  fluid_synth_t* const synth = new_fluid_synth(settings);
  const int font = fluid_synth_sfload(synth, kFont, 1);
  fluid_synth_program_select(synth, 0, font, 0, 19);
  fluid_synth_noteon(synth, 0, 62, 100);
  fluid_synth_cc(synth, 0, 1, 90);
  // 16383 is the top of the library's range, whose middle is 8192. A Bend() of 8191 amounts to the
  // same.
  fluid_synth_pitch_bend(synth, 0, 16383);
  std::pair<Samples, Samples> sound{Samples(periods * kPeriod), Samples(periods * kPeriod)};
  for (int i = 0; i < periods; ++i) {
    if (i == periods / 2) fluid_synth_noteoff(synth, 0, 62);
    fluid_synth_write_float(synth, kPeriod, sound.first.data(), i * kPeriod, 1, sound.second.data(),
                            i * kPeriod, 1);
  }
  delete_fluid_synth(synth);
  delete_fluid_settings(settings);
  return sound;
}

TEST(Synth, SoundsAsTheLibraryDoes) {
  constexpr int kPeriods = 100;
  auto expected = Render(kPeriods);
  // Two silences would be equal as well, so the reference has to be audible.
  EXPECT_GT(GetPeak(expected.first), 0.01f);
  // Stereo has to come first, because the end of this round folds expected into the mono mix for
  // the next one.
  for (const bool stereo : {true, false}) {
    Studio studio(stereo);
    studio.synth->SendPatchChange({.name = "", .id = 1, .prog = 19, .zones = {}});
    // 60 raised by 2 is the 62 that Render() plays. The release below needs the same transposition
    // to find it.
    studio.Play(60, true, 2);
    studio.Move(1, 90);
    studio.Bend(9000);  // further than it goes
    auto sound = studio.Run(kPeriods / 2);
    studio.Play(60, false, 2);
    const auto rest = studio.Run(kPeriods / 2);
    sound.first.insert(sound.first.end(), rest.first.begin(), rest.first.end());
    sound.second.insert(sound.second.end(), rest.second.begin(), rest.second.end());
    EXPECT_EQ(sound, expected);
    // Mono has the mean of both sides.
    for (size_t i = 0; i < expected.first.size(); ++i)
      expected.first[i] = (expected.first[i] + expected.second[i]) * 0.5f;
    expected.second.clear();
  }
}

/// The library has a highest rate. Its own frames are still there, a little later.
TEST(Synth, KeepsItsPitchAtTheHighestRates) {
  const Samples expected = Render(100, 96000).first;
  Studio studio(true, 192000);
  studio.synth->SendPatchChange({.name = "", .id = 1, .prog = 19, .zones = {}});
  studio.Play(62, true);
  studio.Move(1, 90);
  studio.Bend(8191);
  const Samples sound = studio.Run(100).first;
  // The library runs at 96000, so its frame i lands on frame 2 * i + 6, and the frame between two
  // of them is near their mean. With 25600 frames, i ends at 12796: the last index read is 25598,
  // and Render()'s release at frame 12800 is just not reached.
  for (size_t i = 0; i < sound.size() / 2 - 3; ++i) {
    ASSERT_EQ(sound[2 * i + 6], expected[i]) << i;
    ASSERT_NEAR(sound[2 * i + 5], (sound[2 * i + 4] + sound[2 * i + 6]) / 2, 0.002f) << i;
  }
}

TEST(Synth, NothingHangsOrClicksWhenItIsDisabled) {
  Studio studio(true);
  studio.synth->SendPatchChange({.name = "", .id = 1, .prog = 16, .zones = {}});
  studio.Move(64, 127);
  studio.Play(60, true);
  studio.Play(64, true);
  studio.Play(64, false);  // the pedal holds it
  studio.Bend(5000);
  const Samples before = studio.Run(50).first;
  EXPECT_GT(GetPeak(before), 0.01f);
  studio.Enable(false);
  Samples fade = studio.Run(1).first;
  // The last frame before the switch goes in front, so that a jump at the period's edge counts
  // too.
  fade.insert(fade.begin(), before.back());
  float step = 0;
  for (size_t i = 1; i < fade.size(); ++i) step = std::max(step, std::abs(fade[i] - fade[i - 1]));
  EXPECT_LT(step, 0.2f * GetPeak(before));
  EXPECT_EQ(fade.back(), 0);
  // All are let go, and another is struck.
  studio.Play(60, false);
  studio.Play(67, true);
  studio.Move(64, 0);
  studio.Bend(0);
  EXPECT_EQ(GetPeak(studio.Run(500).first), 0);
  studio.Enable(true);
  // Neither the notes held before nor key 67, struck while it was disabled, may sound now.
  EXPECT_LT(GetPeak(studio.Run(10).first), 1e-4f);
  studio.Play(60, true);
  EXPECT_GT(GetPeak(studio.Run(50).first), 0.01f);
  studio.Play(60, false);
  studio.Run(500);
  // Had the pedal's release been lost while it was disabled, this note would ring on.
  EXPECT_LT(GetPeak(studio.Run(10).first), 1e-4f);
}

struct Patches : PatchList {
  void PB_AddBegin(PatchBank added) override { bank = std::move(added); }
  void SetMIDIEcho() override {}
  PatchBank bank;
};

TEST(Synth, ShowsTheSoundsOfAllFonts) {
  LooperRig rig(kPeriod);
  // The missing font adds nothing and the other is listed twice, so items i and i + half are the
  // same sound under different ids.
  rig.cfg.fsfont = {kFont, "/nowhere.sf2", kFont};
  rig.cfg.fschannel = 3;
  Patches patches;
  rig.app.patch_browser = &patches;
  FluidSynthProcessor synth(rig.app);
  synth.SetupPatches();
  const std::vector<PatchItem>& items = patches.bank.items;
  ASSERT_GT(items.size(), 2);
  ASSERT_EQ(items.size() % 2, 0);
  EXPECT_EQ(patches.bank.port, 0);
  const size_t half = items.size() / 2;
  for (size_t i = 0; i < items.size(); ++i) {
    EXPECT_EQ(items[i].division, i == half - 1);
    EXPECT_EQ(items[i].channel, 3);
    EXPECT_EQ(items[i].name, items[(i + half) % items.size()].name);
    EXPECT_NE(items[i].id, items[(i + half) % items.size()].id);
  }
}

}  // namespace
