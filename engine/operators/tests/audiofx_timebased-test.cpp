// Delays and reverbs: when what went in comes out again.
#include <cmath>
#include <functional>
#include <numbers>

#include "base/vmr-logger.h"
#include "effect-test.h"
#include "operators/audiofx_timebased.h"

using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Returns the base class, so that New of any effect fits into a MAKE and the tables can hold
// different ones. The parameters are set afterwards, by the chain.
template <typename EFFECT>
std::unique_ptr<CHAIN_OPERATOR> New() {
  return std::make_unique<EFFECT>();
}
using MAKE = std::function<std::unique_ptr<CHAIN_OPERATOR>()>;

/// A sample that isn't 0.
struct ECHO {
  int channel, frame;
  float value;
  // Allows for rounding in the value, while channel and frame have to be exact.
  bool operator==(const ECHO& other) const {
    return channel == other.channel && frame == other.frame &&
           std::fabs(value - other.value) < 1e-6;
  }
};
// GoogleTest finds this by its argument's type and uses it to show echoes in messages.
void PrintTo(const ECHO& echo, std::ostream* out) {
  *out << "channel " << echo.channel << ", frame " << echo.frame << ": " << echo.value;
}

// Lists channel by channel and by frame within each, so expected lists must have the same order.
// Even the faintest sample that isn't exactly 0 counts as an echo.
std::vector<ECHO> Echoes(const AUDIO& output) {
  std::vector<ECHO> echoes;
  for (size_t c = 0; c < output.size(); ++c)
    for (size_t n = 0; n < output[c].size(); ++n)
      if (output[c][n] != 0)
        echoes.push_back({static_cast<int>(c), static_cast<int>(n), output[c][n]});
  return echoes;
}

/// `impulses` has one value for each channel.
std::vector<ECHO> Play(CHAIN_OF_ONE& chain, const std::vector<float>& impulses, int frames) {
  // Each channel is silent except for its first sample, so the frame of an echo is also its delay.
  AUDIO input;
  for (const float impulse : impulses) {
    input.emplace_back(frames);
    input.back()[0] = impulse;
  }
  return Echoes(chain.Process(input));
}

/// A ramp shows how old each sample is.
std::vector<float> Ramp(int from, int to) {
  // The end is excluded. The numbers stay exact as floats up to 2^24, far more than the tests
  // need.
  std::vector<float> samples;
  for (int n = from; n < to; ++n) samples.push_back(n);
  return samples;
}

}  // namespace

// At a rate of 1000, powers of two give whole numbers of samples: others are rounded up.
TEST(Delays, AnswerAnImpulse) {
  // The wet part is shared among the echoes. For "decay", 2.7 echoes count as 2, and half of the
  // sound is wet: each gets 0.25, times 0.5 for the first and 0.25 for the second, so 0.125 and
  // 0.0625. "In turn" mixes the channels: their mean 0.75, shared by two echoes, is 0.375, first
  // left, then right.
  const struct {
    const char* title;
    MAKE make;
    int rate;
    // Parameters are given from number 1 on. The number of impulses is also the number of channels
    // that the chain starts with.
    std::vector<float> parameters, impulses;
    // May name a channel without an impulse: fake stereo makes a second one out of mono.
    std::vector<ECHO> echoes;
  } cases[] = {
      {"one echo",
       New<EFFECT_DELAY>,
       44100,
       {100, 0, 1, 50, 100},
       {1, 0},
       {{0, 0, 0.5}, {0, 4410, 0.5}}},
      {"only the time given", New<EFFECT_DELAY>, 44100, {200}, {1, 0.5}, {{0, 0, 1}, {1, 0, 0.5}}},
      {"nothing given", New<EFFECT_DELAY>, 44100, {}, {1, 0.5}, {{0, 0, 1}, {1, 0, 0.5}}},
      {"decay",
       New<EFFECT_DELAY>,
       1000,
       {64, 0, 2.7, 50, 50},
       {1, -1},
       {{0, 0, 0.5},
        {0, 64, 0.125},
        {0, 128, 0.0625},
        {1, 0, -0.5},
        {1, 64, -0.125},
        {1, 128, -0.0625}}},
      {"crossed",
       New<EFFECT_DELAY>,
       1000,
       {64, 1, 1, 50, 100},
       {1, 0},
       {{0, 0, 0.5}, {1, 64, 0.5}}},
      {"in turn",
       New<EFFECT_DELAY>,
       1000,
       {64, 2, 2, 100, 100},
       {1, 0.5},
       {{0, 64, 0.375}, {1, 128, 0.375}}},
      {"no such mode", New<EFFECT_DELAY>, 1000, {64, 3, 2, 50, 100}, {1, 0}, {{0, 0, 0.5}}},
      {"part of a sample",
       New<EFFECT_DELAY>,
       44100,
       {20, 0, 2, 100, 100},
       {1, 0},
       {{0, 883, 0.5}, {0, 1765, 0.5}}},
      {"multitap",
       New<EFFECT_MULTITAP_DELAY>,
       1000,
       {100, 3, 60},
       {1, 0, 0, -1},
       {{0, 0, 0.4},
        {0, 100, 0.2},
        {0, 200, 0.2},
        {0, 300, 0.2},
        {3, 0, -0.4},
        {3, 100, -0.2},
        {3, 200, -0.2},
        {3, 300, -0.2}}},
      {"multitap, nothing given", New<EFFECT_MULTITAP_DELAY>, 1000, {}, {1}, {{0, 0, 1}}},
      {"multitap, 20 ms", New<EFFECT_MULTITAP_DELAY>, 44100, {20, 1, 100}, {1}, {{0, 882, 1}}},
      {"fake stereo", New<EFFECT_FAKE_STEREO>, 44100, {20}, {1}, {{0, 0, 0.5}, {1, 883, 0.5}}},
      {"fake stereo without delay", New<EFFECT_FAKE_STEREO>, 44100, {0}, {1}, {{0, 0, 0.5}}},
      {"reverb",
       New<EFFECT_REVERB>,
       1000,
       {2048, 0, 50},
       {1, 0},
       {{0, 0, 0.5}, {0, 2048, 0.25}, {0, 4096, 0.125}}},
      {"crossed reverb",
       New<EFFECT_REVERB>,
       1000,
       {2048, 1, 50},
       {1, 0},
       {{0, 0, 0.5}, {0, 4096, 0.125}, {1, 2048, 0.25}}},
      {"reverb, nothing given", New<EFFECT_REVERB>, 1000, {}, {1, 0}, {{0, 0, 1}}},
  };
  for (const auto& [title, make, rate, parameters, impulses, echoes] : cases) {
    SCOPED_TRACE(title);
    CHAIN_OF_ONE chain(make(), rate, parameters, impulses.size());
    // 5000 frames reach just beyond the latest echo at 4410, but leave out the reverbs' third
    // repeat at 6144.
    EXPECT_EQ(Play(chain, impulses, 5000), echoes);
    // The next run has the same delays.
    chain.Process(AUDIO(impulses.size(), std::vector<float>(300000)));
    // Long silence has emptied the lines by now. Releasing and starting again must neither lose
    // the parameters nor change a delay.
    chain.effect().release();
    chain.Init(impulses.size());
    EXPECT_EQ(Play(chain, impulses, 5000), echoes);
  }
}

TEST(Delays, SurviveChannelsThatChangeAndParametersOfZero) {
  ExpectRobust(EFFECT_DELAY());
  // Short and crowded: 20 echoes, 1 ms apart, in turn on the two channels.
  ExpectRobust(EFFECT_DELAY(1, 2, 20, 50, 90));
  ExpectRobust(EFFECT_MULTITAP_DELAY());
  ExpectRobust(EFFECT_FAKE_STEREO());
  ExpectRobust(EFFECT_REVERB());
  ExpectRobust(EFFECT_FLANGER());
  ExpectRobust(EFFECT_CHORUS());
  ExpectRobust(EFFECT_PHASER());
  ExpectRobust(ADVANCED_REVERB());
}

/// A front end sends all values again when one has changed.
TEST(Delays, SoundTheSameInPeriodsOfAnyLengthWithTheSameValues) {
  std::vector<std::unique_ptr<CHAIN_OPERATOR>> effects;
  effects.push_back(std::make_unique<EFFECT_DELAY>(3, 0, 5, 50, 90));
  effects.push_back(std::make_unique<EFFECT_MULTITAP_DELAY>(3, 5, 50));
  effects.push_back(std::make_unique<EFFECT_FAKE_STEREO>(3));
  effects.push_back(std::make_unique<EFFECT_REVERB>(3, 1, 50));
  // At 44100 Hz, 2 ms hold 88 samples. The swings asked for here and in the next two lines are
  // 300, INT_MAX and 176, all more than the line has.
  effects.push_back(std::make_unique<EFFECT_FLANGER>(2, 300, 50, 0));
  effects.push_back(std::make_unique<EFFECT_CHORUS>(2, INT_MAX, 50, 0));
  effects.push_back(std::make_unique<EFFECT_PHASER>(2, 176, 50, 0));
  effects.push_back(std::make_unique<ADVANCED_REVERB>(10, 50, 50));
  effects.push_back(std::make_unique<ADVANCED_REVERB>(480, 100, 50));  // taps that wrap around
  for (const auto& effect : effects) {
    SCOPED_TRACE(effect->name());
    dynamic_cast<VMR_SAMPLERATE_AWARE&>(*effect).set_samples_per_second(44100);
    SAMPLE_BUFFER buffer(1000, 2);
    effect->init(&buffer);
    // Cloned before anything is played, so the copy starts with empty lines. It isn't initialized
    // on its own, yet has to work on the same buffer.
    const std::unique_ptr<CHAIN_OPERATOR> copy(effect->clone());
    const auto play = [&buffer](CHAIN_OPERATOR& played, const std::vector<int>& lengths) {
      std::vector<float> values;
      // Read once before playing and then set again in every period. Setting a value that is
      // already there must not clear or restart a line.
      for (int n = 1; n <= played.number_of_params(); ++n)
        values.push_back(played.get_parameter(n));
      std::vector<float> output[2];
      for (int frame = 0, period = 0; frame < 150000; ++period) {
        // The last period is cut so that the output has 150000 frames, however the lengths fall.
        const int length = std::min(lengths[period % lengths.size()], 150000 - frame);
        buffer.set_length_in_samples(length);
        for (size_t n = 0; n < values.size(); ++n) played.set_parameter(n + 1, values[n]);
        for (int c = 0; c < 2; ++c)
          for (int n = 0; n < length; ++n)
            buffer.buffer[c][n] = std::sin(0.01f * (frame + n) * (1 + (frame + n) % 7 + c));
        played.process();
        for (int c = 0; c < 2; ++c)
          output[c].insert(output[c].end(), &buffer.buffer[c][0], &buffer.buffer[c][length]);
        frame += length;
      }
      // The channels get different input, so equal output would mean that one was lost or copied.
      // The empty answer then fails the check of the size.
      return output[0] == output[1] ? std::vector<float>() : output[0];
    };
    const std::vector<float> expected = play(*effect, {1000});
    ASSERT_EQ(expected.size(), 150000u);
    // Compared outside the macro, which would otherwise print up to 150000 values when they
    // differ.
    EXPECT_TRUE(play(*copy, {1, 999, 130, 3, 256, 257}) == expected);
  }
}

TEST(Delays, KeepTheOldestSamplesWhenTheyGetShorter) {
  const struct {
    MAKE make;
    std::vector<float> parameters;
    int channel;
  } cases[] = {{New<EFFECT_DELAY>, {128, 0, 1, 100, 100}, 0}, {New<EFFECT_FAKE_STEREO>, {128}, 1}};
  for (const auto& [make, parameters, channel] : cases) {
    CHAIN_OF_ONE chain(make(), 1000, parameters, 2);
    SCOPED_TRACE(chain.effect().name());
    // The ramp goes on from call to call, so each sample's value is the frame at which it went in.
    int now = 0;
    // Copies the structured binding by name, since not every compiler lets a lambda capture one
    // directly.
    const auto play = [&, channel = channel](int frames) {
      const std::vector<float> ramp = Ramp(now, now + frames);
      now += frames;
      return chain.Process({ramp, ramp})[channel];
    };
    play(500);
    chain.effect().set_parameter(1, 128);  // changes nothing
    // Frames 500 to 599 come out 128 later than they went in: 500 - 128 = 372.
    EXPECT_EQ(play(100), Ramp(372, 472));
    chain.effect().set_parameter(1, 64);
    // The line held 472 to 599. Shortened to 64 it keeps the older half, 472 to 535, and drops the
    // rest. What follows is 600, which was the next to go in.
    EXPECT_EQ(play(64), Ramp(472, 536));
    EXPECT_EQ(play(36), Ramp(600, 636));
    chain.effect().set_parameter(1, 128);
    // Now the line holds 636 to 699 and has to grow by 64. Silence fills the gap first, and after
    // it the kept samples go on without a loss.
    EXPECT_THAT(play(64), Each(0));
    EXPECT_EQ(play(100), Ramp(636, 736));
  }
}

/// As a controller does it, once a period.
TEST(Delays, KeepTheirTimeWhenTheirNumberChanges) {
  CHAIN_OF_ONE chain(New<EFFECT_DELAY>(), 1000, {64, 0, 1, 100, 100}, 2);
  for (int n = 0; n < 1000; ++n) {
    // Goes through 1, 2 and 3 echoes, a thousand times in all. If a change moved a line's
    // position, the echoes below would miss frames 64 and 128.
    chain.effect().set_parameter(3, 1 + n % 3);
    Play(chain, {0, 0}, 64);
  }
  chain.effect().set_parameter(3, 2);
  EXPECT_THAT(Play(chain, {1, 0}, 2000), ElementsAre(ECHO{0, 64, 0.5}, ECHO{0, 128, 0.5}));
}

TEST(Delays, RecoverFromAnyFeedbackAndSample) {
  const struct {
    MAKE make;
    std::vector<float> parameters;
  } cases[] = {{New<EFFECT_REVERB>, {2, 0}}, {New<EFFECT_FLANGER>, {2}}, {New<EFFECT_PHASER>, {2}}};
  for (const auto& [make, parameters] : cases)
    for (const float feedback : {101.0f, -1000.0f, INFINITY}) {
      CHAIN_OF_ONE chain(make(), 44100, parameters, 2);
      SCOPED_TRACE(chain.effect().name());
      chain.effect().set_parameter(3, feedback);
      // The value is reported as it was set, although feedback that large can't be used as it
      // stands or the sound would grow without end.
      EXPECT_EQ(chain.effect().get_parameter(3), feedback);
      const auto play = [&](float value) {
        return chain.Process(AUDIO(2, std::vector<float>(4410, value)))[0];
      };
      for (int n = 0; n < 10; ++n) play(0.5);
      // Three frames with NaN, infinity and a value close to the largest float, any of which could
      // stay in a feedback loop for good.
      chain.Process(AUDIO(2, {NAN, INFINITY, -3e38f}));
      chain.effect().set_parameter(3, 50);
      // One second of silence at 50% feedback. The lines are about 88 samples long, so what they
      // hold is halved some 500 times. Even 3e38 falls below the smallest float after fewer than
      // 300, hence exactly 0 is expected.
      for (int n = 0; n < 10; ++n) play(0);
      EXPECT_THAT(play(0), Each(0)) << feedback;
    }
}

TEST(Delays, LimitTheirMemory) {
  testing::internal::CaptureStderr();
  // The warning is written only if the level lets it through, and the capture must have begun
  // before.
  VMR_LOGGER::instance().set_level_mask(VMR_LOGGER::INFO);
  // The chains live only for their statement. Constructing them with a billion echoes of a billion
  // milliseconds must neither fail nor take all memory.
  CHAIN_OF_ONE(New<EFFECT_DELAY>(), 44100, {1e9, 0, 1e9, 50, 50}, 2);
  CHAIN_OF_ONE(New<EFFECT_MULTITAP_DELAY>(), 44100, {1e9, 1e9, 50}, 1);
  VMR_LOGGER::instance().disable_all_log_levels();
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              HasSubstr("WARNING! Memory for only 1 of 1000 delays; the others are silent."));
}

TEST(ModulatedDelays, StartWhenTheirLineIsFull) {
  const struct {
    MAKE make;
    std::vector<ECHO> echoes;
  } cases[] = {
      {New<EFFECT_FLANGER>, {{0, 0, 0.5}, {0, 10, 0.25}, {0, 20, 0.125}}},
      {New<EFFECT_CHORUS>, {{0, 0, 0.5}, {0, 10, 0.5}}},
      {New<EFFECT_PHASER>, {{0, 0, 0.5}, {0, 10, -0.25}, {0, 20, 0.125}}},
  };
  for (const auto& [make, echoes] : cases) {
    CHAIN_OF_ONE chain(make(), 1000, {10, 0, 50, 0});
    SCOPED_TRACE(chain.effect().name());
    // The echo due at frame 10 isn't there yet: the line was still filling when the impulse came.
    EXPECT_THAT(Play(chain, {1}, 20), ElementsAre(ECHO{0, 0, 0.5}));
    chain.Process({std::vector<float>(2000)});
    // After the silence the line is full. The flanger halves what it repeats, from 0.25 to 0.125,
    // the phaser also turns its sign each time, and the chorus answers once without feedback.
    EXPECT_EQ(Play(chain, {1}, 25), echoes);
    chain.effect().set_parameter(1, 0);  // one sample, and the line starts again
    EXPECT_THAT(Play(chain, {1}, 2), ElementsAre(ECHO{0, 0, 0.5}));
  }
}

TEST(ModulatedDelays, FollowASineFromPeriodToPeriod) {
  CHAIN_OF_ONE chain(New<EFFECT_CHORUS>(), 44100, {2, 20, 100, 0.4}, 2);
  // The delay swings between 68 and 88 samples. For period 2 the phase is about 0.117, the sine
  // part 11.16 is cut to 11, and the delay is 77.
  const auto delay = [](int period) {
    const double phase = 2 * std::numbers::pi * 0.4 * period * 1024 / 44100;
    return 88 - static_cast<int>((std::sin(phase) + 1) / 2 * 20);
  };
  for (int period = 1; period < 200; ++period) {
    const int start = period * 1024;
    const std::vector<float> ramp = Ramp(start, start + 1024);
    const AUDIO output = chain.Process({ramp, ramp});
    // The first period fills the line, so its output isn't a plain ramp yet.
    if (period == 1) continue;
    ASSERT_EQ(output[1], Ramp(start - delay(period), start - delay(period) + 1024)) << period;
    // In period 2 the left channel starts with 2048 - 78 = 1970 and the right one with 2048 - 77 =
    // 1971. From the second sample on they agree.
    ASSERT_EQ(output[0][0], start - delay(period - 1)) << "still of the period before";
    ASSERT_EQ(output[0][1], output[1][1]);
  }
}

TEST(AdvancedReverb, HasTapsThatGetQuieter) {
  const auto taps = [](CHAIN_OF_ONE& chain, int frames) {
    std::vector<float> input(frames);
    // Large, so that the taps, at least 30 each, stand far above the 0.1 that is taken for
    // rounding noise below.
    input[0] = 1000;
    const std::vector<float> output = chain.Process({input})[0];
    // Backwards through the two filters: lowpass, and difference from the average.
    std::vector<ECHO> sums;
    double lowpass = 0, average = 0;
    for (int n = 0; n < frames; ++n) {
      // Solves output = 0.75 * last output + 0.25 * difference for the difference. The filter that
      // came last is undone first.
      const double difference = (output[n] - lowpass * 0.75) / 0.25;
      // Solves difference = 0.99 * (sum - average). The average must be the one from before this
      // sample, so it is updated only afterwards.
      const double sum = difference / 0.99 + average;
      average = average * 0.99 + sum * 0.01;
      lowpass = output[n];
      if (std::fabs(sum) > 0.1) sums.push_back({0, n, static_cast<float>(sum / 1000)});
    }
    return sums;
  };
  // What the taps feed back comes after twice the first delay.
  CHAIN_OF_ONE chain(New<ADVANCED_REVERB>(), 44100, {160, 50, 100});
  // The delay grows with the first parameter: 21189 samples for 160 and 1324 for 10, both about
  // 132.4 for each unit.
  const int first = 21189;
  std::vector<ECHO> sums = taps(chain, 2 * first);
  // There are 64 taps, but some may fall on the same frame and are then found as one. That is why
  // the total is compared, not each value.
  ASSERT_GT(sums.size(), 55u);
  EXPECT_EQ(sums[0].frame, first);
  double sum = 0, expected = 0;
  for (size_t n = 0; n < sums.size(); ++n) {
    sum += sums[n].value;
    if (n > 0) {
      EXPECT_LT(sums[n].frame - sums[n - 1].frame, 512);
    }
  }
  // Tap n has 0.035 * 0.998^n, which adds up to about 2.10 for all 64.
  for (int n = 0; n < 64; ++n) expected += 0.035 * std::pow(0.998, n);
  EXPECT_NEAR(sum, expected, 1e-4);

  CHAIN_OF_ONE single(New<ADVANCED_REVERB>(), 44100, {10, 0, 100});
  // A second parameter of 0 is raised to 0.1. So little leaves a single tap within the time that
  // is looked at, with the full 0.035 of the first.
  EXPECT_FLOAT_EQ(single.effect().get_parameter(2), 0.1);
  sums = taps(single, 2 * 1324);
  ASSERT_EQ(sums.size(), 1u);
  EXPECT_EQ(sums[0].frame, 1324);
  EXPECT_NEAR(sums[0].value, 0.035, 1e-5);

  // With nothing wet the input must pass unchanged to the last bit, on all four channels.
  CHAIN_OF_ONE dry(New<ADVANCED_REVERB>(), 44100, {10, 50, 0}, 4);
  EXPECT_EQ(dry.Process(AUDIO(4, Ramp(0, 5000))), AUDIO(4, Ramp(0, 5000)));
}
