/*
 * Tests three proxies that pass on the sound of a child object: one delivers it backwards, one
 * opens it as a named type, one converts its sample rate. A test puts samples into Disk() under a
 * name, builds a proxy with Make(), opens it and compares what ReadAll() or ReadBlocks() gets with
 * samples computed here. The proxies receive CreateObject() as their factory, so a child is made
 * from a plain string. Setups that must fail go through OpenError(), which turns the exception
 * into a number to compare.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

#include "audioio/audioio-resample.h"
#include "audioio/audioio-reverse.h"
#include "audioio/audioio-typeselect.h"
#include "audioio/tests/memory-file.h"
#include "base/hxu_utils.h"

namespace {

/// Knows memory files: "NAME.mem", and "NAME.header" that tells its rate itself; and how to
/// resample them.
std::unique_ptr<AUDIO_IO> CreateObject(const std::string& arg) {
  const std::string name = hxu_get_argument(1, arg);
  // The resampler gets this same function as its factory, so a reverse proxy can hold a resampler
  // that holds a memory file.
  if (name.starts_with("resample")) return std::make_unique<AUDIO_IO_RESAMPLE>(CreateObject);
  // Null stands for a type nobody knows; "take.xyz" ends here in the tests of refusals.
  if (!name.ends_with(".mem") && !name.ends_with(".header")) return nullptr;
  auto file = std::make_unique<MEMORY_FILE>(name);
  if (name.ends_with(".header")) file->header_rate = 22050;
  return file;
}

using testing::ElementsAre;

/// Sets parameters and format as the chain setup does.
template <typename Proxy>
std::unique_ptr<Proxy> Make(const std::vector<std::string>& parameters,
                            int mode = AUDIO_IO::io_read, int rate = 44100, int buffersize = 4) {
  auto proxy = std::make_unique<Proxy>(CreateObject);
  // Parameters count from 1 and the first is the keyword: {"reverse", "a.mem"} sets 1 to "reverse"
  // and 2 to "a.mem".
  for (size_t i = 0; i < parameters.size(); ++i)
    proxy->set_parameter(static_cast<int>(i) + 1, parameters[i]);
  proxy->set_io_mode(mode);
  proxy->assign_audio_format({1, rate, VMR_AUDIO_FORMAT::sfmt_f32_le, true});
  proxy->set_buffersize(buffersize);
  return proxy;
}

/// The blocks up to the end.
std::vector<std::vector<float>> ReadBlocks(AUDIO_IO& object) {
  std::vector<std::vector<float>> blocks;
  SAMPLE_BUFFER buffer(0, 1);
  // An object that is at its end before the first read gives no blocks at all.
  while (!object.finished()) {
    object.read_buffer(&buffer);
    blocks.push_back(Samples(buffer));
  }
  return blocks;
}

std::vector<float> ReadAll(AUDIO_IO& object) {
  std::vector<float> samples;
  for (const auto& block : ReadBlocks(object)) Append(samples, block);
  return samples;
}

/// The type of the error that open() throws; -1 without one.
int OpenError(AUDIO_IO& object) {
  try {
    // Only SETUP_ERROR is turned into a number; another exception leaves this function and fails
    // the test.
    object.open();
  } catch (const AUDIO_IO::SETUP_ERROR& error) {
    EXPECT_FALSE(object.is_open());
    return error.type();
  }
  return -1;
}

TEST(Reverse, DeliversEachSampleOnceFromTheEnd) {
  // With blocks of 4: shorter than one, whole ones, and a rest.
  for (const int length : {1, 3, 4, 8, 9, 10, 11}) {
    Disk()["a.mem"] = Ramp(length);
    const auto proxy = Make<AUDIO_IO_REVERSE>({"reverse", "a.mem"});
    proxy->open();
    EXPECT_EQ(proxy->length_in_samples(), length);
    // For length 3 the file holds 1, 2, 3 and the proxy must deliver 3, 2, 1.
    const std::vector<float> expected = Ramp(length, static_cast<float>(length), -1);
    EXPECT_EQ(ReadAll(*proxy), expected);
    // Positions count in the reversed sound, so position 1 skips the last sample of the file. With
    // length 1 nothing is left.
    proxy->seek_position_in_samples(1);
    EXPECT_EQ(ReadAll(*proxy), std::vector(expected.begin() + 1, expected.end()));
    // Beyond the end for each of the lengths: nothing may come, and the loop in ReadBlocks() must
    // still end.
    proxy->seek_position_in_samples(100);
    EXPECT_THAT(ReadAll(*proxy), testing::IsEmpty());
    proxy->close();
  }
}

TEST(Reverse, RefusesWhatItCannotReverse) {
  // The factory knows "a.mem", so the refusal must come from the mode and not from the type.
  EXPECT_EQ(OpenError(*Make<AUDIO_IO_REVERSE>({"reverse", "a.mem"}, AUDIO_IO::io_write)),
            AUDIO_IO::SETUP_ERROR::io_mode);
}

TEST(Typeselect, OpensTheNamedTypeAndFollowsIt) {
  Disk()["take.dat"] = Ramp(10);
  // The type comes from ".mem" alone: by its own name "take.dat" would get null from the factory.
  const auto proxy = Make<AUDIO_IO_TYPESELECT>({"typeselect", ".mem", "take.dat"});
  EXPECT_EQ(proxy->get_parameter(3), "take.dat");
  EXPECT_EQ(proxy->file_name(), "take.dat");
  // A position set before open() must hold afterwards. The first block then begins with the third
  // sample, 3, and its 4 samples move the position from 2 to 6.
  proxy->seek_position_in_samples(2);
  proxy->open();
  EXPECT_EQ(proxy->label(), "take.dat");
  EXPECT_EQ(proxy->name(), "Typeselect => Memory file");
  EXPECT_EQ(proxy->parameter_names(), "typeselect,format,label,option");
  SAMPLE_BUFFER buffer;
  proxy->read_buffer(&buffer);
  EXPECT_EQ(Samples(buffer), Ramp(4, 3));
  EXPECT_EQ(proxy->position_in_samples(), 6);
  proxy->seek_position_in_samples(8);
  EXPECT_EQ(ReadAll(*proxy), Ramp(2, 9));

  // The fourth name in the list above is "option". Its new value must reach the clone together
  // with the type and the file's name.
  proxy->set_parameter(4, "new");
  const std::unique_ptr<AUDIO_IO> copy(proxy->clone());
  EXPECT_EQ(copy->get_parameter(2), ".mem");
  EXPECT_EQ(copy->get_parameter(3), "take.dat");
  EXPECT_EQ(copy->get_parameter(4), "new");
  proxy->close();
}

TEST(ParameterProxy, RefusesAnUnknownType) {
  constexpr int kRefused = AUDIO_IO::SETUP_ERROR::object_type;
  const std::vector<std::string> typeselect = {"typeselect", ".xyz", "take.dat"};
  EXPECT_EQ(OpenError(*Make<AUDIO_IO_TYPESELECT>(typeselect)), kRefused);
  EXPECT_EQ(OpenError(*Make<AUDIO_IO_TYPESELECT>(typeselect, AUDIO_IO::io_write)), kRefused);
  EXPECT_EQ(OpenError(*Make<AUDIO_IO_RESAMPLE>({"resample", "auto", "take.xyz"})), kRefused);
  EXPECT_EQ(OpenError(*Make<AUDIO_IO_REVERSE>({"reverse", "take.xyz"})), kRefused);
}

// The phase follows from index and rate, so two rates give the same 440 Hz tone. That makes Sine()
// at the target rate the expected result of resampling.
std::vector<float> Sine(int rate, int length) {
  std::vector<float> sine(length);
  for (int i = 0; i < length; ++i)
    sine[i] = static_cast<float>(0.5 * std::sin(2 * std::numbers::pi * 440 * i / rate));
  return sine;
}

TEST(Resample, DeliversTheSameSoundInFullBlocks) {
  struct Case {
    const char *keyword, *rate, *name;
    int from, to;
    float tolerance;
  };
  // With "auto" and "0" the rate must come from the child, whose header says 22050. The
  // "resample-lq" cases get a tolerance 70 times as wide as the others.
  for (const Case& c : {Case{"resample", "22050", "s.mem", 22050, 44100, 0.001F},
                        Case{"resample-hq", "48000", "s.mem", 48000, 44100, 0.001F},
                        Case{"resample", "44100", "s.mem", 44100, 48000, 0.001F},
                        Case{"resample", "auto", "s.header", 22050, 48000, 0.001F},
                        Case{"resample", "0", "s.header", 22050, 48000, 0.001F},
                        Case{"resample-lq", "22050", "s.mem", 22050, 44100, 0.07F},
                        Case{"resample-lq", "44100", "s.mem", 44100, 48000, 0.07F}}) {
    SCOPED_TRACE(std::string(c.keyword) + " " + c.rate + " to " + std::to_string(c.to));
    const int length = 2 * c.from + 17;
    Disk()[c.name] = Sine(c.from, length);
    const auto proxy =
        Make<AUDIO_IO_RESAMPLE>({c.keyword, c.rate, c.name}, AUDIO_IO::io_read, c.to, 1024);
    proxy->open();
    // The product needs 64 bits: from 44100 to 48000 the length is 88217, and 88217 * 48000 is
    // 4234416000. Divided by 44100 that gives 96018, the fraction cut off.
    const auto expected_length = static_cast<size_t>(int64_t{length} * c.to / c.from);
    EXPECT_EQ(proxy->length_in_samples(), expected_length);
    EXPECT_EQ(proxy->samples_per_second(), c.to);

    std::vector<float> samples;
    const auto blocks = ReadBlocks(*proxy);
    for (const auto& block : blocks) {
      // Only the last block may be short; comparing addresses tells it from an earlier one with
      // equal content.
      ASSERT_TRUE(block.size() == 1024 || &block == &blocks.back()) << block.size();
      Append(samples, block);
    }
    ASSERT_EQ(samples.size(), expected_length);
    const std::vector<float> expected = Sine(c.to, static_cast<int>(expected_length));
    // The sine starts and ends at once, which no filter can follow exactly.
    for (size_t i = 200; i + 200 < samples.size(); ++i)
      ASSERT_NEAR(samples[i], expected[i], c.tolerance) << i;

    // The second pass must equal the first exactly, so what the first one left in the filter must
    // not be heard after the seek.
    proxy->seek_to_beginning();
    EXPECT_EQ(ReadAll(*proxy), samples);
    proxy->close();

    // Each block is sought, and all fit together.
    const auto reverse = Make<AUDIO_IO_REVERSE>({"reverse", c.keyword, c.rate, c.name},
                                                AUDIO_IO::io_read, c.to, 1000);
    // Blocks of 1000 instead of 1024 put the seams at other places than in the forward pass.
    reverse->open();
    std::vector<float> reversed = ReadAll(*reverse);
    std::ranges::reverse(reversed);
    // Sought blocks must match the forward pass almost exactly, except in the cases with the wide
    // tolerance, where that tolerance applies here too.
    const float precision = c.tolerance > 0.01F ? c.tolerance : 1e-6F;
    ASSERT_EQ(reversed.size(), samples.size());
    for (size_t i = 0; i < samples.size(); ++i)
      ASSERT_NEAR(reversed[i], samples[i], precision) << i;
    reverse->close();
  }
}

TEST(Resample, SizesTheChildsBlocksInSinglePrecision) {
  const auto proxy =
      Make<AUDIO_IO_RESAMPLE>({"resample", "48000", "s.mem"}, AUDIO_IO::io_read, 32000, 1024);
  proxy->open();
  // The child's block lasts as long as the proxy's: 1024 * 48000 / 32000 = 1536.
  EXPECT_EQ(proxy->child()->buffersize(), 1536);
  proxy->close();
}

TEST(Resample, RefusesOutputsAndBadRates) {
  EXPECT_EQ(OpenError(*Make<AUDIO_IO_RESAMPLE>({"resample", "auto", "s.mem"}, AUDIO_IO::io_write)),
            AUDIO_IO::SETUP_ERROR::io_mode);
  // While "0" is accepted as a rate above, a negative number and a word that is no number must
  // both be refused.
  for (const char* rate : {"-44100", "abc"})
    EXPECT_EQ(OpenError(*Make<AUDIO_IO_RESAMPLE>({"resample", rate, "s.mem"})),
              AUDIO_IO::SETUP_ERROR::sample_rate);
}

}  // namespace
