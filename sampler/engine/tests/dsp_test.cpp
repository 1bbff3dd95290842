/*
 * Compares what the envelope, the clock, the volume curve and the LFO produce with expected
 * values, mostly frame by frame. One `Tick` goes on with an envelope that the test keeps, the
 * other starts a new LFO on each call, so two of its runs can be compared. `Frames` turns stage
 * lengths into the seconds that a `PatchParam` holds. Nothing here sets the engine's rate, so the
 * expectations need it to be 44100.
 */
#include "sampler/engine/dsp.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <climits>
#include <vector>

namespace {

using testing::ElementsAre;

constexpr int kRate = 44100;

std::vector<float> Tick(Env& env, int frames) {
  std::vector<float> values(frames);
  env_tick(env, values);
  return values;
}

PatchParam Frames(float delay, float attack, float hold, float decay, float sustain,
                  float release) {
  // A little more, since the fraction of a frame is cut off.
  const auto seconds = [](float frames) { return (frames + 0.01f) / kRate; };
  PatchParam param;
  param.delay = seconds(delay);
  param.attack = seconds(attack);
  param.hold = seconds(hold);
  param.decay = seconds(decay);
  param.sustain = sustain;
  param.release = seconds(release);
  return param;
}

TEST(Env, EachStageReachesItsEnd) {
  Env env;
  EXPECT_THAT(Tick(env, 2), ElementsAre(0, 0));
  env_set(env, Frames(1, 4, 0, 2, 0.5f, 2));
  env_trigger(env);
  // A stage of n frames is expected to give n + 1 values, both ends included: delay 0 0, attack 0
  // 0.25 0.5 0.75 1, hold 1, decay 1 0.75 0.5, then the sustain level.
  EXPECT_THAT(Tick(env, 5), ElementsAre(0, 0, 0, 0.25f, 0.5f));
  EXPECT_THAT(Tick(env, 8), ElementsAre(0.75f, 1, 1, 1, 0.75f, 0.5f, 0.5f, 0.5f));
  env_release(env);
  EXPECT_THAT(Tick(env, 5), ElementsAre(0.5f, 0.25f, 0, 0, 0));
}

TEST(Env, StagesWithoutLengthTakeAFrame) {
  Env env;
  env_set(env, Frames(0, 0, 0, 0, 0.5f, 4));
  env_trigger(env);
  EXPECT_THAT(Tick(env, 5), ElementsAre(0, 1, 1, 0.5f, 0.5f));
}

TEST(Env, IsReleasedFromWhereItIs) {
  Env env;
  env_set(env, Frames(0, 4, 0, 0, 1, 2));
  env_trigger(env);
  EXPECT_THAT(Tick(env, 4), ElementsAre(0, 0, 0.25f, 0.5f));
  // The attack has just reached 0.5, so the release falls from there, not from the sustain level
  // of 1.
  env_release(env);
  EXPECT_THAT(Tick(env, 4), ElementsAre(0.5f, 0.25f, 0, 0));
}

TEST(Clock, TimesFitIntoTheirType) {
  EXPECT_EQ(ticks_secs_to_ticks(0.5f), 22050);
  EXPECT_EQ(ticks_secs_to_ticks(1e30f), INT_MAX);
  // The tick counter wraps: from UINT32_MAX it takes two steps, over 0, to reach 1.
  EXPECT_EQ(ticks_between(UINT32_MAX, 1), 2);
  EXPECT_EQ(ticks_between(1, UINT32_MAX), -2);
}

TEST(Gain, HalfTheVolumeIsATenth) {
  const std::pair<float, float> cases[] = {
      {0, 0}, {0.0118f, 0}, {0.5f, 0.098703f}, {0.7f, 0.302956f}, {0.999f, 0.987032f}, {1, 1}};
  for (const auto& [volume, gain] : cases) EXPECT_FLOAT_EQ(volume_curve(volume), gain) << volume;
}

std::vector<float> Tick(const PatchParam& param, int frames) {
  Lfo lfo;
  lfo_init(lfo, param);
  // In uneven pieces, as the renderer asks for them.
  std::vector<float> values(frames);
  for (int done = 0, piece = 1; done < frames; done += piece, piece = piece % 7 + 1) {
    lfo_tick(lfo, std::span(values).subspan(done, std::min(piece, frames - done)));
  }
  return values;
}

TEST(Lfo, RunsA256thSlowerThanAsked) {
  PatchParam param;
  param.lfo_freq = 256;
  const std::vector<float> values = Tick(param, kRate + 80);
  int cycles = 0;
  // Counts where a new cycle begins, except the first. At 255 cycles a second the 255th such place
  // is near frame 44100, which the 80 extra frames take in; at 256 there would be one more.
  for (size_t i = 1; i < values.size(); ++i) cycles += values[i - 1] < 0 && values[i] >= 0;
  EXPECT_EQ(cycles, 255);
}

TEST(Lfo, FollowsTheTempo) {
  PatchParam free, synced;
  free.lfo_freq = 3;
  synced.lfo_sync = 1;
  synced.lfo_beats = 0.5f;
  lfo_set_tempo(90);
  // Half a beat at 90 beats a minute lasts a third of a second, hence 3 Hz.
  EXPECT_EQ(Tick(synced, 20000), Tick(free, 20000));
  synced.lfo_beats = 0;
  EXPECT_THAT(Tick(synced, 1000), testing::Each(0));
  // The tempo outlives this test, so later ones get 120 again.
  lfo_set_tempo(120);
}

TEST(Lfo, HasFourShapes) {
  // At an eighth, three eighths and so on of a cycle.
  const std::vector<std::vector<float>> cases = {{0.71f, 0.71f, -0.71f, -0.71f},
                                                 {0.5f, 0.5f, -0.5f, -0.5f},
                                                 {-0.75f, -0.25f, 0.25f, 0.75f},
                                                 {1, 1, -1, -1}};
  for (int shape = 0; shape < 4; ++shape) {
    PatchParam param;
    param.lfo_shape = shape;
    const std::vector<float> both = Tick(param, kRate);
    param.lfo_positive = 1;
    const std::vector<float> positive = Tick(param, kRate);
    for (int i = 0; i < 4; ++i) {
      const int frame = kRate * (2 * i + 1) / 8;
      EXPECT_NEAR(both[frame], cases[shape][i], 0.02) << shape << " " << i;
      EXPECT_NEAR(positive[frame], (both[frame] + 1) / 2, 1e-6) << shape << " " << i;
    }
  }
}

TEST(Lfo, WaitsThenFadesIn) {
  PatchParam param;
  param.lfo_shape = 3;
  param.lfo_delay = 0.1f;
  param.lfo_attack = 0.2f;
  // Half a second stays within the square wave's upper half, so the values show the fade alone: at
  // 0.15 s it is 0.05 / 0.2 = 0.25.
  const std::vector<float> values = Tick(param, kRate / 2);
  const std::pair<double, float> cases[] = {{0.05, 0},   {0.0999, 0},   {0.15, 0.25f},
                                            {0.2, 0.5f}, {0.29, 0.95f}, {0.31, 1}};
  for (const auto& [time, value] : cases) {
    EXPECT_NEAR(values[static_cast<int>(time * kRate)], value, 1e-3) << time;
  }
}

}  // namespace
