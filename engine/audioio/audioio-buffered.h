#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "audioio/audioio.h"

/// Base of the objects that move raw bytes. It converts between their format and the engine's
/// samples; a derived class reads and writes bytes. Once a second, what was written is flushed: a
/// recording outlives this program.
class AUDIO_IO_BUFFERED : public AUDIO_IO {
 public:
  AUDIO_IO_BUFFERED() : AUDIO_IO("uninitialized", io_read) {}

  void set_buffersize(int samples) override;
  int buffersize() const override { return buffersize_rep; }
  void read_buffer(SAMPLE_BUFFER* buffer) override;
  void write_buffer(SAMPLE_BUFFER* buffer) override;

  /// Reads up to so many frames; answers how many there were.
  virtual int read_samples(unsigned char* target, int frames) = 0;
  virtual void write_samples(const unsigned char* source, int frames) = 0;

  void set_channels(int channels) override;
  void set_sample_format(int number) override;

 protected:
  /// The sample format of the bytes, when a library converts them between the object's and this
  /// one.
  virtual int transfer_format() const { return sample_format(); }
  /// What silence is made of: the middle of an unsigned format isn't 0.
  unsigned char silent_byte() const { return sample_coding() == sc_unsigned ? 0x80 : 0; }
  /// Throws SETUP_ERROR for a format that no file can have.
  static void check_format(const std::string& section, const VMR_AUDIO_FORMAT& format);
  /// Whether an output finds an old file. That one stays as it is until the first sample.
  bool has_old_file() const;
  /// For an output that only goes on at `end`: silence up to its new position, when that is ahead
  /// by no more than a minute.
  void follow_position(int64_t end);
  /// `Unable to write all of "take.wav": No space left on device.`
  void report_transfer_error(const std::string& reason);
  /// What follows "Can't open file" when a kind of file has no place for the present format.
  std::string format_refusal() const;
  /// Whether so many more frames fit into a file that can count no more bytes. Reports an error
  /// when they don't.
  bool check_size(int frames, int64_t most_bytes);
  /// The byte buffer grows to at least that size; it never shrinks.
  void reserve_buffer_space(size_t bytes);

 private:
  void check_buffer() const;

  int buffersize_rep = 0;
  std::chrono::steady_clock::time_point next_flush_;
  std::vector<unsigned char> iobuf_;
};
