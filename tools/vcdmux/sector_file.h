#pragma once

#include <cstdint>
#include <cstdio>
#include <initializer_list>
#include <span>
#include <vector>

/// A new file of sectors, each of which is filled from front to back. Whatever fails ends the
/// program.
class SectorFile {
 public:
  static constexpr size_t SECTOR = 2324;

  /// A file that exists is never written to: this ends the program.
  static void refuse_existing(const char* path);

  explicit SectorFile(const char* path);

  size_t free() const { return SECTOR - filled_; }
  /// Of each number the lowest eight bits.
  void add(std::initializer_list<int> bytes);
  void add(std::span<const uint8_t> bytes);
  /// A time in 1/90000 s, behind the four bits that say what it is.
  void add_time(int prefix, int64_t time);

  /// Ends this sector and begins the next. What is free becomes a packet of padding, or zeros.
  void finish_sector(bool padding);
  void close();

 private:
  void write();

  std::FILE* const file_;
  std::vector<uint8_t> buffer_;  // many sectors, since each call to the system costs time
  uint8_t* sector_;              // the present one
  size_t filled_ = 0;            // its bytes
};
