/*
 * Checks positions and lengths that are counted in samples and tied to a sample rate. The tests
 * set a position or length, change the rate and compare the new counts, which must stand for the
 * same time. A small derived class counts calls of the seek hook, and the last tests use the time
 * type directly, with its text forms.
 */
#include "base/vmr-audio-position.h"

#include <gtest/gtest.h>

#include "base/vmr-audio-time.h"

namespace {

// Counts the calls of the hook that a derived class overrides to carry out a seek.
struct Position : VMR_AUDIO_POSITION {
  explicit Position(int rate) { set_samples_per_second(rate); }
  void seek_position() override { ++seeks; }
  int seeks = 0;
};

// Setting and moving leave the hook alone, while each of the two seeks calls it once. Setting -5
// stops at 0, but moving by -2 may go below zero. The relative seek would reach 66150 - 66151 = -1
// and stops at 0.
TEST(AudioPosition, OnlySeeksCallTheHook) {
  Position position(44100);
  position.set_position_in_seconds(1.5);
  EXPECT_EQ(position.position_in_samples(), 66150);
  position.set_position_in_samples(-5);
  EXPECT_EQ(position.position_in_samples(), 0);
  position.move_position_in_samples(-2);
  EXPECT_EQ(position.position_in_samples(), -2);
  EXPECT_EQ(position.seeks, 0);

  position.seek_position_in_seconds(1.5);
  EXPECT_EQ(position.position_in_samples(), 66150);
  position.seek_relative_in_samples(-66151);
  EXPECT_EQ(position.position_in_samples(), 0);
  EXPECT_EQ(position.seeks, 2);
}

// 441000 samples at 44100 are 10 s, so 480000 at 48000. Length follows in the same way: 96000 at
// 48000 are 2 s, hence 48000 at 24000.
TEST(AudioPosition, KeepsItsTimeWhenTheRateChanges) {
  Position position(44100);
  position.set_position_in_samples(441000);
  position.set_samples_per_second(48000);
  EXPECT_EQ(position.position_in_samples(), 480000);
  EXPECT_EQ(position.length_in_samples(), 0);

  position.set_length_in_samples(96000);
  position.set_samples_per_second(24000);
  EXPECT_EQ(position.position_in_samples(), 240000);
  EXPECT_EQ(position.length_in_samples(), 48000);
}

// A rate of -1 can't be used to convert a count, so the 1000 samples must come through it
// unscaled.
TEST(AudioPosition, SurvivesARateThatIsNotSetForAWhile) {
  Position position(44100);
  position.set_length_in_samples(1000);
  position.set_samples_per_second(-1);
  position.set_samples_per_second(44100);
  EXPECT_EQ(position.length_in_samples(), 1000);
}

// One sample beyond a second already counts as two seconds, while exactly 44100 samples stay at
// one.
TEST(AudioPosition, RoundsUpToWholeSeconds) {
  Position position(44100);
  position.set_length_in_samples(44101);
  EXPECT_EQ(position.length_in_seconds_ceiling(), 2);
  EXPECT_NEAR(position.length_in_seconds(), 1.0000227, 1e-7);
  position.set_length_in_samples(44100);
  EXPECT_EQ(position.length_in_seconds_ceiling(), 1);
}

TEST(AudioTime, FollowsTheRate) {
  VMR_AUDIO_TIME time(66150, 44100);
  time.change_rate_keeping_time(48000);
  EXPECT_EQ(time.samples(), 72000);
  // A count that passes through seconds comes back one lower now and then.
  for (int samples = 0; samples < 100000; ++samples) {
    // Doubling the rate and halving it again is exact in whole numbers, so no count may be lost.
    VMR_AUDIO_TIME there_and_back(samples, 44100);
    there_and_back.change_rate_keeping_time(88200);
    there_and_back.change_rate_keeping_time(44100);
    ASSERT_EQ(there_and_back.samples(), samples);
  }
}

TEST(AudioTime, ReadsAndWritesText) {
  const VMR_AUDIO_TIME time(66150, 44100);
  EXPECT_EQ(time.to_string(VMR_AUDIO_TIME::format_seconds), "1.500");
  EXPECT_EQ(time.to_string(VMR_AUDIO_TIME::format_samples), "66150");
  EXPECT_EQ(time.to_string(0), "");

  // Formats 0 to 2 read "1.5" as seconds, 1.5 * 44100 = 66150. Format 3 reads samples and stops at
  // the point, giving 1. The unknown -1 and 4 leave the 7 set before.
  const struct {
    int format;
    int64_t samples;
  } cases[] = {{-1, 7}, {0, 66150}, {1, 66150}, {2, 66150}, {3, 1}, {4, 7}};
  for (const auto& [format, samples] : cases) {
    VMR_AUDIO_TIME read(7, 44100);
    read.set_from_string(format, "1.5");
    EXPECT_EQ(read.samples(), samples) << "format " << format;
  }
}

}  // namespace
