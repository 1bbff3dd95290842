/*
 * Gathers sectors in memory and writes 64 of them at a time. Callers add headers and content to
 * the present sector, no more than `free()` bytes since `add` doesn't check, and end it with
 * `finish_sector`. `close` writes the finished sectors that are left; it must come last and leaves
 * out a sector that isn't finished.
 */
#include "tools/vcdmux/sector_file.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "tools/common/program.h"

void SectorFile::refuse_existing(const char* path) {
  struct stat status;
  if (lstat(path, &status) != 0) return;
  fail(
      "Output file %s already exists - will not delete it!\n"
      "Please delete file by hand and start again\n",
      path);
}

// The `x` makes `fopen` fail when the file exists, even if it appeared after the caller's own
// check.
SectorFile::SectorFile(const char* path)
    : file_(std::fopen(path, "wbx")), buffer_(64 * SECTOR), sector_(buffer_.data()) {
  if (!file_) {
    // `lstat` may change `errno`, which `%m` prints.
    const int error = errno;
    refuse_existing(path);
    errno = error;
    fail("Open output file: %m\n");
  }
  std::setvbuf(file_, nullptr, _IONBF, 0);
}

void SectorFile::add(std::initializer_list<int> bytes) {
  std::copy(bytes.begin(), bytes.end(), sector_ + filled_);
  filled_ += bytes.size();
}

void SectorFile::add(std::span<const uint8_t> bytes) {
  std::copy(bytes.begin(), bytes.end(), sector_ + filled_);
  filled_ += bytes.size();
}

// The 33 bits go in groups of 3, 15 and 15, each with a 1 behind it: 36000 with prefix 2 becomes
// 21 00 03 19 41.
void SectorFile::add_time(int prefix, int64_t time) {
  const auto high = static_cast<int>(time >> 30 & 7), low = static_cast<int>(time & 0x3fffffff);
  add({prefix << 4 | high << 1 | 1, low >> 22, low >> 15 << 1 | 1, low >> 7, low << 1 | 1});
}

void SectorFile::finish_sector(bool padding) {
  constexpr size_t HEADERS = 18;  // the pack's, and the packet's with its length at the end
  // A sector with nothing but a pack header has no packet whose length could be set.
  if (filled_ > HEADERS) {
    const size_t length = filled_ - HEADERS;
    sector_[16] = length >> 8;
    sector_[17] = length;
  }
  if (padding) {
    const int length = free() - 6;
    add({0, 0, 1, 0xbe, length >> 8, length, 0x0f});
    std::fill_n(sector_ + filled_, free(), 0xff);
  } else {
    std::fill_n(sector_ + filled_, free(), 0);
  }
  filled_ = 0;
  sector_ += SECTOR;
  if (sector_ == buffer_.data() + buffer_.size()) write();
}

void SectorFile::write() {
  const size_t size = sector_ - buffer_.data();
  if (std::fwrite(buffer_.data(), 1, size, file_) != size) fail("Can not write to output file\n");
  sector_ = buffer_.data();
}

void SectorFile::close() {
  write();
  if (std::fclose(file_) != 0) fail("Can not write to output file\n");
}
