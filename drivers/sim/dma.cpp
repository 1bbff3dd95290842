/*
 * Turns the driver's scatter/gather lists into pieces and copies data between them and byte
 * buffers; both directions walk the pieces in list order, and nothing more is copied once the
 * wanted bytes are through.
 */
#include "drivers/sim/dma.h"

#include <algorithm>

namespace sim {

uint32_t get_number(std::span<const uint8_t> bytes, size_t at, size_t size) {
  uint32_t number = 0;
  // From the last byte down, so the first ends up lowest: 34 12 gives 0x1234.
  for (size_t i = size; i > 0; --i) number = number << 8 | bytes[at + i - 1];
  return number;
}

void put_number(std::span<uint8_t> bytes, size_t at, size_t size, uint32_t number) {
  for (size_t i = 0; i < size; ++i, number >>= 8) bytes[at + i] = static_cast<uint8_t>(number);
}

Bytes read_bytes(uint32_t address, size_t size) {
  Bytes bytes(size);
  if (size > 0) kern::read_memory(address, bytes.data(), size);
  return bytes;
}

std::vector<Piece> read_list(uint32_t address, uint32_t count) {
  const Bytes list = read_bytes(address, size_t{count} * 8);
  std::vector<Piece> pieces;
  for (size_t i = 0; i < list.size(); i += 8)
    pieces.push_back({get_number(list, i, 4), get_number(list, i + 4, 4)});
  return pieces;
}

uint32_t length_of(std::span<const Piece> pieces) {
  uint32_t length = 0;
  for (const Piece& piece : pieces) length += piece.length;
  return length;
}

Bytes gather(std::span<const Piece> pieces, size_t size) {
  Bytes data;
  for (const Piece& piece : pieces) {
    // Asks for no more than is still missing, so the difference can't go below zero.
    const Bytes part =
        read_bytes(piece.address, std::min<size_t>(piece.length, size - data.size()));
    data.insert(data.end(), part.begin(), part.end());
  }
  if (data.size() < size) kern::finding("a command sends %zu bytes of %zu", data.size(), size);
  // Zeros fill what is missing, so callers get exactly size bytes.
  data.resize(size);
  return data;
}

void scatter(std::span<const Piece> pieces, std::span<const uint8_t> bytes) {
  for (const Piece& piece : pieces) {
    const size_t size = std::min<size_t>(piece.length, bytes.size());
    if (size > 0) kern::write_memory(piece.address, bytes.data(), size);
    // Pieces after the last byte get size 0 and stay untouched.
    bytes = bytes.subspan(size);
  }
}

}  // namespace sim
