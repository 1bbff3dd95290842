// The command line of pelo_gtk.
#include <gtest/gtest.h>

#include "support/command.h"
#include "support/scratch_folder.h"

namespace {

// Each line runs in a shell and must end with the exact status, while the expected text may stand
// anywhere in its output. With DISPLAY unset, help, version and a repeated option must be dealt
// with before a display is needed. The last case starts in the folder whose pelo_gtk.glade isn't
// valid, and the error must name that file.
TEST(Program, SaysWhatItCanNotDo) {
  const house::ScratchFolder folder;
  folder.write("pelo_gtk.glade", "no description");
  const struct {
    const char* line;
    int status;
    const char* output;
  } kCases[] = {
      {"env -u DISPLAY pelo_gtk --help", 0, "-pINT      --client-port=INT    Client port"},
      {"env -u DISPLAY pelo_gtk -V", 0,
       "pelo_gtk - A GUI client for the Pelo realtime modular synthesizer 0.2.0\n"},
      {"env -u DISPLAY pelo_gtk -p 1 -p 2", 1, "option given more than once"},
      {"pelo_gtk -u nonsense", 1, "Unable to connect, aborting."},
      {"pelo_gtk -p 70000", 1, "Could not start OSC listener"},
      {"cd $FOLDER && pelo_gtk", 1, "pelo_gtk.glade"},
  };
  for (auto& [line, status, output] : kCases) {
    const house::Outcome outcome = house::Run("FOLDER=" + folder.path() + "\n" + line);
    EXPECT_EQ(outcome.status, status) << line << "\n" << outcome.output;
    EXPECT_NE(outcome.output.find(output), std::string::npos) << line << "\n" << outcome.output;
  }
}

}  // namespace
