/*
 * Runs barclock with various options and checks the property that it keeps on the root window, or
 * its messages and exit status.
 */
#include <gtest/gtest.h>

#include "support/command.h"
#include "support/running_program.h"

namespace {

/// Waits until the property is that text.
bool Shows(const std::string& text) {
  return house::WaitFor([&] {
    return house::Run("xprop -root TILVANE_BARTEXT").output ==
           "TILVANE_BARTEXT(STRING) = \"" + text + "\"\n";
  });
}

}  // namespace

TEST(Barclock, KeepsTheTextOnTheRootWindow) {
  const std::string year = house::Run("date +%Y").output.substr(0, 4);
  const std::string long_format(300, '-');
  // Longer than the usual short date, to show that the text arrives uncut. The interval of -5
  // beside it is raised to 1 second.
  for (const auto& [options, text] :
       {std::pair<std::string, std::string>{"-format year:%Y", "year:" + year},
        {"-update -5 -format " + long_format, long_format}}) {
    house::RunningProgram clock("barclock " + options);
    EXPECT_TRUE(Shows(text)) << options;
  }
}

TEST(Barclock, CommandLine) {
  const char* const usage =
      "usage: barclock [-display display] [-format format] [-update seconds]\n1\n";
  // The option lacks its value, so usage() ends the program with status 1.
  EXPECT_EQ(house::Run("barclock -format; echo $?").output, usage);
  EXPECT_EQ(house::Run("barclock -x 1; echo $?").output, usage);
  EXPECT_EQ(house::Run("barclock -display :none 2>/dev/null; echo $?").output, "1\n");
}
