/*
 * An audio object with nothing behind it: a read is never short and finished() never true, so
 * whoever reads must stop by a length of its own.
 */
#pragma once

#include "audioio/audioio-buffered.h"

/// Stands for no file: reads silence without end and discards what is written.
class NULLFILE : public AUDIO_IO_BUFFERED {
 public:
  explicit NULLFILE(std::string label = "null") { set_label(std::move(label)); }

  std::string name() const override { return "Null audio object"; }
  NULLFILE* clone() const override { return new NULLFILE(*this); }
  NULLFILE* new_instance() const override { return new NULLFILE(); }

  bool supports_seeking() const override { return false; }
  bool finished() const override { return false; }
  // Nothing to move, as silence is the same at each position.
  void seek_position() override {}
  int read_samples(unsigned char* target, int frames) override;
  void write_samples(const unsigned char*, int) override {}
};
