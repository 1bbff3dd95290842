/*
 * Checks how a sound file becomes a Sample: its frames, rate conversion, loops, errors and giving
 * up. The tests write a file into a scratch folder, load it into the fixture's one sample, then
 * compare count, speed, frames and the text on standard error. As the loads of a test share that
 * sample, a failed load can be checked against what an earlier one left.
 */
#include "sampler/engine/sample.h"

#include <gmock/gmock.h>

#include <climits>
#include <cmath>
#include <limits>
#include <numbers>

#include "sampler/engine/patch.h"
#include "sound_file.h"
#include "support/scratch_folder.h"

namespace {

class SampleTest : public testing::Test {
 protected:
  /// Answers what was said on standard error.
  std::string Load(const std::string& file, int expected, int rate = 44100) {
    testing::internal::CaptureStderr();
    EXPECT_EQ(sample_load_file(sample_, file, rate, [] { return true; }), expected);
    return testing::internal::GetCapturedStderr();
  }

  house::ScratchFolder folder_;
  Sample sample_;
};

TEST_F(SampleTest, KeepsTheFramesOfAFileAtItsRate) {
  const std::string file = WriteSound(folder_.path("a.wav"), {0.5f, 1, 2, 3, 4, 5});
  EXPECT_EQ(Load(file, 0), "");
  EXPECT_EQ(sample_.filename, file);
  // Six values make three stereo frames; with the four added frames the buffer holds 14 values.
  ASSERT_EQ(sample_.count, 3);
  // With two frames more on either side.
  EXPECT_THAT(sample_.buffer,
              testing::ElementsAre(0.5f, 1, 0.5f, 1, 0.5f, 1, 2, 3, 4, 5, 4, 5, 4, 5));
}

TEST_F(SampleTest, ConvertsRateAndMono) {
  std::vector<float> values(1000);
  for (int i = 0; i < 1000; ++i) values[i] = std::sin(std::numbers::pi * i / 50);
  // A cycle of 100 frames at 22050 Hz takes 200 at 44100, so the expected sine advances half as
  // far per frame.
  Load(WriteSound(folder_.path("a.wav"), values, 1, 22050), 0);
  ASSERT_NEAR(sample_.count, 2000, 1);
  for (int i = 100; i < 1900; ++i) {
    const float* const frame = sample_.frames() + 2 * i;
    ASSERT_NEAR(frame[0], std::sin(std::numbers::pi * i / 100), 1e-3) << i;
    ASSERT_EQ(frame[0], frame[1]);
  }
}

TEST_F(SampleTest, ALoopStaysSeamlessAndInTuneAtAnotherRate) {
  const struct { int frames, cycles; } cases[] = {{100, 1}, {22050, 3}, {22051, 250}, {1000, 17}};
  for (const auto& [frames, cycles] : cases) {
    const double turn = 2 * std::numbers::pi * cycles;
    std::vector<float> values(frames);
    for (int i = 0; i < frames; ++i) values[i] = std::sin(turn * i / frames + 0.7);
    Load(WriteSound(folder_.path("a.wav"), values, 1, 44100), 0, 48000);
    // 100 frames become 108.84, cut to 108; speed makes up for the lost part, as 108 / speed /
    // 48000 must equal 100 / 44100 seconds.
    ASSERT_EQ(sample_.count, static_cast<int>(48000 / 44100.0 * frames));
    for (int i = 0; i < sample_.count; ++i) {
      ASSERT_NEAR(sample_.frames()[2 * i], std::sin(turn * i / sample_.count + 0.7), 2e-4) << i;
    }
    const double seconds = sample_.count / sample_.speed / 48000;
    EXPECT_NEAR(1200 * std::log2(seconds / (frames / 44100.0)), 0, 0.1) << frames;
    // Long files keep speed 1: 22051 frames give 24001.09, and losing the 0.09 shifts the pitch by
    // far less than 0.1 cents.
    EXPECT_EQ(sample_.speed == 1, frames > 17000) << frames;
  }
}

TEST_F(SampleTest, LeavesTheOldOneWhenAFileIsNoUse) {
  const std::string file = WriteSound(folder_.path("a.wav"), {1, 1});
  Load(file, 0);
  for (const std::string& other :
       {folder_.path("missing.wav"), folder_.path(), folder_.write("text.wav", "no sound"),
        WriteSound(folder_.path("empty.wav"), {})}) {
    EXPECT_EQ(Load(other, PATCH_SAMPLE_INVALID), "");
  }
  EXPECT_EQ(
      Load(WriteSound(folder_.path("four.wav"), std::vector<float>(40), 4), PATCH_SAMPLE_INVALID),
      "sample_load_file: Data can't have more than 2 channels\n");
  const std::string second = WriteSound(folder_.path("b.wav"), std::vector<float>(2 * 44100));
  // One second at INT_MAX Hz would need 2147483647 frames, and the failure must leave the first
  // file's sample whole.
  Load(second, PATCH_ALLOC_FAIL, INT_MAX);
  EXPECT_EQ(sample_.count, 1);
  EXPECT_EQ(sample_.filename, file);
}

TEST_F(SampleTest, TakesWhatIsLeftOfADamagedFile) {
  // It announces two billion frames.
  const std::string file = WriteSound(folder_.path("a.flac"), std::vector<float>(20000, 0.5f));
  std::string content = folder_.read("a.flac");
  // In a FLAC file these bytes are the low 32 bits of the total frame count.
  content.replace(22, 4, "\x7f\xff\xff\xff");
  folder_.write("a.flac", content);
  EXPECT_EQ(Load(file, 0),
            "sample_load_file: Didn't read correct number of frames into memory... this is "
            "bad...\n");
  EXPECT_EQ(sample_.count, 10000);
}

TEST_F(SampleTest, IsGivenUpWhereverItIsNoLongerWanted) {
  const std::string file = WriteSound(folder_.path("a.wav"), std::vector<float>(200'000));
  int pieces = 0, asked = 0;
  const auto load = [&] {
    asked = 0;
    return sample_load_file(sample_, file, 48000, [&] { return asked++ < pieces; });
  };
  // Each round allows one more question before the answer turns to no; asked == pieces + 1 shows
  // that nothing is asked after a no.
  for (; load() != 0; ++pieces) {
    ASSERT_EQ(asked, pieces + 1);
    ASSERT_EQ(sample_.count, 0);
  }
  EXPECT_GT(pieces, 10);  // a few to read it, and as many to convert it

  const auto coming = std::make_shared<ComingSample>();
  coming->sample.filename = file;
  sample_load(coming);
  EXPECT_EQ(coming->sample.count, 0);
  // A second owner makes the sample wanted; while the test held the only pointer, sample_load left
  // it empty.
  const auto user = coming;
  sample_load(coming);
  EXPECT_EQ(coming->sample.count, 100'000);
}

TEST_F(SampleTest, HoldsOnlyNumbers) {
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  // 3e38f is finite, yet it also has to become 0.
  Load(WriteSound(folder_.path("a.wav"), {1, NAN, kInfinity, -kInfinity, 3e38f, 2}), 0);
  EXPECT_EQ(std::vector(sample_.frames(), sample_.frames() + 6),
            (std::vector<float>{1, 0, 0, 0, 0, 2}));
}

}  // namespace
