#include "base/vmr-fileio-mmap.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

VMR_FILE_IO_MMAP::~VMR_FILE_IO_MMAP() { close(); }

void VMR_FILE_IO_MMAP::open_path(const std::string& file_name, const std::string& mode) {
  close();
  file_name_ = file_name;
  ready_ = at_end_ = false;
  position_ = length_ = 0;
  const bool read_only = mode == "rb";
  // A shared mapping needs a file that is open for reading, also when it is only written.
  fd_ = open(file_name.c_str(), (read_only ? O_RDONLY : O_RDWR) | O_CLOEXEC);
  if (fd_ < 0) return;
  const int64_t size = length();
  void* map =
      mmap(nullptr, size, read_only ? PROT_READ : PROT_READ | PROT_WRITE, MAP_SHARED, fd_, 0);
  if (map == MAP_FAILED) {
    close();
    return;
  }
  map_ = static_cast<char*>(map);
  length_ = size;
  ready_ = true;
  mode_ = mode;
}

void VMR_FILE_IO_MMAP::close() {
  if (map_ != nullptr) munmap(map_, length_);
  if (fd_ >= 0) ::close(fd_);
  map_ = nullptr;
  fd_ = -1;
  length_ = 0;
  ready_ = false;
  mode_.clear();
}

int64_t VMR_FILE_IO_MMAP::begin_transfer(int64_t bytes) {
  last_transfer_ = ready_ ? std::min(bytes, length_ - position_) : 0;
  if (!ready_) at_end_ = true;
  return last_transfer_;
}

void VMR_FILE_IO_MMAP::read_bytes(void* target, int64_t bytes) {
  if (begin_transfer(bytes) == 0) return;
  std::memcpy(target, map_ + position_, last_transfer_);
  set_position_internal(position_ + last_transfer_);
}

void VMR_FILE_IO_MMAP::write_bytes(const void* source, int64_t bytes) {
  if (begin_transfer(bytes) == 0) return;
  std::memcpy(map_ + position_, source, last_transfer_);
  set_position_internal(position_ + last_transfer_);
}

int64_t VMR_FILE_IO_MMAP::length() const {
  struct stat file;
  return fd_ >= 0 && fstat(fd_, &file) == 0 ? file.st_size : 0;
}

void VMR_FILE_IO_MMAP::set_position_internal(int64_t position) {
  position_ = std::clamp<int64_t>(position, 0, length_);
  ready_ = position_ < length_;
  at_end_ = !ready_;
}
