/*
 * Moves bytes through a C stdio stream, either opened by name or borrowed from the process. Both
 * ways first close the stream held before, then start at position 0 with no error. Transfers,
 * flushes and closing report failures to one place that keeps the first errno; after that
 * transfers move nothing until another stream is taken.
 */
#include "base/vmr-fileio-stream.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/vmr-logger.h"

namespace {

constexpr MODULE_LOG Log("vmr-fileio-stream.cpp");

/// One period of audio is about as long as a stream's usual buffer; this holds many.
constexpr size_t kBufferSize = 1 << 16;

}  // namespace

VMR_FILE_IO_STREAM::~VMR_FILE_IO_STREAM() { close(); }

void VMR_FILE_IO_STREAM::open_path(const std::string& file_name, const std::string& mode) {
  close();
  standard_ = can_seek_ = false;
  position_ = error_ = 0;
  // "e": programs that are started meanwhile don't inherit the file.
  stream_ = std::fopen(file_name.c_str(), (mode + "e").c_str());
  note_error(stream_ == nullptr);
  if (stream_ == nullptr) return;
  buffer_.resize(kBufferSize);
  // This has to come before any other operation on the stream, even the seek below. The stream
  // uses `buffer_` until it is closed, so the destructor closes it before the members go.
  std::setvbuf(stream_, buffer_.data(), _IOFBF, buffer_.size());
  mode_ = mode;
  can_seek_ = fseeko(stream_, 0, SEEK_CUR) == 0;
}

void VMR_FILE_IO_STREAM::use_standard(FILE* stream, const char* mode) {
  close();
  stream_ = stream;
  mode_ = mode;
  standard_ = true;
  can_seek_ = false;
  position_ = error_ = 0;
}

void VMR_FILE_IO_STREAM::close() {
  if (stream_ == nullptr) return;
  flush();
  // The flush above comes first, so that its errno is the one kept. Standard streams are only
  // flushed.
  if (!standard_) note_error(std::fclose(stream_) != 0);
  stream_ = nullptr;
  can_seek_ = false;
  mode_.clear();
}

void VMR_FILE_IO_STREAM::note_error(bool failed) const {
  if (failed && error_ == 0) error_ = errno;
}

void VMR_FILE_IO_STREAM::read_bytes(void* target, int64_t bytes) {
  last_transfer_ = is_ready() ? std::fread(target, 1, bytes, stream_) : 0;
  position_ += last_transfer_;
  // With 40 bytes left and 100 asked for, 40 are moved and `ferror` is 0: the end, not an error.
  if (last_transfer_ < bytes) note_error(stream_ != nullptr && std::ferror(stream_) != 0);
}

void VMR_FILE_IO_STREAM::write_bytes(const void* source, int64_t bytes) {
  last_transfer_ = is_ready() ? std::fwrite(source, 1, bytes, stream_) : 0;
  position_ += last_transfer_;
  if (last_transfer_ < bytes) note_error(stream_ != nullptr && std::ferror(stream_) != 0);
}

void VMR_FILE_IO_STREAM::flush() {
  if (stream_ != nullptr && mode_ != "rb") note_error(std::fflush(stream_) != 0);
}

void VMR_FILE_IO_STREAM::seek_to(int64_t position) {
  flush();  // a seek would hide what goes wrong
  position_ = std::max<int64_t>(position, 0);
  // Success also clears the end-of-file mark, so a stream read to its end is ready again.
  if (!can_seek_ || fseeko(stream_, position_, SEEK_SET) == 0) return;
  Log(VMR_LOGGER::INFO, "(vmr-fileio-stream) fseek() error! (lfs).");
  position_ = 0;
  fseeko(stream_, 0, SEEK_SET);
}

void VMR_FILE_IO_STREAM::seek_relative(int64_t delta) {
  // From position 10, a delta of -30 gives -20, which `seek_to` turns into 0.
  if (can_seek_) seek_to(position_ + delta);
}

void VMR_FILE_IO_STREAM::seek_to_end() {
  if (!can_seek_) return;
  flush();
  if (fseeko(stream_, 0, SEEK_END) == 0)
    position_ = ftello(stream_);
  else
    Log(VMR_LOGGER::INFO, "(vmr-fileio-stream) fseek() error! (seek_end).");
}

int64_t VMR_FILE_IO_STREAM::length() const {
  if (!can_seek_) return 0;
  // What was written may still be in the buffer.
  if (mode_ != "rb") note_error(std::fflush(stream_) != 0);
  struct stat file;
  return fstat(fileno(stream_), &file) == 0 ? file.st_size : 0;
}

bool VMR_FILE_IO_STREAM::is_ready() const {
  // The mark is set by a read that runs past the end, so after exactly the last byte this is still
  // true.
  return stream_ != nullptr && error_ == 0 && feof_unlocked(stream_) == 0;
}

std::string VMR_FILE_IO_STREAM::error_text() const { return std::strerror(error_); }
