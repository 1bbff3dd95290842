/*
 * Converts a count of samples to and from seconds and text, at the rate stored with it.
 */
#include "base/vmr-audio-time.h"

#include "base/hxu_utils.h"

void VMR_AUDIO_TIME::set_seconds(double seconds) {
  samples_ = static_cast<int64_t>(seconds * rate_);
}

double VMR_AUDIO_TIME::seconds() const { return static_cast<double>(samples_) / rate_; }

void VMR_AUDIO_TIME::change_rate_keeping_time(int rate) {
  // In whole numbers: through seconds, some counts would come out one lower.
  if (rate_ != 0) samples_ = samples_ / rate_ * rate + samples_ % rate_ * rate / rate_;
  rate_ = rate;
}

std::string VMR_AUDIO_TIME::to_string(int format) const {
  // Three decimals are coarser than one sample at 44100, so only the samples format keeps the
  // exact count.
  if (format == format_seconds) return hxu_number_to_string(seconds(), 3);
  if (format == format_samples) return hxu_number_to_string(samples_);
  return {};
}

void VMR_AUDIO_TIME::set_from_string(int format, const std::string& text) {
  if (format == format_samples)
    samples_ = hxu_string_to_int64(text);
  else if (format >= 0 && format <= format_seconds)
    set_seconds(hxu_string_to_double(text));
}
