#include <gmock/gmock.h>

#include <algorithm>
#include <filesystem>
#include <numeric>

#include "support/command.h"
#include "support/scratch_folder.h"
#include "tools/sndedit/editor.h"

using testing::ElementsAre;
using testing::HasSubstr;

// The test is an editor whose user cancels in the middle.

void sample_set_progress_percent(Sample* sample, int percent) {
  if (percent >= 50) sample->edit_state = EDIT_STATE_CANCEL;
}

Sample* perform_filter_op(Sample* sample, const char*,
                          Sample* (*operation)(Sample*, const ParameterValue*, void*),
                          const ParameterValue* values, void* custom_data) {
  return operation(sample, values, custom_data);
}

namespace {

std::string WriteFile(const std::string& path, int channels, const std::vector<float>& samples,
                      int rate = 48000, int format = SF_FORMAT_FLOAT) {
  SF_INFO info = {};
  info.channels = channels;
  info.samplerate = rate;
  info.format = SF_FORMAT_WAV | format;
  SNDFILE* const file = sf_open(path.c_str(), SFM_WRITE, &info);
  sf_write_float(file, samples.data(), samples.size());
  sf_close(file);
  return path;
}

std::vector<float> ReadFile(const std::string& path) {
  SF_INFO info = {};
  SNDFILE* const file = sf_open(path.c_str(), SFM_READ, &info);
  if (!file) return {};
  std::vector<float> samples(info.frames * info.channels);
  sf_read_float(file, samples.data(), samples.size());
  sf_close(file);
  return samples;
}

/// 1, 2, 3, ...
std::vector<float> Count(size_t size) {
  std::vector<float> samples(size);
  std::iota(samples.begin(), samples.end(), 1.0f);
  return samples;
}

/// Runs editor-shell with this build's objects, and with the test's effects only.
house::Outcome Shell(const std::string& arguments) {
  return house::Run(
      "cd \"$HOUSE_BUILD/lib\"; export LADSPA_PATH=/none:../tests/ladspa:; "
      "editor-shell " +
      arguments);
}

/// A character for each 20 frames, at 1000 Hz: '#' is loud, 'o' half as loud, ' ' silent.
std::vector<float> Picture(const std::string& picture) {
  std::vector<float> samples;
  for (const char c : picture) {
    for (int i = 0; i < 20; ++i) {
      samples.push_back((i % 2 ? -1.0f : 1.0f) * (c == '#' ? 1.0f : c == 'o' ? 0.5f : 0.0f));
    }
  }
  return samples;
}

}  // namespace

TEST(Plugscan, OffersWhatHasAsManyInputsAsOutputs) {
  EXPECT_EQ(Shell("./Plugscan.so").output, "Swap\nReverse\nControls\nBroken\n");
}

TEST(Plugscan, ChannelsMeetTheirOwnPorts) {
  const house::ScratchFolder scratch;
  const std::string out = scratch.path("out.wav");
  constexpr size_t FRAMES = 2500;  // three blocks, the last one short
  for (const int channels : {1, 2, 3}) {
    const std::vector<float> samples = Count(FRAMES * channels);
    const std::string in = WriteFile(scratch.path("in.wav"), channels, samples);

    std::vector<float> swapped = samples, reversed = samples;
    for (size_t frame = 0; frame < FRAMES; ++frame) {
      float* const now = &swapped[frame * channels];
      if (channels > 1) std::swap(now[0], now[1]);
      if (channels % 2) now[channels - 1] = 0;  // the other side is silent
      const size_t block = frame / 1024 * 1024, end = std::min(block + 1024, FRAMES);
      std::copy_n(&samples[(end - 1 - (frame - block)) * channels], channels,
                  &reversed[frame * channels]);
    }
    EXPECT_EQ(Shell("./Plugscan.so Swap " + in + " " + out).output, "");
    EXPECT_TRUE(ReadFile(out) == swapped) << channels;
    EXPECT_EQ(Shell("./Plugscan.so Reverse " + in + " " + out).output, "");
    EXPECT_TRUE(ReadFile(out) == reversed) << channels;
  }
}

TEST(Plugscan, SuggestsWhatThePluginHints) {
  const house::ScratchFolder scratch;
  const std::string in = WriteFile(scratch.path("in.wav"), 1, Count(12), 8000);
  const std::string out = scratch.path("out.wav");
  EXPECT_EQ(Shell("./Plugscan.so Controls " + in + " " + out).output, "");
  EXPECT_THAT(ReadFile(out), ElementsAre(1, 3, 1000, 4000, 2500, 2, 8, 0, 440, 0, 100, 12));
  EXPECT_EQ(Shell("./Plugscan.so Controls " + in + " " + out +
                  " toggle=false integer=-2 440=0.25 a=b=1e2 none=-3")
                .output,
            "");
  EXPECT_THAT(ReadFile(out), ElementsAre(0, -2, 1000, 4000, 2500, 2, 8, 0, 0.25, -3, 100, 12));
}

TEST(Plugscan, CancellingKeepsWhatIsDone) {
  const house::ScratchFolder scratch;
  Sound sound(WriteFile(scratch.path("in.wav"), 2, Count(2 * 10240)));
  setenv("LADSPA_PATH", (house::BuildFolder() + "/tests/ladspa").c_str(), 1);
  const PluginObject object((house::BuildFolder() + "/lib/Plugscan.so").c_str());
  const Procedure* const swap = object.find("Swap");
  ASSERT_TRUE(swap);
  EXPECT_EQ(swap->apply(sound.sample(), nullptr, swap->custom_data), sound.sample());
  int swapped = 0;
  while (swapped < 10240 && sound.data().samples[2 * swapped] == 2 * swapped + 2) ++swapped;
  EXPECT_EQ(swapped, 5120);
  EXPECT_EQ(sound.data().samples[2 * swapped], 2 * swapped + 1);
}

TEST(Loudselect, SelectsRegions) {
  const house::ScratchFolder scratch;
  const struct {
    const char *sound, *parameters, *selections;
  } cases[] = {
      {"    #####      ", "=true", "81 159\n"},
      {"    oo#oo      ", "=true Threshold=0.8", ""},  // too short
      {"    ## ##      ", "=1", "81 159\n"},           // a gap that is short enough
      {"    ###    ### ", "=1 'Minimum duration=0'", ""},
      {"    ####    ####", "=1 'Minimum duration=0'", "81 139\n240 300\n"},
      {"    ####    ####", "=1 'Maximum interruption=0.08'", "80 300\n"},
      {"####      ######", "=0", "81 179\n"},  // the quiet ones
      {"          ", "=1", "0 180\n"},         // silence is as loud as the loudest
      {"", "=1", ""},
      // A window has at least one frame.
      {"  ###    ", "=1 Resolution=0 'Maximum interruption=0'", "41 98\n"},
      {"###", "=1 Resolution=1e300", ""},
  };
  for (const auto& [sound, parameters, selections] : cases) {
    const std::string in = WriteFile(scratch.path("in.wav"), 1, Picture(sound), 1000);
    const auto outcome =
        Shell("./Loudselect.so 'Select by energy' " + in + " " + scratch.path("out.wav") +
              " 'Minimum duration=0.05' 'Select regions above threshold'" + parameters);
    EXPECT_EQ(outcome.status, 0);
    EXPECT_EQ(outcome.output, selections) << sound << parameters;
  }
  EXPECT_EQ(ReadFile(scratch.path("out.wav")), Picture("###"));
}

TEST(EditorShell, KeepsTheFilesFormat) {
  const house::ScratchFolder scratch;
  const std::string file =
      WriteFile(scratch.path("file.wav"), 1, std::vector<float>(12), 8000, SF_FORMAT_PCM_16);
  EXPECT_EQ(Shell("./Plugscan.so Controls " + file + " " + file + " 440=-0.5").output, "");
  const float loudest = 32767 / 32768.0f;
  EXPECT_THAT(ReadFile(file), ElementsAre(loudest, loudest, loudest, loudest, loudest, loudest,
                                          loudest, 0, -0.5, 0, loudest, 0));
}

TEST(EditorShell, KeepsTagsAndCuePoints) {
  const house::ScratchFolder scratch;
  for (const int order : {SF_ENDIAN_LITTLE, SF_ENDIAN_BIG}) {
    // Three bytes of samples, and chunks on both sides of them.
    const std::string path = WriteFile(scratch.path("file.wav"), 1, std::vector<float>(3), 8000,
                                       SF_FORMAT_PCM_U8 | order);
    std::string file = scratch.read("file.wav");
    const auto chunk = [&](const std::string& id, const std::string& data) {
      std::string size = {static_cast<char>(data.size()), 0, 0, 0};
      if (order == SF_ENDIAN_BIG) std::reverse(size.begin(), size.end());
      return id + size + data + std::string(data.size() % 2, '\0');
    };
    file.insert(file.find("data"), chunk("bext", "take"));
    scratch.write("file.wav", file + chunk("fact", "four") + chunk("cue ", "odd") +
                                  chunk("LIST", "INFO") + std::string(16, '\0'));
    EXPECT_EQ(Shell("./Plugscan.so Swap " + path + " " + path).output, "");
    const std::string written = scratch.read("file.wav");
    const std::string further =
        chunk("bext", "take") + chunk("cue ", "odd") + chunk("LIST", "INFO");
    ASSERT_GT(written.size(), further.size());
    EXPECT_EQ(written.substr(written.size() - further.size()), further);
    std::string size = written.substr(4, 4);
    if (order == SF_ENDIAN_BIG) std::reverse(size.begin(), size.end());
    EXPECT_EQ(static_cast<uint8_t>(size[0]), written.size() - 8);
    EXPECT_EQ(ReadFile(path).size(), 3u);
  }
}

TEST(EditorShell, WhatGoesWrong) {
  const house::ScratchFolder scratch;
  const std::string in = WriteFile(scratch.path("in.wav"), 1, Count(100000));
  const std::string out = scratch.write("out.wav", "old");
  // A recorder that was killed leaves the sizes at zero, and those of four gigabytes wrap.
  std::string take = scratch.read("in.wav").substr(0, 1000);
  take.replace(4, 4, 4, '\0').replace(take.find("data") + 4, 4, 4, '\0');
  const std::string killed = scratch.write("killed.wav", take);
  const std::string large = WriteFile(scratch.path("large.wav"), 1, Count(10));
  std::filesystem::resize_file(large, (uint64_t{1} << 32) + 100);
  const struct {
    std::string arguments, message;
  } cases[] = {
      {"", "Usage: editor-shell OBJECT [PROCEDURE IN.wav OUT.wav [PARAMETER=VALUE]...]\n"},
      {"./Plugscan.so Swap " + in, "Usage: "},
      {"./Plugscan.so Swap " + in + " " + out + " 1", "Usage: "},
      {"./none.so", "none.so: cannot open"},
      {"../tests/ladspa/effects.so", "This is no plug-in of the editor"},
      {"./Plugscan.so Mix " + in + " " + out, "no such procedure"},
      {"./Plugscan.so Swap none.wav " + out, "none.wav: "},
      {"./Plugscan.so Swap " + out + " " + out, "out.wav: "},
      {"./Plugscan.so Swap " + killed + " " + killed, "more sound than its header says"},
      {"./Plugscan.so Swap " + large + " " + large, "more sound than its header says"},
      {"./Plugscan.so Broken " + in + " " + out, "\"Broken\" has failed."},
      {"./Plugscan.so Controls " + in + " " + out + " x=1", "no such parameter"},
      {"./Plugscan.so Controls " + in + " " + out + " integer=1.5", "no value"},
      {"./Plugscan.so Controls " + in + " " + out + " toggle=2", "no value"},
      {"./Plugscan.so Controls " + in + " " + out + " none=nan", "no value"},
      {"./Plugscan.so Swap " + in + " /dev/full", "No space left on device"},
      {"./Plugscan.so >/dev/full", ""},
  };
  for (const auto& [arguments, message] : cases) {
    const auto outcome = Shell(arguments);
    EXPECT_EQ(outcome.status, 1) << arguments;
    EXPECT_THAT(outcome.output, HasSubstr(message)) << arguments;
  }
  // As on a full disk.
  const auto outcome = house::Run(
      "trap '' XFSZ; ulimit -f 100; editor-shell "
      "\"$HOUSE_BUILD/lib/Loudselect.so\" 'Select by energy' " +
      in + " " + out);
  EXPECT_EQ(outcome.status, 1);
  EXPECT_THAT(outcome.output, HasSubstr("out.wav: "));
  EXPECT_EQ(scratch.read("out.wav"), "old");
  EXPECT_EQ(house::Run("ls " + scratch.path()).output, "in.wav\nkilled.wav\nlarge.wav\nout.wav\n");
  EXPECT_EQ(scratch.read("killed.wav"), take);
}
