// How devices reach what lies in the driver's memory.
#pragma once

#include <span>

#include "drivers/sim/disk.h"

namespace sim {

/// Numbers in devices' records have their lowest byte first.
uint32_t get_number(std::span<const uint8_t> bytes, size_t at, size_t size);
void put_number(std::span<uint8_t> bytes, size_t at, size_t size, uint32_t number);

/// Memory at a bus address. What isn't mapped is a finding, and reads as zeros.
Bytes read_bytes(uint32_t address, size_t size);

/// A part of a command's data.
struct Piece {
  uint32_t address, length;
};
/// A scatter/gather list with 4 bytes for each of both.
std::vector<Piece> read_list(uint32_t address, uint32_t count);
uint32_t length_of(std::span<const Piece> pieces);

/// The first bytes of the data. It is a finding when there are fewer.
Bytes gather(std::span<const Piece> pieces, size_t size);
/// As many as there is room for.
void scatter(std::span<const Piece> pieces, std::span<const uint8_t> bytes);

}  // namespace sim
