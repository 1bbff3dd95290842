#pragma once

#include <algorithm>
#include <cstring>
#include <numeric>
#include <random>
#include <span>
#include <vector>

#include "system/remap/format.h"

/// Fills a device with an image that lies all over it in pieces of so many blocks, ready for
/// Overlayer, and `image` with what the device is to become. `mapped` is the share of pieces that
/// aren't holes.
inline void MakeLayout(std::mt19937& random, int32_t bsize, int32_t piece, double mapped,
                       std::span<char> device, std::span<char> image) {
  const auto nblocks = static_cast<int32_t>(device.size() / bsize);
  const size_t words = bsize / 4;
  for (size_t i = 0; i + 4 <= device.size(); i += 4) {  // what else is on it
    const uint32_t junk = random();
    std::memcpy(&device[i], &junk, 4);
  }
  std::fill(image.begin(), image.end(), 0);
  const size_t rest = size_t(nblocks) * bsize;
  std::copy(device.begin() + rest, device.end(), image.begin() + rest);

  std::vector<int32_t> pieces((nblocks + piece - 1) / piece), free;
  std::iota(pieces.begin(), pieces.end(), 0);
  std::shuffle(pieces.begin(), pieces.end(), random);
  for (const int32_t number : pieces) {
    for (int32_t block = (number + 1) * piece - 1; block >= number * piece; --block) {
      if (block > 0 && block < nblocks) free.push_back(block);
    }
  }
  const auto take = [&] {
    const int32_t block = free.back();
    free.pop_back();
    return block;
  };

  Superblock super = {};
  super.magic = REMAP_MAGIC;
  super.bsize = bsize;
  super.nblocks = nblocks;
  std::vector<std::vector<int32_t>> index = {{0}};
  size_t header = 0;  // of the chunk that goes on
  bool is_hole = false;
  for (int32_t logical = 0; logical < nblocks; ++logical) {
    if (logical % piece == 0) is_hole = random() >= mapped * 4294967296.0;
    if (is_hole || free.size() <= index.size() + 1) {
      header = 0;
      continue;
    }
    const int32_t place = take();
    std::memcpy(&image[size_t(logical) * bsize], &device[size_t(place) * bsize], bsize);
    if (logical == 0) {
      super.block0 = place;
      continue;
    }
    if (index.back().size() + (header ? 1 : 3) > words) {
      index.push_back({0});
      header = 0;
    }
    std::vector<int32_t>& block = index.back();
    if (!header) {
      header = block.size();
      block.insert(block.end(), {logical, 0});
    }
    block.push_back(place);
    ++block[header + 1];
  }
  int32_t next = NO_BLOCK;
  for (auto block = index.rbegin(); block != index.rend(); ++block) {
    block->resize(words);
    block->front() = next;
    next = take();
    std::memcpy(&device[size_t(next) * bsize], block->data(), bsize);
  }
  super.indexhead = super.nextgroup = next;
  std::memcpy(device.data(), &super, SEED_SIZE);
}
