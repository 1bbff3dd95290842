/*
 * Runs the program through command lines and compares what it prints with what a listening OSC
 * server receives, so that each kind of message is checked at both ends. A second test gives it
 * command lines that it must refuse with the usage text and status 1.
 */
#include <gmock/gmock.h>

#include "support/command.h"
#include "tools/common/tests/osc_dump.h"

TEST(Plugpoke, SendsOneMessage) {
  const OscDump plugin;
  // `printed` and `received` hold only what follows the URL. The quotes in `values` are for the
  // shell: they keep `/tmp/a b` one argument.
  const struct {
    const char *option, *values, *printed, *received;
  } cases[] = {
      {"", "2 0.5", " 2 0.500000", " if 2 0.500000"},
      {"-c", "1 0.1", "/control 1 0.100000", "/control if 1 0.100000"},
      {"-p", "0 7", "/program 0 7", "/program ii 0 7"},
      {"-m", "0 144", "/midi [00 90 00 00]", "/midi m MIDI [0x00 0x90 0x00 0x00]"},
      {"-m", "0 144 60 320", "/midi [00 90 3c 40]", "/midi m MIDI [0x00 0x90 0x3c 0x40]"},
      {"-C", "load '/tmp/a b'", "/configure \"load\" \"/tmp/a b\"",
       "/configure ss \"load\" \"/tmp/a b\""},
      {"-s", "", "/show", "/show "},
      {"-h", "", "/hide", "/hide "},
      {"-q", "", "/quit", "/quit "},
      {"-e", "", "/exiting", "/exiting "},
  };
  for (const auto& [option, values, printed, received] : cases) {
    const std::string url = plugin.Url("/dssi/synth/warm/chan00");
    const auto outcome = house::Run("Plugpoke " + std::string(option) + " " + url + " " + values);
    EXPECT_EQ(outcome.status, 0);
    EXPECT_EQ(outcome.output, "sending " + url + printed + "\n");
    EXPECT_TRUE(plugin.Gets("/dssi/synth/warm/chan00" + std::string(received))) << plugin.All();
  }
}

TEST(Plugpoke, SaysHowItIsUsed) {
  // `- URL 1 2` counts as no option with three values, one too many. The last one has the right
  // count, but its URL has no path.
  for (const char* arguments : {"", "URL", "-s", "-x URL", "- URL 1 2", "-s URL 1", "-c URL 1",
                                "-c URL one 1", "-c URL 1 nan", "-m URL 1", "-m URL 1 2 3 4 5",
                                "-C URL key", "-s localhost", "osc.udp://localhost:1 1 2"}) {
    std::string line = "Plugpoke " + std::string(arguments);
    if (const size_t at = line.find("URL"); at != line.npos) {
      line.replace(at, 3, "osc.udp://localhost:1/path");
    }
    const auto outcome = house::Run(line);
    EXPECT_EQ(outcome.status, 1) << line;
    EXPECT_THAT(outcome.output,
                testing::StartsWith("usage: Plugpoke <option> <OSC URL> <values>\n\n"));
  }
}
