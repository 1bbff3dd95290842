/*
 * Copies one channel to another, or averages the incoming channels into one. Channel parameters
 * count from 1 and become indexes from 0 in `process`. `output_channels` reports a count that
 * includes the target, and `process` does nothing if the buffer still lacks it.
 */
#include "operators/audiofx_mixing.h"

#include "base/dbc.h"

namespace {

constexpr char kUnit[] = "audiofx_mixing";
constexpr PARAMETER_RANGE kChannelRange = {.default_value = 1, .lower = 1, .integer = true};

/// A number below 1 is kept, and means no channel; `rule` is the contract that it breaks.
int ChannelNumber(float value, const char* rule) {
  // The clamp also bounds what `output_channels` can ask for.
  const int channel = std::clamp(whole_number(value), -kMaxChannels, kMaxChannels);
  DBC_REQUIRE(channel > 0, rule);
  return channel;
}

}  // namespace

std::span<const PARAMETER<EFFECT_CHANNEL_COPY>> EFFECT_CHANNEL_COPY::parameters() {
  using E = EFFECT_CHANNEL_COPY;
  static constexpr PARAMETER<E> table[] = {
      {"from-channel", [](const E& e) { return static_cast<float>(e.from_); },
       [](E& e, float value) { e.from_ = ChannelNumber(value, "from_channel > 0"); },
       kChannelRange},
      {"to-channel", [](const E& e) { return static_cast<float>(e.to_); },
       [](E& e, float value) { e.to_ = ChannelNumber(value, "to_channel > 0"); }, kChannelRange},
  };
  return table;
}

void EFFECT_CHANNEL_COPY::process() {
  const int last = sbuf_repp->number_of_channels();
  // Numbers below 1 can get here, because `ChannelNumber` keeps them.
  if (std::min(from_, to_) < 1 || std::max(from_, to_) > last || from_ == to_) return;
  std::ranges::copy(samples(from_ - 1), samples(to_ - 1).begin());
}

std::span<const PARAMETER<EFFECT_MIX_TO_CHANNEL>> EFFECT_MIX_TO_CHANNEL::parameters() {
  using E = EFFECT_MIX_TO_CHANNEL;
  static constexpr PARAMETER<E> table[] = {
      {"to-channel", [](const E& e) { return static_cast<float>(e.to_); },
       [](E& e, float value) { e.to_ = ChannelNumber(value, "to_channel > 0"); }, kChannelRange},
  };
  return table;
}

void EFFECT_MIX_TO_CHANNEL::process() {
  // The channels that came in, which can be fewer than the buffer has now: a target added for this
  // effect must not count in the average.
  const int inputs = bound_channels();
  if (inputs < 1 || to_ < 1 || to_ > sbuf_repp->number_of_channels()) return;
  const std::span<float> target = samples(to_ - 1);
  const float count = inputs;
  constexpr size_t kPart = 256;
  static constexpr float kSilence[kPart] = {};
  float sums[kPart];
  // Working in parts keeps the sums in a small array on the stack. With three inputs, `sums` gets
  // channels 0 and 1, and the last loop adds channel 2 and divides by 3. With two, `sum` points
  // straight at channel 0; with one, at silence.
  for (size_t start = 0; start < target.size(); start += kPart) {
    const size_t length = std::min(kPart, target.size() - start);
    // All inputs but the last.
    const float* sum = inputs > 1 ? samples(0).data() + start : kSilence;
    for (int c = 1; c < inputs - 1; ++c) {
      const float* const input = samples(c).data() + start;
      for (size_t n = 0; n < length; ++n) sums[n] = sum[n] + input[n];
      sum = sums;
    }
    const float* const last = samples(inputs - 1).data() + start;
    float* const output = target.data() + start;
#pragma GCC ivdep  // The target can be an input, but each sample depends only on its own place.
    for (size_t n = 0; n < length; ++n) output[n] = (sum[n] + last[n]) / count;
  }
}
