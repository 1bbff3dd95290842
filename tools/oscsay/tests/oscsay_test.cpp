/*
 * Runs oscsay as a command and checks what a listener receives, what is printed and the exit
 * status.
 */
#include <gmock/gmock.h>

#include "support/command.h"
#include "tools/common/tests/osc_dump.h"

TEST(Oscsay, SendsNumbersAndTexts) {
  const OscDump listener;
  const auto outcome =
      house::Run("oscsay " + listener.Url("/path/test") + " 440 -3 abc 1e-3 3rd ''");
  EXPECT_EQ(outcome.status, 0);
  EXPECT_EQ(outcome.output, "");
  EXPECT_TRUE(listener.Gets("/path/test fssfss 440.000000 \"-3\" \"abc\" 0.001000 \"3rd\" \"\""))
      << listener.All();
}

TEST(Oscsay, SaysWhatIsWrong) {
  // The empty one leaves the command without an argument; the others lack the scheme, the port and
  // the path.
  for (const char* url :
       {"", "localhost:1/path", "osc.udp://localhost/path", "osc.udp://localhost:1"}) {
    const auto outcome = house::Run("oscsay " + std::string(url));
    EXPECT_EQ(outcome.status, 1) << url;
    EXPECT_THAT(outcome.output, testing::StartsWith("\nusage: oscsay <OSC URL> [<values>]\n\n"));
  }
  // Names under .invalid are reserved never to resolve, so the sending fails.
  const auto outcome = house::Run("oscsay osc.udp://no.such.host.invalid:1/path 1");
  EXPECT_EQ(outcome.status, 0);
  EXPECT_THAT(outcome.output, testing::StartsWith("liblo error: "));
}
