// Filters: their frequency responses, and what they remember.
#include <cmath>
#include <complex>
#include <functional>
#include <numbers>

#include "effect-test.h"
#include "operators/audiofx_filter.h"

using std::numbers::pi;
using testing::Each;
using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

namespace {

using COMPLEX = std::complex<double>;
constexpr int kRate = 44100;

template <typename EFFECT>
std::unique_ptr<CHAIN_OPERATOR> New() {
  return std::make_unique<EFFECT>();
}
using MAKE = std::function<std::unique_ptr<CHAIN_OPERATOR>()>;

/// What an impulse adds to the output.
std::vector<float> ImpulseResponse(const MAKE& make, const std::vector<float>& parameters,
                                   int length) {
  // A silent run is subtracted because a filter may give output of its own, as the RC lowpass
  // does. The impulse is 0.5, below the level of 1 at which that filter clips, and the difference
  // is doubled to stand for an impulse of 1. Each run has a new effect.
  std::vector<float> input(length);
  const auto quiet = CHAIN_OF_ONE(make(), kRate, parameters).Process({input})[0];
  input[0] = 0.5;
  auto output = CHAIN_OF_ONE(make(), kRate, parameters).Process({input})[0];
  for (int n = 0; n < length; ++n) output[n] = 2 * (output[n] - quiet[n]);
  return output;
}

// Magnitude of the Fourier transform at one frequency, summed directly. It is right only if the
// response has died away within its length.
double Gain(const std::vector<float>& response, double frequency) {
  COMPLEX sum = 0;
  for (size_t n = 0; n < response.size(); ++n)
    sum += double{response[n]} * std::polar(1.0, -2 * pi * frequency / kRate * n);
  return std::abs(sum);
}

/// The analog frequency that the bilinear transform gives.
double Warped(double frequency) { return std::tan(pi * frequency / kRate); }
/// z^-n
COMPLEX Delayed(double frequency, double n) {
  return std::polar(1.0, -2 * pi * frequency / kRate * n);
}

}  // namespace

TEST(Filters, HaveTheResponseOfTheirFormula) {
  // 0 at the centre, where both cosines agree, and about 1 at the edges of the width. The bandpass
  // has the gain 1 / hypot(1, band); the bandreject takes 1 / band instead.
  const auto band = [](double f, double center, double width) {
    const double w = 2 * pi * f / kRate;
    return std::abs(2 * std::cos(w) - 2 * std::cos(2 * pi * center / kRate)) /
           (2 * std::sin(w) * Warped(width));
  };
  const auto resonator = [](double f, double center, double width) {
    // Two poles, with r as the square of their radius. c places them so that the peak lies at the
    // centre, and the factors before the fraction make that peak 1.
    const double r = std::exp(-2 * pi * width / kRate);
    const double c = 4 * r / (1 + r) * std::cos(2 * pi * center / kRate);
    return (1 - r) * std::sqrt(1 - c * c / (4 * r)) /
           std::abs(1.0 - c * Delayed(f, 1) + r * Delayed(f, 2));
  };
  const auto resonant_bandpass = [](double f, double center, double width) {
    // The same shape, but here r is the radius itself and falls in a straight line with the width,
    // not as exp.
    const double r = 1 - pi * width / kRate;
    const double angle = std::acos(2 * r / (1 + r * r) * std::cos(2 * pi * center / kRate));
    return (1 - r * r) * std::sin(angle) /
           std::abs(1.0 - 2 * r * std::cos(angle) * Delayed(f, 1) + r * r * Delayed(f, 2));
  };
  const struct {
    const char* title;
    MAKE make;
    std::vector<float> parameters;
    // The bandreject is expected to be 1000 wide, because a width of 0 means half the centre of
    // 2000. The radius of the combs counts once per sample, so a trip through 20 samples has the
    // factor 0.95^20, about 0.358.
    std::function<double(double)> gain;
  } cases[] = {
      {"lowpass",
       New<EFFECT_LOWPASS>,
       {1000},
       [](double f) { return 1 / std::sqrt(1 + std::pow(Warped(f) / Warped(1000), 4)); }},
      {"highpass",
       New<EFFECT_HIGHPASS>,
       {3000},
       [](double f) { return 1 / std::sqrt(1 + std::pow(Warped(3000) / Warped(f), 4)); }},
      {"bandpass",
       New<EFFECT_BANDPASS>,
       {2000, 500},
       [&](double f) { return 1 / std::hypot(1, band(f, 2000, 500)); }},
      {"bandpass, narrow",
       New<EFFECT_BANDPASS>,
       {1000, 2},
       [&](double f) { return 1 / std::hypot(1, band(f, 1000, 2)); }},
      {"bandreject",
       New<EFFECT_BANDREJECT>,
       {2000, 0},
       [&](double f) { return 1 / std::hypot(1, 1 / band(f, 2000, 1000)); }},
      {"comb",
       New<EFFECT_COMB_FILTER>,
       {20, 0.95},
       [](double f) { return 1 / std::abs(1.0 - std::pow(0.95, 20) * Delayed(f, 20)); }},
      {"inverse comb",
       New<EFFECT_INVERSE_COMB_FILTER>,
       {20, 0.95},
       [](double f) { return std::abs(1.0 - std::pow(0.95, 20) * Delayed(f, 20)); }},
      {"resonator",
       New<EFFECT_RESONATOR>,
       {2000, 200},
       [&](double f) { return resonator(f, 2000, 200); }},
      {"resonator, wide",
       New<EFFECT_RESONATOR>,
       {200, 5000},
       [&](double f) { return resonator(f, 200, 5000); }},
      {"resonant bandpass",
       New<EFFECT_RESONANT_BANDPASS>,
       {2000, 200},
       [&](double f) { return resonant_bandpass(f, 2000, 200); }},
      {"resonant bandpass, wide",
       New<EFFECT_RESONANT_BANDPASS>,
       {200, 5000},
       [&](double f) { return resonant_bandpass(f, 200, 5000); }},
      {"resonant lowpass",
       New<EFFECT_RESONANT_LOWPASS>,
       {2000, 3, 0.5},
       [](double f) {
         const double s = Warped(f) / Warped(2000);
         // Two second-order sections with the damping of a fourth-order Butterworth filter,
         // divided by the resonance of 3. The 0.5 is the third parameter.
         return 0.5 / std::abs(COMPLEX(1 - s * s, 0.765367 / 3 * s)) /
                std::abs(COMPLEX(1 - s * s, 1.847759 / 3 * s));
       }},
      {"simple lowpass",
       New<EFFECT_LOWPASS_SIMPLE>,
       {5000},
       [](double f) {
         const double a = 2 * pi * 5000 / kRate;
         return std::abs(a + std::exp(-a / kRate) * Delayed(f, 1)) / 2;
       }},
      {"RC lowpass",
       New<EFFECT_RC_LOWPASS_FILTER>,
       {0.25, 0},
       [](double f) { return std::pow(std::abs(0.25 / (1.0 - 0.75 * Delayed(f, 1))), 3); }},
  };
  for (const auto& [title, make, parameters, gain] : cases) {
    // The narrowest filter sets the length: with a width of 2 Hz the response falls as exp(-2 pi
    // t), and after 100000 samples, or 2.27 s, less than 1e-6 is left.
    const std::vector<float> response = ImpulseResponse(make, parameters, 100000);
    for (const double f : {50, 700, 1000, 1990, 2100, 3000, 9000, 20000})
      EXPECT_NEAR(Gain(response, f), gain(f), 1e-4 + 1e-3 * gain(f)) << title << " at " << f;
  }
}

TEST(Filters, SurviveChannelsThatChangeAndParametersOfZero) {
  ExpectRobust(EFFECT_LOWPASS());
  ExpectRobust(EFFECT_HIGHPASS());
  ExpectRobust(EFFECT_BANDPASS());
  ExpectRobust(EFFECT_BANDREJECT());
  ExpectRobust(EFFECT_COMB_FILTER());
  ExpectRobust(EFFECT_INVERSE_COMB_FILTER());
  ExpectRobust(EFFECT_ALLPASS_FILTER());
  ExpectRobust(EFFECT_RESONATOR());
  ExpectRobust(EFFECT_RESONANT_BANDPASS());
  ExpectRobust(EFFECT_RESONANT_LOWPASS());
  ExpectRobust(EFFECT_LOWPASS_SIMPLE());
  ExpectRobust(EFFECT_RC_LOWPASS_FILTER());
}

/// A controller may sweep through any value. The filter must neither grow nor keep what isn't a
/// number, and must read back what it was given.
TEST(Filters, RecoverFromAnyFrequencyAndWidth) {
  std::vector<float> noise(10000);
  // A fixed seed gives the same noise in each run; signed 32-bit values divided by 2^32 lie
  // between -0.5 and 0.5.
  uint32_t state = 1;
  for (float& sample : noise)
    sample = static_cast<int32_t>(state = state * 1664525 + 1013904223) / 4294967296.0f;
  const std::vector<float> values = {-1000, 0,     1e-3, 0.5,      5,   50,  15000,
                                     22049, 22050, 1e9,  INFINITY, NAN, 1000};
  for (const MAKE& make :
       {MAKE(New<EFFECT_LOWPASS>), MAKE(New<EFFECT_HIGHPASS>), MAKE(New<EFFECT_BANDPASS>),
        MAKE(New<EFFECT_BANDREJECT>), MAKE(New<EFFECT_RESONATOR>),
        MAKE(New<EFFECT_RESONANT_BANDPASS>), MAKE(New<EFFECT_RESONANT_LOWPASS>),
        MAKE(New<EFFECT_RC_LOWPASS_FILTER>)}) {
    CHAIN_OF_ONE chain(make(), kRate, {1000, 1, 1});
    CHAIN_OPERATOR& filter = chain.effect();
    SCOPED_TRACE(filter.name());
    for (const float first : values)
      for (const float second : values) {
        // A filter with one parameter has no use for the second, so it runs once per frequency,
        // with 1000.
        if (filter.number_of_params() == 1 && second != 1000) continue;
        filter.set_parameter(1, first);
        filter.set_parameter(2, second);
        // Just negative values are compared: 0 may read back as something else, 0.1 for the
        // resonant lowpass, and NAN equals nothing.
        if (first < 0) {
          EXPECT_EQ(filter.get_parameter(1), first);
        }
        chain.Process({noise});
        // While the other chain keeps its state through the whole sweep, this new one starts with
        // the odd values. ASSERT_LT fails for NAN too.
        const AUDIO output = CHAIN_OF_ONE(make(), kRate, {first, second, 1}).Process({noise});
        for (const float sample : output[0])
          ASSERT_LT(std::fabs(sample), 1000) << first << ", " << second;
      }
    // Back at ordinary values, ten seconds of silence must drain what the sweep left inside; a NAN
    // in there would stay.
    filter.set_parameter(1, 1000);
    filter.set_parameter(2, 100);
    chain.Process({std::vector<float>(10 * kRate)});
    EXPECT_THAT(chain.Process({std::vector<float>(100)})[0], Each(FloatNear(0, 1e-6)));
  }
}

/// What is still inside belongs to another frequency and width.
TEST(Filters, DontThumpWhenTheyAreSwept) {
  // Half a second holds 55 whole cycles, so the tone can be played twice without a step of its
  // own, and a jump comes from the change of parameters.
  std::vector<float> tone(kRate / 2);
  for (size_t n = 0; n < tone.size(); ++n) tone[n] = std::sin(2 * pi * 110 * n / kRate);
  for (const MAKE& make :
       {MAKE(New<EFFECT_LOWPASS>), MAKE(New<EFFECT_HIGHPASS>), MAKE(New<EFFECT_RESONANT_LOWPASS>),
        MAKE(New<EFFECT_BANDPASS>), MAKE(New<EFFECT_BANDREJECT>), MAKE(New<EFFECT_RESONATOR>),
        MAKE(New<EFFECT_RESONANT_BANDPASS>)}) {
    // The resonant lowpass has three parameters; its second isn't treated as a width and stays at
    // 1.
    const bool has_width = make()->number_of_params() == 2;
    const std::vector<float> widths = has_width ? std::vector<float>{1, 10000} : std::vector{1.0f};
    for (const float from : {0, 110, 10000})
      for (const float old_width : widths)
        for (const float to : {0, 110, 10000})
          for (const float width : widths) {
            CHAIN_OF_ONE chain(make(), kRate, {from, old_width, 1});
            chain.Process({tone});
            chain.effect().set_parameter(1, to);
            chain.effect().set_parameter(2, width);
            const std::vector<float> output = chain.Process({tone})[0];
            const auto [low, high] = std::ranges::minmax(output);
            ASSERT_LT(std::max(-low, high), 2.2)
                << chain.effect().name() << " from " << from << ", " << old_width << " to " << to
                << ", " << width;
          }
  }
}

TEST(Filters, ReadBackWhatTheyUse) {
  const struct {
    MAKE make;
    // A width of 0 becomes half the centre: 3000 gives 1500.
    std::vector<float> set, expected;
  } cases[] = {
      {New<EFFECT_BANDPASS>, {3000, 0}, {3000, 1500}},
      {New<EFFECT_BANDREJECT>, {3000, 0}, {3000, 1500}},
      {New<EFFECT_RESONATOR>, {3000, 0}, {3000, 1500}},
      {New<EFFECT_RESONANT_BANDPASS>, {3000, 0}, {3000, 1500}},
      {New<EFFECT_RESONANT_LOWPASS>, {0, 2, 3}, {0.1, 2, 3}},
      {New<EFFECT_ALLPASS_FILTER>, {10, 50}, {10, 50}},
      {New<EFFECT_COMB_FILTER>, {NAN, 0.5}, {0, 0.5}},
      {New<EFFECT_COMB_FILTER>, {1e30, 0.5}, {kLongestDelay, 0.5}},
  };
  for (const auto& [make, set, expected] : cases) {
    const auto filter = make();
    Prepare(*filter, kRate, set);
    // One number past the last: the 7 must neither be stored nor change another parameter.
    filter->set_parameter(expected.size() + 1, 7);
    for (size_t n = 0; n < expected.size(); ++n)
      EXPECT_FLOAT_EQ(filter->get_parameter(n + 1), expected[n]) << filter->name();
    EXPECT_EQ(filter->get_parameter(expected.size() + 1), 0) << filter->name();
  }
}

TEST(Filters, GoOnWhereTheyStopped) {
  std::vector<float> input;
  for (int n = 0; n < 1000; ++n) input.push_back(std::sin(0.1f * n));
  const auto part = [](const std::vector<float>& samples, int from, int to) {
    return std::vector<float>(samples.begin() + from, samples.begin() + to);
  };
  for (const MAKE& make :
       {MAKE(New<EFFECT_LOWPASS>), MAKE(New<EFFECT_COMB_FILTER>),
        MAKE(New<EFFECT_INVERSE_COMB_FILTER>), MAKE(New<EFFECT_ALLPASS_FILTER>),
        MAKE(New<EFFECT_RESONATOR>), MAKE(New<EFFECT_RESONANT_BANDPASS>),
        MAKE(New<EFFECT_RESONANT_LOWPASS>), MAKE(New<EFFECT_RC_LOWPASS_FILTER>)}) {
    const std::vector<float> parameters = {make()->get_parameter(1), 0.9, 1};
    // parts starts at another rate and with three channels. Its output must still equal that of
    // whole exactly, so the coefficients have to follow the new rate and the cut at sample 333
    // must leave no trace.
    CHAIN_OF_ONE whole(make(), kRate, parameters), parts(make(), 48000, parameters, 3);
    SCOPED_TRACE(whole.effect().name());
    const std::vector<float> expected = whole.Process({input})[0];

    dynamic_cast<VMR_SAMPLERATE_AWARE&>(parts.effect()).set_samples_per_second(kRate);
    AUDIO output = parts.Process(AUDIO(3, part(input, 0, 333)));
    for (const auto& channel : output) EXPECT_EQ(channel, part(expected, 0, 333));
    // Going down to one channel and back to two keeps the memory of the first and drops that of
    // the second. So channel 0 goes on at 333 while channel 1 starts again at 0.
    parts.effect().release();
    parts.Init(1);
    parts.Init(2);
    output = parts.Process({part(input, 333, 1000), part(input, 0, 667)});
    EXPECT_EQ(output[0], part(expected, 333, 1000));
    EXPECT_EQ(output[1], part(expected, 0, 667)) << "a new channel starts from silence";
  }
}

/// Also at 0, where sliders end.
TEST(Filters, EndInSilence) {
  for (const MAKE& make : {MAKE(New<EFFECT_LOWPASS>), MAKE(New<EFFECT_RESONANT_BANDPASS>),
                           MAKE(New<EFFECT_RESONANT_LOWPASS>), MAKE(New<EFFECT_RESONATOR>)}) {
    const float second = make()->get_parameter(2);  // width or resonance
    // At 0 the memory gets ten seconds to fade instead of one. The output must then be exactly 0,
    // not merely small.
    for (const auto& [frequency, seconds] : {std::pair(1000, 1), std::pair(0, 10)}) {
      CHAIN_OF_ONE chain(make(), kRate, {1000, second, 1});
      chain.Feed(1, 100);
      chain.effect().set_parameter(1, frequency);
      chain.Feed(0, seconds * kRate);
      EXPECT_THAT(chain.Feed(0, 100), Each(0)) << chain.effect().name() << " at " << frequency;
    }
  }
}

TEST(Comb, FillsItsLineFirst) {
  const struct {
    MAKE make;
    // Until its line is full, a comb passes the input as it is. A delay of 2.5 becomes 3. The gain
    // per trip is the radius to the power of the delay: 0.5^2 = 0.25 takes 8 to 2 and 2 to 0.5.
    // The allpass at 50 % halves the input at first; its third value agrees with -0.5 * 1 + 0.75 *
    // (1 + 0.5 * 1) = 0.625, its fourth with 0.75 * 0.5 * 1 = 0.375.
    std::vector<float> parameters, input, output;
  } cases[] = {
      {New<EFFECT_COMB_FILTER>, {1, 1}, {1, 0, 0, 0}, {1, 1, 1, 1}},
      {New<EFFECT_COMB_FILTER>, {2.5, 1}, {1, 0, 0, 0, 0, 0, 1}, {1, 0, 0, 1, 0, 0, 2}},
      {New<EFFECT_COMB_FILTER>, {0, 1}, {1, 2, 3}, {1, 2, 3}},
      {New<EFFECT_COMB_FILTER>, {2, 0.5}, {8, 0, 0, 0, 0}, {8, 0, 2, 0, 0.5}},
      {New<EFFECT_INVERSE_COMB_FILTER>, {2, 1}, {1, 2, 3, 4, 5}, {1, 2, 2, 2, 2}},
      {New<EFFECT_ALLPASS_FILTER>, {2, 50}, {1, 1, 1, 0, 0}, {0.5, 0.5, 0.625, 0.375, 0.375}},
      {New<EFFECT_ALLPASS_FILTER>, {}, {1, 1, 1}, {1, 1, 1}},
  };
  for (const auto& [make, parameters, input, output] : cases) {
    CHAIN_OF_ONE chain(make(), kRate, parameters);
    EXPECT_THAT(chain.Process({input})[0], Pointwise(FloatNear(1e-6), output))
        << chain.effect().name() << testing::PrintToString(parameters);
  }
}

TEST(Comb, KeepsTheOldestSamplesWhenTheDelayGetsShorter) {
  CHAIN_OF_ONE chain(New<EFFECT_COMB_FILTER>(), kRate, {6, 1});
  const auto play = [&](std::vector<float> input) { return chain.Process({input})[0]; };
  play({1, 2, 3, 4, 5, 6});
  // Of 1 to 6 the three oldest stay. They come out as 1, 2, 3, and then the 1 again, fed back with
  // a gain of 1.
  chain.effect().set_parameter(1, 3);
  EXPECT_THAT(play({0, 0, 0, 0}), ElementsAre(1, 2, 3, 1));
  // The line holds 2, 3, 1 and has room for two more, so 7 and 8 pass undelayed while they fill
  // it, and the old ones follow.
  chain.effect().set_parameter(1, 5);
  EXPECT_THAT(play({7, 8, 0, 0, 0, 0, 0}), ElementsAre(7, 8, 2, 3, 1, 7, 8));
  // Setting the same delay again must leave the line as it is.
  chain.effect().set_parameter(1, 5);
  EXPECT_THAT(play({0, 0}), ElementsAre(2, 3));
}

TEST(Comb, RecoversFromAnyRadiusAndSample) {
  for (const float radius : {1.01f, -3.0f, 1e9f, INFINITY}) {
    CHAIN_OF_ONE chain(New<EFFECT_COMB_FILTER>(), kRate, {10, radius});
    const std::vector<float> swept = chain.Feed(0.5, kRate);
    // With the gain held to 1 at most, each trip through the 10 samples adds 0.5, and a second has
    // 4410 trips. The radius still reads back as it was given.
    EXPECT_LE(std::fabs(swept.back()), 0.5 * (kRate / 10 + 1)) << "a run at most";
    EXPECT_EQ(chain.effect().get_parameter(2), radius);
    chain.Process({{NAN, INFINITY, -3e38f}});

    // 0.45^10 is about 0.00034 per trip, so 1000 trips of silence remove what is finite; a NAN in
    // the line would stay.
    chain.effect().set_parameter(2, 0.45);
    chain.Feed(0, 10000);
    EXPECT_THAT(chain.Feed(0, 100), Each(FloatNear(0, 1e-9))) << radius;
  }
}

TEST(RcLowpass, ClipsWhatComesIn) {
  const auto play = [](std::vector<float> parameters, std::vector<float> input) {
    return CHAIN_OF_ONE(New<EFFECT_RC_LOWPASS_FILTER>(), kRate, parameters).Process({input})[0];
  };
  // Silence doesn't give silence here: the stages start with small values of their own, which make
  // the first sample about -0.000055.
  EXPECT_THAT(play({0.25, 1}, {0}),
              ElementsAre(FloatNear(0.25 * (0.25 * 0.75 * 0.0015 - 0.75 * 0.00067), 1e-9)));
  // With a cutoff of 1 the stages follow the input at once and nothing is left to feed back, so
  // just the clipping at 1 and -1 shows.
  EXPECT_THAT(play({1, 1}, {2, 0.5, -3}), ElementsAre(1, 0.5, -1));
}
