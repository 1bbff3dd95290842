#include "sampler/engine/sample.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>
#include <numbers>

#include "sound_file.h"
#include "support/scratch_folder.h"

namespace {

using testing::HasSubstr;

class SampleTest : public testing::Test {
 protected:
  /// Answers what was said on standard error.
  std::string Load(const std::string& file, int expected, int rate = 44100) {
    testing::internal::CaptureStderr();
    EXPECT_EQ(sample_load_file(sample_, file, rate), expected);
    return testing::internal::GetCapturedStderr();
  }

  house::ScratchFolder folder_;
  Sample sample_;
};

TEST_F(SampleTest, KeepsTheFramesOfAFileAtItsRate) {
  const std::string file = WriteSound(folder_.path("a.wav"), {0.5f, 1, 2, 3, 4, 5});
  EXPECT_EQ(Load(file, 0), "");
  EXPECT_EQ(sample_.filename, file);
  ASSERT_EQ(sample_.count, 3);
  // With two frames more on either side.
  EXPECT_THAT(sample_.buffer,
              testing::ElementsAre(0.5f, 1, 0.5f, 1, 0.5f, 1, 2, 3, 4, 5, 0.5f, 1, 0.5f, 1));
}

TEST_F(SampleTest, ConvertsRateAndMono) {
  std::vector<float> values(1000);
  for (int i = 0; i < 1000; ++i) values[i] = std::sin(std::numbers::pi * i / 50);
  Load(WriteSound(folder_.path("a.wav"), values, 1, 22050), 0);
  ASSERT_NEAR(sample_.count, 2000, 1);
  for (int i = 100; i < 1900; ++i) {
    const float* const frame = sample_.frames() + 2 * i;
    ASSERT_NEAR(frame[0], std::sin(std::numbers::pi * i / 100), 1e-3) << i;
    ASSERT_EQ(frame[0], frame[1]);
  }
}

TEST_F(SampleTest, LeavesTheOldOneWhenAFileIsNoUse) {
  const std::string file = WriteSound(folder_.path("a.wav"), {1, 1});
  Load(file, 0);
  EXPECT_EQ(Load(folder_.path("missing.wav"), -1), "");
  EXPECT_EQ(Load(folder_.write("text.wav", "no sound"), -1), "");
  EXPECT_EQ(Load(WriteSound(folder_.path("empty.wav"), {}), -1), "");
  EXPECT_EQ(Load(WriteSound(folder_.path("four.wav"), std::vector<float>(40), 4), -1),
            "sample_load_file: Data can't have more than 2 channels\n");
  EXPECT_THAT(Load(file, -1, 1), HasSubstr("sample_load_file: Failed to resample ("));
  EXPECT_EQ(sample_.count, 1);
  EXPECT_EQ(sample_.filename, file);
}

TEST_F(SampleTest, TakesWhatIsLeftOfADamagedFile) {
  // It announces two billion frames.
  const std::string file = WriteSound(folder_.path("a.flac"), std::vector<float>(20000, 0.5f));
  std::string content = folder_.read("a.flac");
  content.replace(22, 4, "\x7f\xff\xff\xff");
  folder_.write("a.flac", content);
  EXPECT_EQ(Load(file, 0),
            "sample_load_file: Didn't read correct number of frames into memory... this is "
            "bad...\n");
  EXPECT_EQ(sample_.count, 10000);
}

TEST_F(SampleTest, HoldsOnlyNumbers) {
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  Load(WriteSound(folder_.path("a.wav"), {1, NAN, kInfinity, -kInfinity, 3e38f, 2}), 0);
  EXPECT_EQ(std::vector(sample_.frames(), sample_.frames() + 6),
            (std::vector<float>{1, 0, 0, 0, 0, 2}));
}

}  // namespace
