// How patches sound: everything is measured from what they render.

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "engine_fixture.h"

namespace {

using testing::Each;
using testing::ElementsAreArray;
using testing::FloatNear;

using VoicesTest = EngineTest;

constexpr double kPi = std::numbers::pi;

/// In Hz, from the first and the last time that the values rise through zero.
double Frequency(const std::vector<float>& values) {
  double first = -1, last = 0;
  // Starts at -1 because n rises enclose n - 1 cycles. At least two rises are needed: a single one
  // gives 0 / 0, which is not a number and fails every EXPECT_NEAR.
  int cycles = -1;
  for (size_t i = 1; i < values.size(); ++i) {
    if (values[i - 1] >= 0 || values[i] < 0) continue;
    // Places the rise between two frames by a straight line: with -1 at frame 4 and 3 at frame 5
    // it is 5 - 3 / 4 = 4.25.
    last = i - values[i] / (values[i] - values[i - 1]);
    if (first < 0) first = last;
    ++cycles;
  }
  return cycles * kRate / (last - first);
}

// An octave is 1200 cents and a semitone 100, so 882 against 441 gives 1200. Lower frequencies
// give negative results.
double Cents(double frequency, double expected) { return 1200 * std::log2(frequency / expected); }

// ---- Pitch

class PitchTest : public EngineTest {
 protected:
  /// 441 Hz on note 60.
  PitchTest() : id_(PatchOf(Sound(44100, [](int i) { return std::sin(2 * kPi * i / 100); }))) {}

  // Stops everything first, so that the frequency is that of a single voice. The patch keeps its
  // settings, and the voice goes on sounding afterwards.
  double Play(int note) {
    patch_stop_all();
    patch_trigger_patch(id_, note, 1, 0);
    Render(2000);  // an envelope or an LFO may have begun
    return Frequency(Render(kRate));
  }

  const int id_;
};

TEST_F(PitchTest, FollowsNoteTuningBendAndModulation) {
  EXPECT_NEAR(Cents(Play(60), 441), 0, 0.01);
  EXPECT_NEAR(Cents(Play(67), 441), 700, 0.01);
  EXPECT_NEAR(Cents(Play(36), 441), -2400, 0.01);

  patch_set_pitch_steps(id_, 12);
  // Half of 12 steps down is six semitones, or -600 cents.
  patch_set_pitch(id_, -0.5f);
  EXPECT_NEAR(Cents(Play(60), 441), -600, 0.01);
  // The controller adds to the patch's own pitch: a quarter of 12 steps is 300 cents, and -600 +
  // 300 = -300.
  patch_control(0, PATCH_PITCH, 0.25f);
  EXPECT_NEAR(Cents(Play(60), 441), -300, 0.01);
  // Both go back to 0, so that the envelope and the LFO below are measured alone.
  patch_control(0, PATCH_PITCH, 0);
  patch_set_pitch(id_, 0);

  // An envelope or an LFO at its top moves it by up to four octaves.
  patch_set_env_on(id_, PATCH_PITCH, 1);
  // A quarter of four octaves is one octave, 1200 cents.
  patch_set_env_amt(id_, PATCH_PITCH, 0.25f);
  EXPECT_NEAR(Cents(Play(60), 441), 1200, 0.1);
  patch_set_env_amt(id_, PATCH_PITCH, -0.25f);
  EXPECT_NEAR(Cents(Play(60), 441), -1200, 0.1);
  patch_set_env_on(id_, PATCH_PITCH, 0);
  patch_set_lfo_on(id_, PATCH_PITCH, 1);
  patch_set_lfo_amt(id_, PATCH_PITCH, 0.25f);
  patch_set_lfo_shape(id_, PATCH_PITCH, 3);
  // Play covers 2000 frames and a second, about 1.05 s. That is less than half of a 2.5 s cycle,
  // so the pitch can stay at the top throughout.
  patch_set_lfo_freq(id_, PATCH_PITCH, 0.4f);
  EXPECT_NEAR(Cents(Play(60), 441), 1200, 0.1);
}

TEST_F(PitchTest, IsAsCleanBackwardsAsForwards) {
  for (const int direction : {PATCH_PLAY_FORWARD, PATCH_PLAY_REVERSE}) {
    patch_set_play_mode(id_, direction | PATCH_PLAY_TRIM);
    patch_stop_all();
    patch_trigger_patch(id_, 61, 1, 0);
    const std::vector<float> values = Render(20000);
    // Note 61 is a semitone above the sample's own, so each frame rendered advances by about 1.06
    // frames of the file. 20000 of them use some 21200, which stays clear of the file's other end.
    const double step = std::exp2(1 / 12.0);
    double error = 0;
    for (int i = 0; i < 20000; ++i) {
      const double at = direction == PATCH_PLAY_FORWARD ? i * step : 44099 - i * step;
      error += std::pow(values[i] - std::sin(2 * kPi * at / 100), 2);
    }
    // The squares of a full sine over 20000 frames add up to 10000, so this is the error relative
    // to the signal, in decibels.
    EXPECT_LT(10 * std::log10(error / 10000), -45) << direction;
  }
}

TEST_F(PitchTest, GlidesFromTheLastNote) {
  patch_set_portamento(id_, 1);
  patch_set_portamento_time(id_, 0.5f);
  // Gives the glide a note to start from; patch_stop_all silences that note but the patch still
  // remembers it.
  Play(60);
  patch_stop_all();
  patch_trigger_patch(id_, 72, 1, 0);
  // The speed rises evenly from 1 to 2.
  const std::vector<float> values = Render(kRate);
  const auto part = [&values](double from, double to) {
    return Frequency({values.begin() + static_cast<int>(from * kRate),
                      values.begin() + static_cast<int>(to * kRate)});
  };
  // In the first tenth of a second the speed goes from 1 to 1.2, on average 1.1; between 0.2 and
  // 0.3 s it goes from 1.4 to 1.6. After half a second the glide is over and the octave exact.
  EXPECT_NEAR(part(0, 0.1), 441 * 1.1, 5);
  EXPECT_NEAR(part(0.2, 0.3), 441 * 1.5, 5);
  EXPECT_NEAR(part(0.5, 1), 882, 0.01);
}

TEST_F(PitchTest, ShortLoopsStayInTune) {
  // The stop point is itself played, so 0 to 99 is exactly one cycle of 100 frames. A loop one
  // frame longer or shorter would be out of tune.
  patch_set_loop_stop(id_, 99);
  EXPECT_NEAR(Cents(Play(79), 441), 1900, 0.1);

  // A single cycle of another rate has no whole number of frames.
  const std::string cycle = Sound(
      100, [](int i) { return std::sin(2 * kPi * i / 100); }, 48000);
  // 100 frames at 48000 Hz are 91.875 at 44100. A loop of 91 frames without a corrected speed
  // would sound about 17 cents sharp.
  patch_sample_load(id_, cycle);
  EXPECT_NEAR(Cents(Play(60), 480), 0, 0.1);
}

// ---- Where a voice plays

TEST_F(VoicesTest, PlaysAndLoopsBetweenItsPoints) {
  // Each frame's value is its number.
  const int id = PatchOf(Sound(1000, [](int i) { return i; }));
  // In the order sample start, sample stop, loop start, loop stop.
  patch_set_points(id, {100, 199, 150, 189});
  // Counts up or down and includes both ends: range(3, 1) is 3, 2, 1.
  const auto range = [](int from, int to) {
    std::vector<float> frames;
    for (int i = from; i != to; i += from < to ? 1 : -1) frames.push_back(i);
    frames.push_back(to);
    return frames;
  };
  struct Case {
    int mode;
    std::vector<std::vector<float>> parts;
  };
  // A voice begins at the sample's start, or backwards at its stop, and only then stays within the
  // loop. Ping-pong plays the frame at each turn twice, such as 189, 189. The two zeros show that
  // voices without a loop end right after their last point.
  const Case cases[] = {
      {PATCH_PLAY_FORWARD | PATCH_PLAY_SINGLESHOT, {range(100, 199), {0, 0}}},
      {PATCH_PLAY_REVERSE | PATCH_PLAY_TRIM, {range(199, 100), {0, 0}}},
      {PATCH_PLAY_FORWARD | PATCH_PLAY_LOOP, {range(100, 189), range(150, 189), range(150, 189)}},
      {PATCH_PLAY_REVERSE | PATCH_PLAY_LOOP, {range(199, 150), range(189, 150), range(189, 150)}},
      {PATCH_PLAY_FORWARD | PATCH_PLAY_LOOP | PATCH_PLAY_PINGPONG,
       {range(100, 189), range(189, 150), range(150, 189)}},
      {PATCH_PLAY_REVERSE | PATCH_PLAY_LOOP | PATCH_PLAY_PINGPONG,
       {range(199, 150), range(150, 189), range(189, 150)}},
  };
  for (const auto& [mode, parts] : cases) {
    std::vector<float> expected;
    for (const auto& part : parts) expected.insert(expected.end(), part.begin(), part.end());
    patch_stop_all();
    EXPECT_EQ(patch_set_play_mode(id, mode), 0);
    patch_trigger_patch(id, 60, 1, 0);
    EXPECT_THAT(Render(static_cast<int>(expected.size())), ElementsAreArray(expected)) << mode;
  }
}

TEST_F(VoicesTest, HearsNothingBeyondItsPoints) {
  // Six cycles up to the file's end, behind something else.
  const int id =
      PatchOf(Sound(1000, [](int i) { return i < 400 ? 0.5 : std::sin(2 * kPi * i / 100); }));
  // Both points lie where the sine is close to zero, so neither the start, the end nor the loop's
  // join has a step of its own.
  patch_set_points(id, {400, 999, 400, 999});
  for (const int direction : {PATCH_PLAY_FORWARD, PATCH_PLAY_REVERSE}) {
    for (const int mode :
         {int{PATCH_PLAY_TRIM}, int{PATCH_PLAY_LOOP}, PATCH_PLAY_LOOP | PATCH_PLAY_PINGPONG}) {
      patch_stop_all();
      patch_set_play_mode(id, direction | mode);
      // Half the speed needs values between the frames, and those at the edges must not be mixed
      // from the 0.5 in front of frame 400.
      patch_trigger_patch(id, 48, 1, 0);  // at half the speed
      // These are 2000 frames of the file, enough to pass the 600 between the points more than
      // three times.
      const std::vector<float> values = Render(4000);
      float step = 0;
      for (int i = 1; i < 4000; ++i) step = std::max(step, std::abs(values[i] - values[i - 1]));
      // The sine itself moves by at most 0.032 a frame at this speed.
      EXPECT_LT(step, 0.1) << direction << " " << mode;
    }
  }
}

TEST_F(VoicesTest, PointsMoveWhileItPlays) {
  const int id = PatchOf(Sound(1000, [](int i) { return i; }));
  patch_trigger_patch(id, 60, 1, 0);
  EXPECT_EQ(Render(500).back(), 499);
  // The position is already past the new loop stop: frame 500 is still heard, then the voice
  // returns to the loop's start.
  patch_set_loop_stop(id, 300);
  EXPECT_THAT(Render(3), ElementsAreArray({500, 0, 1}));
  patch_set_play_mode(id, PATCH_PLAY_FORWARD | PATCH_PLAY_TRIM);
  // Frame 2 comes next and lies beyond the new stop, so it is the last one heard.
  patch_set_sample_stop(id, 1);
  EXPECT_THAT(Render(3), ElementsAreArray({2, 0, 0}));
}

// ---- Level, panning, filter

TEST_F(VoicesTest, LevelFollowsVolumeVelocityAndItsCurve) {
  const int id = SteadyPatch();
  struct Case {
    float volume, sensitivity, velocity, gain;
  };
  // Sensitivity says how much of the velocity counts. At 0 a velocity of 0.5 changes nothing; at
  // 0.5 a velocity of 0 has the same gain as a velocity of 0.5 at full sensitivity.
  const Case cases[] = {{1, 1, 1, 1},
                        {0.7f, 1, 1, 0.302956f},
                        {1, 1, 0.5f, 0.098703f},
                        {1, 0, 0.5f, 1},
                        {1, 0.5f, 0, 0.098703f}};
  for (const auto& [volume, sensitivity, velocity, gain] : cases) {
    patch_stop_all();
    patch_set_volume(id, volume);
    patch_set_vel_amount(id, PATCH_VOLUME, sensitivity);
    patch_trigger_patch(id, 60, velocity, 0);
    EXPECT_THAT(Render(300), Each(FloatNear(gain, 1e-6))) << volume << " " << velocity;
  }
}

TEST_F(VoicesTest, PanningMovesOneSideIntoTheOther) {
  const int id = PatchOf(WriteSound(folder_.path("both.wav"), std::vector<float>(200, 0.5f)));
  // What one side loses the other gains: at 0.5 the first side gives away half of its 0.5, leaving
  // 0.25 and 0.75. Negative values move the second side into the first.
  const std::pair<float, std::pair<float, float>> cases[] = {
      {0, {0.5f, 0.5f}}, {0.5f, {0.25f, 0.75f}}, {-0.25f, {0.625f, 0.375f}}, {1, {0, 1}}};
  for (const auto& [panning, sides] : cases) {
    patch_stop_all();
    patch_set_panning(id, panning);
    patch_trigger_patch(id, 60, 1, 0);
    EXPECT_THAT(Render(10, 0), Each(FloatNear(sides.first, 1e-6))) << panning;
    EXPECT_THAT(Render(10, 1), Each(FloatNear(sides.second, 1e-6))) << panning;
  }
  // Together with an LFO it may go further than the side.
  patch_set_lfo_on(id, PATCH_PANNING, 1);
  // The last case left the panning at 1, so the LFO's top asks for more than the whole side. The
  // result has to stay at 1, all of both sides together.
  patch_set_lfo_amt(id, PATCH_PANNING, 1);
  patch_set_lfo_shape(id, PATCH_PANNING, 3);
  EXPECT_NEAR(RenderBoth(100).back(), 1, 1e-6);
}

TEST_F(VoicesTest, FilterClosesWithoutAClick) {
  const int id = PatchOf(Sound(44100, [](int i) { return std::sin(2 * kPi * i / 441); }));
  patch_trigger_patch(id, 60, 1, 0);
  std::vector<float> values = Render(1000);
  patch_set_cutoff(id, 0.9f);
  const std::vector<float> filtered = Render(1000);
  // Joined into one run, so that the step from the last open frame to the first filtered one is
  // measured too.
  values.insert(values.end(), filtered.begin(), filtered.end());
  float step = 0;
  for (size_t i = 1; i < values.size(); ++i) {
    step = std::max(step, std::abs(values[i] - values[i - 1]));
  }
  // The unfiltered sine moves by at most 2 * pi / 441 a frame; a tenth more is allowed.
  EXPECT_LT(step, 1.1 * 2 * kPi / 441);
}

TEST_F(VoicesTest, ControllersThatComeWithANoteHoldAtOnce) {
  const int id = SteadyPatch();
  // After so many frames of the note, the volume changes.
  for (const auto& [frames, volume] : {std::pair(0, 0.5f), std::pair(1, 0.75f)}) {
    patch_stop_all();
    patch_trigger_patch(id, 60, 1, 0);
    Render(frames);
    patch_control(0, PATCH_VOLUME, volume);
    // The new gain has to hold from the first of these frames, with no slide from the former
    // volume.
    EXPECT_THAT(Render(300), Each(volume_curve(volume))) << frames;
  }
}

TEST_F(VoicesTest, ControllersThatComeSoonAfterANoteDontClick) {
  const int id = SteadyPatch();
  patch_trigger_patch(id, 60, 1, 0);
  // Unlike in the test above, the note has been heard for a while, so the new volume must be
  // approached in small steps.
  float heard = Render(FADE_FRAMES - 1).back();
  patch_control(0, PATCH_VOLUME, 0.75f);
  for (const float each : Render(64)) {
    ASSERT_NEAR(each, heard, 0.04);
    heard = each;
  }
  // The 64 frames above are enough to arrive, after which the gain is exact.
  EXPECT_THAT(Render(300), Each(volume_curve(0.75f)));
}

TEST_F(VoicesTest, ControllersThatJumpDontClick) {
  const int id = SteadyPatch();
  // Every change takes the rendered side from full to silent or back, so each has to end at
  // exactly 1 - before, within a tenth of a second.
  const std::pair<PatchParamType, float> cases[] = {
      {PATCH_VOLUME, 0}, {PATCH_VOLUME, 1}, {PATCH_PANNING, 1}, {PATCH_PANNING, 0}};
  patch_trigger_patch(id, 60, 1, 0);
  float heard = Render(FADE_FRAMES).back();
  for (const auto& [type, value] : cases) {
    patch_control(0, type, value);
    const float before = heard;
    for (const float each : Render(kRate / 10)) {
      ASSERT_NEAR(each, heard, 0.04) << type << " " << value;  // a step of the gain curve
      heard = each;
    }
    EXPECT_EQ(heard, 1 - before) << type << " " << value;
  }
}

TEST_F(VoicesTest, FilterAnswersAsItsFormulaSays) {
  const int id = SteadyPatch();
  patch_set_cutoff(id, 0.5f);
  patch_trigger_patch(id, 60, 1, 0);
  // The values follow from v += c * (1 - y - 2 * v), then y += c * v, with c = 0.5 and both
  // starting at 0: v is 0.5, 0.375, 0.28125 and y is 0.25, 0.4375, 0.578125.
  EXPECT_THAT(Render(3), ElementsAreArray({0.25f, 0.4375f, 0.578125f}));

  // With full resonance it rings for ever.
  patch_stop_all();
  patch_set_cutoff(id, 0.1f);
  patch_set_resonance(id, 1);
  patch_trigger_patch(id, 60, 1, 0);
  std::vector<float> values = Render(kRate);
  // The ringing swings around the steady input of 1, but Frequency looks for rises through zero.
  for (float& value : values) value -= 1;
  // Without damping, the same steps ring where the sine of half the angle per frame is half the
  // cutoff: about 702 Hz for 0.1.
  EXPECT_NEAR(Frequency(values), 2 * std::asin(0.1 / 2) / (2 * kPi) * kRate, 0.1);

  patch_stop_all();
  patch_set_cutoff(id, 0);
  patch_trigger_patch(id, 60, 1, 0);
  EXPECT_THAT(Render(300), Each(0));
}

TEST_F(VoicesTest, AResonanceThatGrowsStaysANumber) {
  const int id = SteadyPatch();
  // A cutoff that changes four times a cycle feeds it.
  patch_set_resonance(id, 1);
  patch_set_lfo_on(id, PATCH_CUTOFF, 1);
  patch_set_lfo_amt(id, PATCH_CUTOFF, -0.5f);
  patch_set_lfo_positive(id, PATCH_CUTOFF, 1);
  patch_set_lfo_shape(id, PATCH_CUTOFF, 3);
  patch_set_lfo_freq(id, PATCH_CUTOFF, kRate / 4 * 256 / 255.0f);
  patch_trigger_patch(id, 60, 1, 0);
  const std::vector<float> values = Render(kRate);
  // Proves that the resonance really grew; otherwise the check for finite values would show
  // nothing.
  EXPECT_GT(*std::max_element(values.begin(), values.end()), 1e6);
  for (const float value : values) ASSERT_TRUE(std::isfinite(value));
}

// ---- Envelopes and the ends of notes

/// The first frame with at least that level, or else their number.
int Reaches(const std::vector<float>& values, float level) {
  const auto reached = [level](float value) { return value >= level; };
  return static_cast<int>(std::find_if(values.begin(), values.end(), reached) - values.begin());
}
// Like Reaches, answers the number of values if there is no such frame.
int FallsBelow(const std::vector<float>& values, float level) {
  const auto below = [level](float value) { return value < level; };
  return static_cast<int>(std::find_if(values.begin(), values.end(), below) - values.begin());
}

TEST_F(VoicesTest, VolumeFollowsItsEnvelope) {
  const int id = SteadyPatch();
  patch_set_env_on(id, PATCH_VOLUME, 1);
  patch_set_env_delay(id, PATCH_VOLUME, 0.1f);
  patch_set_env_attack(id, PATCH_VOLUME, 0.2f);
  patch_set_env_hold(id, PATCH_VOLUME, 0.1f);
  patch_set_env_decay(id, PATCH_VOLUME, 0.2f);
  patch_set_env_sustain(id, PATCH_VOLUME, 0.5f);
  patch_set_env_release(id, PATCH_VOLUME, 0.4f);
  patch_trigger_patch(id, 60, 1, 0);
  const std::vector<float> values = Render(kRate);
  // Each stage takes one frame more than its time.
  const int top = 1 + 13230;
  // Half of the attack is over after 0.1 + 0.1 s. The envelope moves the volume before the curve,
  // so the level there is volume_curve(0.5f) and not 0.5.
  EXPECT_NEAR(Reaches(values, volume_curve(0.5f)), 1 + 0.2 * kRate, 30);
  EXPECT_EQ(Reaches(values, 1), top);
  // Searches from the top on, as the frames of the attack are below 1 as well. The hold lasts 4410
  // frames and one more.
  EXPECT_EQ(FallsBelow({values.begin() + top, values.end()}, 1), 1 + 4411 + 1);
  EXPECT_EQ(values.back(), volume_curve(0.5f));

  patch_release_patch(id, 60);
  const std::vector<float> release = Render(kRate);
  // The release takes its 0.4 s from the sustain level down, so half of that level is reached
  // after 0.2 s.
  EXPECT_NEAR(FallsBelow(release, volume_curve(0.25f)), 0.2 * kRate, 150);
  EXPECT_FALSE(patches[id].voices[0].active);
}

// ---- Notes

class NotesTest : public EngineTest {
 protected:
  // Also counts voices that are still fading out.
  static int Sounding(int id) {
    return static_cast<int>(std::count_if(patches[id].voices.begin(), patches[id].voices.end(),
                                          [](const Voice& voice) { return voice.active; }));
  }
  /// Those that go on after what is released has faded out.
  static int Held(int id) {
    // Twice the 50 ms of a fade. This moves the sound on, so a second call sees a later moment.
    Render(kRate / 10);
    return Sounding(id);
  }
};

TEST_F(NotesTest, FadeOutIn50Milliseconds) {
  const int id = SteadyPatch();
  patch_trigger_patch(id, 60, 1, 0);
  Render(100);
  patch_release_patch(id, 60);
  const std::vector<float> values = Render(kRate);
  // The fade is even in volume before the curve, so volume 0.5 comes at half its time.
  EXPECT_NEAR(FallsBelow(values, volume_curve(0.5f)), 1 + 0.025 * kRate, 10);
  EXPECT_NEAR(FallsBelow(values, 1e-6f), 0.05 * kRate, 40);  // the gain's lowest steps are silent
  EXPECT_EQ(Sounding(id), 0);
}

TEST_F(NotesTest, TheNinthReplacesTheOldest) {
  const int id = SteadyPatch();
  // The clock wraps meanwhile.
  for (int i = 0; i < 9; ++i) patch_trigger_patch(id, 60 + i, 1, UINT32_MAX - 4 + i);
  Render(10);
  EXPECT_EQ(Sounding(id), 8);
  // Note 60 lost its voice to the ninth, so its release must not end another.
  patch_release_patch(id, 60);
  EXPECT_EQ(Held(id), 8);
  patch_release_patch(id, 61);
  EXPECT_EQ(Held(id), 7);
  // A note of -1 releases all that are left.
  patch_release_patch(id, -1);
  EXPECT_EQ(Held(id), 0);
}

TEST_F(NotesTest, MayBeTakenAwayBeforeTheirFirstPeriod) {
  const int id = SteadyPatch();
  patch_set_lfo_global(id, PATCH_PANNING, 1);
  patches[id].global_lfo = {};
  for (int i = 0; i < 9; ++i) patch_trigger(0, 60 + i, 1, i);
  // Nine notes came before anything was rendered; eight voices remain, each at level 1.
  EXPECT_EQ(Render(FADE_FRAMES).back(), 8);
}

TEST_F(NotesTest, AreTakenAwayWithoutAClick) {
  const auto wave = [](int i) { return std::sin(2 * kPi * i / 4410); };
  const std::string file = Sound(44100, wave);
  const struct {
    const char* name;
    std::function<void(int id)> take;
  } cases[] = {
      {"the ninth note", [](int id) { patch_trigger_patch(id, 61, 1, 8); }},
      {"another sample", [&](int id) { patch_sample_load(id, file); }},
      {"another bank", [](int) { patch_destroy_all(); }},
      {"a legato note into the end of the one before",
       [](int id) {
         // Set only now, because the eight notes before need a voice each.
         patch_set_monophonic(id, 1);
         patch_set_legato(id, 1);
         patch_trigger_patch(id, 61, 1, 8);
         patch_control(0, PATCH_VOLUME, 0);
       }},
  };
  for (const auto& [name, take] : cases) {
    const int id = PatchOf(file);
    for (int i = 0; i < 8; ++i) patch_trigger_patch(id, 60, 1, i);
    std::vector<float> values = Render(1000);
    patch_release_patch(id, 60);
    // Shorter than the 50 ms fade, so whatever take does meets eight voices that are still fading.
    const std::vector<float> release = Render(500);
    take(id);
    const std::vector<float> rest = Render(4410);
    values.insert(values.end(), release.begin(), release.end());
    values.insert(values.end(), rest.begin(), rest.end());
    float step = 0;
    for (size_t i = 1; i < values.size(); ++i) {
      step = std::max(step, std::abs(values[i] - values[i - 1]));
    }
    EXPECT_LT(step, 0.15) << name;  // 0.1 is a step of the gain curve in eight voices
    // The next case starts with neither patches nor sounds of this one.
    patch_destroy_all();
    patch_stop_all();
  }
}

TEST_F(NotesTest, GoToThePatchesThatAnswer) {
  const int by_range = SteadyPatch(), by_root = SteadyPatch(), elsewhere = SteadyPatch();
  patch_set_lower_note(by_range, 50);
  patch_set_range(by_root, 0);
  patch_set_note(by_root, 40);
  patch_set_channel(elsewhere, 1);
  // Note 40 is only the root of by_root, 50 only within by_range, and 49 suits neither. With its
  // range off, a patch answers to its root note alone.
  for (const int note : {40, 49, 50}) patch_trigger(0, note, 1, 0);
  EXPECT_EQ(Sounding(by_range), 1);
  EXPECT_EQ(Sounding(by_root), 1);
  EXPECT_EQ(Sounding(elsewhere), 0);
}

TEST_F(NotesTest, CutOtherPatches) {
  const int hat = SteadyPatch(), cymbal = SteadyPatch();
  patch_set_cut(hat, 3);
  patch_set_cut_by(hat, 3);
  patch_set_cut_by(cymbal, 3);
  patch_set_channel(cymbal, 5);
  // A looping voice doesn't end by itself, so only the cut can silence it. The channels differ to
  // show that cuts reach across them.
  patch_set_play_mode(cymbal, PATCH_PLAY_FORWARD | PATCH_PLAY_LOOP);
  patch_trigger(5, 60, 1, 0);
  patch_trigger(0, 60, 1, 0);
  EXPECT_EQ(Held(cymbal), 0);
  patch_trigger(0, 61, 1, 0);
  // The second hat cuts the first, which still counts while it fades.
  EXPECT_EQ(Sounding(hat), 2);
  EXPECT_EQ(Held(hat), 1);
}

TEST_F(NotesTest, MonophonicOnesGiveWay) {
  const int id = SteadyPatch();
  patch_set_monophonic(id, 1);
  patch_trigger(0, 60, 1, 0);
  patch_trigger(0, 64, 1, 0);
  EXPECT_EQ(Held(id), 1);
  // The new note has a voice of its own, while the first one fades out in voice 0.
  EXPECT_EQ(patches[id].voices[1].note, 64);
}

TEST_F(NotesTest, LegatoOnesGoOn) {
  const int id = PatchOf(Sound(100000, [](int i) { return i; }));
  patch_set_monophonic(id, 1);
  patch_set_legato(id, 1);
  patch_trigger(0, 60, 1, 0);
  EXPECT_EQ(Render(1000).back(), 999);
  patch_release(0, 60);
  // A released legato voice keeps its full level for 50 ms, here 2000 of 2205 frames, to let
  // another note take it over.
  EXPECT_EQ(Render(2000).back(), 2999);
  patch_trigger(0, 72, 1, 0);  // within 50 ms
  // The voice goes on from its position at twice the speed, as 72 is an octave higher.
  EXPECT_THAT(Render(3), ElementsAreArray({3000, 3002, 3004}));
  // The voice belongs to note 72 by now, so the late release of 60 does nothing.
  patch_release(0, 60);
  EXPECT_EQ(Held(id), 1);
  patch_release(0, 72);
  EXPECT_GT(Render(2205).back(), 0);
  EXPECT_EQ(Held(id), 0);
}

TEST_F(NotesTest, AlwaysEnd) {
  const int id = SteadyPatch();
  // The key goes up after the patch has moved to other notes or another channel.
  patch_trigger(0, 60, 1, 0);
  patch_set_channel(id, 3);
  patch_release(0, 60);
  EXPECT_EQ(Held(id), 0);

  // A single shot ignores its key, until it is none any more.
  patch_set_play_mode(id, PATCH_PLAY_FORWARD | PATCH_PLAY_SINGLESHOT);
  // Four octaves down is a sixteenth of the speed, which keeps the single shot from reaching its
  // end before the checks.
  patch_set_pitch_steps(id, 48);
  patch_set_pitch(id, -1);
  patch_trigger(3, 60, 1, 0);
  patch_release(3, 60);
  EXPECT_EQ(Held(id), 1);
  // The key is already up, so the voice has to fade now; as a loop it would otherwise go on for
  // ever.
  patch_set_play_mode(id, PATCH_PLAY_FORWARD | PATCH_PLAY_LOOP);
  EXPECT_EQ(Held(id), 0);
}

TEST_F(NotesTest, ControllersMoveThePatchesOfTheirChannel) {
  const int id = SteadyPatch(), elsewhere = SteadyPatch();
  patch_set_channel(elsewhere, 1);
  patch_control(0, PATCH_VOLUME, 0.25f);
  patch_control(0, PATCH_RESONANCE, 0.5f);
  patch_control(0, PATCH_PORTAMENTO, 0.5f);
  patch_control(0, PATCH_PORTAMENTO_TIME, 0.75f);
  EXPECT_EQ(patch_get_volume(id), 0.25f);
  EXPECT_EQ(patch_get_resonance(id), 0.5f);
  EXPECT_EQ(patch_get_portamento(id), 1);
  EXPECT_EQ(patch_get_portamento_time(id), 0.75f);
  EXPECT_EQ(patch_get_volume(elsewhere), 1);
  // A switch driven by a controller is on from 0.5 upwards.
  patch_control(0, PATCH_PORTAMENTO, 0.49f);
  EXPECT_EQ(patch_get_portamento(id), 0);
}

}  // namespace
