// The values of controller sources over time, and what a controller makes of them.
#include <gmock/gmock.h>

#include <cmath>
#include <memory>
#include <numbers>

#include "operators/audiofx_amplitude.h"
#include "operators/audiofx_misc.h"
#include "operators/generic-controller.h"
#include "operators/generic-linear-envelope.h"
#include "operators/linear-envelope.h"
#include "operators/osc-gen.h"
#include "operators/osc-sine.h"
#include "operators/two-stage-linear-envelope.h"
#include "operators/volume-analyze-controller.h"

using testing::DoubleNear;
using testing::Pointwise;

namespace {

// At this rate a position in samples is a time in milliseconds, so a period of 0.1 s is 100
// samples.
constexpr int kRate = 1000;

/// Sets all parameters the way the factory does: a count among them gives more.
void SetParameters(OPERATOR& object, const std::vector<float>& values) {
  // The number of parameters is asked again on each pass because setting a count raises it: for
  // the line envelope, 3 as the first value makes room for three pairs, 7 parameters in all.
  // Parameters beyond the given values become 0.
  for (int n = 1; n <= object.number_of_params(); ++n)
    object.set_parameter(n, n <= static_cast<int>(values.size()) ? values[n - 1] : 0);
}

/// The source's values in successive periods.
std::vector<double> ValuesOf(CONTROLLER_SOURCE& source, double period, size_t count) {
  // Each value is read before the seek, so the first one belongs to wherever the source stands on
  // entry. The step is rounded to whole samples: 0.0231 s at 44100 Hz is 1018.71, so 1019.
  std::vector<double> values;
  while (values.size() < count) {
    values.push_back(source.value());
    source.seek_relative_in_samples(std::lround(period * source.samples_per_second()));
  }
  return values;
}

struct SourceCase {
  const char* what;
  // Only a prototype: the test runs a new instance of it, so several cases can share one.
  std::shared_ptr<CONTROLLER_SOURCE> source;
  std::vector<float> parameters;
  double period;
  // Their number also decides how many periods are run.
  std::vector<double> values;
};

// A sine moved into the range 0 to 1: 0 turns give 0.5, a quarter turn 1 and three quarters 0.
double Sine(double turns) { return (std::sin(2 * std::numbers::pi * turns) + 1) / 2; }

}  // namespace

// Some expectations pin down what happens at an edge. The ramp gives its end value 1, not 0, when
// it stands exactly on 2.0 cycles. A fade of 2 s in steps of 0.5 s lands on its end and gives 1,
// but in steps of 0.6 s it goes from 1.8 to 2.4 s and stays at 0.9. The late fade without lengths
// is 0 at position 0 and 1 right after it.
TEST(ControllerSources, HaveTheValuesOfTheirFormulas) {
  const auto sine = std::make_shared<SINE_OSCILLATOR>();
  const auto cycle = std::make_shared<GENERIC_OSCILLATOR>();
  const auto fade = std::make_shared<LINEAR_ENVELOPE>();
  const auto late_fade = std::make_shared<TWO_STAGE_LINEAR_ENVELOPE>();
  const auto lines = std::make_shared<GENERIC_LINEAR_ENVELOPE>();
  // Oscillators answer what belongs to the position of the call before.
  const SourceCase cases[] = {
      {"sine", sine, {1, 0}, 0.1, {0.5, 0.5, Sine(0.1), Sine(0.2), Sine(0.3)}},
      {"sine from its top", sine, {1, 0.5}, 0.25, {1, 1, 0.5, 0, 0.5, 1}},
      {"standing sine", sine, {0, 0}, 0.1, {0.5, 0.5, 0.5}},
      {"ramp", cycle, {1, 1, 0, 0, 1}, 0.4, {0, 0, 0.4, 0.8, 0.2, 0.6, 1, 0.4}},
      {"lines through points",
       cycle,
       {1, 1, 2, 0, 0, 0.25, 1, 0.5, -1},
       0.125,
       {0, 0, 0.5, 1, 0, -1, -0.75, -0.5, -0.25, 0, 0.5}},
      {"steps", cycle, {1, 0, 1, 0, 5, 0.5, 1}, 0.3, {0, 0, 0, 1, 1, 0, 1, 1, 0, 0}},
      {"a point at the start", cycle, {1, 1, 1, 9, 0, 0, 1}, 0.25, {1, 1, 0.75, 0.5}},
      {"two points in one period", cycle, {1, 0, 2, 0, 0, 0.1, 1, 0.2, 2}, 0.3, {0, 0, 1, 2, 2}},
      {"no cycle at all", cycle, {}, 0.3, {0, 0, 0}},
      {"fade", fade, {2}, 0.5, {0, 0.25, 0.5, 0.75, 1, 1}},
      {"fade that misses its end", fade, {2}, 0.6, {0, 0.3, 0.6, 0.9, 0.9}},
      {"fade without length", fade, {}, 0.5, {1, 1}},
      {"late fade", late_fade, {1, 2}, 0.5, {0, 0, 0, 0.25, 0.5, 0.75, 1, 1}},
      {"late fade without lengths", late_fade, {}, 0.5, {0, 1, 1}},
      {"lines", lines, {3, 0, 0, 1, 1, 2, 0}, 0.5, {0, 0.5, 1, 0.5, 0, 0}},
      {"lines that begin late", lines, {2, 1, 0.5, 2, 1}, 0.75, {0.5, 0.5, 0.75, 1}},
      {"points closer than a period",
       lines,
       {4, 0, 0, 0.1, 1, 0.2, 0, 2.2, 1},
       0.6,
       {0, 0.2, 0.5, 0.8, 1}},
      {"a jump", lines, {4, 0, 0, 1, 0, 1, 1, 2, 1}, 0.5, {0, 0, 1, 1}},
      {"no points", lines, {}, 0.5, {0, 0}},
  };
  for (const SourceCase& each : cases) {
    SCOPED_TRACE(each.what);
    const std::unique_ptr<CONTROLLER_SOURCE> source(each.source->new_instance());
    // The rate comes before the parameters, since setting a stage of the two-stage envelope
    // already sets its length in seconds.
    source->set_samples_per_second(kRate);
    SetParameters(*source, each.parameters);
    source->init();
    // The parameters are floats and the expected values doubles, so they can't agree exactly.
    EXPECT_THAT(ValuesOf(*source, each.period, each.values.size()),
                Pointwise(DoubleNear(1e-6), each.values));
  }
}

// A period is about 0.232 cycles, so each cycle is read about four times and the value falls once
// where a new one begins. Over some 2583 periods even an error of 0.001 cycles a period would add
// up to more than two cycles, beyond the tolerance of 1.
TEST(ControllerSources, OscillatorsKeepTheirFrequencyAndRange) {
  constexpr int kPeriod = 1024, kSeconds = 60;
  GENERIC_OSCILLATOR ramp(10, 1);
  ramp.set_samples_per_second(44100);
  ramp.set_parameter(5, 1);
  int cycles = 0;
  double last = 0;
  for (int n = 0; n < 44100 * kSeconds / kPeriod; ++n) {
    const double value = ramp.value();
    cycles += value < last;
    last = value;
    ramp.seek_relative_in_samples(kPeriod);
  }
  EXPECT_NEAR(cycles, 10 * kSeconds, 1);

  // Back to the beginning, as a loop does.
  ramp.seek_to_beginning();
  // This answer still belongs to the position before the seek, so it is dropped.
  ramp.value();
  for (const double value : ValuesOf(ramp, 0.0231, 100)) {
    EXPECT_GE(value, 0);
    EXPECT_LE(value, 1);
  }
}

// Going to 1700 first makes 300 a seek backwards. The lines rise to 1 at 1 s and fall to 0 at 2 s,
// so both positions give 0.3; the late fade gives 0.7 and then 0.
TEST(ControllerSources, SeekingBackGivesTheEarlierValues) {
  SINE_OSCILLATOR sine(1, 0);
  sine.set_samples_per_second(kRate);
  GENERIC_LINEAR_ENVELOPE lines;
  lines.set_samples_per_second(kRate);
  SetParameters(lines, {3, 0, 0, 1, 1, 2, 0});
  lines.init();
  TWO_STAGE_LINEAR_ENVELOPE late_fade;
  late_fade.set_samples_per_second(kRate);
  SetParameters(late_fade, {1, 1});
  for (const int position : {1700, 300}) {
    sine.seek_position_in_samples(position);
    // The first call after a seek answers for the old position; the next one has the new.
    sine.value();
    EXPECT_NEAR(sine.value(), Sine(position / 1000.0), 1e-9);
    lines.seek_position_in_samples(position);
    EXPECT_NEAR(lines.value(), 0.3, 1e-6);
    late_fade.seek_position_in_samples(position);
    EXPECT_NEAR(late_fade.value(), std::max(position / 1000.0 - 1, 0.0), 1e-6);
  }
}

// A small step over the end keeps the last value: a fade of 50 ms read at 46 and 69 ms stays at
// 0.92. Starting behind the end gives 1, and so does a long jump over it, as from 500 to 2000 ms.
TEST(ControllerSources, AFadeIsOverForWhoeverComesLate) {
  const struct {
    const char* what;
    float length;
    std::vector<int> positions;
    std::vector<double> values;
  } cases[] = {
      {"from behind the end", 2, {5000, 5023}, {1, 1}},
      {"shorter than a period", 0.02, {0, 23, 46}, {0, 1, 1}},
      {"over the end", 0.05, {0, 23, 46, 69, 92}, {0, 0.46, 0.92, 0.92, 0.92}},
      {"from shortly before the end", 1, {990, 1013}, {0.99, 0.99}},
      {"jumps", 1, {0, 23, 500, 2000, 990, 3000, 3023}, {0, 0.023, 0.5, 1, 0.99, 1, 1}},
  };
  for (const auto& [what, length, positions, values] : cases) {
    SCOPED_TRACE(what);
    LINEAR_ENVELOPE fade;
    fade.set_samples_per_second(kRate);
    fade.set_parameter(1, length);
    fade.init();
    for (size_t n = 0; n < positions.size(); ++n) {
      fade.seek_position_in_samples(positions[n]);
      EXPECT_NEAR(fade.value(), values[n], 1e-6) << positions[n];
    }
    // Setting the length again makes the envelope forget a value it held: the case that stayed at
    // 0.92 must now give 1. The position is read first, so that the seek doesn't depend on what
    // setting the parameter does to it.
    const int64_t now = fade.position_in_samples();
    fade.set_parameter(1, length);
    fade.seek_position_in_samples(now + 23);
    EXPECT_EQ(fade.value(), 1) << "set anew";
  }
}

// The limits are the fixed parameters, 5 and 1, plus 2000 for the points, which take two each. NAN
// is among the counts because every ordered comparison with it is false, and 1e30 because it fits
// no int.
TEST(ControllerSources, CountsFromOutsideAreLimited) {
  GENERIC_OSCILLATOR cycle;
  GENERIC_LINEAR_ENVELOPE lines;
  for (const float count : {1e30f, -5.0f, NAN}) {
    cycle.set_parameter(3, count);
    // An index far beyond the last parameter must not make the list grow.
    cycle.set_parameter(1 << 30, 1);
    EXPECT_LE(cycle.number_of_params(), 5 + 2000);
    lines.set_parameter(1, count);
    EXPECT_LE(lines.number_of_params(), 1 + 2000);
    EXPECT_EQ(lines.get_parameter(1 << 30), 0);
  }
}

TEST(GenericController, DrivesItsTarget) {
  EFFECT_AMPLIFY amplifier(30);
  GENERIC_CONTROLLER controller;
  controller.set_samples_per_second(kRate);
  controller.assign_source(std::make_unique<SINE_OSCILLATOR>());
  EXPECT_EQ(controller.parameter_names(), "param-id,range-low,range-high,freq,phase-offset");
  EXPECT_EQ(controller.status(), "Controller not valid.");
  controller.assign_target(&amplifier);

  // From high to low: the sine starts in the middle and goes up.
  SetParameters(controller, {1, 100, 0, 0.5, 0});
  // The controller's own three parameters come first, so 4 is the first one of the source, its
  // frequency.
  EXPECT_EQ(controller.get_parameter(4), 0.5f);
  controller.init();
  EXPECT_EQ(controller.status(),
            "Source \"Sine oscillator\" connected to target \"Amplify\". "
            "Current source value is 0.50 and target 30.00.");
  // Half a second at 0.5 Hz is a quarter turn. The sine gives 0.5, 0.5, 1, 0.5 and 0, the first
  // twice because it lags by one call, and the range from 100 down to 0 turns 1 into 0.
  for (const double expected : {50., 50., 0., 50., 100.}) {
    EXPECT_NEAR(controller.value(), expected, 1e-4);
    EXPECT_NEAR(amplifier.get_parameter(1), expected, 1e-4);
    controller.status();  // while the engine runs this must not move the oscillator
    controller.seek_relative_in_samples(kRate / 2);
  }

  // A controller of the controller's frequency.
  GENERIC_CONTROLLER second(std::make_unique<LINEAR_ENVELOPE>(), &controller, 4, 1, 3);
  // The result is the upper end of the range 1 to 3, so this source stands at 1.
  second.value();
  EXPECT_EQ(controller.get_parameter(4), 3);

  controller.set_samples_per_second(0);
  GENERIC_CONTROLLER without_rate(std::make_unique<SINE_OSCILLATOR>(), &amplifier);
  without_rate.set_samples_per_second(0);
  EXPECT_THAT(without_rate.status(), testing::HasSubstr("value is -1.00 and"));
}

// The controller is bound to parameter 1, which was set before parameter 3. If init() already
// wrote a value from the range 0 to 1 there, the setting of 2 would be lost.
TEST(GenericController, ChangesNothingBeforeItsFirstValue) {
  EFFECT_DCFIX offsets;
  SetParameters(offsets, {2});
  offsets.set_parameter(3, 0.5);
  GENERIC_CONTROLLER controller(std::make_unique<LINEAR_ENVELOPE>(), &offsets, 1, 0, 1);
  controller.init();
  EXPECT_EQ(offsets.get_parameter(3), 0.5);
}

TEST(VolumeAnalyzeController, MeasuresItsStamp) {
  AUDIO_STAMP stamp;
  stamp.set_id(3);
  AUDIO_STAMP_SERVER server;
  server.register_stamp(&stamp);
  VOLUME_ANALYZE_CONTROLLER level;
  level.init();
  SetParameters(level, {3, 0});
  EXPECT_EQ(level.value(), 0) << "no server";
  level.register_server(&server);
  EXPECT_EQ(level.value(), 0) << "no buffer yet";

  SAMPLE_BUFFER buffer(1000, 2);
  // One cycle is 100 samples, so the buffer holds ten whole ones. The mean is read before the
  // toggle is switched, as both come from the same stamp.
  const auto measure = [&](const auto& shape) {
    for (int n = 0; n < 1000; ++n) buffer.buffer[0][n] = buffer.buffer[1][n] = shape(n / 100.0);
    stamp.store_stamp(&buffer);
    level.set_parameter(2, 0);
    const double mean = level.value();
    level.set_parameter(2, 1);
    return std::pair(mean, level.value());
  };
  EXPECT_EQ(measure([](double t) { return std::fmod(t, 1) < 0.5 ? 1 : -1; }), std::pair(1., 1.));
  const auto [mean, rms] = measure([](double t) { return std::sin(2 * std::numbers::pi * t); });
  // With 100 samples a cycle the mean of the absolute sine is about 0.63641 instead of 0.63662,
  // hence the wider tolerance. The mean square over whole cycles is one half without such an
  // error.
  EXPECT_NEAR(mean, 2 / std::numbers::pi, 1e-3);
  EXPECT_NEAR(rms, std::sqrt(0.5), 1e-6);
}
