#include "base/vmr-fileio-stream.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/vmr-logger.h"

namespace {

void Log(int level, const std::string& text) {
  VMR_LOGGER::instance().log_message(level, "vmr-fileio-stream.cpp", text);
}

/// One period of audio is about as long as a stream's usual buffer; this holds many.
constexpr size_t kBufferSize = 1 << 16;

}  // namespace

VMR_FILE_IO_STREAM::~VMR_FILE_IO_STREAM() { close(); }

void VMR_FILE_IO_STREAM::open_path(const std::string& file_name, const std::string& mode) {
  close();
  file_name_ = file_name;
  standard_ = close_failed_ = false;
  position_ = 0;
  // "e": programs that are started meanwhile don't inherit the file.
  stream_ = std::fopen(file_name.c_str(), (mode + "e").c_str());
  if (stream_ == nullptr) return;
  buffer_.resize(kBufferSize);
  std::setvbuf(stream_, buffer_.data(), _IOFBF, buffer_.size());
  mode_ = mode;
}

void VMR_FILE_IO_STREAM::use_standard(FILE* stream, const char* mode) {
  close();
  stream_ = stream;
  mode_ = mode;
  standard_ = true;
  close_failed_ = false;
  position_ = 0;
}

void VMR_FILE_IO_STREAM::close() {
  if (stream_ == nullptr) return;
  const bool had_error = std::ferror(stream_) != 0;
  int result = 0;
  if (!standard_)
    result = std::fclose(stream_);
  else if (mode_ == "wb")
    result = std::fflush(stream_);
  close_failed_ = had_error || result != 0;
  if (close_failed_ && mode_ != "rb")
    Log(VMR_LOGGER::ERROR, "Unable to write all of " + (standard_ ? "a stream" : file_name_) +
                               (result != 0 ? std::string(": ") + std::strerror(errno) : "") + ".");
  stream_ = nullptr;
  mode_.clear();
}

void VMR_FILE_IO_STREAM::read_bytes(void* target, int64_t bytes) {
  last_transfer_ = is_ready() ? std::fread(target, 1, bytes, stream_) : 0;
  position_ += last_transfer_;
}

void VMR_FILE_IO_STREAM::write_bytes(const void* source, int64_t bytes) {
  last_transfer_ = is_ready() ? std::fwrite(source, 1, bytes, stream_) : 0;
  position_ += last_transfer_;
}

void VMR_FILE_IO_STREAM::seek_to(int64_t position) {
  position_ = std::max<int64_t>(position, 0);
  if (standard_ || stream_ == nullptr || fseeko(stream_, position_, SEEK_SET) == 0) return;
  Log(VMR_LOGGER::INFO, "(vmr-fileio-stream) fseek() error! (lfs).");
  position_ = 0;
  fseeko(stream_, 0, SEEK_SET);
}

void VMR_FILE_IO_STREAM::seek_relative(int64_t delta) {
  if (!standard_) seek_to(position_ + delta);
}

void VMR_FILE_IO_STREAM::seek_to_end() {
  if (standard_ || stream_ == nullptr) return;
  if (fseeko(stream_, 0, SEEK_END) == 0)
    position_ = ftello(stream_);
  else
    Log(VMR_LOGGER::INFO, "(vmr-fileio-stream) fseek() error! (seek_end).");
}

int64_t VMR_FILE_IO_STREAM::length() const {
  if (standard_) return 0;
  // What was written may still be in the buffer.
  if (stream_ != nullptr && mode_ != "rb") std::fflush(stream_);
  struct stat file;
  return stat(file_name_.c_str(), &file) == 0 ? file.st_size : 0;
}

bool VMR_FILE_IO_STREAM::is_ready() const {
  return stream_ != nullptr && feof_unlocked(stream_) == 0 && ferror_unlocked(stream_) == 0;
}

bool VMR_FILE_IO_STREAM::has_error() const {
  return stream_ != nullptr ? std::ferror(stream_) != 0 : close_failed_;
}
