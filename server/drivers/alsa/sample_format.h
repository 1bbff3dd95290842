#pragma once

#include <alsa/asoundlib.h>

#include <cstddef>

/// A way in which sound cards write samples. Both functions move `frames` samples of one channel;
/// those of the card are `stride` bytes apart.
struct SampleFormat {
  snd_pcm_format_t alsa;
  size_t bytes;
  /// Clips at full scale; what is no number becomes silence.
  void (*encode)(const float* from, char* to, size_t stride, size_t frames);
  void (*decode)(const char* from, size_t stride, float* to, size_t frames);
};

/// The best first.
extern const SampleFormat kSampleFormats[5];
