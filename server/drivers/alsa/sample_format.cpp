/*
 * Converts one channel between floats, with full scale at 1, and the layouts in kSampleFormats,
 * whose function pointers are filled from the codecs here. Integers are first scaled to 32 bits,
 * then cut to their width, so one template serves them all.
 */
#include "drivers/alsa/sample_format.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace {

constexpr float kFullScale = 2147483648.0f;

float Clip(float sample, float lowest, float highest) {
  // Only NaN differs from itself. std::clamp would let it through, and its cast to an integer is
  // undefined.
  return sample == sample ? std::clamp(sample, lowest, highest) : 0.0f;
}

/// Integers of so many bits, in the lower bytes of so many. They pass through 32 bits.
template <int BITS, size_t BYTES>
struct Integer {
  static constexpr int kUnused = 32 - BITS;
  // The highest value whose rounding stays in range.
  static constexpr float kTop =
      kFullScale - (BITS == 32 ? 128.0f : static_cast<float>(1u << kUnused));

  static void Encode(const float* from, char* to, size_t stride, size_t frames) {
    for (size_t i = 0; i < frames; i++) {
      int32_t value = static_cast<int32_t>(Clip(from[i] * kFullScale, -kFullScale, kTop));
      if constexpr (kUnused > 0) {
        // Adds half a step, so that the shift rounds. For 16 bits kTop is 32767 * 65536, and 32768
        // more still gives 32767.
        value = (value + (1 << (kUnused - 1))) >> kUnused;
      }
      memcpy(to + i * stride, &value, BYTES);
    }
  }

  static void Decode(const char* from, size_t stride, float* to, size_t frames) {
    for (size_t i = 0; i < frames; i++) {
      uint32_t value = 0;
      memcpy(&value, from + i * stride, BYTES);
      // Shifting up drops the unused bits and brings the sign to the top: 0xC000 in 16 bits
      // becomes 0xC0000000, which is -0.5.
      to[i] = static_cast<float>(static_cast<int32_t>(value << kUnused)) / kFullScale;
    }
  }
};

struct Float {
  static void Encode(const float* from, char* to, size_t stride, size_t frames) {
    for (size_t i = 0; i < frames; i++) {
      const float value = Clip(from[i], -1, 1);
      memcpy(to + i * stride, &value, sizeof value);
    }
  }
  static void Decode(const char* from, size_t stride, float* to, size_t frames) {
    for (size_t i = 0; i < frames; i++) {
      memcpy(to + i, from + i * stride, sizeof *to);
    }
  }
};

template <class Codec>
constexpr SampleFormat Format(snd_pcm_format_t alsa, size_t bytes) {
  return {alsa, bytes, Codec::Encode, Codec::Decode};
}

}  // namespace

const SampleFormat kSampleFormats[5] = {Format<Integer<32, 4>>(SND_PCM_FORMAT_S32_LE, 4),
                                        Format<Float>(SND_PCM_FORMAT_FLOAT_LE, 4),
                                        Format<Integer<24, 4>>(SND_PCM_FORMAT_S24_LE, 4),
                                        Format<Integer<24, 3>>(SND_PCM_FORMAT_S24_3LE, 3),
                                        Format<Integer<16, 2>>(SND_PCM_FORMAT_S16_LE, 2)};
