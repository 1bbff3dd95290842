#pragma once

#include <vector>

#include "audioio/audioio.h"

/// Base of the objects that move raw bytes. It converts between their format and the engine's
/// samples; a derived class reads and writes bytes.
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
  /// The byte buffer grows to at least that size; it never shrinks.
  void reserve_buffer_space(size_t bytes);

 private:
  void check_buffer() const;

  int buffersize_rep = 0;
  std::vector<unsigned char> iobuf_;
};
