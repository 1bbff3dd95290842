/*
 * Checks how inputs are mixed, rid of their long-term mean and measured. Each Mix() is one period
 * of 100 frames, a tenth of a second at kRate. Its AudioBuffers are new each time, while iset_
 * lasts through a test, so the order of the calls matters.
 */
#include "looper/core/gyrel_audiobuffers.h"

#include <gtest/gtest.h>

#include <limits>
#include <vector>

#include "looper/core/gyrel_config.h"

namespace {

constexpr nframes_t kFrames = 100, kRate = 1000;

class AudioBuffersTest : public testing::Test {
 protected:
  /// Mixes a period with these constant inputs. Answers the last frame of both sides.
  std::pair<float, float> Mix(float mono, float left, float right,
                              AudioBuffers::Which which = AudioBuffers::Which::kSelected) {
    std::vector<sample_t> ins[] = {std::vector(kFrames, mono), std::vector(kFrames, left),
                                   std::vector(kFrames, right)};
    AudioBuffers ab(cfg_);
    ab.ins = {{ins[0].data(), nullptr}, {ins[1].data(), ins[2].data()}};
    std::vector<sample_t> out[] = {std::vector(kFrames, 0.0f), std::vector(kFrames, 0.0f)};
    iset_.UpdateVolumes(inputvol_, kFrames);
    ab.MixInputs(kFrames, {out[0].data(), out[1].data()}, iset_, which);
    ab.MeasureInputs(kFrames, kRate, iset_);
    // The last frame, as a volume may still be fading over the first 64.
    return {out[0].back(), out[1].back()};
  }

  GyrConfig cfg_ = [] {
    GyrConfig cfg;
    cfg.ms_inputs = {false, true};
    return cfg;
  }();
  InputSettings iset_{cfg_};
  float inputvol_ = 1;
};

TEST_F(AudioBuffersTest, MixesSelectedInputsAtTheirVolumes) {
  EXPECT_EQ(Mix(0.5f, 0.25f, 0.125f), std::pair(0.75f, 0.625f));
  iset_[0].vol = 0.5f;
  inputvol_ = 2;
  // Left is 0.5 * 0.5 * 2 + 0.25 * 2 = 1, right is 0.5 + 0.125 * 2 = 0.75.
  EXPECT_EQ(Mix(0.5f, 0.25f, 0.125f), std::pair(1.0f, 0.75f));
  EXPECT_TRUE(iset_.IsSelectedStereo());
  iset_[1].selected = 0;
  EXPECT_FALSE(iset_.IsSelectedStereo());
  EXPECT_EQ(Mix(0.5f, 0.25f, 0.125f), std::pair(0.5f, 0.5f));
  EXPECT_EQ(Mix(0.5f, 0.25f, 0.125f, AudioBuffers::Which::kAll), std::pair(1.0f, 0.75f));
}

TEST_F(AudioBuffersTest, TakesOffTheLongTermMean) {
  for (nframes_t frames = 0; frames <= 10000; frames += kFrames) {
    ASSERT_EQ(Mix(0.1f, 0, 0), std::pair(0.1f, 0.1f)) << frames;
  }
  // After 101 periods without a change, this one is the first to lose something: a hundredth of
  // 0.1.
  EXPECT_NEAR(Mix(0.1f, 0, 0).first, 0.099f, 1e-5);
  // One period of NaN must not stay in the mean, or no later result would be a number.
  Mix(std::numeric_limits<float>::quiet_NaN(), 0, 0);
  for (int i = 0; i < 1000; ++i) Mix(0.1f, 0, 0);
  EXPECT_NEAR(Mix(0.1f, 0, 0).first, 0, 1e-3);
}

TEST_F(AudioBuffersTest, HoldsPeaksForASecond) {
  Mix(0.5f, 0.1f, -0.7f);
  EXPECT_EQ(iset_[0].peak, 0.5f);
  // The louder side counts, without its sign.
  EXPECT_EQ(iset_[1].peak, 0.7f);
  // Ten more periods make up the second; the eleventh lets the peak go.
  for (nframes_t frames = 0; frames < kRate; frames += kFrames) {
    Mix(0.2f, 0, 0);
    ASSERT_EQ(iset_[0].peak, 0.5f);
  }
  Mix(0.2f, 0, 0);
  EXPECT_EQ(iset_[0].peak, 0.2f);
}

}  // namespace
