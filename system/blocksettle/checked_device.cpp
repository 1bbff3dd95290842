/*
 * Tries each device call up to three times and keeps a copy of what was written until a sync
 * succeeds. If the sync fails, the copies are written and synced again one by one, which ties an
 * error to its block. What still fails is counted and told instead of thrown.
 */
#include "system/blocksettle/checked_device.h"

#include <algorithm>
#include <system_error>
#include <utility>

namespace {

constexpr size_t MOST_UNSYNCED = 500;  // blocks
constexpr int ATTEMPTS = 3;

// Only a std::system_error leads to another attempt; other exceptions pass through.
template <typename Action>
bool succeeds(const Action& action) {
  for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
    try {
      action();
      return true;
    } catch (const std::system_error&) {
    }
  }
  return false;
}

}  // namespace

void CheckedDevice::read_block(int block, std::span<std::byte, BLOCK_SIZE> bytes, int inode) {
  if (succeeds([&] { device_.read(uint64_t{BLOCK_SIZE} * block, bytes); })) return;
  std::ranges::fill(bytes, std::byte{0});
  fail(text_of("Read error: bad block %d in read_block, inode %d", block, inode));
}

void CheckedDevice::write_block(int block, std::span<const std::byte, BLOCK_SIZE> bytes,
                                int inode) {
  write(block, bytes, text_of("Write error: bad block %d in write_block, inode %d", block, inode));
  // The 501st entry brings on a sync, which bounds the memory that the copies take.
  if (unsynced_.size() > MOST_UNSYNCED) sync();
}

void CheckedDevice::write(int block, std::span<const std::byte> bytes, const std::string& failure) {
  if (succeeds([&] { device_.write(uint64_t{BLOCK_SIZE} * block, bytes); })) {
    unsynced_[block] = {{bytes.begin(), bytes.end()}, failure};
  } else {
    // An older copy must go, or a later failed sync could write outdated content here.
    unsynced_.erase(block);
    fail(failure);
  }
}

void CheckedDevice::sync() {
  const auto written = std::exchange(unsynced_, {});
  try {
    device_.sync();
    return;
  } catch (const std::system_error&) {
  }
  // Any of them may be lost. Which ones can't be written shows one by one.
  for (const auto& [block, content] : written) {
    if (!succeeds([&] {
          device_.write(uint64_t{BLOCK_SIZE} * block, content.bytes);
          device_.sync();
        }))
      fail(content.failure);
  }
}

void CheckedDevice::fail(const std::string& message) {
  ++errors_;
  display_.warn(message);
}
