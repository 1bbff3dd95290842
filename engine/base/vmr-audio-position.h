#pragma once

#include <algorithm>
#include <cstdint>

#include "basics/relaxed.h"

/// Base of everything that knows its sample rate.
class VMR_SAMPLERATE_AWARE {
 public:
  explicit VMR_SAMPLERATE_AWARE(int rate) : rate_(rate) {}
  virtual ~VMR_SAMPLERATE_AWARE() = default;

  int samples_per_second() const { return rate_; }
  virtual void set_samples_per_second(int rate) { rate_ = rate; }

 private:
  int rate_;
};

/// A position and a length, held in samples; seconds are derived from them. "Seek" calls the
/// seek_position() hook after it has changed the position, "set" and "move" don't.
class VMR_AUDIO_POSITION : public VMR_SAMPLERATE_AWARE {
 public:
  VMR_AUDIO_POSITION() : VMR_SAMPLERATE_AWARE(384000) {}

  /// The position keeps its time, and so does a length that was set.
  void set_samples_per_second(int rate) override;
  /// Derived classes move their file or stream here.
  virtual void seek_position() {}

  int64_t position_in_samples() const { return position_; }
  int64_t length_in_samples() const { return length_; }
  bool length_is_set() const { return length_set_; }

  /// No position or length is beyond this, so that they can be added and made bytes.
  static constexpr int64_t most_samples = int64_t{1} << 48;

  /// A negative position becomes 0.
  void set_position_in_samples(int64_t position) {
    position_ = std::clamp<int64_t>(position, 0, most_samples);
  }
  void move_position_in_samples(int64_t delta) { position_ += delta; }
  void set_length_in_samples(int64_t length);

  void seek_position_in_samples(int64_t position);
  void seek_relative_in_samples(int64_t delta) { seek_position_in_samples(position_ + delta); }
  void seek_to_beginning() { seek_position_in_samples(0); }
  void seek_to_end() { seek_position_in_samples(length_); }

  double position_in_seconds() const { return to_seconds(position_); }
  double length_in_seconds() const { return to_seconds(length_); }
  /// Rounded up to whole seconds.
  int position_in_seconds_ceiling() const;
  int length_in_seconds_ceiling() const;

  void set_position_in_seconds(double seconds) { set_position_in_samples(to_samples(seconds)); }
  void seek_position_in_seconds(double seconds) { seek_position_in_samples(to_samples(seconds)); }
  void move_position_in_seconds(double seconds) { move_position_in_samples(to_samples(seconds)); }
  void set_length_in_seconds(double seconds) { set_length_in_samples(to_samples(seconds)); }

 private:
  double to_seconds(int64_t samples) const;
  int64_t to_samples(double seconds) const;

  Relaxed<int64_t> position_ = 0;  // the engine moves it while others look
  int64_t length_ = 0;
  bool length_set_ = false;
};
