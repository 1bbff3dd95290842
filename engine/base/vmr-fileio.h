#pragma once

#include <cstdint>
#include <string>

/// A file as bytes. After each transfer `last_transfer_size` says how many really moved: fewer than
/// asked for means the end of the file or an error, which `has_error` tells apart.
class VMR_FILE_IO {
 public:
  VMR_FILE_IO() = default;
  virtual ~VMR_FILE_IO() = default;
  VMR_FILE_IO(const VMR_FILE_IO&) = delete;
  VMR_FILE_IO& operator=(const VMR_FILE_IO&) = delete;

  /// Modes are those of fopen. When it fails `mode` is empty.
  virtual void open_path(const std::string& file_name, const std::string& mode) = 0;
  virtual void use_stdin() = 0;
  virtual void use_stdout() = 0;
  virtual void use_stderr() = 0;
  virtual void close() = 0;

  virtual void read_bytes(void* target, int64_t bytes) = 0;
  virtual void write_bytes(const void* source, int64_t bytes) = 0;
  /// Hands over what was written: other programs see it then, or has_error() tells why not.
  virtual void flush() = 0;

  /// False for pipes and standard streams: seeking moves nothing there.
  virtual bool can_seek() const = 0;
  /// Positions before the start are the start.
  virtual void seek_to(int64_t position) = 0;
  virtual void seek_relative(int64_t delta) = 0;
  virtual void seek_to_end() = 0;
  virtual int64_t position() const = 0;
  virtual int64_t length() const = 0;

  /// Open, not at the end, no error.
  virtual bool is_ready() const = 0;
  virtual bool has_error() const = 0;
  /// The system's words for it: "No space left on device".
  virtual std::string error_text() const = 0;
  virtual int64_t last_transfer_size() const = 0;
  /// Empty when the file isn't open.
  virtual const std::string& mode() const = 0;
};
