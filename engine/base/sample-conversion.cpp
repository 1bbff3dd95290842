#include "base/sample-conversion.h"

#include <emmintrin.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "base/vmr-audio-format.h"

namespace {

// Negative samples are scaled by 2^(n-1) and positive ones by one less, so that -1 and 1 are the
// outermost codes. The positive ones get a little more before the fraction is cut, or a code could
// come out one lower than it went in.
constexpr double kRoundingRoom = 1.0 / 256;

struct U8 {
  using Code = uint8_t;
  static constexpr int kBytes = 1;

  // Two codes mean silence. The lower one is the negative zero, so both survive a copy.
  static float Decode(Code code) {
    return code > 127 ? static_cast<float>(code - 128) * (1.0f / 127)
                      : static_cast<float>(127 - code) * (-1.0f / 127);
  }
  static Code Encode(float x) {
    if (std::signbit(x)) return std::min(static_cast<int>(x * 128.0 + 128), 127);
    return static_cast<int>(x * 127.0 + 128 + kRoundingRoom);
  }
};

struct S16 {
  using Code = uint16_t;
  static constexpr int kBytes = 2;

  static float Decode(Code code) {
    const auto m = static_cast<int16_t>(code);
    return static_cast<float>(m) * (m < 0 ? 1.0f / 32768 : 1.0f / 32767);
  }
  // In integers with 15 more bits, which takes a third of the time that doubles take.
  static Code Encode(float x) {
    constexpr int32_t kOne = 1 << 15, kRoom = kOne * kRoundingRoom;
    const auto scaled = static_cast<int32_t>(x * 0x1p30f);
    return static_cast<Code>((scaled + (scaled < 0 ? kOne - 1 : kRoom - (scaled >> 15))) >> 15);
  }
};

struct S32 {
  using Code = uint32_t;
  static constexpr int kBytes = 4;

  static float Decode(Code code) {
    return static_cast<float>(static_cast<int32_t>(code)) * (1.0f / 2147483648.0f);
  }
  static Code Encode(float x) {
    const double scaled = x * 2147483648.0;
    return static_cast<int32_t>(scaled < 2147483647.0 ? scaled : 2147483647.0);
  }
};

/// The upper three bytes of S32.
struct S24 {
  using Code = uint32_t;
  static constexpr int kBytes = 3;

  static float Decode(Code code) { return S32::Decode(code << 8); }
  static Code Encode(float x) { return S32::Encode(x) >> 8; }
};

struct F32 {
  using Code = uint32_t;
  static constexpr int kBytes = 4;

  static float Decode(Code code) { return finite_sample(std::bit_cast<float>(code)); }
  static Code Encode(float x) { return std::bit_cast<Code>(x); }
};

/// To or from the big-endian order.
template <typename Format, bool big>
typename Format::Code Reorder(typename Format::Code code) {
  if constexpr (!big || Format::kBytes == 1) return code;
  if constexpr (Format::kBytes == 2) return __builtin_bswap16(code);
  return __builtin_bswap32(code) >> (32 - 8 * Format::kBytes);
}

// Moving the bytes and the arithmetic are loops of their own, so that the second one can use
// vectors.
constexpr long kBlock = 256;

template <typename Format, bool big, typename Stride>
void DecodeBlocks(const unsigned char* source, Stride stride, float* target, long count) {
  typename Format::Code codes[kBlock] = {};
  for (; count > 0; count -= kBlock, target += kBlock) {
    const long n = std::min(count, kBlock);
    for (long i = 0; i < n; ++i)
      std::memcpy(&codes[i], source + i * stride * Format::kBytes, Format::kBytes);
    for (long i = 0; i < n; ++i) target[i] = Format::Decode(Reorder<Format, big>(codes[i]));
    source += n * stride * Format::kBytes;
  }
}

/// clip_sample() for many: the compiler doesn't find these instructions.
void Clip(const float* source, float* target, long count) {
  long i = 0;
  for (; i + 4 <= count; i += 4) {
    const __m128 raised = _mm_max_ps(_mm_loadu_ps(source + i), _mm_set1_ps(-1));
    _mm_storeu_ps(target + i, _mm_min_ps(raised, _mm_set1_ps(1)));
  }
  for (; i < count; ++i) target[i] = clip_sample(source[i]);
}

template <typename Format, bool big, typename Stride>
void EncodeBlocks(const float* source, unsigned char* target, Stride stride, long count) {
  float clipped[kBlock];
  typename Format::Code codes[kBlock];
  for (; count > 0; count -= kBlock, source += kBlock) {
    const long n = std::min(count, kBlock);
    Clip(source, clipped, n);
    for (long i = 0; i < n; ++i) codes[i] = Reorder<Format, big>(Format::Encode(clipped[i]));
    for (long i = 0; i < n; ++i)
      std::memcpy(target + i * stride * Format::kBytes, &codes[i], Format::kBytes);
    target += n * stride * Format::kBytes;
  }
}

/// Stereo's stride is known to the compiler, which makes its loops much faster.
using Stereo = std::integral_constant<long, 2>;

template <typename Format, bool big>
void Decode(const unsigned char* source, long stride, float* target, long count) {
  if (stride == 2)
    DecodeBlocks<Format, big>(source, Stereo(), target, count);
  else
    DecodeBlocks<Format, big>(source, stride, target, count);
}

template <typename Format, bool big>
void Encode(const float* source, unsigned char* target, long stride, long count) {
  if (stride == 2)
    EncodeBlocks<Format, big>(source, target, Stereo(), count);
  else
    EncodeBlocks<Format, big>(source, target, stride, count);
}

template <typename Format, bool big>
constexpr SAMPLE_CONVERTER kConverter = {Format::kBytes, Decode<Format, big>, Encode<Format, big>};

}  // namespace

const SAMPLE_CONVERTER* find_sample_converter(int sample_format) {
  switch (sample_format) {
    case VMR_AUDIO_FORMAT::sfmt_u8:
      return &kConverter<U8, false>;
    case VMR_AUDIO_FORMAT::sfmt_s16_le:
      return &kConverter<S16, false>;
    case VMR_AUDIO_FORMAT::sfmt_s16_be:
      return &kConverter<S16, true>;
    case VMR_AUDIO_FORMAT::sfmt_s24_le:
      return &kConverter<S24, false>;
    case VMR_AUDIO_FORMAT::sfmt_s24_be:
      return &kConverter<S24, true>;
    case VMR_AUDIO_FORMAT::sfmt_s32_le:
      return &kConverter<S32, false>;
    case VMR_AUDIO_FORMAT::sfmt_s32_be:
      return &kConverter<S32, true>;
    case VMR_AUDIO_FORMAT::sfmt_f32_le:
      return &kConverter<F32, false>;
    case VMR_AUDIO_FORMAT::sfmt_f32_be:
      return &kConverter<F32, true>;
    default:
      return nullptr;
  }
}
