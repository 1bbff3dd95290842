#pragma once

#include "base/vmr-fileio.h"

/// A file mapped into memory as long as it was when it was opened. It is neither created nor
/// extended; an empty file can't be mapped. One that another program shortens ends earlier.
class VMR_FILE_IO_MMAP : public VMR_FILE_IO {
 public:
  ~VMR_FILE_IO_MMAP() override;

  void open_path(const std::string& file_name, const std::string& mode) override;
  void use_stdin() override {}
  void use_stdout() override {}
  void use_stderr() override {}
  void close() override;

  void read_bytes(void* target, int64_t bytes) override;
  void write_bytes(const void* source, int64_t bytes) override;
  void flush() override {}

  bool can_seek() const override { return true; }
  void seek_to(int64_t position) override { set_position_internal(position); }
  void seek_relative(int64_t delta) override { set_position_internal(position_ + delta); }
  void seek_to_end() override { position_ = length_; }
  int64_t position() const override { return position_; }
  int64_t length() const override;

  bool is_ready() const override { return ready_; }
  bool has_error() const override { return !ready_ && !at_end_; }
  std::string error_text() const override { return "Not open"; }
  int64_t last_transfer_size() const override { return last_transfer_; }
  const std::string& mode() const override { return mode_; }
  bool is_at_end() const { return at_end_; }

 private:
  void set_position_internal(int64_t position);
  /// How many bytes can move now.
  int64_t available(int64_t bytes);
  /// From the present position or to it.
  void move_bytes(void* to, const void* from, int64_t bytes);

  int fd_ = -1;
  char* map_ = nullptr;
  int64_t last_transfer_ = 0, position_ = 0, length_ = 0;
  bool ready_ = false, at_end_ = false;
  std::string mode_;
};
