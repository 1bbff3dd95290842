// Levels, mixing, gates and envelopes: what goes in, and what must come out.
#include <cmath>
#include <functional>

#include "base/vmr-logger.h"
#include "effect-test.h"
#include "operators/audiofx_amplitude.h"
#include "operators/audiofx_analysis.h"
#include "operators/audiofx_compressor.h"
#include "operators/audiofx_envelope_modulation.h"
#include "operators/audiofx_misc.h"
#include "operators/audiofx_mixing.h"
#include "operators/audiogate.h"

using testing::Each;
using testing::ElementsAre;
using testing::FloatEq;
using testing::FloatNear;
using testing::HasSubstr;
using testing::Pointwise;
using testing::internal::CaptureStderr;
using testing::internal::GetCapturedStderr;

namespace {

// The case tables store this function without calling it, so each case builds a new effect and
// nothing remembered in one case reaches the next.
template <typename EFFECT>
std::unique_ptr<CHAIN_OPERATOR> New() {
  return std::make_unique<EFFECT>();
}

/// What is logged at that level while it lives; nothing else is printed.
class LOG {
 public:
  // gtest allows one stderr capture at a time, so a LOG must be finished, by Text() or by its end,
  // before the next one is made.
  explicit LOG(int level) {
    VMR_LOGGER::instance().set_level_mask(level);
    CaptureStderr();
  }
  ~LOG() { Text(); }
  // Works once: the first call ends the capture and returns its text, later ones return an empty
  // string, so the destructor may call it again.
  std::string Text() {
    if (!open_) return "";
    open_ = false;
    // Logging goes off before the capture ends, or later messages would reach the real stderr.
    VMR_LOGGER::instance().disable_all_log_levels();
    return GetCapturedStderr();
  }

 private:
  bool open_ = true;
};

int Lines(const std::string& text) { return std::ranges::count(text, '\n'); }

}  // namespace

// In input and output the outer list holds the channels, the inner one the samples. Fractions of
// channel numbers are cut off: 1.9 means 1. Panning fades only the far side: 75 leaves (100 - 75)
// / 50 = 0.5 on the left. Mixing averages: (0.2 + 0.6) / 2 = 0.4.
TEST(Effects, ChangeEachSampleAsTheirFormulaSays) {
  const struct {
    const char* title;
    std::function<std::unique_ptr<CHAIN_OPERATOR>()> make;
    // Above its threshold the compressor, set to 6 dB, halves the relative change of the input and
    // applies it to its last output. From 0.5 to 0.9 the input grows by 0.8 of itself, the output
    // by 0.4, to 0.7. With threshold 0, samples up to 0.004 still pass. Then 0.5 / 0.004 = 125, so
    // the output is 0.004 * (1 + 124 / 2) = 0.252, and next 0.252 * 1.4 = 0.3528. After silence
    // there is no ratio, and 0.8 itself is halved.
    std::vector<float> parameters;
    AUDIO input, output;
  } cases[] = {
      {"silence", New<EFFECT_AMPLIFY>, {0}, {{0.5, -1}, {0.25, 1}}, {{0, 0}, {0, 0}}},
      {"inversion", New<EFFECT_AMPLIFY>, {-100}, {{0.5, -1}}, {{-0.5, 1}}},
      {"one channel", New<EFFECT_AMPLIFY_CHANNEL>, {50, 2}, {{1, 1}, {1, 1}}, {{1, 1}, {0.5, 0.5}}},
      {"1.9 is channel 1", New<EFFECT_AMPLIFY_CHANNEL>, {50, 1.9}, {{1}, {1}}, {{0.5}, {1}}},
      {"channel 0 keeps the one before",
       New<EFFECT_AMPLIFY_CHANNEL>,
       {50, 0},
       {{1}, {1}},
       {{0.5}, {1}}},
      {"no such channel", New<EFFECT_AMPLIFY_CHANNEL>, {50, 3}, {{1}, {1}}, {{1}, {1}}},
      {"limit", New<EFFECT_LIMITER>, {50}, {{0.7, -0.7, 0.3, -0.5}}, {{0.5, -0.5, 0.3, -0.5}}},
      {"pan in the middle", New<EFFECT_NORMAL_PAN>, {50}, {{1}, {1}}, {{1}, {1}}},
      {"pan left", New<EFFECT_NORMAL_PAN>, {0}, {{1}, {1}}, {{1}, {0}}},
      {"pan half right", New<EFFECT_NORMAL_PAN>, {75}, {{1}, {1}}, {{0.5}, {1}}},
      {"pan mono", New<EFFECT_NORMAL_PAN>, {50}, {{1}}, {{1}, {0}}},
      {"copy", New<EFFECT_CHANNEL_COPY>, {1, 2.7}, {{1, 2}, {3, 4}}, {{1, 2}, {1, 2}}},
      {"copy to a new channel", New<EFFECT_CHANNEL_COPY>, {1, 3}, {{1}, {2}}, {{1}, {2}, {1}}},
      {"copy from no channel", New<EFFECT_CHANNEL_COPY>, {0, 1}, {{1}, {2}}, {{1}, {2}}},
      {"mix", New<EFFECT_MIX_TO_CHANNEL>, {1}, {{0.2}, {0.6}}, {{0.4}, {0.6}}},
      {"mix to a new channel", New<EFFECT_MIX_TO_CHANNEL>, {3}, {{1}, {2}}, {{1}, {2}, {1.5}}},
      {"offsets",
       New<EFFECT_DCFIX>,
       {2, 0.25, -0.25},
       {{0, 1}, {0, 1}, {0, 1}},
       {{0.25, 1.25}, {-0.25, 0.75}, {0, 1}}},
      {"compress 6 dB",
       New<EFFECT_COMPRESS>,
       {6, 10},
       {{0.5, 0.9, 0.05, -0.05}},
       {{0.5, 0.7, 0.05, -0.05}}},
      {"compress from 0.5 % at least",
       New<EFFECT_COMPRESS>,
       {6, 0},
       {{0.001, -0.004, 0.004, 0.5, 0.9}},
       {{0.001, -0.004, 0.004, 0.252, 0.3528}}},
      {"compress after silence", New<EFFECT_COMPRESS>, {6, 10}, {{0, 0.8}}, {{0, 0.4}}},
  };
  for (const auto& [title, make, parameters, input, output] : cases) {
    SCOPED_TRACE(title);
    CHAIN_OF_ONE chain(make(), 44100, parameters, input.size());
    const AUDIO result = chain.Process(input);
    // Some effects add channels, so the number is checked before the loop indexes them.
    ASSERT_EQ(result.size(), output.size());
    for (size_t c = 0; c < output.size(); ++c)
      EXPECT_THAT(result[c], Pointwise(FloatNear(1e-6), output[c])) << "channel " << c;
  }
}

TEST(Effects, SurviveChannelsThatChangeAndParametersOfZero) {
  CaptureStderr();  // channel numbers of 0 are warned about
  ExpectRobust(EFFECT_AMPLIFY());
  ExpectRobust(EFFECT_AMPLIFY_CHANNEL());
  ExpectRobust(EFFECT_AMPLIFY_CLIPCOUNT());
  ExpectRobust(EFFECT_LIMITER());
  ExpectRobust(EFFECT_NORMAL_PAN());
  ExpectRobust(EFFECT_NOISEGATE());
  ExpectRobust(EFFECT_COMPRESS());
  ExpectRobust(ADVANCED_COMPRESSOR(100, 0.1, 0.5, 1));
  ExpectRobust(EFFECT_CHANNEL_COPY(1, 3));
  ExpectRobust(EFFECT_MIX_TO_CHANNEL(4));
  ExpectRobust(EFFECT_DCFIX());
  ExpectRobust(EFFECT_PITCH_SHIFT());
  ExpectRobust(EFFECT_AUDIO_STAMP());
  ExpectRobust(TIME_CROP_GATE());
  ExpectRobust(THRESHOLD_GATE());
  ExpectRobust(EFFECT_VOLUME_BUCKETS());
  ExpectRobust(EFFECT_VOLUME_PEAK());
  ExpectRobust(EFFECT_DCFIND());
  ExpectRobust(EFFECT_TREMOLO());
  ExpectRobust(EFFECT_PULSE_GATE());
  ExpectRobust(EFFECT_PULSE_GATE_BPM());
  // Ends the capture begun above and drops its text. Left open, it would make the next
  // CaptureStderr abort.
  GetCapturedStderr();
}

TEST(Effects, KeepTheirParametersWhenTheRateChanges) {
  EFFECT_NOISEGATE gate;
  EXPECT_EQ(gate.samples_per_second(), 384000);
  EXPECT_EQ(gate.channels(), 0);
  // At 44100, 0.3 msec is 13.23 samples, so the value would come back changed if it were derived
  // from a whole number of samples.
  Prepare(gate, 44100, {10, 50, 0.3, 20, 1000});
  gate.set_samples_per_second(48000);
  for (const auto& [param, value] :
       std::vector<std::pair<int, float>>{{0, 0}, {1, 10}, {2, 50}, {3, 0.3}, {5, 1000}, {6, 0}})
    EXPECT_FLOAT_EQ(gate.get_parameter(param), value) << param;

  SAMPLE_BUFFER buffer(16, 2);
  LOG log(VMR_LOGGER::OBJECTS);
  EFFECT_AMPLIFY_CHANNEL effect;
  // The rate is already 384000, as the old value in the message shows: setting the same rate again
  // is logged too.
  effect.set_samples_per_second(384000);
  effect.init(&buffer);
  const std::string text = log.Text();
  EXPECT_THAT(text, HasSubstr("Setting samplerate to 384000 for object Channel amplify. Old value "
                              "384000."));
  EXPECT_THAT(text, HasSubstr("(audiofx) Init w/ samplerate 384000 for object Channel amplify."));
}

TEST(Effects, DescribeTheirParameters) {
  OPERATOR::PARAMETER_INFO info;
  EFFECT_CHANNEL_COPY().describe_parameter(2, &info);
  EXPECT_EQ(info.description, "to-channel");
  EXPECT_TRUE(info.integer && info.bounded_below && !info.bounded_above);
  EXPECT_EQ(info.lower_bound, 1);
  EFFECT_COMPRESS().describe_parameter(2, &info);
  EXPECT_EQ(info.default_value, 30);
  EXPECT_EQ(info.upper_bound, 100);
  // The default reported is the value the effect was built with. There are no bounds, as negative
  // percentages are valid: -100 inverts the signal.
  EFFECT_AMPLIFY(70).describe_parameter(1, &info);
  EXPECT_FLOAT_EQ(info.default_value, 70);
  EXPECT_FALSE(info.bounded_below || info.bounded_above);
  EXPECT_EQ(EFFECT_NOISEGATE().parameter_names(),
            "threshold-level-%,pre-hold-time-msec,attack-time-msec,post-hold-time-msec,"
            "release-time-msec");
}

TEST(Clipcount, WarnsOfLongRunsAcrossPeriods) {
  const auto run = [](float allowed, const std::vector<std::vector<float>>& periods) {
    CHAIN_OF_ONE chain(New<EFFECT_AMPLIFY_CLIPCOUNT>(), 44100, {200, allowed});
    LOG log(VMR_LOGGER::INFO);
    for (const auto& period : periods) chain.Process({period});
    return log.Text();
  };
  // Doubled, these are 1.2 and -1.2, both clipped. A change of sign doesn't end a run: 6 + 5 = 11,
  // one more than the 10 allowed.
  const std::vector<float> six(6, 0.6f), five(5, -0.6f);
  EXPECT_THAT(run(10, {six, five}),
              HasSubstr("(audiofx_amplitude) WARNING! Signal is clipping! 11 consecutive clipped "
                        "samples."));
  // 0.5 doubled is exactly 1, which isn't clipped and splits the run into 6 and 5.
  EXPECT_EQ(run(10, {six, {0.5}, five}), "");
  // Allowing 0 turns the warning off, even for 17 clipped samples in a row.
  EXPECT_EQ(run(0, {six, five, six}), "");
}

TEST(NoiseGate, FadesOutAfterQuietAndInAfterLoudSamples) {
  // The threshold is 1 %, and each of the four times is 50 msec, or 2205 samples.
  CHAIN_OF_ONE chain(New<EFFECT_NOISEGATE>(), 44100, {1, 50, 50, 50, 50});
  std::vector<float> out = chain.Feed(0.005, 3 * 2205);
  for (int n = 0; n < 3 * 2205; ++n) {
    // The fade begins right after the hold: n = 2205 has the gain 1 - 1 / 2205, and n = 4409
    // reaches 0.
    const float gain = n < 2205 ? 1 : n < 2 * 2205 ? 1 - (n - 2204) / 2205.0 : 0;
    ASSERT_NEAR(out[n], 0.005 * gain, 1e-8) << n;
  }
  // One sample to leave the closed state, then the loud ones add up whatever lies between them.
  out = chain.Feed(0.5, 1 + 1000);
  EXPECT_THAT(chain.Feed(0.005, 5000), Each(0));
  // Of the 2205 loud samples needed, 1205 are still missing. Then 2205 fade in, and the last 10
  // show the open gate.
  out = chain.Feed(0.5, 1205 + 2205 + 10);
  for (int n = 0; n < 1205 + 2205 + 10; ++n) {
    const float gain = n < 1205 ? 0 : n < 1205 + 2205 ? (n - 1204) / 2205.0 : 1;
    ASSERT_NEAR(out[n], 0.5 * gain, 1e-6) << n;
  }
  // A loud sample during the fade opens the gate at once.
  chain.Feed(0.005, 2205 + 1000);
  EXPECT_THAT(chain.Feed(0.5, 1), ElementsAre(0.5f));
  // The quiet time is counted from the start again, so a full hold of 2205 samples passes.
  EXPECT_THAT(chain.Feed(0.005, 2205), Each(0.005f));
}

TEST(AdvancedCompressor, ReplacesParametersOfZero) {
  ADVANCED_COMPRESSOR effect;
  const auto values = [&effect] {
    std::vector<float> all;
    for (int n = 0; n <= 5; ++n) all.push_back(effect.get_parameter(n));
    return all;
  };
  EXPECT_THAT(values(), ElementsAre(0, 100, 0, 1, 1, 0));
  Prepare(effect, 44100, {});
  EXPECT_THAT(values(), ElementsAre(0, 69, 0.01f, 0.5f, 1, 0));
}

TEST(AdvancedCompressor, DelaysAndLimitsButRecovers) {
  CHAIN_OF_ONE chain(New<ADVANCED_COMPRESSOR>(), 44100, {100, 0.01, 1, 1}, 2);
  AUDIO input(2, std::vector<float>(40000)), output(2);
  input[0][10] = 1.5;  // too short to move the slow gain
  input[1][10] = -0.5;
  // Comes long after the peak: leaving unchanged, it shows that the gain is back at 1.
  input[0][30000] = 0.04;
  for (int start = 0; start < 40000; start += 1000) {
    AUDIO period;
    for (const auto& channel : input)
      period.emplace_back(channel.begin() + start, channel.begin() + start + 1000);
    period = chain.Process(period);
    for (int c = 0; c < 2; ++c)
      output[c].insert(output[c].end(), period[c].begin(), period[c].end());
  }
  EXPECT_NEAR(output[0][10 + 999], 0.9, 1e-6);
  EXPECT_NEAR(output[1][10 + 999], -0.3, 1e-6);
  EXPECT_NEAR(output[0][30000 + 999], 0.04, 1e-6);
  EXPECT_EQ(std::ranges::count(output[0], 0), 40000 - 2);
}

TEST(AdvancedCompressor, BringsTheLevelToItsTarget) {
  for (const float level : {0.16f, 0.25f, 0.8f}) {
    CHAIN_OF_ONE chain(New<ADVANCED_COMPRESSOR>(), 44100, {50, 0.01, 1, 1}, 2);
    AUDIO output;
    for (int n = 0; n < 100; ++n)
      output = chain.Process({std::vector<float>(1024, level), std::vector<float>(1024, level)});
    // Two equal channels together have sqrt(2) times the level of one. For 0.16 the gain is 1.99,
    // for 0.8 it is 0.40, and each level ends at about 0.318.
    const double gain = 0.5 * 0.9 / (level * std::sqrt(2.0));
    EXPECT_NEAR(output[0].back(), level * gain, 0.001) << level;
  }
}

TEST(DcFix, HasAParameterForEachChannel) {
  EFFECT_DCFIX effect;
  EXPECT_EQ(effect.number_of_params(), 1);
  Prepare(effect, 44100, {2, 0.1, -0.1});
  EXPECT_EQ(effect.parameter_names(), "channel-count,delta-ch1,delta-ch2");
  SAMPLE_BUFFER buffer(16, 3);
  // A buffer with more channels raises the count from 2 to 3 and keeps the offsets already set.
  effect.init(&buffer);
  effect.set_parameter(5, 1);
  EXPECT_EQ(effect.get_parameter(1), 3);
  EXPECT_EQ(effect.get_parameter(3), -0.1f);
  EXPECT_EQ(effect.get_parameter(5), 0);
  // Both mean no channels, which leaves the count itself as the only parameter.
  for (const float count : {-5.0f, NAN}) {
    effect.set_parameter(1, count);
    EXPECT_EQ(effect.number_of_params(), 1);
  }
  effect.process();
}

TEST(PitchShift, ChangesTheLength) {
  CHAIN_OF_ONE chain(New<EFFECT_PITCH_SHIFT>(), 44100, {200});
  EXPECT_EQ(chain.effect().output_samples(1024), 512);
  size_t produced = 0;
  for (int n = 0; n < 100; ++n)
    produced += chain.Process({std::vector<float>(1024, 0.5)})[0].size();
  // Each period of 1024 should give 512; the tolerance is one such output period in the whole sum.
  EXPECT_NEAR(produced, 100 * 512, 512);
  chain.effect().set_parameter(1, 300);
  EXPECT_EQ(chain.effect().output_samples(44100), 14700);

  LOG log(VMR_LOGGER::INFO);
  chain.effect().set_parameter(1, 10);
  EXPECT_THAT(log.Text(), HasSubstr("WARNING! Shift-% must be greater than 12.50%! Limiting to the "
                                    "low-limit."));
  EXPECT_EQ(chain.effect().get_parameter(1), 12.5);
  EXPECT_EQ(chain.effect().output_samples(100), 800);
}

/// All work on the chain's one buffer.
TEST(PitchShift, SeveralInAChainDoNotDisturbOneAnother) {
  SAMPLE_BUFFER buffer(1024, 1);
  EFFECT_PITCH_SHIFT shifts[2];
  for (EFFECT_PITCH_SHIFT& shift : shifts) {
    // At 80 % a shift lengthens the signal 1.25 times, so 1024 samples become about 1280 and then
    // 1600 in the same buffer.
    Prepare(shift, 44100, {80});
    shift.init(&buffer);
  }
  for (int period = 0; period < 40; ++period) {
    // The shifts have changed the length, so it is set back before the next period is written.
    buffer.set_length_in_samples(1024);
    for (int n = 0; n < 1024; ++n)
      buffer.buffer[0][n] = std::sin(0.05 * (1024 * period + n)) * (period < 20 ? 0.5 : 0.25);
    for (EFFECT_PITCH_SHIFT& shift : shifts) shift.process();
    const auto [low, high] = std::minmax_element(
        buffer.buffer[0].get(), buffer.buffer[0].get() + buffer.length_in_samples());
    // The level drops at period 20, and what the shifts still hold of the louder signal must be
    // out before the peak is compared.
    if (period <= 25) continue;
    EXPECT_NEAR(std::max(-*low, *high), 0.25, 0.001) << period;
  }
}

TEST(AudioStamp, IsFoundByItsIdWhileItLives) {
  AUDIO_STAMP_CLIENT client;
  SAMPLE_BUFFER copy(8, 1);
  // Returns the first sample for an id, or -1 for an empty buffer. Shape and content are set anew
  // because a fetch may change both; a 9 would mean that the samples weren't touched.
  const auto fetch = [&](int id) {
    copy.set_length_in_samples(8);
    copy.set_number_of_channels(1);
    std::fill_n(copy.buffer[0].get(), 8, 9.0f);
    client.set_id(id);
    client.fetch_stamp(&copy);
    return copy.length_in_samples() == 0 ? -1 : copy.buffer[0][0];
  };
  EXPECT_EQ(fetch(2), 0);

  AUDIO_STAMP_SERVER server;
  client.register_server(&server);
  SAMPLE_BUFFER passing(16, 2);
  // Registers a stamp with id 2, as 2.9 is cut off, and only then lets a buffer pass. On the
  // second call the fetch in between gives -1 though the first stamp still lives: the newest
  // registration takes the id over. The caller owns the effect.
  const auto add = [&](float value) {
    auto effect = std::make_unique<EFFECT_AUDIO_STAMP>();
    effect->set_parameter(1, 2.9);
    server.register_stamp(effect.get());
    EXPECT_EQ(fetch(2), -1) << "nothing has passed yet";
    std::fill_n(passing.buffer[0].get(), 16, value);
    effect->init(&passing);
    effect->process();
    return effect;
  };
  auto first = add(0.25);
  EXPECT_EQ(fetch(2), 0.25);
  EXPECT_EQ(copy.number_of_channels(), 2);
  EXPECT_EQ(copy.length_in_samples(), 16);
  EXPECT_EQ(fetch(3), 0);
  EXPECT_EQ(copy.length_in_samples(), 8);
  auto second = add(0.5);
  // The older stamp's end must not remove the entry that now belongs to the newer one.
  first.reset();
  EXPECT_EQ(fetch(2), 0.5);
  second.reset();
  EXPECT_EQ(fetch(2), 0);
}

TEST(TimeGate, PassesWholeBuffersThatBeginInTheWindow) {
  const struct {
    int rate;
    float open_at, duration;
    // Buffer n begins at sample (n - 1) * 1024. A window of 1 s to 3 s at 44100 spans 44100 to
    // 132300: buffer 45 begins at 45056, buffer 130 at 132096. The window includes its start but
    // not its end: at rate 1024, buffer 11 begins at 10 s and passes, buffer 14 at 13 s and
    // doesn't. A duration of 0 means no end.
    int first, last;  // buffers, counted from 1
  } cases[] = {
      {44100, 1, 2, 45, 130},
      {44100, 0, 0, 1, 160000},
      {1024, 10, 3, 11, 13},             // a buffer a second: exactly on the edges
      {44100, 3600, 1, 155041, 155083},  // an hour later still exact
  };
  for (const auto& [rate, open_at, duration, first, last] : cases) {
    SCOPED_TRACE(open_at);
    TIME_CROP_GATE gate;
    Prepare(gate, rate, {open_at, duration});
    SAMPLE_BUFFER buffer(1024, 1);
    gate.init(&buffer);
    int opened = 0, passed = 0;
    for (int n = 1; n <= 160000; ++n) {
      // A closed gate sets the length to 0, so it is restored before each call.
      buffer.set_length_in_samples(1024);
      gate.process();
      if (buffer.length_in_samples() == 0) continue;
      if (++passed == 1) opened = n;
    }
    EXPECT_EQ(opened, first);
    EXPECT_EQ(passed, last - first + 1);
    gate.set_parameter(1, open_at + 1);
    buffer.set_length_in_samples(1024);
    gate.process();
    EXPECT_EQ(buffer.length_in_samples(), 0) << "the clock starts again";
  }
}

TEST(ThresholdGate, OpensOnceAndClosesForGood) {
  CHAIN_OF_ONE chain(New<THRESHOLD_GATE>(), 44100, {10, 5, 0.3});
  EXPECT_EQ(chain.effect().get_parameter(3), 1);
  const auto passes = [&chain](float level) {
    return !chain.Process({std::vector<float>(100, level)})[0].empty();
  };
  LOG log(VMR_LOGGER::OBJECTS);
  // 0.05 is too quiet to open the gate and 0.2 opens it. -0.07 counts without its sign and, being
  // above 5 %, keeps it open. 0.01 closes it, and then even 0.9 doesn't open it again.
  EXPECT_FALSE(passes(0.05));
  EXPECT_TRUE(passes(0.2));
  EXPECT_TRUE(passes(-0.07));
  EXPECT_FALSE(passes(0.01));
  EXPECT_FALSE(passes(0.9));
  const std::string text = log.Text();
  EXPECT_EQ(Lines(text), 2) << text;
  EXPECT_THAT(text, HasSubstr("Threshold gate opened."));
  EXPECT_THAT(text, HasSubstr("Threshold gate closed."));

  // Half of the samples are 1: 0.5 on average, 0.707 as a root mean square.
  for (const float rms : {0.0f, 1.0f})
    for (const float threshold : {49.0f, 51.0f, 70.0f, 71.0f}) {
      CHAIN_OF_ONE gate(New<THRESHOLD_GATE>(), 44100, {threshold, 0, rms});
      const bool open = !gate.Process({{1, 0, -1, 0, 1, 0, 1, 0, -1, 0}})[0].empty();
      // The samples of -1 count as 1; added with their signs, the ten would average only 0.1.
      EXPECT_EQ(open, threshold < (rms ? 70.7 : 50)) << threshold << " " << rms;
    }
}

TEST(Tremolo, FollowsItsClockForHours) {
  CHAIN_OF_ONE chain(New<EFFECT_TREMOLO>(), 44100, {90, 150});
  // 90 beats a minute are 1.5 a second. The sine runs at half that, as its absolute value has two
  // humps per turn. A depth of 150 % would take the gain down to -0.5, so it is held at 0.
  const auto gain = [](double frame) {
    // Keep 6.2832: with a more exact 2 pi the phase after 599 s would differ by 0.0066 and the
    // gain by up to 0.0099, ten times the tolerance of the late check.
    return std::max(0.0, 1 - 1.5 + 1.5 * std::fabs(std::sin(frame / 44100 * 0.75 * 6.2832)));
  };
  const std::vector<float> out = chain.Feed(0.5, 44100);
  for (int n = 0; n < 44100; ++n) ASSERT_NEAR(out[n], 0.5 * gain(n + 1), 1e-6) << n;
  // From 512 s on, a clock of floats would stand still.
  AUDIO late;
  const AUDIO period = {std::vector<float>(44100, 1)};
  for (int second = 1; second < 600; ++second) late = chain.Process(period);
  for (int n = 0; n < 44100; n += 100)
    ASSERT_NEAR(late[0][n], gain(599.0 * 44100 + n + 1), 1e-3) << n;

  // Another speed goes on from there.
  const float last = late[0].back();
  chain.effect().set_parameter(1, 97.13);
  // The phase is kept; elapsed time multiplied by the new speed would land elsewhere in the cycle.
  EXPECT_NEAR(chain.Process({{1}})[0][0], last, 1e-3);
  chain.effect().set_parameter(1, 90);

  LOG log(VMR_LOGGER::INFO);
  chain.effect().set_parameter(1, 0);
  EXPECT_THAT(log.Text(), HasSubstr("WARNING! bpm must be greater than 0! "));
  EXPECT_FLOAT_EQ(chain.effect().get_parameter(1), 90);
}

TEST(PulseGate, PassesTheOpenPartOfEachPeriod) {
  const struct {
    std::function<std::unique_ptr<CHAIN_OPERATOR>()> make;
    int rate;
    std::vector<float> parameters;
    // Both in samples. The open part includes its last count, so 50 % of 100 passes the counts 0
    // to 50, and 0 % still passes one. 1000 Hz at rate 100 gets the shortest period, 1. 120 beats
    // a minute give 22050 samples; 5 % of that is 1102.5, and the counts 0 to 1103 pass.
    int period, open;
  } cases[] = {
      {New<EFFECT_PULSE_GATE>, 100, {1, 50}, 100, 51},
      {New<EFFECT_PULSE_GATE>, 100, {1, 0}, 100, 1},
      {New<EFFECT_PULSE_GATE>, 100, {1, 100}, 100, 100},
      {New<EFFECT_PULSE_GATE>, 100, {1000, 0}, 1, 1},
      {New<EFFECT_PULSE_GATE_BPM>, 44100, {120, 5}, 22050, 1104},
  };
  for (const auto& [make, rate, parameters, period, open] : cases) {
    SCOPED_TRACE(testing::PrintToString(parameters));
    CHAIN_OF_ONE chain(make(), rate, parameters);
    const std::vector<float> out = chain.Feed(1, 3 * 22050);
    for (int n = 0; n < 3 * 22050; ++n) ASSERT_EQ(out[n], (n + 1) % period < open ? 1 : 0) << n;
    EXPECT_FLOAT_EQ(chain.effect().get_parameter(1), parameters[0]);
  }
}

TEST(PulseGate, KeepsTheOpenTimeWhenTheFrequencyChanges) {
  CHAIN_OF_ONE chain(New<EFFECT_PULSE_GATE>(), 100, {1, 50});
  // The open time stays at 50 samples, half of the old period. At 2 Hz the whole period is 50
  // samples, so the gate no longer closes.
  chain.effect().set_parameter(1, 2);
  EXPECT_THAT(chain.Feed(1, 200), Each(1));
  LOG log(VMR_LOGGER::OBJECTS);
  for (const float refused : {100.5f, -1.0f, NAN}) chain.effect().set_parameter(2, refused);
  for (const float refused : {0.0f, -1.0f, NAN}) chain.effect().set_parameter(1, refused);
  EXPECT_EQ(Lines(log.Text()), 6);
  EXPECT_EQ(chain.effect().get_parameter(1), 2);
  EXPECT_EQ(chain.effect().get_parameter(2), 50);
}
