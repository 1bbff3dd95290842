// Every operator, controller and preset as a user has it: through a command line, the engine and
// the installed settings.
#include <cmath>
#include <filesystem>

#include "base/command-line-args.h"
#include "base/vmr-operator.h"
#include "formats/audioio-wave.h"
#include "formats/tests/sound-files.h"
#include "setup/vmr-chain.h"
#include "setup/vmr-engine.h"
#include "setup/vmr-object-factory.h"
#include "setup/vmr-object-map.h"
#include "setup/vmr-preset-map.h"
#include "setup/vmr-session.h"
#include "support/scratch_folder.h"

namespace {

// Length of the input in samples per channel, about 0.45 s at 44100 Hz. The lengths of what comes
// out are judged against it.
constexpr int kLength = 20000;

// The constructor writes in1.wav and in2.wav, a tone in mono and in stereo, and Run() sends one of
// them through a new session each time. `directory_` is initialised before the constructor's body,
// so its path can be used there.
class AllEffects : public testing::Test {
 protected:
  AllEffects() {
    setenv("HOME", directory_.path().c_str(), 1);  // no settings of the user's own
    for (int channels : {1, 2}) {
      const auto tone = Make<WAVEFILE>(input(channels), AUDIO_IO::io_write,
                                       {channels, 44100, VMR_AUDIO_FORMAT::sfmt_s16_le, true});
      tone->open();
      Write(*tone, Sine(channels, kLength, 441));
      tone->close();
    }
  }

  std::string input(int channels) const {
    return directory_.path("in" + std::to_string(channels) + ".wav");
  }

  /// What comes out of a chain with these operators, in eight channels.
  SOUND Run(int channels, const std::vector<std::string>& operators) {
    const std::string output = directory_.path("out.wav");
    // A run that writes nothing must not be judged by the sound of the run before. A missing file
    // is no error here.
    std::filesystem::remove(output);
    // The first word stands for the program's name, as in argv. Floating point output keeps
    // samples beyond 1, which the limit of 8 below needs in order to see them.
    std::vector<std::string> words = {"engine", "-i:" + input(channels), "-f:f32_le,8,44100",
                                      "-o:" + output};
    words.insert(words.end(), operators.begin(), operators.end());
    VMR_SESSION session{COMMAND_LINE_ARGS(words)};
    session.connect_chainsetup();
    {
      // The block ends the engine before the chain setup that it works on is disconnected. The
      // start is posted first because exec() keeps this thread until it returns.
      VMR_ENGINE engine(session.connected_chainsetup());
      engine.post_command(VMR_ENGINE::engine_cmd_start, 0);
      engine.exec(true);
    }
    session.disconnect_chainsetup();
    const auto wave = Make<WAVEFILE>(output, AUDIO_IO::io_read);
    wave->open();
    return Read(*wave);
  }

  house::ScratchFolder directory_;
};

/// The keyword with the defaults of all parameters.
std::string WithDefaults(const std::string& keyword, const OPERATOR& object) {
  // Parameters count from 1. Defaults of 100 and 0.5 give ":100.000000,0.500000" after the
  // keyword; without parameters only the colon follows.
  std::string option = "-" + keyword + ":";
  for (int n = 1; n <= object.number_of_params(); ++n) {
    OPERATOR::PARAMETER_INFO info;
    object.describe_parameter(n, &info);
    option += (n > 1 ? "," : "") + std::to_string(info.default_value);
  }
  return option;
}

/// Missing arguments are 0, and a controller adds one channel after the other while the operator
/// stands before and behind the place where they appear.
TEST_F(AllEffects, EachOperatorStandsMissingArgumentsAndNewChannels) {
  testing::internal::CaptureStderr();  // Some complain of the 0, rightly.
  VMR_OBJECT_MAP& map = VMR_OBJECT_FACTORY::chain_operator_map();
  // The number of rows in kChainOperators; it changes with that table.
  ASSERT_EQ(map.registered_objects().size(), 40U);
  for (const std::string& keyword : map.registered_objects()) {
    const auto& object = dynamic_cast<const OPERATOR&>(*map.object(keyword));
    for (const std::string& option : {"-" + keyword, WithDefaults(keyword, object)})
      for (const int channels : {1, 2}) {
        SCOPED_TRACE(option);
        // The controller moves parameter 2 of "-erc" from 1 to 8.9, so the channels up to 8 appear
        // between the two copies of the operator.
        const SOUND sound = Run(channels, {option, "-erc:1,1", "-kl:2,1,8.9,0.3", option});
        // The gates, "gc" and "ge", may drop nearly everything but not all; the others must pass
        // more than 10000 of the 20000 samples.
        EXPECT_GT(sound[0].size(), keyword.starts_with('g') ? 0 : kLength / 2);
        // A sample that is not a number fails as well, since it compares as false.
        for (const std::vector<float>& channel : sound)
          for (const float sample : channel) ASSERT_LE(std::abs(sample), 8);
      }
  }
  testing::internal::GetCapturedStderr();
}

/// A value drawn quickly through its range is no burst: the sound is hardly louder than with the
/// value held at one of many places.
TEST_F(AllEffects, NoneBurstsWhileAValueIsDrawn) {
  constexpr int kPeriod = 256;
  std::vector<float> tone;
  // The three waves fit 1, 3 and 11 times into a period, so repeated periods join without a step
  // and a click can't come from the input. Its peak stays below 0.3.
  for (int n = 0; n < kPeriod; ++n) {
    const float phase = 2 * static_cast<float>(M_PI) * n / kPeriod;
    tone.push_back(0.1f * (std::sin(phase) + std::sin(3 * phase) + std::sin(11 * phase)));
  }
  VMR_OBJECT_MAP& map = VMR_OBJECT_FACTORY::chain_operator_map();
  for (const std::string& keyword : map.registered_objects()) {
    const auto& prototype = dynamic_cast<const CHAIN_OPERATOR&>(*map.object(keyword));
    for (int param = 1; param <= prototype.number_of_params(); ++param) {
      SAMPLE_BUFFER buffer(kPeriod, 2);
      CHAIN chain;
      chain.set_samples_per_second(44100);
      chain.add_chain_operator(std::unique_ptr<CHAIN_OPERATOR>(prototype.new_instance()));
      chain.init(&buffer, 2, 2);
      // The chain owns the operator now, so it is reached through the chain.
      CHAIN_OPERATOR& effect = *chain.chain_operators()[0];
      if (effect.is_parameter_count(param)) continue;

      const auto play = [&](int periods) {
        float peak = 0;
        for (int period = 0; period < periods; ++period) {
          // Processing may leave another number of channels or another length, so both are set
          // anew for each period.
          buffer.set_number_of_channels(2);
          buffer.set_length_in_samples(kPeriod);
          for (int c = 0; c < 2; ++c) std::ranges::copy(tone, buffer.buffer[c].get());
          chain.process();
          for (int c = 0; c < buffer.number_of_channels(); ++c)
            for (int n = 0; n < buffer.length_in_samples(); ++n)
              peak = std::max(peak, std::fabs(buffer.buffer[c][n]));
        }
        return peak;
      };

      OPERATOR::PARAMETER_INFO info;
      effect.describe_parameter(param, &info);
      // An open side gets a makeshift end. With no bounds, a default of 100 gives 0 to 300, and
      // one of 0.2 gives 0 to 1.
      const float first =
          info.bounded_below ? info.lower_bound : std::min(0.0f, info.default_value);
      const float last =
          info.bounded_above ? info.upper_bound : std::max(1.0f, 3 * info.default_value);
      float held = play(200);
      // Eleven places from first to last. The 50 periods after each change aren't measured, so
      // that only the settled sound counts as held.
      for (int place = 0; place <= 10; ++place) {
        effect.set_parameter(param, first + (last - first) * place / 10);
        play(50);
        held = std::max(held, play(50));
      }
      EXPECT_LT(held, 10) << prototype.name() << ", parameter " << param;
      float drawn = 0;
      for (int turn = 0; turn < 10; ++turn)
        for (const float value : {first, last, info.default_value}) {
          effect.set_parameter(param, value);
          // The pauses between changes grow from 1 period to 28, which tries both hasty and slower
          // drawing.
          drawn = std::max(drawn, play(1 + 3 * turn));
        }
      EXPECT_LT(drawn, 2.2f * held) << prototype.name() << ", parameter " << param;
    }
  }
}

TEST_F(AllEffects, EachPresetIsHeardInMonoAndStereo) {
  for (const std::string& name : VMR_OBJECT_FACTORY::preset_map().registered_objects())
    for (const int channels : {1, 2})
      EXPECT_GT(LoudLength(Run(channels, {"-pn:" + name + ",1,50"})[0]), 1000) << name;
}

}  // namespace
