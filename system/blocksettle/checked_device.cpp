#include "system/blocksettle/checked_device.h"

#include <algorithm>
#include <system_error>

namespace {

constexpr int MOST_UNSYNCED = 500;  // blocks

}  // namespace

void CheckedDevice::read_block(int block, std::span<std::byte, BLOCK_SIZE> bytes) try {
  device_.read(uint64_t{BLOCK_SIZE} * block, bytes);
} catch (const std::system_error&) {
  std::ranges::fill(bytes, std::byte{0});
  fail(text_of("Read error: bad block %d in read_block", block));
}

void CheckedDevice::write_block(int block, std::span<const std::byte, BLOCK_SIZE> bytes) {
  write(block, bytes, "Write error: bad block in write_block.");
  if (++unsynced_ > MOST_UNSYNCED) sync();
}

void CheckedDevice::write(int block, std::span<const std::byte> bytes, const char* failure) try {
  device_.write(uint64_t{BLOCK_SIZE} * block, bytes);
} catch (const std::system_error&) {
  fail(failure);
}

void CheckedDevice::sync() try {
  unsynced_ = 0;
  device_.sync();
} catch (const std::system_error&) {
  fail("Write error: bad block in write_block.");
}

void CheckedDevice::fail(const std::string& message) {
  ++errors_;
  display_.warn(message);
}
