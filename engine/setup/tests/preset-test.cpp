/*
 * Builds presets from short definitions and checks the levels they make of a constant signal, the
 * values that reach their parameters, and their copies. Later tests look presets up in files, with
 * the home directory moved to a scratch folder. Process() does the work of a host for the level
 * tests: it sets the rate, binds a buffer, runs some periods and releases the preset.
 */
#include "setup/preset.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <memory>

#include "base/vmr-error.h"
#include "operators/generic-controller.h"
#include "setup/vmr-chain.h"
#include "support/scratch_folder.h"

namespace {

/// What the preset makes of a constant signal, by channel, in successive periods.
std::vector<std::vector<float>> Process(PRESET& preset, int periods = 1, int channels = 2,
                                        float level = 1, int length = 441) {
  // Processing happens in place, so each period needs a fresh signal. The last sample of every
  // channel is what counts as the level.
  SAMPLE_BUFFER buffer(length, channels);
  preset.set_samples_per_second(44100);
  preset.init(&buffer);
  std::vector<std::vector<float>> output;
  for (int n = 0; n < periods; ++n) {
    // Undoes the number of channels that the preset's output had in the last period.
    buffer.set_number_of_channels(channels);
    for (int c = 0; c < channels; ++c) std::fill_n(buffer.buffer[c].get(), length, level);
    // The buffer gets the output's number of channels before processing, as a wider result needs
    // the room.
    buffer.set_number_of_channels(preset.output_channels(channels));
    preset.process();
    output.emplace_back();
    for (int c = 0; c < buffer.number_of_channels(); ++c)
      output.back().push_back(buffer.buffer[c][length - 1]);
  }
  preset.release();
  return output;
}

using Levels = std::vector<float>;

}  // namespace

// In the case with -kx the second controller drives the first one and not -ea: it holds parameter
// 3, which is 100 in the text, at 50, and the level becomes 0.5.
TEST(Preset, ProcessesAsDefined) {
  const struct {
    const char* definition;
    Levels levels;
  } cases[] = {
      {"-ea:50", {0.5f, 0.5f}},
      {"-ea:50 -eac:50,2", {0.5f, 0.25f}},
      {"| -ea:50", {0.75f, 0.75f}},
      {"-ea:%1 -eac:%1,2 -ppd:50", {0.5f, 0.25f}},
      {"-ea:100 -kos:1,0,%1,0,0.5 -ppd:50", {0.5f, 0.5f}},
      {"-ea:100 -kos:1,0,100,0,0.5 -kx -kos:3,50,50,1,0", {0.5f, 0.5f}},
      // Each of these has nothing to work on.
      {"-kx -kos:1,0,0,0,0 -pn:hall -pf:file words -ppd: -pp -ppx:1 -el:no-such-plugin,%1 - -: :",
       {1, 1}},
  };
  for (const auto& each : cases) {
    PRESET preset(each.definition);
    EXPECT_TRUE(preset.is_parsed());
    EXPECT_EQ(Process(preset, 3).back(), each.levels) << each.definition;
  }
}

// The first chain alone decides the number of channels, so `mixed` stays mono though its other
// chains widen their own buffers. Equal first and third periods show that nothing of that is left
// over.
TEST(Preset, ChainsThatChangeTheChannelsStayApart) {
  PRESET wider("-epp:50");
  EXPECT_EQ(wider.output_channels(1), 2);
  EXPECT_EQ(Process(wider, 3, 1).back().size(), 2u);

  PRESET mixed("-ea:100 | -epp:50 -ea:100 | -ea:100 -epp:0");
  EXPECT_EQ(mixed.output_channels(1), 1);
  EXPECT_EQ(Process(mixed, 3, 1)[0], Process(mixed, 3, 1)[2]);
}

// Parameters that nothing follows read 0, as the first two do with "-ea:%3". An empty entry in a
// list doesn't count: "30,,1" gives 30 and 1. A reference beyond the limit makes neither a name
// nor a value.
TEST(Preset, ItsParametersReachWhatRefersToThem) {
  const struct {
    const char* definition;
    const char* names;
    Levels values;
  } cases[] = {
      {"-ea:%1 -kos:1,0,%2,0.5,0 | -eac:%1,2 -ppn:gain,depth -ppd:100,200",
       "gain,depth",
       {100, 200, 0}},
      {"-eac:%1,%2 -ppd:-,2", "arg-1,arg-2", {0, 2}},
      {"-eac:%2,%1 -ppd:30,40", ",arg-2", {0, 40}},
      {"-eac:%0,%x -ppd:30,,1", "arg-1,arg-2", {30, 1}},
      {"-ea:%3 -ppd:1,2,3", ",,arg-3", {0, 0, 3}},
      {"-ea:%4000000000", "", {0}},
      {"-el:amp_mono,%1 -ppd:2", "arg-1", {2}},
      // A plug-in's trailing arguments may be left out.
      {"-el:delay_5s,%1 -ppd:0.25", "arg-1", {0.25f}},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.definition);
    const PRESET preset(each.definition);
    EXPECT_EQ(preset.parameter_names(), each.names);
    for (size_t n = 0; n < each.values.size(); ++n)
      EXPECT_FLOAT_EQ(preset.get_parameter(static_cast<int>(n) + 1), each.values[n]) << n + 1;
  }
}

// The lists hold two entries, so parameter 3 has no description and `info` keeps the mark set
// before the call. The upper bound "-5" counts as skipped.
TEST(Preset, DescribesItsParameters) {
  const PRESET preset("-ea:%1 -eac:%2,%3 -ppd:5,6 -ppl:1,- -ppu:-5,9 -ppt:it,- -pd:Text more");
  EXPECT_EQ(preset.description(), "Text");
  OPERATOR::PARAMETER_INFO info;
  preset.describe_parameter(1, &info);
  EXPECT_EQ(info.default_value, 5);
  EXPECT_TRUE(info.bounded_below && info.lower_bound == 1 && !info.bounded_above);
  EXPECT_TRUE(info.integer && info.toggled && !info.logarithmic && !info.output);
  preset.describe_parameter(2, &info);
  EXPECT_TRUE(!info.bounded_below && info.bounded_above && info.upper_bound == 9);
  EXPECT_FALSE(info.integer || info.toggled);
  info.description = "untouched";
  preset.describe_parameter(3, &info);
  EXPECT_EQ(info.description, "untouched");
}

TEST(Preset, CopiesHaveObjectsOfTheirOwn) {
  PRESET preset("-ea:%1 -ppd:100");
  preset.set_parameter(1, 50);
  const std::unique_ptr<PRESET> copy(preset.clone()), fresh(preset.new_instance());
  // Comes after both copies: a follower shared with the original would now read 10.
  preset.set_parameter(1, 10);
  EXPECT_EQ(copy->get_parameter(1), 50);
  EXPECT_EQ(fresh->get_parameter(1), 100);
}

TEST(Preset, ItsPluginsGlideToValuesThatAreSetByHand) {
  SAMPLE_BUFFER buffer(10, 1);
  PRESET preset("-el:amp_mono,%1 -ppd:1");
  preset.init(&buffer);
  const auto level = [&] {
    std::fill_n(buffer.buffer[0].get(), 10, 0.01f);
    preset.process();
    return buffer.buffer[0][0];
  };
  // Gives the plug-in a period at its old value 1, from which it can glide.
  level();
  preset.glide_parameter(1, 8);
  EXPECT_EQ(preset.get_parameter(1), 8);
  // The parameter already reads 8, but the sound is still near 0.01 * 1. Setting it directly jumps
  // to 0.01 * 8 = 0.08.
  EXPECT_LT(level(), 0.02f);
  preset.set_parameter(1, 8);
  EXPECT_FLOAT_EQ(level(), 0.08f);
}

TEST(Preset, ItsFadesFollowTheChainsPosition) {
  SAMPLE_BUFFER buffer(100, 1);
  CHAIN chain;
  // A period of 100 samples lasts 0.1 seconds here, and the fade goes from 0 to 100 in one second.
  // So the second period begins at 0.1, and sample 500 at 0.5.
  chain.set_samples_per_second(1000);
  chain.add_chain_operator(std::make_unique<PRESET>("-ea:100 -kl2:1,0,100,0,1"));
  chain.init(&buffer, 1, 1);
  const auto level = [&] {
    std::fill_n(buffer.buffer[0].get(), 100, 1.0f);
    chain.process();
    return buffer.buffer[0][0];
  };
  EXPECT_EQ(level(), 0);
  EXPECT_FLOAT_EQ(level(), 0.1f);
  chain.seek_position_in_samples(500);
  EXPECT_FLOAT_EQ(level(), 0.5f);
}

// The home directory is set for the whole process, and before a preset is looked up, so the
// settings of whoever runs the tests play no part.
class PresetFiles : public testing::Test {
 protected:
  PresetFiles() {
    std::filesystem::create_directory(directory_.path(".volmira"));
    setenv("HOME", directory_.path().c_str(), 1);
  }

  house::ScratchFolder directory_;
};

TEST_F(PresetFiles, TheUsersPresetsGoBeforeTheInstalledOnes) {
  // Nothing has been written yet, so this one comes from the installed file.
  EXPECT_EQ(GLOBAL_PRESET("hall").description(), "Concert-hall");
  directory_.write(".volmira/volmirarc", "resource-file-effect-presets = my presets\n");
  directory_.write(".volmira/my presets", "hall = -ea:%1 -ppd:30 -pd:Mine\nempty =\n");
  GLOBAL_PRESET mine("hall");
  EXPECT_EQ(mine.name(), "hall");
  EXPECT_EQ(mine.description(), "Mine");
  mine.set_parameter(1, 40);
  const std::unique_ptr<PRESET> copy(mine.clone());
  EXPECT_EQ(copy->name(), "hall");
  EXPECT_EQ(copy->get_parameter(1), 40);

  // A name without a definition counts as not found, and capitals matter.
  for (const std::string name : {"empty", "Hall", "no such"}) {
    try {
      GLOBAL_PRESET preset(name);
      ADD_FAILURE() << name;
    } catch (const VMR_ERROR& error) {
      EXPECT_EQ(error.section(), "GLOBAL_PRESET");
      EXPECT_EQ(error.message(), "requested preset \"" + name + "\" was not found.");
    }
  }
}

TEST_F(PresetFiles, AFileOfItsOwnHoldsOnePreset) {
  // The preset is "alpha" although "zeta" stands first; "-ea:1" would give 0.01 and not 0.5. The
  // backslash continues the definition on the next line.
  FILE_PRESET preset(directory_.write("file", "zeta = -ea:1\nalpha = -ea:%1 \\\n -ppd:50\n"));
  EXPECT_EQ(preset.name(), "alpha");
  EXPECT_EQ(Process(preset)[0], (Levels{0.5f, 0.5f}));
  const std::unique_ptr<PRESET> copy(preset.clone());
  EXPECT_EQ(copy->option(), preset.option());

  FILE_PRESET missing(directory_.path("missing"));
  // A file that can't be read leaves the preset unparsed, with the name "empty", and the audio
  // passes through.
  EXPECT_EQ(missing.name(), "empty");
  EXPECT_EQ(Process(missing)[0], (Levels{1, 1}));
}
