#pragma once

#include "audioio/audioio-buffered.h"

/// Base of the real-time devices. The engine prepares all of them, writes prefill_space() samples
/// to the outputs, starts them, and stops them when processing ends.
class AUDIO_IO_DEVICE : public AUDIO_IO_BUFFERED {
 public:
  ~AUDIO_IO_DEVICE() override;

  static bool is_realtime_object(const AUDIO_IO* object);

  bool supports_seeking() const override { return false; }
  bool finished() const override { return !is_open(); }
  std::string status() const override;
  void seek_position() override {}

  /// Recover from an xrun and go on, rather than stop with an error.
  virtual void toggle_ignore_xruns(bool on) { ignore_xruns_ = on; }
  virtual bool ignore_xruns() const { return ignore_xruns_; }
  /// Use all the buffering that the device offers.
  virtual void toggle_max_buffers(bool on) { max_buffers_ = on; }
  virtual bool max_buffers() const { return max_buffers_; }

  // In samples.
  virtual int latency() const { return 0; }
  /// What an output wants to have written before start().
  virtual int prefill_space() const { return 0; }
  /// Between the device and the program at this moment.
  virtual int delay() const { return 0; }

  /// What overruns have cost an input since open(). An output tells what the song has skipped to
  /// stay in time with it.
  virtual int64_t lost_samples() const { return 0; }

  virtual void prepare() { prepared_ = true; }
  virtual void start() { running_ = true; }
  virtual void stop() { running_ = prepared_ = false; }
  bool is_prepared() const { return prepared_; }
  bool is_running() const { return running_; }

 private:
  bool running_ = false;
  bool prepared_ = false;
  bool ignore_xruns_ = true;
  bool max_buffers_ = true;
};
