// Effects that move audio between channels. A target that the chain doesn't have is added to it.
#pragma once

#include <algorithm>
#include <string>

#include "operators/audiofx.h"

/// Groups the effects that work across channels.
class EFFECT_MIXING : public EFFECT_BASE {};

class EFFECT_CHANNEL_COPY : public PARAMETERS<EFFECT_CHANNEL_COPY, EFFECT_MIXING> {
 public:
  explicit EFFECT_CHANNEL_COPY(int from = 1, int to = 1) {
    set_parameters({static_cast<float>(from), static_cast<float>(to)});
  }
  static std::span<const PARAMETER<EFFECT_CHANNEL_COPY>> parameters();

  std::string name() const override { return "Channel copy"; }
  void init(SAMPLE_BUFFER* sbuf) override { sbuf_repp = sbuf; }
  void process() override;
  int output_channels(int input_channels) const override {
    return std::max({input_channels, from_, to_});
  }

 private:
  int from_ = 1, to_ = 1;  // counted from 1
};

/// Writes the average of the channels that come in to one channel.
class EFFECT_MIX_TO_CHANNEL : public PARAMETERS<EFFECT_MIX_TO_CHANNEL, EFFECT_MIXING> {
 public:
  explicit EFFECT_MIX_TO_CHANNEL(int to = 1) { set_parameters({static_cast<float>(to)}); }
  static std::span<const PARAMETER<EFFECT_MIX_TO_CHANNEL>> parameters();

  std::string name() const override { return "Mix to channel"; }
  void init(SAMPLE_BUFFER* sbuf) override { bind(sbuf); }
  void process() override;
  int output_channels(int input_channels) const override { return std::max(input_channels, to_); }

 private:
  int to_ = 1;  // counted from 1
};
