/*
 * Fills each read completely with the format's silent byte.
 */
#include "audioio/audioio-null.h"

#include <algorithm>

int NULLFILE::read_samples(unsigned char* target, int frames) {
  std::fill_n(target, static_cast<size_t>(frames) * frame_size(), silent_byte());
  return frames;
}
