#include "audioio/audioio-null.h"

#include <algorithm>

int NULLFILE::read_samples(unsigned char* target, int frames) {
  std::fill_n(target, static_cast<size_t>(frames) * frame_size(), 0);
  return frames;
}
