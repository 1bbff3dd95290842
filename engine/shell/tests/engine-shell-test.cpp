/*
 * Runs the built engine-shell as a user would, through the system's shell, and compares what it
 * prints and its exit status. The fixture's shell() writes the commands to a file, feeds them to
 * the program and reads the answers back. The scratch folder is both home and working directory,
 * so bare file names in the tests end up there.
 */
#include <gmock/gmock.h>
#include <sys/wait.h>

#include <cstdlib>
#include <filesystem>

#include "support/scratch_folder.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

class EngineShellTest : public testing::Test {
 protected:
  EngineShellTest() { setenv("HOME", directory.path().c_str(), 1); }

  /// Everything that it prints for these commands; `status` is its exit status.
  std::string shell(const std::string& options, const std::string& commands) {
    // HOUSE_BUILD must be set, since a null pointer can't be joined to a string. The options stand
    // unquoted, so a test can put a redirection of its own among them.
    const std::string line =
        "cd '" + directory.path() + "' && '" + std::getenv("HOUSE_BUILD") + "/bin/engine-shell' " +
        options + " < " + directory.write("commands", commands) + " > " + directory.path("answers");
    // system() answers a wait status, in which an exit status of 1 is 256 on Linux; the macro
    // takes the 1 out.
    status = WEXITSTATUS(std::system(line.c_str()));
    return directory.read("answers");
  }

  /// Lets the programs run in a language. False when the system can't make it.
  bool set_language(const std::string& name, const std::string& charset) {
    // The slash in the output path makes localedef write a directory there, which LOCPATH then
    // lets the programs find by name.
    const std::string command =
        "localedef -i " + name + " -f " + charset + " '" + directory.path(name) + "'";
    if (std::system(command.c_str()) != 0) return false;
    setenv("LOCPATH", directory.path().c_str(), 1);
    setenv("LC_ALL", name.c_str(), 1);
    return true;
  }

  house::ScratchFolder directory;
  int status = 0;
};

}  // namespace

TEST_F(EngineShellTest, AnswersEachLine) {
  // The empty line gets an answer too, and the last command is read although no line end follows
  // it.
  EXPECT_EQ(shell("-a:1 -i:null -o:null -ea:50 -t:1",
                  "cs-is-valid\nrun\nengine-status\n\nnonsense\ncs-get-length"),
            "i 1\n- \ns not started\n- \ne Unknown command!\nf 1.000\n");
  EXPECT_EQ(status, 0);

  EXPECT_THAT(shell("missing.vmc", "cs-list\n"), StartsWith("ERROR: Couldn't open"));
  EXPECT_EQ(status, 1);
}

TEST_F(EngineShellTest, ItsExitStatusTellsOfAnIncompleteFile) {
  // Each write to /dev/full fails as on a full disk.
  std::filesystem::create_symlink("/dev/full", directory.path("take.raw"));
  // The disconnect succeeds, but the status still tells of the refused "run".
  EXPECT_EQ(shell("-a:1 -i:null -o:take.raw -t:1", "run\ncs-disconnect\n"),
            "e Unable to write all of \"take.raw\": No space left on device.\n- \n");
  EXPECT_EQ(status, 1);
  // Whoever removes the source behind "&&" still has it.
  EXPECT_THAT(shell("-i:null -o:missing/take.wav -t:1", "run\n"), HasSubstr("missing/take.wav"));
  EXPECT_EQ(status, 1);
}

TEST_F(EngineShellTest, SaysWhyOnStandardErrorAndLeavesWhenItIsTold) {
  // The answer to "quit" comes last, which shows that "cs-list" was not read. A refused
  // "cs-connect" doesn't count for the exit status.
  EXPECT_THAT(shell("2> '" + directory.path("messages") + "'",
                    "help\nc-add 1\nai-add null\nao-add null\ncs-connect\nquit\ncs-list\n"),
              EndsWith(" Can't connect; chainsetup not valid!\n- \n"));
  EXPECT_EQ(status, 0);
  const std::string messages = directory.read("messages");
  EXPECT_THAT(messages, HasSubstr("'engine-launch' - Initialize and start engine\n"));
  EXPECT_THAT(messages, HasSubstr("Chain \"default\" is not connected to any input."));
}

/// There "i" and "I" are two letters.
TEST_F(EngineShellTest, KnowsTheEndingsOfFilesInTurkish) {
  if (!set_language("tr_TR", "UTF-8")) GTEST_SKIP() << "the package locales is missing";
  EXPECT_EQ(shell("", "ai-add take.AIFF\nai-add song.MID\nai-add loop.IT\nai-list\n"),
            "- \n- \n- \nS take.AIFF,song.MID,loop.IT\n");
}

/// In a country that writes 0,5.
TEST_F(EngineShellTest, ASavedSetupStaysTheSame) {
  if (!set_language("de_DE", "ISO-8859-1")) GTEST_SKIP() << "the package locales is missing";
  // The value 0.001 is set after saving, so first.vmc must still hold 12.345.
  const std::string commands = R"(cs-add "my song"
c-add a b,c
ai-add "a\\, b\\c.wav"
ai-list
ao-add null
c-select c
-ea:12.345
-kos:1,0.5,99.5,0.25,0
cs-save-as first.vmc
cop-set 1,1,0.001
copp-get
)";
  EXPECT_EQ(shell("-i:null -o:null", commands),
            "- \n- \n- \nS a\\, b\\c.wav\n- \n- \n- \n- \n- \n- \nf 0.001\n");
  shell("-i:null -o:null", "cs-load first.vmc\ncs-save-as second.vmc\n");
  // Equal files alone could both be wrong, for example with a decimal comma.
  EXPECT_THAT(directory.read("first.vmc"), HasSubstr("-ea:12.345 "));
  EXPECT_EQ(directory.read("first.vmc"), directory.read("second.vmc"));
}
