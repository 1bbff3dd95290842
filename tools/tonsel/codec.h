// How the sound lies in the file. Each program has one of raw.cpp and gsm.cpp.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

/// The depth that the device needs for a file of this depth.
uint16_t device_depth(uint16_t depth);

/// The sound is handled in blocks of so many bytes, at most, given the device's own block.
size_t block_size(size_t device_block);
/// Bytes in the file for so many bytes of sound, a block or less.
size_t stored_size(size_t size);

/// The span may lie in `sound`, or holds until the next call.
std::span<const char> encode(std::span<char> sound);
/// The same the other way round; empty when too little was stored.
std::span<const char> decode(std::span<char> stored);
