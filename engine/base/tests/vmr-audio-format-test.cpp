/*
 * Checks how an audio format is set, printed and changed. Texts and numbers go in through setters
 * and are compared with the printed text, the number and the frame size that come out. Later tests
 * cover refused values, which must leave the format as it was, and copying through virtual
 * setters.
 */
#include "base/vmr-audio-format.h"

#include <gtest/gtest.h>

#include "base/vmr-error.h"

namespace {

using Format = VMR_AUDIO_FORMAT;

// A text without a byte order, or just a bit count, means little endian: "16" prints as "s16_le".
// With two channels a frame takes twice the bytes of a sample, 6 for s24.
TEST(AudioFormat, TextsAndNumbersAgree) {
  const struct {
    const char* text;
    const char* printed;
    int number, bytes;
  } cases[] = {
      {"none", "none", Format::sfmt_none, 0},    {"u8", "u8", Format::sfmt_u8, 1},
      {"16", "s16_le", Format::sfmt_s16_le, 2},  {"s16_be", "s16_be", Format::sfmt_s16_be, 2},
      {"s24", "s24_le", Format::sfmt_s24_le, 3}, {"s24_be", "s24_be", Format::sfmt_s24_be, 3},
      {"32", "s32_le", Format::sfmt_s32_le, 4},  {"s32_be", "s32_be", Format::sfmt_s32_be, 4},
      {"f32", "f32_le", Format::sfmt_f32_le, 4}, {"f32_be", "f32_be", Format::sfmt_f32_be, 4},
  };
  for (const auto& [text, printed, number, bytes] : cases) {
    Format format;
    format.set_channels(2);
    format.set_sample_format_string(text);
    EXPECT_EQ(format.format_string(), printed);
    EXPECT_EQ(format.sample_format(), number) << text;
    EXPECT_EQ(format.frame_size(), 2 * bytes) << text;
  }
}

// s8 and f64_le can be held and printed, but sample_format() gives sfmt_none for them, so the
// number can't be used to restore such a format.
TEST(AudioFormat, FormatsWithoutATextHaveNoNumber) {
  Format format(2, 44100, Format::sfmt_s8, true);
  EXPECT_EQ(format.format_string(), "s8");
  EXPECT_EQ(format.sample_format(), Format::sfmt_none);
  format.set_sample_format(Format::sfmt_f64_le);
  EXPECT_EQ(format.format_string(), "f64_le");
  EXPECT_EQ(format.sample_format(), Format::sfmt_none);
}

// Each refusal throws before anything is changed, so the format is still s16_be at the end. Float
// coding is refused because the samples have 16 bits, and texts are case-sensitive.
TEST(AudioFormat, RefusalsLeaveItUnchanged) {
  Format format(2, 44100, Format::sfmt_s16_be, true);
  EXPECT_THROW(format.set_sample_format(18), VMR_ERROR);
  EXPECT_THROW(format.set_sample_format(-1), VMR_ERROR);
  EXPECT_THROW(format.set_sample_coding(Format::sc_float), VMR_ERROR);
  try {
    format.set_sample_format_string("S16_LE");
    FAIL();
  } catch (const VMR_ERROR& error) {
    EXPECT_EQ(error.message(), "Unknown sample format \"S16_LE\".");
  }
  EXPECT_EQ(format.format_string(), "s16_be");
}

// Changing the order keeps coding and size, and changing the coding keeps order and size: s32_be,
// s32_le, f32_le. Native order is expected to be little endian. A one-byte sample has no order, so
// asking for big leaves it at little.
TEST(AudioFormat, ByteOrderAndCodingChangeAlone) {
  Format format(2, 44100, Format::sfmt_s32_be, true);
  format.set_sample_endianness(Format::se_native);
  EXPECT_EQ(format.format_string(), "s32_le");
  format.set_sample_coding(Format::sc_float);
  EXPECT_EQ(format.format_string(), "f32_le");
  format.set_sample_format(Format::sfmt_u8);
  format.set_sample_endianness(Format::se_big);
  EXPECT_EQ(format.sample_endianness(), Format::se_little);
}

// Each override notes a letter and passes the call on. The result "cfri" fixes the order as
// channels, format, rate, interleaving, and shows that assignment doesn't write the fields behind
// a derived class's back.
TEST(AudioFormat, AssigningGoesThroughTheSettersOfDerivedClasses) {
  struct Watched : Format {
    void set_channels(int channels) override {
      calls += 'c';
      Format::set_channels(channels);
    }
    void set_sample_format(int number) override {
      calls += 'f';
      Format::set_sample_format(number);
    }
    void set_samples_per_second(int rate) override {
      calls += 'r';
      Format::set_samples_per_second(rate);
    }
    void set_interleaved_channels(bool interleaved) override {
      calls += 'i';
      Format::set_interleaved_channels(interleaved);
    }
    std::string calls;
  } watched;
  watched.assign_audio_format(Format(3, 48000, Format::sfmt_s24_be, false));
  EXPECT_EQ(watched.calls, "cfri");
  const Format copy = watched.get_audio_format();
  EXPECT_EQ(copy.channels(), 3);
  EXPECT_EQ(copy.samples_per_second(), 48000);
  EXPECT_EQ(copy.format_string(), "s24_be");
  EXPECT_FALSE(copy.interleaved_channels());
}

}  // namespace
