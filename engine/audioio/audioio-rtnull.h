#pragma once

#include <chrono>
#include <string>

#include "audioio/audioio-device.h"

/// A real-time device without hardware: outputs are swallowed, inputs are silent, and both take as
/// long as a sound card would.
class REALTIME_NULL : public AUDIO_IO_DEVICE {
 public:
  explicit REALTIME_NULL(const std::string& name = "realtime null");
  ~REALTIME_NULL() override;

  std::string name() const override { return "Realtime null device"; }
  REALTIME_NULL* clone() const override { return new REALTIME_NULL(*this); }
  REALTIME_NULL* new_instance() const override { return new REALTIME_NULL(); }

  void open() override;
  int read_samples(unsigned char* target, int frames) override;
  void write_samples(const unsigned char* source, int frames) override;

  int prefill_space() const override;
  /// For an input what was recorded and not yet read, for an output the free room.
  int delay() const override;
  void prepare() override;
  void start() override;
  void stop() override;

 private:
  using Clock = std::chrono::steady_clock;

  /// What delay() answers, as time. Counts an xrun when the clock has passed the buffers.
  Clock::duration available() const;
  /// Sleeps until one more buffer is available, and takes it.
  void transfer();

  int buffer_count_ = 0;
  mutable int xruns_ = 0;
  Clock::time_point start_;
  Clock::duration buffer_time_{}, total_buffering_{}, transferred_{};
};
