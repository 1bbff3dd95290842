/*
 * Starts a real Rackhold host with a test synth, lets Plugrefresh ask it for the plugin's state,
 * and checks that command lines without a usable URL end in the usage text.
 */
#include <gmock/gmock.h>

#include "support/command.h"
#include "support/running_program.h"

using testing::HasSubstr;

TEST(Plugrefresh, PrintsAPluginsState) {
  house::RunningProgram host(
      "env DSSI_PATH=\"$HOUSE_BUILD/tests/dssi\" Rackhold -p /project test_synth.so");
  ASSERT_TRUE(host.Says("host: Ready\n")) << host.Output();
  const std::string output = host.Output(), path = "/dssi/test_synth/one/chan00";
  const size_t url = output.find("osc.udp://"), end = output.find('\n', url);
  house::RunningProgram program("Plugrefresh " + output.substr(url, end - url));
  // This is one unbroken text, so the order counts too: configure, program, controls, show.
  const std::string state = path + "/configure: \"DSSI:PROJECT_DIRECTORY\" \"/project\"\n" + path +
                            "/program: 1 2\n" + path + "/control: 2 1.000000\n" + path +
                            "/control: 3 632.455505\n" + path + "/show";
  EXPECT_EQ(program.Wait(), 0);
  EXPECT_THAT(program.Output(), HasSubstr(state));
}

TEST(Plugrefresh, CommandLines) {
  for (const char* arguments : {"", "osc.udp://localhost:1/a b", "localhost"}) {
    const auto outcome = house::Run("Plugrefresh " + std::string(arguments));
    EXPECT_EQ(outcome.status, 1);
    EXPECT_EQ(outcome.output, "usage: Plugrefresh <osc url>\n");
  }
}
