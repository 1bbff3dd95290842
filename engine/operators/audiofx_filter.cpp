#include "operators/audiofx_filter.h"

#include <cmath>
#include <numbers>

#include "base/sample-conversion.h"

using std::numbers::pi;
using std::numbers::sqrt2;

namespace {

/// Replaces each sample by filter(channel, sample). Two channels at a time: each output waits for
/// the one before, and meanwhile the processor works on the other channel.
template <typename CHANNEL, typename FILTER>
void Run(SAMPLE_BUFFER& samples, std::vector<CHANNEL>& channels, FILTER filter) {
  const int count = std::min<int>(channels.size(), samples.number_of_channels());
  const int length = samples.length_in_samples();
  int c = 0;
  for (; c + 1 < count; c += 2) {
    CHANNEL first = channels[c], second = channels[c + 1];
    float* const a = samples.buffer[c].get();
    float* const b = samples.buffer[c + 1].get();
    for (int n = 0; n < length; ++n) {
      a[n] = filter(first, a[n]);
      b[n] = filter(second, b[n]);
    }
    channels[c] = first;
    channels[c + 1] = second;
  }
  if (c < count) {
    CHANNEL last = channels[c];
    float* const a = samples.buffer[c].get();
    for (int n = 0; n < length; ++n) a[n] = filter(last, a[n]);
    channels[c] = last;
  }
}

/// radius ^ delay; a radius that gives no number is taken as 0.
double CombGain(double radius, double delay) {
  const double gain = delay > 0 ? std::pow(radius, delay) : 0;
  return std::isfinite(gain) ? gain : 0;
}

}  // namespace

void EFFECT_BW_FILTER::init(SAMPLE_BUFFER* sbuf) {
  bind(sbuf);
  channels_.resize(channels());
}

void EFFECT_BW_FILTER::process() {
  Run(*sbuf_repp, channels_,
      [a0 = a0_, a1 = double{a1_}, a2 = double{a2_}, b0 = double{b0_}, b1 = double{b1_}](CHANNEL& c,
                                                                                         float x) {
        const float input = a0 * x + (a1 * c.x1 + a2 * c.x2);
        // The latest output comes last, as the next sample waits for it.
        const float y = flush_tiny(input - b1 * c.y2 - b0 * c.y1);
        c = {x, c.x1, y, c.y1};
        return y;
      });
}

std::span<const PARAMETER<EFFECT_LOWPASS>> EFFECT_LOWPASS::parameters() {
  using E = EFFECT_LOWPASS;
  static constexpr PARAMETER<E> table[] = {plain<&E::cutoff_, &E::design>("cutoff-freq")};
  return table;
}

void EFFECT_LOWPASS::design() {
  const double k = 1 / std::tan(pi * relative(cutoff_));
  a0_ = 1 / (1 + sqrt2 * k + k * k);
  a1_ = 2 * a0_;
  a2_ = a0_;
  b0_ = 2 * (1 - k * k) * a0_;
  b1_ = (1 - sqrt2 * k + k * k) * a0_;
}

std::span<const PARAMETER<EFFECT_HIGHPASS>> EFFECT_HIGHPASS::parameters() {
  using E = EFFECT_HIGHPASS;
  static constexpr PARAMETER<E> table[] = {plain<&E::cutoff_, &E::design>("cutoff-freq")};
  return table;
}

void EFFECT_HIGHPASS::design() {
  const double k = std::tan(pi * relative(cutoff_));
  a0_ = 1 / (1 + sqrt2 * k + k * k);
  a1_ = -2 * a0_;
  a2_ = a0_;
  b0_ = 2 * (k * k - 1) * a0_;
  b1_ = (1 - sqrt2 * k + k * k) * a0_;
}

// For both band filters b0 follows from b1 as it was rounded: rounded for itself, it would make
// some wide and low bands unstable.

void EFFECT_BANDPASS::design() {
  const double k = 1 / std::tan(pi * relative(width_));
  a0_ = 1 / (1 + k);
  a2_ = -a0_;
  b1_ = (k - 1) / (1 + k);
  b0_ = -(1 + double{b1_}) * std::cos(2 * pi * relative(center_));
}

void EFFECT_BANDREJECT::design() {
  const double k = std::tan(pi * relative(width_));
  a0_ = 1 / (1 + k);
  a2_ = a0_;
  b1_ = (1 - k) / (1 + k);
  b0_ = -(1 + double{b1_}) * std::cos(2 * pi * relative(center_));
  a1_ = b0_;
}

void DELAY_FILTER::init(SAMPLE_BUFFER* sbuf) {
  bind(sbuf);
  lines_.resize(channels());
  reserve();
}

void DELAY_FILTER::set_delay(float samples) {
  samples = std::max(0.0f, std::min<float>(samples, kLongestDelay));
  if (samples == delay_) return;
  delay_ = samples;
  for (DELAY_LINE<float>& line : lines_)
    if (line.size() > samples) line.cut(samples);
  reserve();
}

void DELAY_FILTER::reserve() {
  for (DELAY_LINE<float>& line : lines_) line.reserve(length());
}

template <typename WORK>
void DELAY_FILTER::for_each_line(WORK work) {
  for (int c = 0; c < bound_channels(); ++c) work(lines_[c], length(), samples(c));
}

std::span<const PARAMETER<EFFECT_COMB_FILTER>> EFFECT_COMB_FILTER::parameters() {
  using E = EFFECT_COMB_FILTER;
  static constexpr PARAMETER<E> table[] = {
      {"delay-samples", [](const E& e) { return e.delay(); },
       [](E& e, float value) { e.set_delay(value); }},
      plain<&E::radius_>("radius"),
  };
  return table;
}

void EFFECT_COMB_FILTER::process() {
  // Beyond 1 the line would grow without end.
  const double gain = CombGain(std::clamp(radius_, -1.0f, 1.0f), delay());
  for_each_line([gain](DELAY_LINE<float>& line, size_t length, std::span<float> x) {
    line.run(length, x.size(), [gain, x = x.data()](size_t n, float oldest) {
      return x[n] = finite_sample(x[n] + gain * oldest);
    });
  });
}

std::span<const PARAMETER<EFFECT_INVERSE_COMB_FILTER>> EFFECT_INVERSE_COMB_FILTER::parameters() {
  using E = EFFECT_INVERSE_COMB_FILTER;
  static constexpr PARAMETER<E> table[] = {
      {"delay-samples", [](const E& e) { return e.delay(); },
       [](E& e, float value) { e.set_delay(value); }},
      plain<&E::radius_>("radius"),
  };
  return table;
}

void EFFECT_INVERSE_COMB_FILTER::process() {
  const double gain = CombGain(radius_, delay());
  for_each_line([gain](DELAY_LINE<float>& line, size_t length, std::span<float> x) {
    line.run(length, x.size(), [gain, x = x.data()](size_t n, float oldest) {
      const float input = x[n];
      x[n] = input - gain * oldest;
      return input;
    });
  });
}

std::span<const PARAMETER<EFFECT_ALLPASS_FILTER>> EFFECT_ALLPASS_FILTER::parameters() {
  using E = EFFECT_ALLPASS_FILTER;
  static constexpr PARAMETER<E> table[] = {
      {"delay-samples", [](const E& e) { return e.delay(); },
       [](E& e, float value) { e.set_delay(value); }},
      percent<&E::feedback_>("feedback-%"),
  };
  return table;
}

void EFFECT_ALLPASS_FILTER::process() {
  const double f = feedback_, rest = 1 - f * f;
  for_each_line([=](DELAY_LINE<float>& line, size_t length, std::span<float> x) {
    // Until the line is full there is only the scaled input.
    const size_t filling = std::min(x.size(), length - std::min(length, line.size()));
    const auto scaled = [f, x = x.data()](size_t n, float) {
      const float input = x[n];
      x[n] = flush_tiny((1 - f) * input);
      return input;
    };
    line.run(length, filling, scaled);
    line.run(length, x.size() - filling, [f, rest, x = x.data() + filling](size_t n, float oldest) {
      const float input = x[n];
      x[n] = flush_tiny(-f * input + rest * (input + f * oldest));
      return input;
    });
  });
}

void EFFECT_RESONATOR::init(SAMPLE_BUFFER* sbuf) {
  bind(sbuf);
  channels_.resize(channels());
}

void EFFECT_RESONATOR::design() {
  c1_ = std::exp(-2 * pi * relative(width_));
  const double r = c1_;
  c0_ = -4 * r / (1 + r) * std::cos(2 * pi * relative(center_));
  gain_ = (1 - r) * std::sqrt(std::max(0.0, 1 - double{c0_} * c0_ / (4 * r)));
}

void EFFECT_RESONATOR::process() {
  Run(*sbuf_repp, channels_,
      [gain = double{gain_}, c0 = double{c0_}, c1 = double{c1_}](CHANNEL& c, float x) {
        const float y = gain * x - c1 * c.y2 - c0 * c.y1;
        c = {flush_tiny(y), c.y1};
        return y;
      });
}

void EFFECT_RESONANT_BANDPASS::init(SAMPLE_BUFFER* sbuf) {
  bind(sbuf);
  channels_.resize(channels());
}

void EFFECT_RESONANT_BANDPASS::design() {
  const double r = std::max(0.0, 1 - pi * relative(width_));
  const double cosine = 2 * r / (1 + r * r) * std::cos(2 * pi * relative(center_));
  radius_squared_ = r * r;
  a_ = (1 - r * r) * std::sqrt(1 - cosine * cosine);
  b_ = 2 * r * cosine;
}

void EFFECT_RESONANT_BANDPASS::process() {
  Run(*sbuf_repp, channels_,
      [a = a_, b = double{b_}, r2 = double{radius_squared_}](CHANNEL& c, float x) {
        const float y = flush_tiny(a * x - r2 * c.y2 + b * c.y1);
        c = {y, c.y1};
        return y;
      });
}

std::span<const PARAMETER<EFFECT_RESONANT_LOWPASS>> EFFECT_RESONANT_LOWPASS::parameters() {
  using E = EFFECT_RESONANT_LOWPASS;
  static constexpr PARAMETER<E> table[] = {
      plain<&E::cutoff_, &E::recompute_sections>("cutoff-freq"),
      plain<&E::resonance_, &E::recompute_sections>("resonance"),
      plain<&E::gain_, &E::recompute_sections>("gain"),
  };
  return table;
}

void EFFECT_RESONANT_LOWPASS::init(SAMPLE_BUFFER* sbuf) {
  bind(sbuf);
  channels_.resize(channels());
}

void EFFECT_RESONANT_LOWPASS::recompute_sections() {
  if (cutoff_ == 0) cutoff_ = 0.1f;
  k_ = gain_;
  transform_section(0);
  transform_section(1);
}

/// The analog section 1 / (1 + damping s + s^2), by the bilinear transform.
void EFFECT_RESONANT_LOWPASS::transform_section(int section) {
  static constexpr double kButterworth[] = {0.765367, 1.847759};
  const double resonance = std::max(0.01, std::min<double>(resonance_, 100));
  const double damping = kButterworth[section] / resonance;
  const double s = 1 / std::tan(pi * relative(cutoff_));
  const double divisor = 1 + damping * s + s * s;
  k_ = k_ / divisor;
  sections_[section].b1 = (2 - 2 * s * s) / divisor;
  sections_[section].b2 = (1 - damping * s + s * s) / divisor;
}

void EFFECT_RESONANT_LOWPASS::process() {
  const double b1[] = {sections_[0].b1, sections_[1].b1};
  const double b2[] = {sections_[0].b2, sections_[1].b2};
  Run(*sbuf_repp, channels_, [=, k = k_](CHANNEL& c, float x) {
    float sample = k * x;
    for (int i = 0; i < 2; ++i) {
      const float w = flush_tiny(sample - b2[i] * c.w2[i] - b1[i] * c.w1[i]);
      sample = w + 2 * c.w1[i] + c.w2[i];
      c.w2[i] = c.w1[i];
      c.w1[i] = w;
    }
    return sample;
  });
}

std::span<const PARAMETER<EFFECT_LOWPASS_SIMPLE>> EFFECT_LOWPASS_SIMPLE::parameters() {
  using E = EFFECT_LOWPASS_SIMPLE;
  static constexpr PARAMETER<E> table[] = {plain<&E::cutoff_, &E::design>("cutoff-freq")};
  return table;
}

void EFFECT_LOWPASS_SIMPLE::init(SAMPLE_BUFFER* sbuf) {
  bind(sbuf);
  previous_.resize(channels());
}

void EFFECT_LOWPASS_SIMPLE::design() {
  a_ = 2 * pi * relative(cutoff_);
  // The rate divides twice: the weight of the sample before is always close to a half.
  b_ = std::exp(-a_ / samples_per_second());
}

void EFFECT_LOWPASS_SIMPLE::process() {
  Run(*sbuf_repp, previous_, [a = a_ * 0.5f, b = b_ * 0.5f](float& previous, float x) {
    const float y = flush_tiny(a * x + b * previous);
    previous = x;
    return y;
  });
}

std::span<const PARAMETER<EFFECT_RC_LOWPASS_FILTER>> EFFECT_RC_LOWPASS_FILTER::parameters() {
  using E = EFFECT_RC_LOWPASS_FILTER;
  static constexpr PARAMETER<E> table[] = {
      plain<&E::cutoff_>("cutoff-freq"),
      plain<&E::resonance_>("resonance"),
  };
  return table;
}

void EFFECT_RC_LOWPASS_FILTER::init(SAMPLE_BUFFER* sbuf) {
  sbuf_repp = sbuf;
  channels_.resize(sbuf->number_of_channels());
}

void EFFECT_RC_LOWPASS_FILTER::process() {
  const float cutoff = std::max(0.0f, std::min(cutoff_, 1.0f)), rest = 1 - cutoff;
  Run(*sbuf_repp, channels_, [=, resonance = resonance_](CHANNEL& c, float x) {
    float input = x + resonance * c.feedback;
    input = input > 1 ? 1 : input >= -1 ? input : -1;
    c.stage1 = cutoff * input + rest * c.stage1;
    c.stage2 = cutoff * c.stage1 + rest * c.stage2;
    c.stage3 = cutoff * c.stage2 + rest * c.stage3;
    c.feedback = input - c.stage3;
    return c.stage3;
  });
}
