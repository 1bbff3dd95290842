// Filters. Most are told frequencies in Hz; comb and allpass filters a delay in samples.
#pragma once

#include <string>
#include <vector>

#include "operators/audiofx.h"
#include "operators/delay-line.h"

/// Groups the filters. What a channel remembers outlives release() and init(), so that sound goes
/// on where it stopped; new channels start from silence.
class EFFECT_FILTER : public EFFECT_BASE {
 protected:
  /// A frequency as a part of the sample rate, held to what gives stable coefficients. Up to 0.1
  /// Hz, where sliders end, it is a few Hz: a filter would hold its last sample for ever.
  double relative(float frequency) const {
    return frequency > 0.1f ? std::min(double{frequency} / samples_per_second(), 0.4999) : 1e-4;
  }
};

/// A second-order filter that may be retuned while it plays. It is made of two integrators, and
/// what these hold stays on the scale of the sound, whatever the frequency: an old content never
/// thumps.
class FILTER_SECTION {
 public:
  /// How much of each is heard.
  struct MIX {
    double input = 0, band = 0, low = 0;
  };
  struct CHANNEL {
    double band = 0, low = 0;
  };

  FILTER_SECTION() = default;
  /// The frequency is a part of the sample rate. `gain` comes before the integrators.
  FILTER_SECTION(double frequency, double damping, double gain, const MIX& mix);

  double run(CHANNEL& now, double input) const {
    const double output = input_ * input + band_ * now.band + low_ * now.low;
    now = {input_to_band_ * input + band_to_band_ * now.band + low_to_band_ * now.low,
           input_to_low_ * input + band_to_low_ * now.band + low_to_low_ * now.low};
    return output;
  }

 private:
  double input_ = 0, band_ = 0, low_ = 0;  // to the output
  double input_to_band_ = 0, band_to_band_ = 0, low_to_band_ = 0;
  double input_to_low_ = 0, band_to_low_ = 0, low_to_low_ = 0;
};

/// One section.
class EFFECT_BW_FILTER : public EFFECT_FILTER {
 public:
  void init(SAMPLE_BUFFER* sbuf) override { bind(sbuf, channels_); }
  void forget_sound() override { channels_.assign(channels_.size(), {}); }
  void process() override;

 protected:
  FILTER_SECTION section_;

 private:
  std::vector<FILTER_SECTION::CHANNEL> channels_;
};

class EFFECT_LOWPASS : public PARAMETERS<EFFECT_LOWPASS, EFFECT_BW_FILTER> {
 public:
  explicit EFFECT_LOWPASS(float cutoff = 1000) { set_parameters({cutoff}); }
  static std::span<const PARAMETER<EFFECT_LOWPASS>> parameters();
  std::string name() const override { return "Lowpass filter"; }

 private:
  void design();

  float cutoff_ = 0;
};

class EFFECT_HIGHPASS : public PARAMETERS<EFFECT_HIGHPASS, EFFECT_BW_FILTER> {
 public:
  explicit EFFECT_HIGHPASS(float cutoff = 1000) { set_parameters({cutoff}); }
  static std::span<const PARAMETER<EFFECT_HIGHPASS>> parameters();
  std::string name() const override { return "Highpass filter"; }

 private:
  void design();

  float cutoff_ = 0;
};

/// What filters for a band of frequencies have in common. A width of 0 stands for half of the
/// center frequency.
class BAND_FILTER : public EFFECT_BW_FILTER {
 public:
  static std::span<const PARAMETER<BAND_FILTER>> parameters();

 protected:
  /// Makes the section.
  virtual void design() = 0;

  float center_ = 1, width_ = 1;  // Hz
};

class EFFECT_BANDPASS : public PARAMETERS<EFFECT_BANDPASS, BAND_FILTER> {
 public:
  explicit EFFECT_BANDPASS(float center = 1000, float width = 1000) {
    set_parameters({center, width});
  }
  std::string name() const override { return "Bandpass filter"; }

 private:
  void design() override;
};

class EFFECT_BANDREJECT : public PARAMETERS<EFFECT_BANDREJECT, BAND_FILTER> {
 public:
  explicit EFFECT_BANDREJECT(float center = 1000, float width = 1000) {
    set_parameters({center, width});
  }
  std::string name() const override { return "Bandreject filter"; }

 private:
  void design() override;
};

/// What the filters with a delay line have in common. A shorter delay keeps the line's oldest
/// samples, a longer one lets it fill up first.
class DELAY_FILTER : public EFFECT_FILTER {
 public:
  void init(SAMPLE_BUFFER* sbuf) override;
  void make_room(int param, float value) override;
  void forget_sound() override;

 protected:
  float delay() const { return delay_; }
  void set_delay(float samples);
  /// Calls work(line, length, samples) for each channel.
  template <typename WORK>
  void for_each_line(WORK work);

 private:
  static float limited(float delay) {
    return std::max(0.0f, std::min<float>(delay, kLongestDelay));
  }
  /// A delay with a fraction is rounded up.
  static size_t length(float delay) { return std::max<size_t>(1, std::ceil(delay)); }
  void reserve(float delay);

  float delay_ = 0;
  std::vector<DELAY_LINE<float>> lines_;
};

/// Adds the output from `delay` samples ago, scaled by radius ^ delay. A radius beyond -1 to 1
/// works like the nearest of these.
class EFFECT_COMB_FILTER : public PARAMETERS<EFFECT_COMB_FILTER, DELAY_FILTER> {
 public:
  explicit EFFECT_COMB_FILTER(int delay = 100, float radius = 0.99) {
    set_parameters({static_cast<float>(delay), radius});
  }
  static std::span<const PARAMETER<EFFECT_COMB_FILTER>> parameters();
  std::string name() const override { return "Comb filter"; }
  void process() override;

 private:
  float radius_ = 0;
};

/// Subtracts the input from `delay` samples ago, scaled by radius ^ delay.
class EFFECT_INVERSE_COMB_FILTER : public PARAMETERS<EFFECT_INVERSE_COMB_FILTER, DELAY_FILTER> {
 public:
  explicit EFFECT_INVERSE_COMB_FILTER(int delay = 10, float radius = 1) {
    set_parameters({static_cast<float>(delay), radius});
  }
  static std::span<const PARAMETER<EFFECT_INVERSE_COMB_FILTER>> parameters();
  std::string name() const override { return "Inverse comb filter"; }
  void process() override;

 private:
  float radius_ = 0;
};

class EFFECT_ALLPASS_FILTER : public PARAMETERS<EFFECT_ALLPASS_FILTER, DELAY_FILTER> {
 public:
  EFFECT_ALLPASS_FILTER() { set_parameters({100, 50}); }
  static std::span<const PARAMETER<EFFECT_ALLPASS_FILTER>> parameters();
  std::string name() const override { return "Allpass filter"; }
  void process() override;

 private:
  float feedback_ = 0;
};

class EFFECT_RESONATOR : public PARAMETERS<EFFECT_RESONATOR, BAND_FILTER> {
 public:
  explicit EFFECT_RESONATOR(float center = 1000, float width = 1000) {
    set_parameters({center, width});
  }
  std::string name() const override { return "Resonator filter"; }

 private:
  void design() override;
};

class EFFECT_RESONANT_BANDPASS : public PARAMETERS<EFFECT_RESONANT_BANDPASS, BAND_FILTER> {
 public:
  explicit EFFECT_RESONANT_BANDPASS(float center = 1000, float width = 1000) {
    set_parameters({center, width});
  }
  std::string name() const override { return "Resonant bandpass filter"; }

 private:
  void design() override;
};

/// Fourth order: two sections in a row.
class EFFECT_RESONANT_LOWPASS : public PARAMETERS<EFFECT_RESONANT_LOWPASS, EFFECT_FILTER> {
 public:
  explicit EFFECT_RESONANT_LOWPASS(float cutoff = 1000, float resonance = 1, float gain = 1) {
    set_parameters({cutoff, resonance, gain});
  }
  static std::span<const PARAMETER<EFFECT_RESONANT_LOWPASS>> parameters();
  std::string name() const override { return "Resonant lowpass filter"; }
  void init(SAMPLE_BUFFER* sbuf) override { bind(sbuf, channels_); }
  void forget_sound() override { channels_.assign(channels_.size(), {}); }
  void process() override;

 private:
  struct CHANNEL {
    FILTER_SECTION::CHANNEL sections[2];
  };
  void design();

  float cutoff_ = 1000, resonance_ = 1, gain_ = 1;
  FILTER_SECTION sections_[2];
  std::vector<CHANNEL> channels_;
};

/// Weighs each sample and the one before.
class EFFECT_LOWPASS_SIMPLE : public PARAMETERS<EFFECT_LOWPASS_SIMPLE, EFFECT_FILTER> {
 public:
  explicit EFFECT_LOWPASS_SIMPLE(float cutoff = 1000) { set_parameters({cutoff}); }
  static std::span<const PARAMETER<EFFECT_LOWPASS_SIMPLE>> parameters();
  std::string name() const override { return "Simple lowpass filter"; }
  void init(SAMPLE_BUFFER* sbuf) override { bind(sbuf, previous_); }
  void forget_sound() override { previous_.assign(previous_.size(), {}); }
  void process() override;

 private:
  void design();

  float cutoff_ = 0;
  float a_ = 0, b_ = 0;
  std::vector<float> previous_;
};

/// Three RC stages in a row; what they hold back is fed into the input again.
class EFFECT_RC_LOWPASS_FILTER : public PARAMETERS<EFFECT_RC_LOWPASS_FILTER, EFFECT_FILTER> {
 public:
  explicit EFFECT_RC_LOWPASS_FILTER(float cutoff = 0.25, float resonance = 1) {
    set_parameters({cutoff, resonance});
  }
  static std::span<const PARAMETER<EFFECT_RC_LOWPASS_FILTER>> parameters();
  std::string name() const override { return "RC-lowpass filter"; }
  void init(SAMPLE_BUFFER* sbuf) override { bind(sbuf, channels_); }
  void forget_sound() override { channels_.assign(channels_.size(), {}); }
  void process() override;

 private:
  struct CHANNEL {
    float stage1 = 0.0015f, stage2 = -0.00067f, stage3 = 0;
    float feedback = 0;
  };

  float cutoff_ = 0;  // how far each stage goes towards its input, 0 to 1
  float resonance_ = 0;
  std::vector<CHANNEL> channels_;
};
