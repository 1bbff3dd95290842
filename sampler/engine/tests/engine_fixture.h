#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "sampler/engine/dsp.h"
#include "sampler/engine/mixer.h"
#include "sampler/engine/patch.h"
#include "sampler/engine/patch_table.h"
#include "sound_file.h"
#include "support/scratch_folder.h"
#include "support/wait_for.h"

constexpr int kRate = 44100;

/// An empty engine at kRate, and sounds whose left side says what is played.
class EngineTest : public testing::Test {
 protected:
  EngineTest() {
    patch_destroy_all();
    patch_stop_all();
    patch_set_samplerate(kRate);
  }
  /// Leaves the engine as it starts, for tests that take only a part of it.
  ~EngineTest() override {
    patch_destroy_all();
    patch_set_samplerate(kRate);
    tempo_from_midi(120);
  }

  /// Waits until all samples are there, or missing.
  static void TakeSamples() {
    EXPECT_TRUE(house::WaitFor([] { return !patch_take_samples(); }));
  }
  static void SetRate(int rate) {
    patch_set_samplerate(rate);
    TakeSamples();
  }

  /// Writes a file whose left values are value(frame) and whose right ones are 0.
  std::string Sound(int frames, const std::function<double(int)>& value, int rate = kRate) {
    std::vector<float> values(2 * frames);
    for (int i = 0; i < frames; ++i) values[2 * i] = static_cast<float>(value(i));
    return WriteSound(folder_.path("sound" + std::to_string(++count_) + ".wav"), values, 2, rate);
  }

  /// A patch that plays the file at full level on every note, and goes on as long as a key is down.
  int PatchOf(const std::string& file) {
    const int id = patch_create("test");
    EXPECT_EQ(patch_sample_load(id, file), 0);
    patch_set_volume(id, 1);
    patch_set_range(id, 1);
    patch_set_lower_note(id, 0);
    patch_set_upper_note(id, 127);
    patch_set_play_mode(id, PATCH_PLAY_FORWARD | PATCH_PLAY_LOOP);
    return id;
  }
  /// One that plays the value 1 for ever.
  int SteadyPatch() {
    return PatchOf(Sound(1000, [](int) { return 1; }));
  }

  /// What the voices add up to, left and right in turns.
  static std::vector<float> RenderBoth(int frames) {
    std::vector<float> buffer(2 * frames);
    patch_render(buffer.data(), frames);
    return buffer;
  }
  static std::vector<float> Render(int frames, int side = 0) {
    const std::vector<float> both = RenderBoth(frames);
    std::vector<float> values(frames);
    for (int i = 0; i < frames; ++i) values[i] = both[2 * i + side];
    return values;
  }

  house::ScratchFolder folder_;

 private:
  int count_ = 0;
};
