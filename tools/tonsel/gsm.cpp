// Files with GSM 06.10 frames of 33 bytes, each for 160 samples of 16 bits.

#include <gsm.h>

#include <algorithm>
#include <array>
#include <memory>

#include "tools/tonsel/codec.h"

namespace {

struct Freer {
  void operator()(gsm coder) const { gsm_destroy(coder); }
};
const std::unique_ptr<gsm_state, Freer> coder(gsm_create());

std::array<gsm_signal, 160> samples;
gsm_frame frame;

}  // namespace

uint16_t device_depth(uint16_t) { return 16; }

size_t block_size(size_t) { return sizeof samples; }
size_t stored_size(size_t) { return sizeof frame; }

std::span<const char> encode(std::span<char> sound) {
  samples = {};  // a short last block ends in silence
  std::ranges::copy(sound, reinterpret_cast<char*>(samples.data()));
  gsm_encode(coder.get(), samples.data(), frame);
  return {reinterpret_cast<const char*>(frame), sizeof frame};
}

std::span<const char> decode(std::span<char> stored) {
  if (stored.size() < sizeof frame) return {};
  std::ranges::copy(stored, reinterpret_cast<char*>(frame));
  // A damaged frame is silent.
  if (gsm_decode(coder.get(), frame, samples.data()) < 0) samples = {};
  return {reinterpret_cast<const char*>(samples.data()), sizeof samples};
}
