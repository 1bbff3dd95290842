/*
 * Plays the child from its end to its beginning, each block turned round; the child is moved anew
 * for each block.
 */
#pragma once

#include <string>

#include "audioio/audio-object.h"
#include "audioio/audioio-parameter-proxy.h"

/// Plays an input backwards: reverse,take1.wav
class AUDIO_IO_REVERSE : public AUDIO_OBJECT<AUDIO_IO_REVERSE, AUDIO_IO_PARAMETER_PROXY> {
 public:
  explicit AUDIO_IO_REVERSE(AUDIO_OBJECT_FACTORY factory);

  std::string name() const override { return "Reverse => " + child()->name(); }
  int supported_io_modes() const override { return io_read; }
  bool supports_seeking() const override { return true; }
  bool finite_length_stream() const override { return true; }

  void open() override;
  void read_buffer(SAMPLE_BUFFER* buffer) override;
  bool finished() const override { return finished_; }
  void seek_position() override;

 private:
  SAMPLE_BUFFER block_;
  // Set by the read that delivers the child's first sample, or that finds nothing left; a seek
  // clears it.
  bool finished_ = false;
};
