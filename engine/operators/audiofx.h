// What the built-in effects have in common. Their parameters are tables: see parameter-table.h.
#pragma once

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>
#include <vector>

#include "base/samplebuffer.h"
#include "base/vmr-audio-position.h"
#include "operators/parameter-table.h"

/// Feedback that decays reaches numbers that slow the processor down. What is smaller than 2^-111
/// becomes 0.
inline float flush_tiny(float value) { return std::fabs(value) < 0x1p-111f ? 0.0f : value; }

/// The highest channel number that an effect's parameter can ask for.
constexpr int kMaxChannels = 1024;

/// The sum of value(sample), in eight parts, so that the compiler can use vectors.
template <typename VALUE>
double sum_samples(std::span<const float> samples, VALUE value) {
  constexpr size_t kParts = 8;
  double parts[kParts] = {};
  const size_t whole = samples.size() / kParts * kParts;
  for (size_t n = 0; n < whole; n += kParts)
    for (size_t i = 0; i < kParts; ++i) parts[i] += value(samples[n + i]);
  for (size_t n = whole; n < samples.size(); ++n) parts[0] += value(samples[n]);
  return std::accumulate(std::begin(parts), std::end(parts), 0.0);
}

/// The mean of all absolute values or, with `rms`, the root of the mean square; 0 without samples.
double average_level(const SAMPLE_BUFFER& buffer, bool rms);

/// Base of the effects: a chain operator with a sample rate and a channel count.
///
/// Effects keep times as sample counts and frequencies as coefficients; when the rate changes, all
/// parameters are read before and written again after it. What an effect keeps for each channel is
/// sized in init(), and process() works on channels that have it: the buffer may have got more or
/// fewer since.
class EFFECT_BASE : public CHAIN_OPERATOR, public VMR_SAMPLERATE_AWARE {
 public:
  EFFECT_BASE() : VMR_SAMPLERATE_AWARE(384000) {}

  /// Of the buffer, when the effect was bound to it.
  int channels() const { return channels_; }
  void set_channels(int channels) { channels_ = channels; }

  /// Binds the buffer, takes its channel count and logs that.
  void init(SAMPLE_BUFFER* sbuf) override;
  /// Must be called for a new rate before init().
  void set_samples_per_second(int rate) override;

 protected:
  /// What init() does, without the log.
  void bind(SAMPLE_BUFFER* sbuf) {
    sbuf_repp = sbuf;
    set_channels(sbuf->number_of_channels());
  }
  /// The same for an effect that remembers something of each channel.
  template <typename CHANNEL>
  void bind(SAMPLE_BUFFER* sbuf, std::vector<CHANNEL>& memory) {
    bind(sbuf);
    memory.resize(channels_);
  }
  /// The channels that the buffer has both now and since init().
  int bound_channels() const { return std::min(channels_, sbuf_repp->number_of_channels()); }
  /// A channel's samples of this period.
  std::span<float> samples(int channel) const {
    return {sbuf_repp->buffer[channel].get(), static_cast<size_t>(sbuf_repp->length_in_samples())};
  }

  /// The bound buffer; it belongs to the chain.
  SAMPLE_BUFFER* sbuf_repp = nullptr;

 private:
  int channels_ = 0;
};
