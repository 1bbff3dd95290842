// pelo_gtk as its users have it: by command line and keyboard.
#include <gtest/gtest.h>

#include <future>

#include "support/command.h"
#include "support/scratch_folder.h"
#include "support/wait_for.h"
#include "synthclient/testing/fake_engine.h"

namespace {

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

/// Runs until somebody quits it.
struct Running {
  Running(const FakeEngine& engine, const house::ScratchFolder& home)
      : outcome(std::async(std::launch::async, house::Run,
                           // GTK's file dialogs lose some memory.
                           "ASAN_OPTIONS=detect_leaks=0 HOME=" + home.path() +
                               " timeout 100 pelo_gtk -u " + engine.url())) {}

  /// Types into a window once it is there: "key ctrl+s", "type x", as on xdotool's command line.
  void Type(const std::string& window, const std::string& keys) {
    const house::Outcome typed =
        house::Run("timeout 50 xdotool search --sync --onlyvisible --name '^" + window +
                   "$' windowfocus --sync && xdotool " + keys);
    EXPECT_EQ(typed.status, 0) << window << ": " << typed.output;
  }
  void Choose(const std::string& dialog, const std::string& file) {
    Type(dialog, "type '" + file + "'");
    Type(dialog, "key Return");
  }

  std::future<house::Outcome> outcome;
};

TEST(Program, BringsASessionBack) {
  const house::ScratchFolder home;
  const auto wait_for_file = [&](const std::string& name) {
    EXPECT_TRUE(house::WaitFor([&] { return !home.read(name).empty(); })) << name;
  };
  {
    FakeEngine engine;
    Running program(engine, home);
    program.Type("Pelo", "key ctrl+n");
    program.Type("Pelo - New Patch", "type synth");
    program.Type("Pelo - New Patch", "key Return");
    program.Type("Pelo - /synth", "key ctrl+s");
    program.Choose("Save Patch", home.path("my synth"));
    wait_for_file("my synth.pelo");
    program.Type("Pelo", "key ctrl+s");
    program.Choose("Save Session", home.path("gig"));
    wait_for_file("gig.pelosession");
    program.Type("Pelo", "key ctrl+q");
    const house::Outcome outcome = program.outcome.get();
    EXPECT_EQ(outcome.status, 0) << outcome.output;
  }
  FakeEngine engine;
  Running program(engine, home);
  program.Type("Pelo", "key alt+f l");
  program.Choose("Load Session", home.path("gig.pelosession"));
  EXPECT_TRUE(engine.wait_for("/pelo/synth/enable_patch /synth"));
  program.Type("Pelo", "key ctrl+q");
  const house::Outcome outcome = program.outcome.get();
  EXPECT_EQ(outcome.status, 0) << outcome.output;
}

}  // namespace
