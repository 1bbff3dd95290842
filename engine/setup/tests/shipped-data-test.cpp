// The effect presets and oscillator envelopes that are installed.
#include <gmock/gmock.h>

#include <cmath>
#include <cstdlib>
#include <memory>

#include "base/hxu_utils.h"
#include "base/samplebuffer.h"
#include "base/vmr-resources.h"
#include "operators/generic-controller.h"
#include "operators/osc-gen-file.h"
#include "setup/preset.h"
#include "setup/vmr-object-factory.h"
#include "support/scratch_folder.h"

namespace {

constexpr int kRate = 44100, kPeriod = 1024;

class ShippedData : public testing::Test {
 protected:
  // Points HOME at the scratch folder before any test body runs, so that whatever is looked up
  // there doesn't depend on the account that runs the test. The 1 replaces a value that is already
  // set.
  ShippedData() { setenv("HOME", home_.path().c_str(), 1); }

  static RESOURCE_FILE Installed(const std::string& key) {
    const VMR_RESOURCES resources;
    return RESOURCE_FILE(resources.resource("resource-directory") + "/" + resources.resource(key));
  }

  house::ScratchFolder home_;
};

/// The loudest sample of each period for a tone of half the full level.
std::vector<float> Peaks(PRESET& preset, int seconds) {
  SAMPLE_BUFFER buffer(kPeriod, 2);
  preset.set_samples_per_second(kRate);
  preset.init(&buffer);
  std::vector<float> peaks;
  for (int position = 0; position < seconds * kRate; position += kPeriod) {
    float peak = 0;
    // The phase wraps every 44100 samples, so the sine's argument stays below 4410 and a float
    // still tells neighbouring samples apart. Preset works in place: this fills the buffer that
    // process() changes and the next loop reads.
    for (int c = 0; c < 2; ++c)
      for (int n = 0; n < kPeriod; ++n)
        buffer.buffer[c][n] = 0.5f * std::sin(0.1f * static_cast<float>((position + n) % kRate));
    preset.process();
    for (int c = 0; c < 2; ++c)
      for (int n = 0; n < kPeriod; ++n) {
        const float sample = std::fabs(buffer.buffer[c][n]);
        if (!(sample <= peak)) peak = sample;
      }
    peaks.push_back(peak);
  }
  // The buffer dies with this function while the preset belongs to the caller, so the preset is
  // released first.
  preset.release();
  return peaks;
}

// Without its percent signs a placeholder becomes a plain number, so "-ea:%1" is tried as "-ea:1".
// Operators are tried first, then controllers; the object made is dropped at once.
bool MakesAnObject(const std::string& word) {
  const std::string option = hxu_replace_all(word, "%", "");
  return VMR_OBJECT_FACTORY::create_chain_operator(option) ||
         VMR_OBJECT_FACTORY::create_controller(option);
}

}  // namespace

TEST_F(ShippedData, EveryPresetSounds) {
  const RESOURCE_FILE presets = Installed("resource-file-effect-presets");
  // With no keys the loop below would check nothing and the test would pass.
  EXPECT_FALSE(presets.keys().empty());
  for (const std::string& name : presets.keys()) {
    SCOPED_TRACE(name);
    for (const std::string& word : hxu_split_words(presets.resource(name)))
      EXPECT_TRUE(word.starts_with("-p") || word == "|" || MakesAnObject(word)) << word;

    GLOBAL_PRESET preset(name);
    EXPECT_FALSE(preset.description().empty());
    for (int n = 1; n <= preset.number_of_params(); ++n) {
      OPERATOR::PARAMETER_INFO info;
      preset.describe_parameter(n, &info);
      EXPECT_FLOAT_EQ(preset.get_parameter(n), info.default_value) << n;
      // A value other than the default shows that the setter reaches the parameter. The default is
      // put back because the same preset has to sound below.
      preset.set_parameter(n, info.default_value + 1);
      EXPECT_FLOAT_EQ(preset.get_parameter(n), info.default_value + 1) << n;
      preset.set_parameter(n, info.default_value);
    }
    const std::vector<float> peaks = Peaks(preset, 2);
    EXPECT_GT(*std::max_element(peaks.begin(), peaks.end()), 0.1f);
    // The tone goes in at 0.5, so a preset may at most double it. The first peak above 1 ends the
    // whole test, later presets included.
    for (const float peak : peaks) ASSERT_LE(peak, 1);
  }
}

TEST_F(ShippedData, FadesReachTheirEnds) {
  GLOBAL_PRESET in("fade-in"), out("fade-out");
  const std::vector<float> rising = Peaks(in, 4), falling = Peaks(out, 4);
  EXPECT_LT(rising.front(), 0.01f);
  // Four seconds make 173 periods, and 173 * 3 / 8 is 64. That period starts at sample 65536,
  // about 1.49 seconds in, where the fade must have reached half of the tone's 0.5.
  EXPECT_NEAR(rising[rising.size() * 3 / 8], 0.25f, 0.02f);
  EXPECT_NEAR(rising.back(), 0.5f, 1e-3f);
  EXPECT_NEAR(falling.front(), 0.5f, 1e-3f);
  EXPECT_EQ(falling.back(), 0);
}

TEST_F(ShippedData, EveryOscillatorEnvelopeMovesInItsRange) {
  const RESOURCE_FILE envelopes = Installed("resource-file-genosc-envelopes");
  EXPECT_FALSE(envelopes.keys().empty());
  for (const std::string& number : envelopes.keys()) {
    for (const int mode : {0, 1}) {
      GENERIC_OSCILLATOR_FILE oscillator(1, mode);
      oscillator.set_samples_per_second(1000);
      // The keys are numbers written as text, and the third parameter selects the envelope by that
      // number.
      oscillator.set_parameter(3, static_cast<float>(hxu_string_to_int(number)));
      std::vector<double> values;
      for (int n = 0; n < 2000; ++n) {
        // Read before the seek, so the first value is that of position 0. The 2000 steps cover two
        // seconds at this rate.
        values.push_back(oscillator.value());
        oscillator.seek_relative_in_samples(1);
      }
      EXPECT_THAT(values, testing::Each(testing::AllOf(testing::Ge(0), testing::Le(1))));
      // Mode 1 must come close to the top of the range, while mode 0 only has to rise above 0.4.
      EXPECT_GT(*std::max_element(values.begin(), values.end()), mode == 1 ? 0.99 : 0.4) << number;
    }
  }
}
