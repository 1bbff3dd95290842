/*
 * Runs a RootProcessor period by period and checks the order of its children by kind, their
 * removal, the output volume and the limiter. Tone children add constant levels, so the expected
 * sound can be worked out by hand, and each notes the level it found before adding its own. The
 * rig collects the left side of the output, where LargestStep looks for jumps; other checks read
 * volume and gain from the root's fields.
 */
#include "looper/core/gyrel_processor.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <memory>

#include "looper/core/tests/looper_rig.h"
#include "looper/events/tests/audio_period_watch.h"
#include "support/wait_for.h"

namespace {

constexpr nframes_t kFrames = 256;

/// A constant level, and what it saw in the output before.
struct Tone : Processor {
  Tone(Gyrel& app, float its_level) : Processor(app), level(its_level) { ++alive; }
  ~Tone() override { --alive; }

  // Looks at the period's last frame before adding to it, so `found` holds what earlier children
  // left there.
  void process(bool, nframes_t len, AudioBuffers& ab) override {
    found = ab.out.left[len - 1];
    for (nframes_t i = 0; i < len; ++i) ab.out.left[i] += level;
  }

  static inline std::atomic<int> alive = 0;
  float level, found = 0;
};

class RootProcessorTest : public testing::Test {
 protected:
  // rig_ is already built here and still stands when the destructor's body runs, so its setup and
  // teardown lie outside the two calls.
  RootProcessorTest() { AudioPeriodFaults(); }
  ~RootProcessorTest() override { EXPECT_EQ(AudioPeriodFaults(), 0); }

  Tone* Add(float level, ProcessorKind kind = ProcessorKind::kLoop) {
    return root_.AddChild(std::make_unique<Tone>(rig_.app, level), kind);
  }

  /// The largest distance between neighbours since `begin`.
  float LargestStep(size_t begin) const {
    float step = 0;
    for (size_t i = begin + 1; i < rig_.left.size(); ++i) {
      step = std::max(step, std::abs(rig_.left[i] - rig_.left[i - 1]));
    }
    return step;
  }

  LooperRig rig_{kFrames};
  RootProcessor& root_ = *rig_.app.rp;
};

TEST_F(RootProcessorTest, RunsKindsInTheirOrder) {
  Tone* const output = Add(0, ProcessorKind::kOutput);
  Tone* const monitor = Add(0.25f, ProcessorKind::kMonitor);
  Add(0.125f);
  root_.SetOutputVolume(0.5f);
  rig_.Run();
  // The loop's 0.125 times the volume of 0.5. The monitor's own 0.25 joins after the volume, so
  // the output finds 0.0625 + 0.25 = 0.3125.
  EXPECT_FLOAT_EQ(monitor->found, 0.0625f);
  EXPECT_NEAR(output->found, 0.3125f, 1e-4);
  EXPECT_EQ(root_.samplecnt, kFrames);
}

TEST_F(RootProcessorTest, RemovedChildrenFadeOutAndAreDestroyed) {
  Tone* const first = Add(0.25f);
  Tone* const second = Add(0.25f);
  Add(0.125f);
  rig_.Run();
  root_.DelChild(first);
  root_.DelChild(second);
  root_.DelChild(first);  // it is no child any more
  const size_t begin = rig_.left.size();
  rig_.Run(2);
  // Both fade over the same 64 frames: halfway, 0.125 + 0.5 / 2 = 0.375 is left.
  EXPECT_NEAR(rig_.left[begin + 32], 0.375f, 1e-4);
  EXPECT_NEAR(rig_.left[begin + 64], 0.125f, 1e-4);
  EXPECT_NEAR(LargestStep(begin - 1), 0.5f / 64, 1e-4);
  EXPECT_TRUE(house::WaitFor([] { return Tone::alive == 1; }));
}

TEST_F(RootProcessorTest, VolumesChangeWithoutAStep) {
  Add(0.1f);
  rig_.Run();
  root_.SetOutputVolume(4);
  rig_.Run();
  // The level goes from 0.1 to 0.4 within 64 frames. Starting at the first period's last frame
  // includes the seam between the periods.
  EXPECT_NEAR(LargestStep(kFrames - 1), 0.3f / 64, 1e-4);

  // It slides up to 5 and no further, and down again, for as long as it is asked to.
  root_.AdjustOutputVolume(0.1f / rig_.app.GetTimeScale());
  rig_.Run(10);
  const float top = root_.outputvol;
  EXPECT_GE(top, 5);
  EXPECT_LT(top, 5.5f);
  root_.AdjustOutputVolume(-0.2f / rig_.app.GetTimeScale());
  rig_.Run();
  EXPECT_NEAR(root_.outputvol, top * 0.9f, 1e-3);
  root_.AdjustOutputVolume(-9 / rig_.app.GetTimeScale());
  rig_.Run();
  EXPECT_EQ(root_.outputvol, 0);
  // A slide has to get away from 0 again, which scaling the volume alone could not do.
  root_.AdjustOutputVolume(1.1f / rig_.app.GetTimeScale());
  rig_.Run();
  EXPECT_NEAR(root_.outputvol, 0.011f, 1e-4);
  root_.SetOutputVolume(0.5f);
  rig_.Run(2);
  EXPECT_EQ(root_.outputvol, 0.5f);
}

TEST_F(RootProcessorTest, LimiterHoldsTheThreshold) {
  rig_.cfg.limiterthreshhold = 0.25f;
  root_.ResetLimiter();
  Tone* const tone = Add(0.5f);
  rig_.Run(2);
  // The gain aimed at is 0.25 / 0.5 = 0.5: halfway there after two periods, reached after four.
  EXPECT_NEAR(root_.curlimitvol, 0.75f, 0.01f);
  rig_.Run(2);
  EXPECT_NEAR(root_.curlimitvol, 0.5f, 0.01f);
  rig_.Run(100);
  EXPECT_NEAR(root_.curlimitvol, 0.5f, 0.01f);
  EXPECT_NEAR(LargestStep(0), 0, 1e-3);

  // What comes suddenly is clipped.
  tone->level = -50;
  rig_.Run();
  EXPECT_EQ(*std::ranges::min_element(rig_.left), -0.99f);
  rig_.Run(8);
  EXPECT_NEAR(root_.curlimitvol, 0.25f / 50, 2e-3);

  // It recovers at its release rate, up to the largest gain.
  tone->level = 0.01f;
  rig_.Run(4);
  const float low = root_.curlimitvol;
  rig_.Run(10);
  EXPECT_NEAR(root_.curlimitvol, low + 10 * kFrames * rig_.cfg.limiterreleaserate, 1e-3);
  rig_.Run(300);
  EXPECT_NEAR(root_.curlimitvol, 1, 2e-3);
}

TEST_F(RootProcessorTest, FrozenLimiterOnlyClips) {
  root_.ToggleLimiterFreeze();
  Tone* const tone = Add(3);
  rig_.Run(10);
  EXPECT_EQ(root_.curlimitvol, 1);
  EXPECT_EQ(rig_.left.back(), 0.99f);
  root_.ToggleLimiterFreeze();
  rig_.Run(10);
  EXPECT_NEAR(root_.curlimitvol, 0.3f, 0.01f);

  tone->level = 0.5f;
  // This period takes in the tone's own jump from 3 to 0.5, so the steps measured afterwards come
  // from the gain.
  rig_.Run();
  const size_t begin = rig_.left.size();
  root_.ResetLimiter();
  rig_.Run(5);
  EXPECT_NEAR(root_.curlimitvol, 1, 2e-3);
  EXPECT_LT(LargestStep(begin), 1e-3);
}

}  // namespace
