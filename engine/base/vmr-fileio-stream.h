#pragma once

#include <cstdio>
#include <vector>

#include "base/vmr-fileio.h"

/// A file, a named pipe, or one of the standard streams, which are never closed.
class VMR_FILE_IO_STREAM : public VMR_FILE_IO {
 public:
  ~VMR_FILE_IO_STREAM() override;

  void open_path(const std::string& file_name, const std::string& mode) override;
  void use_stdin() override { use_standard(stdin, "rb"); }
  void use_stdout() override { use_standard(stdout, "wb"); }
  void use_stderr() override { use_standard(stderr, "wb"); }
  /// May fail as well: `has_error` can be asked until the next file is opened.
  void close() override;

  void read_bytes(void* target, int64_t bytes) override;
  void write_bytes(const void* source, int64_t bytes) override;
  void flush() override;

  bool can_seek() const override { return can_seek_; }
  void seek_to(int64_t position) override;
  void seek_relative(int64_t delta) override;
  void seek_to_end() override;
  int64_t position() const override { return can_seek_ ? position_ : 0; }
  /// 0 for what can't be sought.
  int64_t length() const override;

  bool is_ready() const override;
  bool has_error() const override { return error_ != 0; }
  std::string error_text() const override;
  int64_t last_transfer_size() const override { return last_transfer_; }
  const std::string& mode() const override { return mode_; }

 private:
  void use_standard(FILE* stream, const char* mode);
  void note_error(bool failed) const;

  std::vector<char> buffer_;
  FILE* stream_ = nullptr;
  int64_t position_ = 0, last_transfer_ = 0;
  std::string mode_;
  bool standard_ = false, can_seek_ = false;
  mutable int error_ = 0;  ///< the first errno since it was opened
};
