#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "audioio/audio-object.h"
#include "audioio/audioio-parameter-proxy.h"

/// Delivers an input of another sample rate at the chain setup's rate: resample,22050,take1.wav,
/// or with "auto" or 0 at the rate that the child tells. The keywords "resample-hq" and
/// "resample-lq" choose the quality.
class AUDIO_IO_RESAMPLE : public AUDIO_OBJECT<AUDIO_IO_RESAMPLE, AUDIO_IO_PARAMETER_PROXY> {
 public:
  explicit AUDIO_IO_RESAMPLE(AUDIO_OBJECT_FACTORY factory);

  std::string name() const override { return "Resample => " + child()->name(); }
  void set_parameter(int param, std::string value) override;

  int supported_io_modes() const override { return io_read; }
  bool supports_seeking() const override { return true; }
  bool finite_length_stream() const override { return true; }

  void set_buffersize(int samples) override;
  /// Blocks are full until the input ends.
  void read_buffer(SAMPLE_BUFFER* buffer) override;
  /// Only moves the position: open() refuses outputs.
  void write_buffer(SAMPLE_BUFFER* buffer) override;
  void open() override;
  bool finished() const override { return finished_; }
  void seek_position() override;

  /// The child keeps its own rate.
  void set_samples_per_second(int rate) override { AUDIO_IO::set_samples_per_second(rate); }
  void assign_audio_format(const VMR_AUDIO_FORMAT& format) override;

 private:
  void prepare_converter();
  bool convert_block();
  /// From samples of the child to those of the proxy.
  int64_t scaled(int64_t samples) const;

  int child_rate_ = 0;  ///< 0 = the one that the child tells
  int child_buffersize_ = 0;
  int quality_ = 50;
  bool finished_ = false;

  /// The child's samples, converted in place. Made anew at each seek: a converter remembers.
  std::optional<SAMPLE_BUFFER> block_;
  SAMPLE_BUFFER ready_;                  ///< converted and not yet delivered
  int64_t consumed_ = 0, produced_ = 0;  ///< where the converter is in the child and in our sound
  int tail_blocks_ = 0;
};
