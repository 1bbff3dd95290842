// Files that somebody could miss: the old one stays whole until the new one is.
#pragma once

#include <string>
#include <string_view>
#include <system_error>

/// Writes a file beside the old one, to the disk, then over it. On any error the old file stays as
/// it was, and so does one that the user may not write. Links are followed and the file's mode is
/// kept; pipes, terminals and other devices are written to.
std::error_code ReplaceFile(const std::string& path, std::string_view content);

/// The same for a file that is written piece by piece, or by a library: write to `descriptor()` or
/// to `path()`, then call Commit. Without it, the new file is removed with this object. Devices and
/// pipes are refused.
class FileReplacement {
 public:
  /// See `error` for success.
  explicit FileReplacement(const std::string& target);
  ~FileReplacement();
  FileReplacement(const FileReplacement&) = delete;
  FileReplacement& operator=(const FileReplacement&) = delete;

  /// What went wrong first; a caller that writes by other means also reports here through `Fail`.
  std::error_code error() const { return error_; }
  void Fail(std::error_code error) {
    if (!error_) error_ = error;
  }

  /// Open for writing; -1 when it could not be made.
  int descriptor() const { return descriptor_; }
  /// The new file's name until Commit: the target's with ".new" and a number behind it. Empty when
  /// it could not be made.
  const std::string& path() const { return path_; }

  std::error_code Write(std::string_view content);

  /// Waits until the disk has the content, then puts it in the target's place. After any error
  /// above it does nothing but answer that error.
  std::error_code Commit();

 private:
  std::string target_, path_;
  int descriptor_ = -1;
  std::error_code error_;
};
