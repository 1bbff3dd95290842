// Gain, limiting, panning, noise gate and compressor.
#pragma once

#include <string>
#include <vector>

#include "operators/audiofx.h"

/// Groups the effects that work on level.
class EFFECT_AMPLITUDE : public EFFECT_BASE {};

class EFFECT_AMPLIFY : public PARAMETERS<EFFECT_AMPLIFY, EFFECT_AMPLITUDE> {
 public:
  explicit EFFECT_AMPLIFY(float amp = 100) { set_parameters({amp}); }
  static std::span<const PARAMETER<EFFECT_AMPLIFY>> parameters();

  std::string name() const override { return "Amplify"; }
  void init(SAMPLE_BUFFER* sbuf) override { sbuf_repp = sbuf; }
  void process() override;

 private:
  float gain_ = 1;
};

class EFFECT_AMPLIFY_CHANNEL : public PARAMETERS<EFFECT_AMPLIFY_CHANNEL, EFFECT_AMPLITUDE> {
 public:
  explicit EFFECT_AMPLIFY_CHANNEL(float amp = 100, int channel = 1) {
    set_parameters({amp, static_cast<float>(channel)});
  }
  static std::span<const PARAMETER<EFFECT_AMPLIFY_CHANNEL>> parameters();

  std::string name() const override { return "Channel amplify"; }
  void process() override;

 private:
  float gain_ = 1;
  int channel_ = 1;  // counted from 1
};

/// Amplifies and warns when more samples in a row clip than allowed; 0 allows any number.
class EFFECT_AMPLIFY_CLIPCOUNT : public PARAMETERS<EFFECT_AMPLIFY_CLIPCOUNT, EFFECT_AMPLITUDE> {
 public:
  explicit EFFECT_AMPLIFY_CLIPCOUNT(float amp = 100, int max_clipped = 0) {
    set_parameters({amp, static_cast<float>(max_clipped)});
  }
  static std::span<const PARAMETER<EFFECT_AMPLIFY_CLIPCOUNT>> parameters();

  std::string name() const override { return "Amplify with clipping control"; }
  void init(SAMPLE_BUFFER* sbuf) override { sbuf_repp = sbuf; }
  void process() override;

 private:
  float gain_ = 1;
  /// In a row, across channels and periods.
  long clipped_ = 0;
  int max_clipped_ = 0;
};

/// Cuts off what is louder than the limit.
class EFFECT_LIMITER : public PARAMETERS<EFFECT_LIMITER, EFFECT_AMPLITUDE> {
 public:
  explicit EFFECT_LIMITER(float limit = 100) { set_parameters({limit}); }
  static std::span<const PARAMETER<EFFECT_LIMITER>> parameters();

  std::string name() const override { return "Limiter"; }
  void init(SAMPLE_BUFFER* sbuf) override { sbuf_repp = sbuf; }
  void process() override;

 private:
  float limit_ = 1;
};

/// The balance of a stereo pair: turns one side down.
class EFFECT_NORMAL_PAN : public PARAMETERS<EFFECT_NORMAL_PAN, EFFECT_AMPLITUDE> {
 public:
  explicit EFFECT_NORMAL_PAN(float right = 50) { set_parameters({right}); }
  static std::span<const PARAMETER<EFFECT_NORMAL_PAN>> parameters();

  std::string name() const override { return "Normal pan"; }
  std::string description() const override {
    return "Panning effect for controlling the stereo image.";
  }
  void init(SAMPLE_BUFFER* sbuf) override { sbuf_repp = sbuf; }
  void process() override;
  int output_channels(int) const override { return 2; }

 private:
  void compute_gains();

  float right_ = 50;  // percent
  float left_gain_ = 1, right_gain_ = 1;
};

/// Silences a channel that has been quiet for a while, with linear ramps. Each channel goes its own
/// way.
class EFFECT_NOISEGATE : public PARAMETERS<EFFECT_NOISEGATE, EFFECT_AMPLITUDE> {
 public:
  explicit EFFECT_NOISEGATE(float threshold = 100, float pre_hold = 50, float attack = 50,
                            float post_hold = 50, float release = 50) {
    set_parameters({threshold, pre_hold, attack, post_hold, release});
  }
  static std::span<const PARAMETER<EFFECT_NOISEGATE>> parameters();

  std::string name() const override { return "Noisegate"; }
  std::string description() const override { return "Noise gate with attack and release."; }
  void init(SAMPLE_BUFFER* sbuf) override { bind(sbuf, channels_); }
  void forget_sound() override { channels_.assign(channels_.size(), {}); }
  void process() override;

 private:
  enum STATE { WAITING, ATTACKING, ACTIVE, HOLDING, RELEASING };
  struct CHANNEL {
    STATE state = WAITING;
    double count = 0;  // samples that the state has counted
  };

  float threshold_ = 0;
  float pre_hold_ = 0, attack_ = 0, post_hold_ = 0, release_ = 0;  // samples
  std::vector<CHANNEL> channels_;
};

/// Reduces how much samples above a threshold change from one to the next.
class EFFECT_COMPRESS : public PARAMETERS<EFFECT_COMPRESS, EFFECT_AMPLITUDE> {
 public:
  explicit EFFECT_COMPRESS(float rate = 1, float threshold = 10) {
    set_parameters({rate, threshold});
  }
  static std::span<const PARAMETER<EFFECT_COMPRESS>> parameters();

  std::string name() const override { return "Compressor"; }
  void init(SAMPLE_BUFFER* sbuf) override { bind(sbuf, channels_); }
  void forget_sound() override {
    first_sample_ = true;
    channels_.assign(channels_.size(), {});
  }
  void process() override;

 private:
  /// The sample before.
  struct CHANNEL {
    float input = 0, output = 0;
  };

  float ratio_ = 1;
  float threshold_ = 0;
  bool first_sample_ = true;
  std::vector<CHANNEL> channels_;
};
