#pragma once

#include <cstdio>
#include <vector>

#include "base/vmr-fileio.h"

/// A regular file, or one of the standard streams, which can't be sought and are never closed.
class VMR_FILE_IO_STREAM : public VMR_FILE_IO {
 public:
  ~VMR_FILE_IO_STREAM() override;

  void open_path(const std::string& file_name, const std::string& mode) override;
  void use_stdin() override { use_standard(stdin, "rb"); }
  void use_stdout() override { use_standard(stdout, "wb"); }
  void use_stderr() override { use_standard(stderr, "wb"); }
  /// When bytes can't be written any more (a full disk), it logs that and `has_error` stays true.
  void close() override;

  void read_bytes(void* target, int64_t bytes) override;
  void write_bytes(const void* source, int64_t bytes) override;

  void seek_to(int64_t position) override;
  void seek_relative(int64_t delta) override;
  void seek_to_end() override;
  int64_t position() const override { return standard_ ? 0 : position_; }
  /// 0 for a standard stream.
  int64_t length() const override;

  bool is_ready() const override;
  bool has_error() const override;
  int64_t last_transfer_size() const override { return last_transfer_; }
  const std::string& mode() const override { return mode_; }

 private:
  void use_standard(FILE* stream, const char* mode);

  std::vector<char> buffer_;
  FILE* stream_ = nullptr;
  int64_t position_ = 0, last_transfer_ = 0;
  std::string mode_, file_name_;
  bool standard_ = false, close_failed_ = false;
};
