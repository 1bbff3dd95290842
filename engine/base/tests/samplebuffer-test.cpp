/*
 * Checks the sample buffer in three groups: storage and mixing, conversion to and from bytes, and
 * resampling. Small helpers build buffers with known samples and turn results into vectors, so
 * that a comparison covers length and values together. Conversion tests go from samples to bytes
 * and back, to pin down scaling, clipping and channel order. Tests about allocation first reserve
 * or prepare, then set the realtime lock and read stderr, where the buffer reports growth under
 * the lock.
 */
#include "base/samplebuffer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <string>

#include "base/vmr-audio-format.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using Format = VMR_AUDIO_FORMAT;
using Bytes = std::vector<unsigned char>;

constexpr float kNan = std::numeric_limits<float>::quiet_NaN();

// Copies length_in_samples() values, so comparing two results also compares the lengths.
std::vector<float> Samples(const SAMPLE_BUFFER& samples, int channel) {
  const float* const begin = samples.buffer[channel].get();
  return {begin, begin + samples.length_in_samples()};
}

SAMPLE_BUFFER Mono(const std::vector<float>& values) {
  SAMPLE_BUFFER samples(static_cast<int>(values.size()), 1);
  std::copy(values.begin(), values.end(), samples.buffer[0].get());
  return samples;
}

/// 1, 2, 3... on every channel.
SAMPLE_BUFFER Ramp(int length, int channels) {
  SAMPLE_BUFFER samples(length, channels);
  for (int c = 0; c < channels; ++c)
    for (int i = 0; i < length; ++i) samples.buffer[c][i] = static_cast<float>(i + 1);
  return samples;
}

// A one-channel format has a frame size equal to the bytes of one sample, which is then multiplied
// by the channels asked for. Two samples as s16 on three channels take 2 * 3 * 2 = 12 bytes.
// `channels` may differ from what the buffer has.
Bytes Encode(SAMPLE_BUFFER samples, int format, int channels = 1) {
  Bytes bytes(samples.length_in_samples() * channels * Format(1, 1, format, true).frame_size());
  samples.copy_to_interleaved_bytes(bytes.data(), format, channels);
  return bytes;
}

// Shrinking to 50 and growing to 300 must not bring back the old samples 51 to 100: whatever lies
// beyond the shortest length reads as zero. The same holds for a channel that is removed and added
// again.
TEST(SampleBuffer, GrowsWithSilenceAndKeepsItsSamples) {
  SAMPLE_BUFFER samples = Ramp(100, 1);
  samples.set_length_in_samples(50);
  samples.set_length_in_samples(300);
  EXPECT_EQ(samples.buffer[0][49], 50);
  for (int i = 50; i < 300; ++i) ASSERT_EQ(samples.buffer[0][i], 0) << i;

  samples.set_number_of_channels(2);
  // Leaves a mark on the second channel that would show up again if its storage came back
  // uncleared.
  samples.buffer[1][7] = 1;
  samples.set_number_of_channels(1);
  samples.set_number_of_channels(2);
  EXPECT_EQ(samples.buffer[1][7], 0);
}

// Reserving makes room without changing the visible length or channel count. Under the lock,
// growth within that room stays quiet, while growth beyond it is reported and still carried out.
TEST(SampleBuffer, GrowthIsOnlyReportedWhereItAllocates) {
  SAMPLE_BUFFER samples(10, 1);
  samples.reserve_length_in_samples(100);
  samples.reserve_channels(4);
  EXPECT_EQ(samples.length_in_samples(), 10);
  EXPECT_EQ(samples.number_of_channels(), 1);

  samples.set_rt_lock(true);
  testing::internal::CaptureStderr();
  samples.set_length_in_samples(100);
  samples.set_number_of_channels(4);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  testing::internal::CaptureStderr();
  // 1000 goes past the 100 reserved, so the failed condition appears on stderr, yet the new length
  // takes effect.
  samples.set_length_in_samples(1000);
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              HasSubstr("\"impl_repp->rt_lock_rep != true\", samplebuffer, "));
  EXPECT_EQ(samples.length_in_samples(), 1000);
}

// One target has to grow and the other to shrink, so assignment is tried in both directions.
TEST(SampleBuffer, AssignmentTakesLengthChannelsAndSamples) {
  const SAMPLE_BUFFER source = Ramp(20, 3);
  SAMPLE_BUFFER smaller(5, 1), larger = Ramp(40, 3);
  for (SAMPLE_BUFFER* target : {&smaller, &larger}) {
    // Prepares at the old size first, so that working storage left unadjusted by the assignment
    // would show in the resampling below, where 20 samples become 20 * 10 / 1 = 200.
    target->prepare_resampling(44100, 48000);
    *target = source;
    EXPECT_EQ(target->number_of_channels(), 3);
    EXPECT_EQ(Samples(*target, 2), Samples(source, 2));
    // Everything that resampling uses has the new size too.
    target->prepare_resampling(1, 10);
    target->resample_with_interpolation(1, 10);
    EXPECT_EQ(target->length_in_samples(), 200);
  }
}

// The arguments are source, first sample, end and target position. The end is exclusive, and the
// range is cut at the end of either buffer.
TEST(SampleBuffer, CopiesRangesAsFarAsBothReach) {
  const SAMPLE_BUFFER source = Ramp(8, 2);
  SAMPLE_BUFFER target(12, 3);
  // Samples 0 to 4 are asked for at position 10 of 12, so just the first two fit, at 10 and 11.
  target.copy_range(source, 0, 5, 10);
  EXPECT_EQ(target.buffer[1][9], 0);
  EXPECT_EQ(target.buffer[1][10], 1);
  EXPECT_EQ(target.buffer[1][11], 2);
  // The end of 100 is cut to the source's 8 samples, so 7 and 8 arrive and position 2 stays
  // silent.
  target.copy_range(source, 6, 100, 0);
  EXPECT_THAT(std::vector<float>(&target.buffer[0][0], &target.buffer[0][3]), ElementsAre(7, 8, 0));
  // Starting at 9, past the source's end, copies nothing and leaves the earlier 7 in place.
  target.copy_range(source, 9, 100, 0);
  EXPECT_EQ(target.buffer[0][0], 7);

  // Here too the end is exclusive: position 10 is silenced and position 11 keeps its 2.
  target.silence_range(1, 11);
  EXPECT_EQ(target.buffer[0][0], 7);
  EXPECT_EQ(target.buffer[0][1], 0);
  EXPECT_EQ(target.buffer[0][10], 0);
  EXPECT_EQ(target.buffer[0][11], 2);
}

// Adding a longer buffer lengthens the target: 1+1, 2+2, then 3 and 4 onto silence. The source's
// second channel is left out because the target has none.
TEST(SampleBuffer, MixesTheChannelsThatBothHave) {
  SAMPLE_BUFFER target = Ramp(2, 1);
  target.add_buffer(Ramp(4, 2));
  EXPECT_THAT(Samples(target, 0), ElementsAre(2, 4, 3, 4));
  // The weight divides the source: 2 + 1/2 = 2.5 and 4 + 2/2 = 5. Samples past the shorter source
  // keep their values.
  target.add_buffer_weighted(Ramp(2, 1), 2);
  EXPECT_THAT(Samples(target, 0), ElementsAre(2.5, 5, 3, 4));
  target.divide_by(2);
  EXPECT_THAT(Samples(target, 0), ElementsAre(1.25, 2.5, 1.5, 2));
}

// Comparisons with NaN are false, so clamping has to be arranged to give it a defined result. Here
// it becomes -1, the same end that the encoders below choose.
TEST(SampleBuffer, LimitsAndTakesWhatIsNoNumberForTheLowest) {
  SAMPLE_BUFFER samples = Mono({1.5, -1.5, kNan, 0.5});
  samples.limit_values();
  EXPECT_THAT(Samples(samples, 0), ElementsAre(1, -1, -1, 0.5));
}

// Ten times the channel number is added to each sample, so the expected list shows the order of
// channels as well as of samples.
TEST(SampleBuffer, IteratorsVisitChannelAfterChannel) {
  SAMPLE_BUFFER samples = Ramp(2, 2);
  SAMPLE_ITERATOR all;
  all.init(&samples);
  std::vector<float> seen;
  for (all.begin(); !all.end(); all.next())
    seen.push_back(all.current() + 10 * static_cast<float>(all.channel()));
  EXPECT_THAT(seen, ElementsAre(1, 2, 11, 12));

  SAMPLE_CHANNEL_ITERATOR one;
  one.init(&samples);
  seen.clear();
  for (one.begin(1); !one.end(); one.next()) seen.push_back(one.current());
  EXPECT_THAT(seen, ElementsAre(1, 2));

  // With no samples, begin() must already stand at the end, or a loop would read a sample that
  // isn't there.
  samples.set_length_in_samples(0);
  all.begin();
  EXPECT_TRUE(all.end());
}

// Full scale maps to the outermost code of each format on both sides, though the negative side has
// one code more in signed integers. Values beyond full scale clip to the same codes instead of
// wrapping.
TEST(SampleConversion, ExtremesAndSilence) {
  const struct {
    int format;
    Bytes highest, silence, lowest;
  } cases[] = {
      {Format::sfmt_u8, {0xff}, {0x80}, {0}},
      {Format::sfmt_s16_le, {0xff, 0x7f}, {0, 0}, {0, 0x80}},
      {Format::sfmt_s16_be, {0x7f, 0xff}, {0, 0}, {0x80, 0}},
      {Format::sfmt_s24_le, {0xff, 0xff, 0x7f}, {0, 0, 0}, {0, 0, 0x80}},
      {Format::sfmt_s24_be, {0x7f, 0xff, 0xff}, {0, 0, 0}, {0x80, 0, 0}},
      {Format::sfmt_s32_le, {0xff, 0xff, 0xff, 0x7f}, {0, 0, 0, 0}, {0, 0, 0, 0x80}},
      {Format::sfmt_s32_be, {0x7f, 0xff, 0xff, 0xff}, {0, 0, 0, 0}, {0x80, 0, 0, 0}},
      {Format::sfmt_f32_le, {0, 0, 0x80, 0x3f}, {0, 0, 0, 0}, {0, 0, 0x80, 0xbf}},
      {Format::sfmt_f32_be, {0x3f, 0x80, 0, 0}, {0, 0, 0, 0}, {0xbf, 0x80, 0, 0}},
  };
  for (const auto& [format, highest, silence, lowest] : cases) {
    for (float x : {1.0f, 1.5f}) EXPECT_EQ(Encode(Mono({x}), format), highest) << format;
    for (float x : {-1.0f, -1.5f, kNan}) EXPECT_EQ(Encode(Mono({x}), format), lowest) << format;
    EXPECT_EQ(Encode(Mono({0}), format), silence) << format;

    SAMPLE_BUFFER decoded;
    const struct {
      const Bytes& bytes;
      float sample;
    } back[] = {{highest, 1}, {silence, 0}, {lowest, -1}};
    for (const auto& [bytes, sample] : back) {
      decoded.copy_from_interleaved_bytes(bytes.data(), 1, format, 1);
      // The 24-bit formats may miss by a rounding error of 2e-7; the others must return exactly 1,
      // 0 and -1.
      EXPECT_NEAR(decoded.buffer[0][0], sample,
                  format == Format::sfmt_s24_le || format == Format::sfmt_s24_be ? 2e-7 : 0)
          << format;
    }
  }
  // 0.5 * 127 = 63.5 is cut to 63 and added to the midpoint 128, which gives 191. Rounding to
  // nearest would give 192.
  EXPECT_EQ(Encode(Mono({0.5}), Format::sfmt_u8), Bytes{191});
}

// NaN, infinities and -1e20 come in as 0, because a filter that feeds back its output would carry
// them on. The bound lies between 1e19 and 1e20, and -1.5 shows that decoding doesn't clip to full
// scale.
TEST(SampleConversion, WhatNoFilterWouldForgetComesInAsSilence) {
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  const std::vector<float> stored = {kNan, -kNan, kInfinity, -kInfinity, -1e20, 1e19, -1.5};
  SAMPLE_BUFFER samples;
  samples.copy_from_interleaved_bytes(reinterpret_cast<const unsigned char*>(stored.data()), 7,
                                      Format::sfmt_f32_le, 1);
  EXPECT_THAT(Samples(samples, 0), ElementsAre(0, 0, 0, 0, 0, 1e19f, -1.5));
}

// Decoding and encoding again must return the same bytes for all codes of 8, 16 and 24 bits. The
// 32-bit integer formats couldn't pass, since a float has 24 significant bits.
TEST(SampleConversion, EveryCodeSurvivesACopy) {
  for (int format : {Format::sfmt_u8, Format::sfmt_s16_le, Format::sfmt_s16_be, Format::sfmt_s24_le,
                     Format::sfmt_s24_be}) {
    const int size = Format(1, 1, format, true).frame_size();
    // 1 << 24 = 16777216 codes is the largest count here; with four-byte samples the shift would
    // not fit an int.
    const int codes = 1 << (8 * size);
    Bytes original(static_cast<size_t>(codes) * size);
    for (int code = 0; code < codes; ++code)
      std::memcpy(&original[static_cast<size_t>(code) * size], &code, size);
    for (int channels : {1, 2}) {
      SAMPLE_BUFFER samples;
      samples.copy_from_interleaved_bytes(original.data(), codes / channels, format, channels);
      Bytes copy(original.size());
      samples.copy_to_interleaved_bytes(copy.data(), format, channels);
      EXPECT_TRUE(copy == original) << "format " << format << ", channels " << channels;
    }
  }
}

// Two frames of three channels, 129 130 131 and 132 133 134, turn into three blocks of two
// samples, 129 132, 130 133 and 131 134. Going back must restore the first order.
TEST(SampleConversion, ChannelsAreInterleavedOrFollowEachOther) {
  const Bytes interleaved = {129, 130, 131, 132, 133, 134};
  SAMPLE_BUFFER samples;
  samples.copy_from_interleaved_bytes(interleaved.data(), 2, Format::sfmt_u8, 3);
  EXPECT_EQ(samples.number_of_channels(), 3);
  Bytes blocks(6);
  samples.copy_to_noninterleaved_bytes(blocks.data(), Format::sfmt_u8, 3);
  EXPECT_THAT(blocks, ElementsAre(129, 132, 130, 133, 131, 134));
  samples.copy_from_noninterleaved_bytes(blocks.data(), 2, Format::sfmt_u8, 3);
  EXPECT_EQ(Encode(samples, Format::sfmt_u8, 3), interleaved);
  // Channels may be left out, and missing ones are silent.
  EXPECT_EQ(Encode(samples, Format::sfmt_u8, 1), Bytes({129, 132}));
  // The buffer has one channel and two are written, so the second carries 128, the silence of
  // unsigned 8-bit.
  EXPECT_EQ(Encode(Mono({1, 1}), Format::sfmt_u8, 2), Bytes({255, 128, 255, 128}));
}

// sfmt_s16 and sfmt_f64 have no conversion here, so a read leaves the samples and a write leaves
// the bytes as they were.
TEST(SampleConversion, UnknownFormatsAndEmptyAreasChangeNoSample) {
  SAMPLE_BUFFER samples = Mono({0.5, 0.5});
  Bytes bytes = {1, 2, 3, 4};
  samples.copy_from_interleaved_bytes(bytes.data(), 2, Format::sfmt_s16, 1);
  EXPECT_THAT(Samples(samples, 0), ElementsAre(0.5, 0.5));
  samples.copy_to_interleaved_bytes(bytes.data(), Format::sfmt_f64, 1);
  EXPECT_THAT(bytes, ElementsAre(1, 2, 3, 4));

  testing::internal::CaptureStderr();
  // A negative count is reported on stderr and then handled as an empty area: the length becomes
  // 0.
  samples.copy_from_interleaved_bytes(bytes.data(), -3, Format::sfmt_s16_le, 1);
  EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("\"samples_read >= 0\""));
  EXPECT_EQ(samples.length_in_samples(), 0);
}

// Interpolation starts from the last sample of the previous buffer, which is 0 at first. The way
// from 0 to 3 gives 1, 2, 3, and then follows 6. The second call remembers that 6, so it runs 7,
// 8, 9 up to its own first sample.
TEST(Resampling, InterpolatesAcrossBuffers) {
  SAMPLE_BUFFER samples = Mono({3, 6});
  samples.set_resample_quality(5);
  samples.prepare_resampling(1, 2);
  samples.resample(1, 2);
  EXPECT_THAT(Samples(samples, 0), ElementsAre(1, 2, 3, 6));
  samples.set_length_in_samples(2);
  samples.buffer[0][0] = 9;
  samples.buffer[0][1] = 9;
  samples.resample(1, 2);
  EXPECT_THAT(Samples(samples, 0), ElementsAre(7, 8, 9, 9));

  // Without memory, the result begins with the buffer's own first sample, 7, instead of a value
  // led in from the one before.
  samples.resample_without_memory(2, 1);
  EXPECT_EQ(samples.length_in_samples(), 2);
  EXPECT_EQ(samples.buffer[0][0], 7);

  SAMPLE_BUFFER same = Mono({1, 2, 3});
  // Equal rates are no shortcut: the samples still pass through the interpolation and come out
  // late, as 1, 1, 2.
  same.prepare_resampling(44100, 44100);
  same.resample_with_interpolation(44100, 44100);
  EXPECT_THAT(Samples(same, 0), ElementsAre(1, 1, 2));

  SAMPLE_BUFFER hundred(100, 1);
  hundred.prepare_resampling(44100, 48000);
  hundred.resample_with_interpolation(44100, 48000);
  // 100 * 48000 / 44100 = 108.8, and the fraction is dropped.
  EXPECT_EQ(hundred.length_in_samples(), 108);
}

/// A sine that goes through the converter block by block comes out as one sine of the same pitch,
/// and the audio thread allocates nothing.
TEST(Resampling, StreamsWithoutSeams) {
  constexpr int kBlock = 256;
  constexpr double kPi = 3.14159265358979323846;
  for (auto [from, to] : {std::pair{44100, 48000}, {48000, 44100}, {44100, 96000}}) {
    SAMPLE_BUFFER samples(kBlock, 2);
    samples.prepare_resampling(from, to);
    // The lock comes after prepare_resampling, which may allocate. From here on a growing buffer
    // would write to stderr, which must be empty at the end.
    samples.set_rt_lock(true);
    testing::internal::CaptureStderr();
    std::vector<double> output;
    for (int block = 0; block < 100; ++block) {
      // The last resampling left a different length, so it is set back to 256. The sine's phase
      // counts from the first block, or the input itself would have seams.
      samples.set_length_in_samples(kBlock);
      for (int c = 0; c < 2; ++c)
        for (int i = 0; i < kBlock; ++i)
          samples.buffer[c][i] =
              static_cast<float>(0.5 * std::sin(2 * kPi * 1000 * (block * kBlock + i) / from));
      samples.resample(from, to);
      // Both channels get the same input, so a difference would mean that their converter states
      // mix.
      ASSERT_EQ(Samples(samples, 0), Samples(samples, 1));
      output.insert(output.end(), &samples.buffer[0][0],
                    &samples.buffer[0][samples.length_in_samples()]);
    }
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    // For 44100 to 48000 the total should be near 25600 * 48000 / 44100 = 27864. The 200 allow for
    // what the converter still holds back.
    EXPECT_NEAR(output.size(), 100.0 * kBlock * to / from, 200);
    // Each sample of a sine follows from the two before it.
    const double follow = 2 * std::cos(2 * kPi * 1000 / to);
    // For a step w, sin(n*w) = 2*cos(w)*sin((n-1)*w) - sin((n-2)*w), so a gap, a repeated sample
    // or a wrong pitch breaks the equation. The first 1000 samples are left out, as the converter
    // starts from silence.
    for (size_t i = 1000; i < output.size(); ++i)
      ASSERT_NEAR(output[i], follow * output[i - 1] - output[i - 2], 1e-4) << from << ", " << i;
  }
}

}  // namespace
