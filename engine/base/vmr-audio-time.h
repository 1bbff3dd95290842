#pragma once

#include <cstdint>
#include <string>

/// A span of time as a count of samples at a rate.
class VMR_AUDIO_TIME {
 public:
  /// How a text holds a time.
  enum : int { format_seconds = 2, format_samples = 3 };

  VMR_AUDIO_TIME() = default;
  VMR_AUDIO_TIME(int64_t samples, int rate) : samples_(samples), rate_(rate) {}

  void set(int64_t samples, int rate) { *this = VMR_AUDIO_TIME(samples, rate); }
  void set_samples(int64_t samples) { samples_ = samples; }
  int64_t samples() const { return samples_; }
  /// Changes the time: the count of samples stays.
  void set_samples_per_second(int rate) { rate_ = rate; }
  int samples_per_second() const { return rate_; }

  void set_seconds(double seconds);
  double seconds() const;

  /// Changes the count of samples: the time stays.
  void change_rate_keeping_time(int rate);

  /// Seconds have three decimals. Other formats give an empty text.
  std::string to_string(int format) const;
  /// Formats 0 and 1 are read as seconds too; others change nothing.
  void set_from_string(int format, const std::string& text);

 private:
  int64_t samples_ = 0;
  int rate_ = 44100;
};
