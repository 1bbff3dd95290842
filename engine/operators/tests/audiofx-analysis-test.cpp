/*
 * Checks the measuring effects by sending short periods through a chain that holds a single
 * effect, then reading its status text or parameters. Reading is part of what is tested: it can
 * clear counters, so the order of the reads and the number of them matter in these tests.
 */
#include "operators/audiofx_analysis.h"

#include <cmath>
#include <string>

#include "effect-test.h"

using testing::ElementsAre;

// Buckets are numbered as the report lists them: 0 to 7 are positive from loud to quiet, 8 to 15
// negative from quiet to loud. The samples sit close to the edges, such as 0.892 in bucket 0 and
// 0.891 in bucket 1. Negative zero counts as positive.
TEST(VolumeAnalysis, SortsSamplesByTheirLevel) {
  const struct {
    std::vector<float> samples;
    int bucket;
  } cases[] = {
      {{1, 0.95, 0.892}, 0}, {{0.891}, 1},           {{0.794, 0.632}, 2}, {{0.631}, 3},
      {{0.398, 0.159}, 4},   {{0.158, 0.026}, 5},    {{0.025}, 6},        {{0.001, 0, -0.0f}, 7},
      {{-0.001, -1e-6}, 8},  {{-0.0011, -0.025}, 9}, {{-0.158}, 10},      {{-0.398}, 11},
      {{-0.631}, 12},        {{-0.794}, 13},         {{-0.891}, 14},      {{-0.892, -1}, 15},
  };
  for (const auto& [samples, bucket] : cases) {
    SCOPED_TRACE(samples[0]);
    CHAIN_OF_ONE chain(std::make_unique<EFFECT_VOLUME_BUCKETS>(), 44100, {0});
    chain.Process({samples});
    const std::string text = chain.effect().status();
    int k = 0;
    // Finds the count of each row behind its label, which is six characters long. All rows are
    // checked, so a sample that is counted twice or in the wrong row shows up.
    for (size_t row = text.find("dB: \t "); row != text.npos; row = text.find("dB: \t ", row + 1))
      EXPECT_EQ(std::stoul(text.substr(row + 6)), k++ == bucket ? samples.size() : 0) << k;
    EXPECT_EQ(k, 16);
  }
}

TEST(VolumeAnalysis, ReportsAndStartsAgain) {
  CHAIN_OF_ONE chain(std::make_unique<EFFECT_VOLUME_BUCKETS>(), 44100, {0}, 2);
  EXPECT_EQ(chain.effect().get_parameter(2), 1);
  // In the second channel 0.99993896484375, which is 1 - 2^-14, counts as clipped while 0.9999
  // doesn't; hence one positive clip, though two samples are in the top row.
  chain.Process({{0.5, 0.5, 0.8, 0}, {-0.25, 0.9999, 0.99993896484375, -1}});
  EXPECT_EQ(chain.effect().status(),
            "(audiofx) -- Amplitude statistics -----------------------------\n"
            "Range, pos/neg, count,(%), ch1...n\n"
            "Pos   -1.0 dB: \t 0\t 2\n"
            "Pos   -2.0 dB: \t 1\t 0\n"
            "Pos   -4.0 dB: \t 0\t 0\n"
            "Pos   -8.0 dB: \t 2\t 0\n"
            "Pos  -16.0 dB: \t 0\t 0\n"
            "Pos  -32.0 dB: \t 0\t 0\n"
            "Pos  -64.0 dB: \t 0\t 0\n"
            "Pos -inf.0 dB: \t 1\t 0\n"
            "Neg -inf.0 dB: \t 0\t 0\n"
            "Neg  -64.0 dB: \t 0\t 0\n"
            "Neg  -32.0 dB: \t 0\t 0\n"
            "Neg  -16.0 dB: \t 0\t 1\n"
            "Neg   -8.0 dB: \t 0\t 0\n"
            "Neg   -4.0 dB: \t 0\t 0\n"
            "Neg   -2.0 dB: \t 0\t 0\n"
            "Neg   -1.0 dB: \t 0\t 1\n"
            "(audiofx) Peak amplitude, period: pos=0.99994 neg=1.00000.\n"
            "(audiofx) Peak amplitude, all   : pos=0.99994 neg=1.00000.\n"
            "(audiofx) Clipped samples, period: pos=1 neg=1.\n"
            "(audiofx) Clipped samples, all   : pos=1 neg=1.\n"
            "(audiofx) Max gain without clipping, all: 1.00000.\n"
            "(audiofx) -- End of statistics (periodical counters reseted) --\n");
  // The first status() cleared the counters of the period; those marked "all" go on.
  std::string text = chain.effect().status();
  EXPECT_NE(text.find("-1.0 dB: \t 0\t 0\n"), text.npos);
  EXPECT_NE(text.find("period: pos=0.00000 neg=0.00000.\n"), text.npos);
  EXPECT_NE(text.find("Clipped samples, all   : pos=1 neg=1.\n"), text.npos);

  chain.effect().set_parameter(1, 1);
  chain.Process({{0.5, 0.5, 0, 0}, {0.5, 0, 0, 0}});
  // With parameter 1 set to 1 reading clears nothing, so the second report still has the counts.
  // Two of four samples at 0.5 make 50%, one of four 25%.
  chain.effect().status();
  text = chain.effect().status();
  EXPECT_NE(text.find("-8.0 dB: \t 2,50.000%\t\t 1,25.000%\t\n"), text.npos) << text;
  EXPECT_NE(text.find("-- End of statistics ------"), text.npos);
}

TEST(VolumeAnalysis, KnowsTheGainThatIsLeft) {
  CHAIN_OF_ONE chain(std::make_unique<EFFECT_VOLUME_BUCKETS>(), 44100, {0});
  chain.Process({{0.1, -0.5}});
  // The largest magnitude decides, whatever its sign: 1 / 0.5 = 2.
  EXPECT_FLOAT_EQ(chain.effect().get_parameter(2), 2);
}

TEST(VolumePeak, StartsAgainWhenRead) {
  // Without a chain there are no channels yet, and so no names.
  EXPECT_EQ(EFFECT_VOLUME_PEAK().parameter_names(), "");
  CHAIN_OF_ONE chain(std::make_unique<EFFECT_VOLUME_PEAK>(), 44100, {}, 2);
  EXPECT_EQ(chain.effect().parameter_names(), "peak-amplitude-ch1,peak-amplitude-ch2");
  // The peak of the second channel is the ninth and last sample, so a loop that leaves out a
  // remainder after eight would miss it.
  chain.Process({std::vector<float>(9, 0.25), {0, 0, 0, 0, 0, 0, 0, 0, -0.75}});
  chain.Process({{0.125}, {0}});
  const auto peak = [&chain](int param) { return chain.effect().get_parameter(param); };
  // Reading clears the peak of that channel alone: the second one still has its 0.75 afterwards.
  // The later 0.125 hasn't replaced 0.25.
  EXPECT_EQ(peak(1), 0.25);
  EXPECT_EQ(peak(1), 0);
  EXPECT_EQ(peak(2), 0.75);
  EXPECT_EQ(peak(3), 0);
}

TEST(DcFind, AnswersWhatRemovesTheOffset) {
  CHAIN_OF_ONE chain(std::make_unique<EFFECT_DCFIND>(), 44100, {});
  EXPECT_EQ(chain.effect().get_parameter(1), 0);
  // Ten minutes: sums of floats would have lost a third by then.
  AUDIO period = {std::vector<float>(44100)};
  // A sine cycle takes 441 samples, so a period holds exactly 100 of them and they add up to 0.
  // What remains is the mean of 0.01, whose opposite is the answer.
  for (int n = 0; n < 44100; ++n) period[0][n] = 0.01 + 0.5 * std::sin(n * 2 * M_PI / 441);
  for (int n = 0; n < 600; ++n) chain.Process(period);
  EXPECT_NEAR(chain.effect().get_parameter(1), -0.01, 1e-6);
  EXPECT_EQ(chain.effect().status(),
            "(audiofx) Optimal value for DC-adjust: -0.01000 (left), 0.00000 (right).");
}
