// Words that all of the looper's core uses.
#pragma once

#include <algorithm>
#include <cstdint>

using nframes_t = uint32_t;
using sample_t = float;

/// The length of every fade; a period may be shorter, then so is the fade.
constexpr nframes_t kFadeFrames = 64;

/// Any volume that somebody sets or that has grown. Sums of what is louder could become infinite,
/// and from there no fader leads back.
inline float LimitVolume(float vol) { return vol > 0 ? std::min(vol, 100.0f) : 0; }

/// The volume a period later, when it goes up or down by that factor. It also rises from 0.
inline float SlideVolume(float vol, float factor) {
  return LimitVolume(factor * (factor > 1 ? std::max(vol, 0.01f) : vol));
}
