#pragma once

#include <cstdint>
#include <string>

#include "audioio/audioio-proxy.h"

/// Stands in front of a file while the chain setup loops: behind the loop point follows the loop's
/// beginning, without a gap and wherever the point lies in a block. An input never ends, and is
/// silent between its own end and the loop point. An output records over the last pass, or goes on
/// when it can't go back.
///
/// The position counts on behind the loop point.
class AUDIO_IO_REPEAT : public AUDIO_IO_PROXY {
 public:
  /// The child must outlive it.
  explicit AUDIO_IO_REPEAT(AUDIO_IO* child);
  ~AUDIO_IO_REPEAT() override;

  std::string name() const override { return "Repeat => " + child()->name(); }

  /// In samples of the file. For an open object, before the first transfer. Without a length
  /// nothing is repeated.
  void set_loop(int64_t start, int64_t length);

  void open() override;
  void read_buffer(SAMPLE_BUFFER* buffer) override;
  void write_buffer(SAMPLE_BUFFER* buffer) override;
  bool finished() const override {
    return (io_mode() != io_read || length_ == 0) && child()->finished();
  }
  void seek_position() override;

 private:
  /// Goes back from the loop point. Answers how many of the wanted samples lie before the next one.
  int next_part(int wanted);

  int64_t start_ = 0, length_ = 0;
  int64_t place_ = 0;  ///< in the file
  SAMPLE_BUFFER part_;
};
