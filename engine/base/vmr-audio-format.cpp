/*
 * Converts a sample format between its number, its text and the coding, size and byte order that
 * an object stores. Changes to these three fields go through set_sample_format(), which copies a
 * row of kFormats. The setters for a text, a coding or a byte order first build or look up a text,
 * so they accept just what kTexts lists.
 */
#include "base/vmr-audio-format.h"

#include <array>
#include <string_view>

#include "base/dbc.h"
#include "base/vmr-error.h"

namespace {

constexpr char kUnit[] = "vmr-audio-format";

// A row of kFormats. The rows must keep the order of the sfmt_ numbers, because
// set_sample_format() uses the number as index: sfmt_s16_le is 4, and row 4 says signed, 2 bytes,
// little-endian.
struct SampleFormat {
  int coding, bytes, endianness;
};

using F = VMR_AUDIO_FORMAT;

/// By sample-format number.
constexpr std::array<SampleFormat, F::sfmt_f64_be + 1> kFormats = {{
    {F::sc_unsigned, 0, F::se_little},  // none
    {F::sc_unsigned, 1, F::se_little},  // u8
    {F::sc_signed, 1, F::se_little},    // s8
    {F::sc_signed, 2, F::se_little},    // s16
    {F::sc_signed, 2, F::se_little},
    {F::sc_signed, 2, F::se_big},
    {F::sc_signed, 3, F::se_little},  // s24
    {F::sc_signed, 3, F::se_little},
    {F::sc_signed, 3, F::se_big},
    {F::sc_signed, 4, F::se_little},  // s32
    {F::sc_signed, 4, F::se_little},
    {F::sc_signed, 4, F::se_big},
    {F::sc_float, 4, F::se_little},  // f32
    {F::sc_float, 4, F::se_little},
    {F::sc_float, 4, F::se_big},
    {F::sc_float, 8, F::se_little},  // f64
    {F::sc_float, 8, F::se_little},
    {F::sc_float, 8, F::se_big},
}};

struct FormatText {
  std::string_view text;
  int number;
};

// Texts with a byte order must match what format_string() builds, or the setters that go through
// it would throw. Of the bare sizes, "8" is unsigned and the others are signed.
constexpr FormatText kTexts[] = {
    {"none", F::sfmt_none},     {"u8", F::sfmt_u8},         {"s16", F::sfmt_s16},
    {"s16_le", F::sfmt_s16_le}, {"s16_be", F::sfmt_s16_be}, {"s24", F::sfmt_s24},
    {"s24_le", F::sfmt_s24_le}, {"s24_be", F::sfmt_s24_be}, {"s32", F::sfmt_s32},
    {"s32_le", F::sfmt_s32_le}, {"s32_be", F::sfmt_s32_be}, {"f32", F::sfmt_f32},
    {"f32_le", F::sfmt_f32_le}, {"f32_be", F::sfmt_f32_be}, {"8", F::sfmt_u8},
    {"16", F::sfmt_s16},        {"24", F::sfmt_s24},        {"32", F::sfmt_s32},
};

/// -1 for a text that names no format.
int FindFormat(std::string_view text) {
  for (const FormatText& known : kTexts)
    if (known.text == text) return known.number;
  return -1;
}

}  // namespace

VMR_AUDIO_FORMAT::VMR_AUDIO_FORMAT(int channels, int rate, int sample_format, bool interleaved)
    : VMR_SAMPLERATE_AWARE(rate), interleaved_(interleaved), channels_(channels) {
  // A virtual call in a constructor wouldn't reach a derived class anyway; the qualified name
  // makes that plain.
  VMR_AUDIO_FORMAT::set_sample_format(sample_format);
}

void VMR_AUDIO_FORMAT::set_sample_format(int number) {
  if (number < 0 || number >= static_cast<int>(kFormats.size()))
    throw VMR_ERROR("VMR_AUDIO_FORMAT", "Audio format not supported!", 1);
  coding_ = kFormats[number].coding;
  bytes_ = kFormats[number].bytes;
  se_rep = kFormats[number].endianness;
}

// Signed, 2 bytes and big-endian give "s16_be". A single byte has no order to name, so it gets no
// suffix.
std::string VMR_AUDIO_FORMAT::format_string(int coding, int bytes, int se_rep) {
  if (bytes == 0) return "none";
  DBC_CHECK(se_rep == se_big || se_rep == se_little, "se_rep == se_big || se_rep == se_little");
  std::string text = coding == sc_unsigned ? "u" : coding == sc_float ? "f" : "s";
  text += std::to_string(bytes * 8);
  if (bytes > 1) text += se_rep == se_little ? "_le" : "_be";
  return text;
}

/// Asked in each period: works without texts.
int VMR_AUDIO_FORMAT::sample_format() const {
  // Only numbers with an explicit order are tried, plus u8. The rows of s16 and s16_le are equal,
  // so an object set to sfmt_s16 answers sfmt_s16_le.
  for (const int number : {sfmt_s16_le, sfmt_s16_be, sfmt_u8, sfmt_s24_le, sfmt_s24_be, sfmt_s32_le,
                           sfmt_s32_be, sfmt_f32_le, sfmt_f32_be}) {
    const SampleFormat& format = kFormats[number];
    if (format.coding == coding_ && format.bytes == bytes_ && format.endianness == se_rep)
      return number;
  }
  return sfmt_none;
}

int VMR_AUDIO_FORMAT::parse_sample_format(const std::string& text) {
  const int number = FindFormat(text);
  if (number < 0) throw VMR_ERROR("VMR_AUDIO_FORMAT", "Unknown sample format \"" + text + "\".", 1);
  return number;
}

void VMR_AUDIO_FORMAT::set_sample_format_string(const std::string& text) {
  set_sample_format(parse_sample_format(text));
}

void VMR_AUDIO_FORMAT::set_sample_coding(int coding) {
  // Going through the text refuses combinations that don't exist: s32_le changed to float becomes
  // "f32_le", but s16_le changed to unsigned becomes "u16_le", which is unknown and throws.
  set_sample_format_string(format_string(coding, bytes_, se_rep));
}

void VMR_AUDIO_FORMAT::set_sample_endianness(int endianness) {
  // Must come first, since format_string() accepts only big or little. For u8 the order has no
  // effect: the text stays "u8" and its row says little-endian.
  if (endianness == se_native) endianness = se_little;
  set_sample_format_string(format_string(coding_, bytes_, endianness));
}

void VMR_AUDIO_FORMAT::assign_audio_format(const VMR_AUDIO_FORMAT& format) {
  set_channels(format.channels());
  set_sample_format(format.sample_format());
  set_samples_per_second(format.samples_per_second());
  set_interleaved_channels(format.interleaved_channels());
}

VMR_AUDIO_FORMAT VMR_AUDIO_FORMAT::get_audio_format() const {
  return {channels_, samples_per_second(), sample_format(), interleaved_};
}
