#include "base/vmr-fileio-mmap.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "basics/signal_guard.h"

namespace {

/// What another program has cut off a file is still in the mapping, but whoever touches it gets a
/// signal. That ends the copy: the answer is whether it is whole.
bool CopyMapped(void* to, const void* from, int64_t bytes) {
  static const SignalGuard<SIGBUS> guard;
  return guard.Run([&] { std::memcpy(to, from, bytes); });
}

}  // namespace

VMR_FILE_IO_MMAP::~VMR_FILE_IO_MMAP() { close(); }

void VMR_FILE_IO_MMAP::open_path(const std::string& file_name, const std::string& mode) {
  close();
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

int64_t VMR_FILE_IO_MMAP::available(int64_t bytes) {
  last_transfer_ = 0;
  if (!ready_) at_end_ = true;
  return ready_ ? std::min(bytes, length_ - position_) : 0;
}

void VMR_FILE_IO_MMAP::move_bytes(void* to, const void* from, int64_t bytes) {
  if (bytes == 0) return;
  const bool is_whole = CopyMapped(to, from, bytes);
  if (!is_whole) {
    bytes = std::clamp<int64_t>(length() - position_, 0, bytes);
    if (!CopyMapped(to, from, bytes)) bytes = 0;
  }
  last_transfer_ = bytes;
  set_position_internal(position_ + bytes);
  if (is_whole) return;
  ready_ = false;
  at_end_ = true;
}

void VMR_FILE_IO_MMAP::read_bytes(void* target, int64_t bytes) {
  move_bytes(target, map_ + position_, available(bytes));
}

void VMR_FILE_IO_MMAP::write_bytes(const void* source, int64_t bytes) {
  move_bytes(map_ + position_, source, available(bytes));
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
