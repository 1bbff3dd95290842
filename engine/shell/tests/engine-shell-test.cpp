#include <gmock/gmock.h>
#include <sys/wait.h>

#include <cstdlib>

#include "support/scratch_folder.h"

using testing::HasSubstr;
using testing::StartsWith;

namespace {

class EngineShellTest : public testing::Test {
 protected:
  EngineShellTest() { setenv("HOME", directory.path().c_str(), 1); }

  /// Everything that it prints for these commands; `status` is its exit status.
  std::string shell(const std::string& options, const std::string& commands) {
    const std::string line =
        "cd '" + directory.path() + "' && '" + std::getenv("HOUSE_BUILD") + "/bin/engine-shell' " +
        options + " < " + directory.write("commands", commands) + " > " + directory.path("answers");
    status = WEXITSTATUS(std::system(line.c_str()));
    return directory.read("answers");
  }

  house::ScratchFolder directory;
  int status = 0;
};

}  // namespace

TEST_F(EngineShellTest, AnswersEachLine) {
  EXPECT_EQ(shell("-a:1 -i:null -o:null -ea:50 -t:1",
                  "cs-is-valid\nrun\nengine-status\n\nnonsense\ncs-get-length"),
            "i 1\n- \ns not started\n- \ne Unknown command!\nf 1.000\n");
  EXPECT_EQ(status, 0);

  EXPECT_THAT(shell("missing.vmc", "cs-list\n"), StartsWith("ERROR: Couldn't open"));
  EXPECT_EQ(status, 1);
}

/// In a country that writes 0,5.
TEST_F(EngineShellTest, ASavedSetupStaysTheSame) {
  const std::string locale = "localedef -i de_DE -f ISO-8859-1 '" + directory.path("de_DE") + "'";
  if (std::system(locale.c_str()) != 0) GTEST_SKIP() << "the package locales is missing";
  setenv("LOCPATH", directory.path().c_str(), 1);
  setenv("LC_ALL", "de_DE", 1);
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
  EXPECT_THAT(directory.read("first.vmc"), HasSubstr("-ea:12.345 "));
  EXPECT_EQ(directory.read("first.vmc"), directory.read("second.vmc"));
}
