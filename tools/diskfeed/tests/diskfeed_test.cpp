/*
 * Runs Diskfeed as a separate program and checks what a test client hears from it, what it prints
 * and its exit status. The sound files hold the numbers 1, 2, 3 and so on, one a sample, so that a
 * lost, repeated or swapped sample shows up in a plain comparison. Zeros are taken out of what was
 * heard first, which removes the silence written at the start of a file. One test leaves the
 * connecting to a rules program, the others that listen do it themselves.
 */
#include <gmock/gmock.h>
#include <sndfile.h>

#include <algorithm>
#include <numeric>

#include "support/command.h"
#include "support/running_program.h"
#include "tools/common/tests/lost_server.h"
#include "tools/common/tests/test_client.h"

using testing::HasSubstr;

namespace {

/// Some silence, in which somebody can connect the ports, then 1, 2, 3, ...
std::string WriteFile(const house::ScratchFolder& scratch, int channels, int rate, int frames,
                      int silence = 2 * 48000) {
  // The name holds only the channel count, so a second file with as many channels in the same
  // folder replaces the first.
  const std::string path = scratch.path(std::to_string(channels) + ".wav");
  SF_INFO info = {};
  info.channels = channels;
  info.samplerate = rate;
  // Float samples keep numbers far above 1 as they are.
  info.format = SF_FORMAT_WAV | SF_FORMAT_FLOAT;
  SNDFILE* const file = sf_open(path.c_str(), SFM_WRITE, &info);
  std::vector<float> samples(silence * channels);
  sf_write_float(file, samples.data(), samples.size());
  samples.resize(frames * channels);
  // Starts at 1, so erasing zeros takes no counted sample away. A float is exact for whole numbers
  // up to 16777216, and the longest file here counts to 10000000.
  std::iota(samples.begin(), samples.end(), 1.0f);
  sf_write_float(file, samples.data(), samples.size());
  // The file has to be closed before Diskfeed gets its path, since closing completes the header
  // and writes out what is left.
  sf_close(file);
  return path;
}

}  // namespace

TEST(Diskfeed, EveryFrameIsHeard) {
  const house::ScratchFolder scratch;
  struct Case {
    int channels, rate, frames;
    const char* options;
  };
  // The first file is shorter than one period. The 1100 of the second is just above the 1024 that
  // WhatItCannotPlay expects to be refused.
  for (const Case& file : {Case{1, 48000, 10, ""}, Case{2, 44100, 30000, "-b 1100 -m 5000"},
                           Case{3, 96000, 9999, "-b 5000"}}) {
    TestClient ear("ear", file.channels, 0);
    ear.SlowDown(200);
    house::RunningProgram program("Diskfeed " + std::string(file.options) + " " +
                                  WriteFile(scratch, file.channels, file.rate, file.frames));
    for (int i = 1; i <= file.channels; ++i) {
      const std::string number = std::to_string(i);
      ASSERT_TRUE(ear.Connect("Diskfeed-.*:out_" + number, "ear:in_" + number));
    }
    // The ear is slow only from before the program starts until the last port is connected.
    ear.SlowDown(0);
    EXPECT_EQ(program.Wait(), 0);
    if (file.rate != 48000) {
      EXPECT_THAT(program.Output(),
                  HasSubstr("Diskfeed: sample rate of file not that of server\n"));
    }
    std::vector<float> heard = ear.Heard();
    std::erase(heard, 0.0f);  // also where this machine was too slow
    // Frame by frame: with two channels, the first frame is 1, 2 and the next one 3, 4, so
    // exchanged channels fail as well.
    std::vector<float> all(file.frames * file.channels);
    std::iota(all.begin(), all.end(), 1.0f);
    EXPECT_TRUE(heard == all) << heard.size() << " samples of " << all.size() << "\n"
                              << program.Output();
  }
}

TEST(Diskfeed, WaitsForThoseWhoConnectIt) {
  const house::ScratchFolder scratch;
  scratch.write(".portrules", "(connect \"Diskfeed-.*:out_(.)\" \"ear:in_\\1\")\n");
  const house::RunningProgram rules("env HOME=" + scratch.path() + " Portrules");
  const std::vector<float> all = {1, 2, 3, 4, 5, 6};
  // No silence here: the very first frame counts, and a connection made too late loses it.
  const std::string file = WriteFile(scratch, 2, 48000, 3, 0);
  TestClient ear("ear", 2, 0);
  ear.SlowDown(100);
  // Once could be by chance, and not at once while the rules are only being read.
  int in_a_row = 0;
  EXPECT_TRUE(house::WaitFor([&] {
    // The ear goes on collecting over all runs, so what earlier runs left is cut off below.
    const size_t before = ear.Heard().size();
    house::Run("Diskfeed " + file);
    std::vector<float> heard = ear.Heard();
    heard.erase(heard.begin(), heard.begin() + before);
    std::erase(heard, 0.0f);
    // One miss starts the count again: after hit, miss, hit, hit, hit, hit the sixth run ends the
    // wait.
    in_a_row = heard == all ? in_a_row + 1 : 0;
    return in_a_row == 4;
  })) << rules.Output();
}

TEST(Diskfeed, WhatItCannotPlay) {
  const house::ScratchFolder scratch;
  const std::string long_file = WriteFile(scratch, 2, 48000, 100000);
  const struct {
    std::string arguments, message;
  } cases[] = {
      {"", "Usage: Diskfeed [ options ] sound-file\n"},
      {"a b", "Usage: "},
      {"-m 0 " + long_file, "Usage: "},
      {"-b 1e3 " + long_file, "Usage: "},
      {"-x " + long_file, "Diskfeed: illegal option , x\nUsage: "},
      {scratch.path("none.wav"), "sf_open() failed\n"},
      {WriteFile(scratch, 33, 48000, 1), "Diskfeed: illegal number of channels in file: 33\n"},
      {"-b 1024 " + long_file, "Diskfeed: period size exceeds limit\n"},  // as long as a period
  };
  // Each case has to end with status 1, and its message may stand anywhere in the output.
  for (const auto& [arguments, message] : cases) {
    const auto outcome = house::Run("Diskfeed " + arguments);
    EXPECT_EQ(outcome.status, 1) << arguments;
    EXPECT_THAT(outcome.output, HasSubstr(message)) << arguments;
  }
}

TEST(Diskfeed, Ends) {
  const house::ScratchFolder scratch;
  // About 208 seconds at 48000 frames a second, so the file cannot come to its end before the
  // signal does.
  const std::string file = WriteFile(scratch, 1, 48000, 10000000);
  TestClient ear("ear", 1, 0);
  for (const int signal : {SIGINT, SIGTERM, SIGHUP}) {
    house::RunningProgram program("Diskfeed " + file);
    ASSERT_TRUE(ear.Connect("Diskfeed-.*:out_1", "ear:in_1"));
    EXPECT_EQ(program.End(signal), 0);
  }
  // The shell prints the status because LoseServer() is compared as text. A lost server gives 1,
  // where a signal gives 0.
  EXPECT_THAT(LoseServer("Diskfeed " + file + "; echo status $?"),
              HasSubstr("jack shutdown\nstatus 1\n"));
}
