#pragma once

#include <memory>
#include <string>

#include "audioio/audioio-buffered.h"
#include "base/vmr-fileio.h"

/// Base of the files that hold their samples in one piece and in the object's own format. A derived
/// class opens `file_`, sets `data_start_` and the length, and calls open().
class AUDIO_IO_SAMPLE_FILE : public AUDIO_IO_BUFFERED {
 public:
  /// The end was reached; or, after a write, the disk is full or another error has occurred.
  bool finished() const override { return finished_ || !file_ || !file_->is_ready(); }
  std::string file_name() const override { return label(); }
  void open() override;
  void close() override;
  void flush(bool ended) override;
  void seek_position() override;
  int read_samples(unsigned char* target, int frames) override;
  void write_samples(const unsigned char* source, int frames) override;

 protected:
  /// Opens the label's file for the object's mode; a missing one is created in the modes that
  /// write. `write_mode` is that of fopen for io_write. Throws SETUP_ERROR with the problem and
  /// " for reading." or the like.
  void open_file(const std::string& problem, const char* write_mode, bool use_mmap = false);
  void close_file();
  /// What stands before the samples of a new file.
  virtual void write_header() {}
  /// Reports an error of the file, which has finished then.
  void check_file();
  /// After an error, an output can be written again: there may be room on the disk by now.
  void renew_file();

  std::unique_ptr<VMR_FILE_IO> file_;
  int64_t data_start_ = 0;     ///< in bytes
  int64_t data_end_ = 0;       ///< 0: the samples reach to the end of the file
  bool is_untouched_ = false;  ///< nothing was written: an old file stays as it is

 private:
  void silence_gap();

  bool finished_ = false;
};
