#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

/// A device, or its image in a file. What fails throws std::system_error, with the call's name.
class Device {
 public:
  virtual ~Device() = default;
  virtual uint64_t size() const = 0;
  /// Announces that this will be read soon.
  virtual void expect(uint64_t offset, uint64_t size) = 0;
  virtual void read(uint64_t offset, std::span<std::byte> bytes) = 0;
  virtual void write(uint64_t offset, std::span<const std::byte> bytes) = 0;
  /// Returns when all that was written is safe from a power cut.
  virtual void sync() = 0;
};

class File : public Device {
 public:
  /// `purpose` is what the message says when it fails: "opening" or "creating".
  File(const char* purpose, const char* path, int flags, mode_t mode = 0);
  ~File() override;
  File(const File&) = delete;
  File& operator=(const File&) = delete;

  uint64_t size() const override;
  void expect(uint64_t offset, uint64_t size) override;
  void read(uint64_t offset, std::span<std::byte> bytes) override;
  void write(uint64_t offset, std::span<const std::byte> bytes) override;
  void sync() override;
  void truncate(uint64_t size);

  /// Bytes of a block of the file system that the file is in.
  int32_t block_size() const;
  int descriptor() const { return descriptor_; }

 private:
  const int descriptor_;
};

/// The loop devices that have the file, or the device, open.
std::vector<std::string> loop_devices(const File& file);

/// A device, or its image in a file, to be written to while nobody else has it: one that is
/// mounted, also through a loop device, or that another of these programs works on, fails with
/// EBUSY.
class OwnDevice : public File {
 public:
  explicit OwnDevice(const char* path);
};
