// Files that hold the device's bytes as they are.

#include "tools/tonsel/codec.h"

uint16_t device_depth(uint16_t depth) { return depth; }

size_t block_size(size_t device_block) { return device_block; }
size_t stored_size(size_t size) { return size; }

std::span<const char> encode(std::span<char> sound) { return sound; }
std::span<const char> decode(std::span<char> stored) { return stored; }
