/*
 * Filters each channel in place. Most filters turn their parameters into coefficients in design(),
 * often those of a FILTER_SECTION, and process() hands them to Run() with one state per channel.
 * The comb and allpass filters instead read old samples from a delay line per channel, which
 * DELAY_FILTER adapts when the delay changes. States and lines last from buffer to buffer, and
 * design() leaves them as they are.
 */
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
    // Copies can stay in registers during the loop. They must be written back, or the next buffer
    // would go on from an old state.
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

/// Where a slider ends. Beyond, radius ^ delay soon is thousands.
constexpr PARAMETER_RANGE Radius(float initial) {
  return {.default_value = initial, .lower = 0, .upper = 1};
}

/// radius ^ delay; a radius that gives no number is taken as 0.
double CombGain(double radius, double delay) {
  // A radius of 0.99 and a delay of 100 give 0.366. A negative radius with a fractional delay
  // gives NaN, and a large one may overflow.
  const double gain = delay > 0 ? std::pow(radius, delay) : 0;
  return std::isfinite(gain) ? gain : 0;
}

/// For band filters: the damping that gives a width at a center, both as parts of the sample rate.
double BandDamping(double center, double width) {
  // Makes up for the way the bilinear transform bends frequencies, so the width between the
  // half-power points is exact. A center of 0.25 and a width of 0.05 give 2 * 0.158 / 1 = 0.317.
  return 2 * std::tan(pi * width) / std::sin(2 * pi * center);
}

/// a / (1 + b1 z^-1 + b2 z^-2), which is a mix of all that a section with these poles offers.
FILTER_SECTION Resonance(double a, double b1, double b2) {
  // The denominator at z = 1 and at z = -1. Their ratio is the square of the section's g, which
  // atan() below turns back into a frequency.
  const double at_zero = 1 + b1 + b2, at_half = 1 - b1 + b2;  // of the sample rate
  const double g = std::sqrt(at_zero / at_half);
  const double damping = 2 * (1 - b2) * g / at_zero;
  const double level = a / at_zero;
  // In terms of the section's integrators the constant numerator becomes (1 + g s)^2, and these
  // weights add up to it. The damping is also passed as the gain of band and low, hence the
  // divisions by it.
  const FILTER_SECTION::MIX mix = {.input = level * g * g,
                                   .band = level * (2 * g / damping - g * g),
                                   .low = level * (1 - g * g) / damping};
  return {std::atan(g) / pi, damping, damping, mix};
}

}  // namespace

/// With the bilinear transform, so a step of each integrator takes in half of what comes next.
FILTER_SECTION::FILTER_SECTION(double frequency, double damping, double gain, const MIX& mix) {
  // Bends the frequency so that the cutoff ends up exactly where it was asked for: 0.25 gives a g
  // of 1. It must stay below 0.5, where tan() has its pole.
  const double g = std::tan(pi * frequency);
  // The band output depends on itself within one sample; this factor solves that equation.
  const double c = 1 / (1 + g * (g + damping));
  // A strong input would fill the second integrator far beyond what is heard: it holds a part.
  const double scale = std::max(gain, 1.0);
  const double low = mix.low * scale;
  const double band_of[] = {g * c * gain, c, -g * c * scale};
  const double low_of[] = {g * g * c * gain / scale, g * c / scale, 1 - g * g * c};

  input_ = mix.input + mix.band * band_of[0] + low * low_of[0];
  band_ = mix.band * band_of[1] + low * low_of[1];
  low_ = mix.band * band_of[2] + low * low_of[2];
  // An integrator's new state is twice its output less its old state, hence the 2 and the -1.
  input_to_band_ = 2 * band_of[0];
  band_to_band_ = 2 * band_of[1] - 1;
  low_to_band_ = 2 * band_of[2];
  input_to_low_ = 2 * low_of[0];
  band_to_low_ = 2 * low_of[1];
  low_to_low_ = 2 * low_of[2] - 1;
}

void EFFECT_BW_FILTER::process() {
  Run(*sbuf_repp, channels_, [section = section_](FILTER_SECTION::CHANNEL& c, float x) {
    return flush_tiny(section.run(c, x));
  });
}

std::span<const PARAMETER<EFFECT_LOWPASS>> EFFECT_LOWPASS::parameters() {
  using E = EFFECT_LOWPASS;
  static constexpr PARAMETER<E> table[] = {plain<&E::cutoff_, &E::design>("cutoff-freq")};
  return table;
}

void EFFECT_LOWPASS::design() {
  // A damping of sqrt2 is Butterworth's: no peak, and half the power at the cutoff.
  section_ = FILTER_SECTION(relative(cutoff_), sqrt2, 1, {.low = 1});
}

std::span<const PARAMETER<EFFECT_HIGHPASS>> EFFECT_HIGHPASS::parameters() {
  using E = EFFECT_HIGHPASS;
  static constexpr PARAMETER<E> table[] = {plain<&E::cutoff_, &E::design>("cutoff-freq")};
  return table;
}

void EFFECT_HIGHPASS::design() {
  section_ = FILTER_SECTION(relative(cutoff_), sqrt2, 1, {.input = 1, .band = -sqrt2, .low = -1});
}

std::span<const PARAMETER<BAND_FILTER>> BAND_FILTER::parameters() {
  static constexpr PARAMETER<BAND_FILTER> table[] = {
      plain<&BAND_FILTER::center_, &BAND_FILTER::design>("center-freq"),
      {"width", [](const BAND_FILTER& f) { return f.width_; },
       [](BAND_FILTER& f, float value) {
         // 0 takes half the center of this moment, so 1000 Hz give 500; a center set later doesn't
         // change the width.
         f.width_ = value == 0 ? f.center_ * 0.5f : value;
         f.design();
       }},
  };
  return table;
}

void EFFECT_BANDPASS::design() {
  // The band output peaks at gain / damping, so the same value for both gives 1 at the center.
  const double damping = BandDamping(relative(center_), relative(width_));
  section_ = FILTER_SECTION(relative(center_), damping, damping, {.band = 1});
}

void EFFECT_BANDREJECT::design() {
  const double damping = BandDamping(relative(center_), relative(width_));
  // At the center the band output equals the input, so the difference is 0.
  section_ = FILTER_SECTION(relative(center_), damping, damping, {.input = 1, .band = -1});
}

void DELAY_FILTER::init(SAMPLE_BUFFER* sbuf) {
  bind(sbuf, lines_);
  reserve(delay_);
}

void DELAY_FILTER::set_delay(float samples) {
  samples = limited(samples);
  if (samples == delay_) return;
  delay_ = samples;
  for (DELAY_LINE<float>& line : lines_)
    if (line.size() > samples) line.cut(samples);
  reserve(delay_);
}

void DELAY_FILTER::forget_sound() {
  for (DELAY_LINE<float>& line : lines_) line.cut(0);
}

void DELAY_FILTER::make_room(int param, float value) {
  // Parameter 1 is the delay in the tables of the three filters below. Only room is made here;
  // delay_ stays.
  if (param == 1) reserve(limited(value));
}

void DELAY_FILTER::reserve(float delay) {
  for (DELAY_LINE<float>& line : lines_) line.reserve(length(delay));
}

template <typename WORK>
void DELAY_FILTER::for_each_line(WORK work) {
  for (int c = 0; c < bound_channels(); ++c) work(lines_[c], length(delay_), samples(c));
}

std::span<const PARAMETER<EFFECT_COMB_FILTER>> EFFECT_COMB_FILTER::parameters() {
  using E = EFFECT_COMB_FILTER;
  static constexpr PARAMETER<E> table[] = {
      {"delay-samples", [](const E& e) { return e.delay(); },
       [](E& e, float value) { e.set_delay(value); }},
      plain<&E::radius_>("radius", Radius(0.99)),
  };
  return table;
}

void EFFECT_COMB_FILTER::process() {
  // Beyond 1 the line would grow without end.
  const double gain = CombGain(std::clamp(radius_, -1.0f, 1.0f), delay());
  for_each_line([gain](DELAY_LINE<float>& line, size_t length, std::span<float> x) {
    // Returns the output, so the line feeds it back.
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
      plain<&E::radius_>("radius", Radius(1)),
  };
  return table;
}

void EFFECT_INVERSE_COMB_FILTER::process() {
  const double gain = CombGain(radius_, delay());
  for_each_line([gain](DELAY_LINE<float>& line, size_t length, std::span<float> x) {
    line.run(length, x.size(), [gain, x = x.data()](size_t n, float oldest) {
      // The line needs the input, which is overwritten next. Nothing is fed back, so the gain
      // needs no bound as in the comb filter.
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
    // Serves while the line fills. With a length of 100, 30 samples held and a buffer of 256, it
    // handles the first 70; the second run does the other 186 and counts n from 0 again.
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

void EFFECT_RESONATOR::design() {
  const double r = std::exp(-2 * pi * relative(width_));
  const double b1 = -4 * r / (1 + r) * std::cos(2 * pi * relative(center_));
  // (1 + r)^2 is at least 4 r, so only rounding can bring the root's argument below 0.
  section_ = Resonance((1 - r) * std::sqrt(std::max(0.0, 1 - b1 * b1 / (4 * r))), b1, r);
}

void EFFECT_RESONANT_BANDPASS::design() {
  // The radius of the poles. Widths beyond 1 / pi stop at 0, where the section passes the input
  // unchanged.
  const double r = std::max(0.0, 1 - pi * relative(width_));
  const double cosine = 2 * r / (1 + r * r) * std::cos(2 * pi * relative(center_));
  section_ = Resonance((1 - r * r) * std::sqrt(1 - cosine * cosine), -2 * r * cosine, r * r);
}

std::span<const PARAMETER<EFFECT_RESONANT_LOWPASS>> EFFECT_RESONANT_LOWPASS::parameters() {
  using E = EFFECT_RESONANT_LOWPASS;
  static constexpr PARAMETER<E> table[] = {
      plain<&E::cutoff_, &E::design>("cutoff-freq"),
      plain<&E::resonance_, &E::design>("resonance"),
      plain<&E::gain_, &E::design>("gain"),
  };
  return table;
}

void EFFECT_RESONANT_LOWPASS::design() {
  static constexpr double kButterworth[] = {0.765367, 1.847759};
  if (cutoff_ == 0) cutoff_ = 0.1f;
  // Resonance divides the dampings, so 2 halves both and sharpens the peak. The bounds keep out a
  // division by 0, and nested in this order they turn NaN into 0.01.
  const double resonance = std::max(0.01, std::min<double>(resonance_, 100));
  for (int i = 0; i < 2; ++i)
    sections_[i] = FILTER_SECTION(relative(cutoff_), kButterworth[i] / resonance, 1, {.low = 1});
}

void EFFECT_RESONANT_LOWPASS::process() {
  Run(*sbuf_repp, channels_,
      [gain = gain_, first = sections_[0], second = sections_[1]](CHANNEL& c, float x) {
        return flush_tiny(second.run(c.sections[1], first.run(c.sections[0], gain * x)));
      });
}

std::span<const PARAMETER<EFFECT_LOWPASS_SIMPLE>> EFFECT_LOWPASS_SIMPLE::parameters() {
  using E = EFFECT_LOWPASS_SIMPLE;
  static constexpr PARAMETER<E> table[] = {plain<&E::cutoff_, &E::design>("cutoff-freq")};
  return table;
}

void EFFECT_LOWPASS_SIMPLE::design() {
  a_ = 2 * pi * relative(cutoff_);
  // The rate divides twice: the weight of the sample before is always close to a half.
  b_ = std::exp(-a_ / samples_per_second());
}

void EFFECT_LOWPASS_SIMPLE::process() {
  // The state is the last input, not the last output, so nothing is fed back.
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

void EFFECT_RC_LOWPASS_FILTER::process() {
  // The cutoff is the weight of each stage's new input, not a frequency. At 1 the stages pass it
  // on, at 0 they keep their values.
  const float cutoff = std::max(0.0f, std::min(cutoff_, 1.0f)), rest = 1 - cutoff;
  Run(*sbuf_repp, channels_, [=, resonance = resonance_](CHANNEL& c, float x) {
    // Adds back, scaled, what the three stages took out of the sample before.
    float input = x + resonance * c.feedback;
    // Bounds the loop, however high the resonance. NaN fails both comparisons and becomes -1, so
    // it can't settle in the stages.
    input = input > 1 ? 1 : input >= -1 ? input : -1;
    c.stage1 = cutoff * input + rest * c.stage1;
    c.stage2 = cutoff * c.stage1 + rest * c.stage2;
    c.stage3 = cutoff * c.stage2 + rest * c.stage3;
    c.feedback = input - c.stage3;
    return c.stage3;
  });
}
