// The table of patches and its settings.

#include "sampler/engine/patch.h"

#include <gmock/gmock.h>

#include <climits>
#include <cmath>
#include <filesystem>

#include "engine_fixture.h"

namespace {

using testing::ElementsAre;

using PatchTest = EngineTest;

// Ids are slots: with 0 to 63 taken there is no room for a new patch or a copy, and the slot freed
// by destroying 3 is the next one to be given out.
TEST_F(PatchTest, TheLowestFreeSlotIsTaken) {
  for (int id = 0; id < 64; ++id) EXPECT_EQ(patch_create("p"), id);
  EXPECT_EQ(patch_create("p"), PATCH_LIMIT);
  EXPECT_EQ(patch_duplicate(5), PATCH_LIMIT);
  EXPECT_EQ(patch_destroy(3), 0);
  EXPECT_EQ(patch_destroy(3), PATCH_ID_INVALID);
  EXPECT_EQ(patch_get_volume(3), PATCH_ID_INVALID);
  EXPECT_EQ(patch_duplicate(5), 3);
  EXPECT_STREQ(patch_strerror(PATCH_LIMIT), "maximum patch count reached, can't create another");
  EXPECT_STREQ(patch_strerror(-8), "unknown error");
}

TEST_F(PatchTest, AreListedByChannelThenNote) {
  const std::pair<int, int> patches[] = {{2, 40}, {0, 70}, {2, 30}, {0, 70}};
  for (const auto& [channel, note] : patches) {
    const int id = patch_create("p");
    patch_set_channel(id, channel);
    patch_set_note(id, note);
  }
  // Patches 1 and 3 share channel 0 and note 70, so their ids decide. On channel 2, patch 2 with
  // note 30 comes before patch 0 with note 40.
  EXPECT_THAT(patch_dump(), ElementsAre(1, 3, 2, 0));
}

TEST_F(PatchTest, NamesAreCutBetweenCharacters) {
  const int id = patch_create(std::string(40, 'x'));
  EXPECT_EQ(patch_get_name(id), std::string(31, 'x'));
  // A name holds 31 bytes and this letter takes two in UTF-8. After 30 others it would need 32, so
  // it is dropped as a whole; after 29 it just fits.
  patch_set_name(id, std::string(30, 'x') + "\u00e9");
  EXPECT_EQ(patch_get_name(id), std::string(30, 'x'));
  patch_set_name(id, std::string(29, 'x') + "\u00e9");
  EXPECT_EQ(patch_get_name(id), std::string(29, 'x') + "\u00e9");
}

// A setter and getter with the limits they must accept, and the error for a value outside of them.
template <typename T>
struct Setting {
  int (*set)(int id, T value);
  T (*get)(int id);
  T min, max;
  int error;
};
// Needs patch 0 to exist and patch 1 to be missing. The maximum is set last, so reading it back
// after the two refused values shows that a refusal changes nothing.
template <typename T>
void CheckRange(const Setting<T>& setting) {
  for (const T value : {setting.min, setting.max}) {
    EXPECT_EQ(setting.set(0, value), 0);
    EXPECT_EQ(setting.get(0), value);
  }
  EXPECT_EQ(setting.set(0, setting.min - 1), setting.error);
  EXPECT_EQ(setting.set(0, setting.max + 1), setting.error);
  EXPECT_EQ(setting.get(0), setting.max);
  EXPECT_EQ(setting.set(1, setting.min), PATCH_ID_INVALID);
  EXPECT_EQ(setting.get(1), PATCH_ID_INVALID);
}

TEST_F(PatchTest, SettingsKeepToTheirRange) {
  patch_create("p");
  const Setting<int> numbers[] = {
      {patch_set_channel, patch_get_channel, 0, 15, PATCH_CHANNEL_INVALID},
      {patch_set_note, patch_get_note, 0, 127, PATCH_NOTE_INVALID},
      {patch_set_lower_note, patch_get_lower_note, 0, 127, PATCH_NOTE_INVALID},
      {patch_set_upper_note, patch_get_upper_note, 0, 127, PATCH_NOTE_INVALID},
      {patch_set_pitch_steps, patch_get_pitch_steps, -48, 48, PATCH_PARAM_INVALID}};
  for (const auto& setting : numbers) CheckRange(setting);
  const Setting<float> values[] = {
      {patch_set_volume, patch_get_volume, 0, 1, PATCH_VOL_INVALID},
      {patch_set_panning, patch_get_panning, -1, 1, PATCH_PAN_INVALID},
      {patch_set_cutoff, patch_get_cutoff, 0, 1, PATCH_PARAM_INVALID},
      {patch_set_resonance, patch_get_resonance, 0, 1, PATCH_PARAM_INVALID},
      {patch_set_pitch, patch_get_pitch, -1, 1, PATCH_PARAM_INVALID}};
  for (const auto& setting : values) CheckRange(setting);
  // NaN compares false with both limits, so a check that only looks for values too low or too high
  // would let it in.
  EXPECT_EQ(patch_set_volume(0, NAN), PATCH_VOL_INVALID);

  for (const int mode : {0x05, 0x09, 0x11, 0x31, 0x06, 0x01, 0x21}) {
    EXPECT_EQ(patch_set_play_mode(0, mode), 0) << mode;
    EXPECT_EQ(patch_get_play_mode(0), mode);
  }
  for (const int mode : {0x03, 0x00, 0x0D, 0x15, 0x19}) {
    EXPECT_EQ(patch_set_play_mode(0, mode), PATCH_PLAY_MODE_INVALID) << mode;
  }
  EXPECT_EQ(patch_get_play_mode(1), 254);
}

TEST_F(PatchTest, ParametersKeepToTheirRange) {
  patch_create("p");
  struct Case {
    int (*set)(int id, int type, float value);
    int (*get)(int id, int type, float* value);
    float min, max;
  };
  // Stands for parameters without an upper limit that is tested: they take any large finite value.
  constexpr float kAny = 1e9f;
  const Case cases[] = {{patch_set_env_amt, patch_get_env_amt, -1, 1},
                        {patch_set_env_delay, patch_get_env_delay, 0, kAny},
                        {patch_set_env_attack, patch_get_env_attack, 0, kAny},
                        {patch_set_env_hold, patch_get_env_hold, 0, kAny},
                        {patch_set_env_decay, patch_get_env_decay, 0, kAny},
                        {patch_set_env_sustain, patch_get_env_sustain, 0, 1},
                        {patch_set_env_release, patch_get_env_release, 0, kAny},
                        {patch_set_lfo_amt, patch_get_lfo_amt, -1, 1},
                        {patch_set_lfo_freq, patch_get_lfo_freq, 0, kAny},
                        {patch_set_lfo_beats, patch_get_lfo_beats, 0, kAny},
                        {patch_set_lfo_delay, patch_get_lfo_delay, 0, kAny},
                        {patch_set_lfo_attack, patch_get_lfo_attack, 0, kAny},
                        {patch_set_vel_amount, patch_get_vel_amount, 0, 1}};
  for (const auto& [set, get, min, max] : cases) {
    // Outside the range of each case, so the first comparison fails if the getter writes nothing.
    float value = -100;
    // The minimum comes last, so that value and setting both hold it when the refusals below are
    // checked.
    for (const float good : {max, min}) {
      EXPECT_EQ(set(0, PATCH_PITCH, good), 0);
      EXPECT_EQ(get(0, PATCH_PITCH, &value), 0);
      EXPECT_EQ(value, good);
    }
    EXPECT_EQ(set(0, PATCH_PITCH, min - 0.1f), PATCH_PARAM_INVALID);
    // This is infinity in each case, so even the times and frequencies that take 1e9 have to
    // refuse it.
    EXPECT_EQ(set(0, PATCH_PITCH, std::max(2 * max, INFINITY)), PATCH_PARAM_INVALID);
    // Pitch is the last parameter with an envelope and an LFO; the type after it is refused.
    EXPECT_EQ(set(0, PATCH_PITCH + 1, min), PATCH_PARAM_INVALID);
    EXPECT_EQ(set(1, PATCH_PITCH, min), PATCH_ID_INVALID);
    EXPECT_EQ(get(1, PATCH_PITCH, &value), PATCH_ID_INVALID);
    // A getter that fails leaves the caller's value as it was.
    EXPECT_EQ(value, min);
  }
  // The volume envelope multiplies the level directly and so has no amount to set.
  EXPECT_EQ(patch_set_env_amt(0, PATCH_VOLUME, 0.5f), PATCH_PARAM_INVALID);
  patch_set_env_release(0, PATCH_VOLUME, 0.01f);
  // A shorter release of the volume is raised to 0.05 seconds, the time that a voice without an
  // envelope takes to fade.
  EXPECT_EQ(patches[0].settings.param[PATCH_VOLUME].release, 0.05f);
}

// ---- Samples and points

int State(int id) {
  int state = 0;
  patch_get_sample_name(id, &state);
  return state;
}

std::vector<int> Points(int id) {
  const auto [start, stop, loop_start, loop_stop] = patch_get_points(id);
  return {start, stop, loop_start, loop_stop};
}

TEST_F(PatchTest, PointsStayInsideTheSample) {
  const int id = patch_create("p");
  // Without a sample the setters report success, yet all points stay 0.
  EXPECT_EQ(patch_set_sample_start(id, 100), 0);
  EXPECT_EQ(patch_set_loop_stop(id, 100), 0);
  EXPECT_EQ(patch_set_points(id, {1, 2, 1, 2}), 0);
  EXPECT_THAT(Points(id), ElementsAre(0, 0, 0, 0));

  patch_sample_load(id, Sound(1000, [](int) { return 1; }));
  EXPECT_THAT(Points(id), ElementsAre(0, 999, 0, 999));
  // Points are frame numbers and the stop is played too, so 999 is the last one allowed for 1000
  // frames.
  EXPECT_EQ(patch_set_sample_stop(id, 1000), PATCH_PARAM_INVALID);
  EXPECT_EQ(patch_set_sample_stop(id, 900), 0);
  EXPECT_EQ(patch_set_sample_start(id, 901), PATCH_PARAM_INVALID);
  EXPECT_EQ(patch_set_sample_start(id, 100), 0);
  // Loop points are moved into the played part rather than refused: 50 becomes 100 and 2000
  // becomes 900.
  EXPECT_EQ(patch_set_loop_start(id, 50), 0);
  EXPECT_EQ(patch_set_loop_stop(id, 2000), 0);
  EXPECT_THAT(Points(id), ElementsAre(100, 900, 100, 900));
  patch_set_loop_stop(id, 500);
  // A loop start behind the loop stop takes the stop along to 600. In the same way, a stop at 300
  // then pulls the start back.
  patch_set_loop_start(id, 600);
  EXPECT_THAT(Points(id), ElementsAre(100, 900, 600, 600));
  patch_set_loop_stop(id, 300);
  EXPECT_THAT(Points(id), ElementsAre(100, 900, 300, 300));

  // Set all at once, the loop is only kept inside the sample, so it may begin at 0 although
  // playing starts at 950. Start and stop themselves are refused if they are out of range or
  // order.
  EXPECT_EQ(patch_set_points(id, {950, 990, 0, 2000}), 0);
  EXPECT_THAT(Points(id), ElementsAre(950, 990, 0, 999));
  EXPECT_EQ(patch_set_points(id, {0, 1000, 0, 0}), PATCH_PARAM_INVALID);
  EXPECT_EQ(patch_set_points(id, {2, 1, 0, 0}), PATCH_PARAM_INVALID);
}

TEST_F(PatchTest, ASampleThatDoesNotLoadLeavesTheOldOne) {
  const std::string file = Sound(1000, [](int) { return 1; });
  const int id = PatchOf(file);
  patch_set_points(id, {10, 20, 10, 20});
  patch_trigger_patch(id, 60, 1, 0);
  EXPECT_EQ(patch_sample_load(id, folder_.path("missing.wav")), PATCH_SAMPLE_INVALID);
  EXPECT_EQ(patch_get_sample_name(id), file);
  // The failed load keeps the sample, its name and the sounding voice, but the points go back to
  // the whole sample.
  EXPECT_THAT(Points(id), ElementsAre(0, 999, 0, 999));
  EXPECT_EQ(Render(10).back(), 1);

  patch_sample_unload(id);
  EXPECT_EQ(patch_get_sample(id), nullptr);
  EXPECT_EQ(patch_get_frames(id), 0);
  // Lets the sound of the unloaded sample fade out, so that the next check hears only the new
  // note.
  Render(FADE_FRAMES);
  patch_trigger_patch(id, 60, 1, 0);
  EXPECT_EQ(Render(10).back(), 0);
}

TEST_F(PatchTest, AMissingSampleIsRemembered) {
  const int id = SteadyPatch();
  patch_sample_load_later(id, "gone.wav", {100, 200, 110, 190});
  EXPECT_EQ(State(id), PATCH_SAMPLE_COMING);
  const int copy = patch_duplicate(id);
  TakeSamples();
  SetRate(2 * kRate);
  for (const int patch : {id, copy}) {
    // At twice the rate a start p becomes 2p, while a stop must still take in its whole frame and
    // becomes 2(p + 1) - 1: 100 gives 200, 200 gives 401 and 190 gives 381. The points follow the
    // rate even though there is no sample.
    EXPECT_EQ(State(patch), PATCH_SAMPLE_INVALID);
    EXPECT_EQ(patch_get_sample_name(patch), "gone.wav");
    EXPECT_THAT(Points(patch), ElementsAre(200, 401, 220, 381));
  }
  EXPECT_NE(patch_sample_load(id, folder_.path("missing.wav")), 0);
  // A failed load must not replace the name of the sample that is missed; only unloading forgets
  // it, and then a change of rate does not bring it back.
  EXPECT_EQ(patch_get_sample_name(id), "gone.wav");
  patch_sample_unload(id);
  SetRate(4 * kRate);
  EXPECT_EQ(patch_get_sample_name(id), "");
  EXPECT_EQ(State(id), 0);
  EXPECT_THAT(Points(id), ElementsAre(0, 0, 0, 0));
}

TEST_F(PatchTest, ADuplicateIsOnItsOwn) {
  const std::string file = Sound(1000, [](int) { return 1; });
  const int id = PatchOf(file);
  patch_set_sample_start(id, 500);
  patch_set_panning(id, 0.25f);
  patch_trigger_patch(id, 60, 1, 0);
  // With the file gone, the copy can only get its sound from memory.
  std::filesystem::remove(file);
  const int copy = patch_duplicate(id);
  // The copy takes over the settings but starts with the points of the whole sample.
  EXPECT_THAT(Points(copy), ElementsAre(0, 999, 0, 999));
  EXPECT_EQ(patch_get_panning(copy), 0.25f);
  EXPECT_EQ(patch_get_name(copy), "test");
  patch_destroy(id);
  // Had the copy taken over the sounding voice, it would still be heard after the first patch is
  // gone.
  EXPECT_EQ(Render(FADE_FRAMES).back(), 0);
  patch_trigger_patch(copy, 60, 1, 0);
  // Panning 0.25 takes a quarter of the left side away: 1 - 0.25 * 1 = 0.75.
  EXPECT_EQ(Render(10).back(), 0.75f);
}

TEST_F(PatchTest, AnythingMayHappenWhileSamplesLoad) {
  constexpr int kSeconds = 60;  // Most of them are still being converted when something changes.
  const std::string file = Sound(
      kSeconds * 48000, [](int) { return 1; }, 48000);
  const int now = patch_create("now"), gone = patch_create("gone");
  const int later = patch_create("later"), moved = patch_create("moved"), bad = patch_create("bad");
  for (const int id : {gone, later, moved}) patch_sample_load_later(id, file, {0, INT_MAX, 0, 0});
  patch_sample_load_later(bad, "none", {});
  EXPECT_EQ(patch_sample_load(now, file,
                              [=, this] {
                                patch_destroy(gone);
                                patch_set_samplerate(8000);
                                // This is the same file, the first one that the test wrote, so the
                                // patch ends up with as many frames as the others.
                                patch_sample_load_later(moved, folder_.path("sound1.wav"), {});
                              }),
            0);
  TakeSamples();
  // The rate set during the load counts for all of them, whether they asked for the sample before
  // or after: 60 * 8000 = 480000 frames.
  for (const int id : {now, later, moved}) EXPECT_EQ(patch_get_frames(id), kSeconds * 8000);
  EXPECT_EQ(patch_get_frames(gone), PATCH_ID_INVALID);
  EXPECT_EQ(State(bad), PATCH_SAMPLE_INVALID);
}

TEST_F(PatchTest, AnotherRateKeepsPitchAndPoints) {
  const auto ramp = [](int i) { return i / 10000.0; };
  const std::string file = Sound(10000, ramp), gone = Sound(10000, ramp);
  const int ids[] = {PatchOf(file), PatchOf(gone)};
  for (const int id : ids) patch_set_points(id, {1000, 9999, 2000, 2999});
  // One patch can read its file again, the other has only what is in memory. Both must come to the
  // same points and pitch.
  std::filesystem::remove(gone);
  patch_trigger_patch(ids[0], 60, 1, 0);
  patch_set_samplerate(48000);
  patch_stop_all();
  patch_trigger_patch(ids[0], 60, 1, 0);
  // The patch stays silent until its sample is there at the new rate.
  EXPECT_EQ(Render(100).back(), 0);  // rather than at a wrong pitch
  TakeSamples();
  for (const int id : ids) {
    // The factor is 48000 / 44100 = 1.0884. The start 1000 becomes 1088, and the stop 9999 becomes
    // 10000 * 1.0884 - 1, about 10883.
    EXPECT_THAT(Points(id), ElementsAre(1088, 10883, 2177, 3264));
    patch_stop_all();
    patch_trigger_patch(id, 60, 1, 0);
    // The last of 1000 frames is 1088 + 999 = 2087 at 48000 Hz, or 0.0435 seconds into the sample.
    // The ramp rises by 44100 / 10000 = 4.41 a second, which gives about 0.192.
    EXPECT_NEAR(Render(1000).back(), (1088 + 999) / 48000.0 * 4.41, 1e-3);
  }
  patch_set_samplerate(96000);  // and at once another one
  SetRate(kRate);
  // Only the last rate counts, and the points come back exactly, without a rounding error that
  // grows with each change.
  for (const int id : ids) EXPECT_THAT(Points(id), ElementsAre(1000, 9999, 2000, 2999));

  // However few frames are left, a part has one.
  patch_set_points(ids[0], {9999, 9999, 9999, 9999});
  SetRate(8000);
  const int last = patch_get_frames(ids[0]) - 1;
  EXPECT_THAT(Points(ids[0]), ElementsAre(last, last, last, last));
}

TEST_F(PatchTest, AWholeLoopStaysWholeAtAnyRate) {
  const int id = PatchOf(Sound(100, [](int) { return 1; }));
  for (const int rate : {48000, 96000, 22050, 48000, kRate}) {
    SetRate(rate);
    // The number of frames is rounded at each rate, so a loop end that was merely scaled could
    // miss the last frame by one.
    EXPECT_THAT(Points(id), ElementsAre(0, patch_get_frames(id) - 1, 0, patch_get_frames(id) - 1));
  }
}

TEST_F(PatchTest, ASampleThatHasMovedKeepsItsLoop) {
  const std::string file = Sound(100, [](int) { return 1; });
  const int id = patch_create("a");
  patch_sample_load_later(id, "/gone/sound1.wav", {10, 107, 0, 107}, 48000);
  TakeSamples();
  EXPECT_EQ(patch_sample_load(id, file), 0);
  // The file has the same name in another folder, so the points for 48000 Hz are kept. Start 10
  // becomes 9.19, or 9. Scaling would turn 107 into 108 * 0.91875 - 1 = 98.2, but 100 frames come
  // to 108.8 at 48000 Hz, so 107 is taken as the last frame and becomes 99.
  EXPECT_THAT(Points(id), ElementsAre(9, 99, 0, 99));
}

TEST_F(PatchTest, APointLiesWhereTheBankSays) {
  const std::string cycle = Sound(
      160, [](int) { return 1; }, 48000);
  const int id = patch_create("a");
  // At 44100 Hz the 160 frames come to 147, the last of which is 146. Points just before it must
  // not be drawn to the end, as that would detune so short a loop.
  for (const int last : {144, 145, 146}) {
    patch_sample_load_later(id, cycle, {0, last, 1, last});
    TakeSamples();
    EXPECT_THAT(Points(id), ElementsAre(0, last, 1, last));
  }
}

TEST_F(PatchTest, OneOfTwoSetsTheTempo) {
  const int id = SteadyPatch();
  patch_set_lfo_on(id, PATCH_PANNING, 1);
  patch_set_lfo_global(id, PATCH_PANNING, 1);
  patch_set_lfo_sync(id, PATCH_PANNING, 1);
  const auto speed = [id] {
    Render(1);
    return patches[id].global_lfo[PATCH_PANNING].inc;
  };
  const uint32_t before = speed();
  tempo_from_jack(240);
  // The tempo of JACK is ignored while jack_sync is off, and so is a tempo of 0.
  tempo_from_midi(0);
  EXPECT_EQ(speed(), before);
  tempo_from_midi(240);
  // Synced to beats, the LFO runs twice as fast at twice the tempo; the step is rounded, so it may
  // be off by 1.
  EXPECT_NEAR(speed(), 2 * before, 1);
  jack_sync = true;
  tempo_from_midi(60);
  EXPECT_NEAR(speed(), 2 * before, 1);
  tempo_from_jack(120);
  EXPECT_EQ(speed(), before);
  // This is a global variable that the fixture does not put back, so the next test would ignore
  // the MIDI tempo.
  jack_sync = false;
}

}  // namespace
