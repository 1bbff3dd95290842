#pragma once

#include <cstddef>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "system/blocksettle/display.h"
#include "system/blocksettle/format.h"
#include "system/remap/device.h"

/// The device as soon as it is written to: what fails is tried again. When that fails, too, it is
/// told and counted, and the work goes on, since to stop there would lose more.
class CheckedDevice {
 public:
  CheckedDevice(Device& device, Display& display) : device_(device), display_(display) {}

  /// Zeros when it can't be read. The content belongs to a file with this inode.
  void read_block(int block, std::span<std::byte, BLOCK_SIZE> bytes, int inode);
  void write_block(int block, std::span<const std::byte, BLOCK_SIZE> bytes, int inode);
  /// `failure` is the message then.
  void write(int block, std::span<const std::byte> bytes, const std::string& failure);
  /// Returns when the device has all that was written; errors may come up only here.
  void sync();

  int errors() const { return errors_; }

 private:
  struct Written {
    std::vector<std::byte> bytes;
    std::string failure;
  };

  void fail(const std::string& message);

  Device& device_;
  Display& display_;
  int errors_ = 0;
  std::map<int, Written> unsynced_;  ///< by the first block
};
