#pragma once

#include <cstddef>
#include <span>

#include "system/blocksettle/display.h"
#include "system/blocksettle/format.h"
#include "system/remap/device.h"

/// The device as soon as it is written to: what fails is told and counted, and the work goes on,
/// since to stop there would lose more.
class CheckedDevice {
 public:
  CheckedDevice(Device& device, Display& display) : device_(device), display_(display) {}

  /// Zeros when it can't be read.
  void read_block(int block, std::span<std::byte, BLOCK_SIZE> bytes);
  void write_block(int block, std::span<const std::byte, BLOCK_SIZE> bytes);
  /// `failure` is the message then.
  void write(int block, std::span<const std::byte> bytes, const char* failure);
  /// Returns when the device has all that was written; errors may come up only here.
  void sync();

  int errors() const { return errors_; }

 private:
  void fail(const std::string& message);

  Device& device_;
  Display& display_;
  int errors_ = 0, unsynced_ = 0;
};
