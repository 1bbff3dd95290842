// The engine's floats and the device's 16-bit samples.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

/// Cuts what lies beyond 32767 either way, and answers whether there was such a sample. What is no
/// number becomes silence.
inline bool encode(const float* from, int16_t* to, int size) {
  constexpr float LOUDEST = 32767;
  int clips = 0;
  for (int i = 0; i < size; ++i) clips |= !(std::abs(from[i]) <= LOUDEST);
  if (!clips) {  // nearly always, and then quicker
    for (int i = 0; i < size; ++i) to[i] = static_cast<int16_t>(from[i]);
    return false;
  }
  for (int i = 0; i < size; ++i) {
    const float sample = std::isnan(from[i]) ? 0 : from[i];
    to[i] = static_cast<int16_t>(std::clamp(sample, -LOUDEST, LOUDEST));
  }
  return true;
}

/// Takes interleaved frames apart.
inline void decode(const int16_t* frames, float* left, float* right, int count) {
  for (int i = 0; i < count; ++i) {
    left[i] = frames[2 * i];
    right[i] = frames[2 * i + 1];
  }
}
