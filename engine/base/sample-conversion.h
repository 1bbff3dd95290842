#pragma once

#include <bit>
#include <cstdint>

/// Converts between float samples and the bytes of one sample format. The byte area holds the
/// samples `stride` samples apart: 1 for a channel of its own, the channel count when channels are
/// interleaved.
struct SAMPLE_CONVERTER {
  int bytes_per_sample;
  /// Every sample is finite: see finite_sample().
  void (*decode)(const unsigned char* source, long stride, float* target, long count);
  /// Clips to -1..1; a sample that is not a number becomes -1.
  void (*encode)(const float* source, unsigned char* target, long stride, long count);
};

/// For a format of VMR_AUDIO_FORMAT; nullptr when there is none. The formats are those with an
/// explicit byte order, without s8 and f64.
const SAMPLE_CONVERTER* find_sample_converter(int sample_format);

/// The sample within -1..1; -1 when it is not a number.
inline float clip_sample(float sample) {
  sample = sample > 1.0f ? 1.0f : sample;
  return sample >= -1.0f ? sample : -1.0f;
}

/// The sample as it may come in: 0 for what a filter would never get rid of. That is infinite, not
/// a number, or beyond 2^64, which no file means and from where a filter soon gets to infinity.
inline float finite_sample(float sample) {
  constexpr int32_t kLimit = std::bit_cast<int32_t>(0x1p64f);
  return (std::bit_cast<int32_t>(sample) & 0x7FFFFFFF) > kLimit ? 0.0f : sample;
}
