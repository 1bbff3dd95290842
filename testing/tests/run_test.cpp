// ./run as its user has it. HOUSE_BUILD tells it that everything is built.
#include <gmock/gmock.h>

#include <filesystem>

#include "support/command.h"
#include "support/scratch_folder.h"

using testing::HasSubstr;

namespace {

house::Outcome RunScript(const std::string& text) {
  return house::Run(
      "run() { \"$HOUSE_SOURCE/run\" \"$@\"; }\n"
      // Its stand-ins are loaded before a sanitizer's library.
      "export ASAN_OPTIONS=verify_asan_link_order=0\n" +
      text);
}

TEST(Run, LeavesTheCommandAsItIs) {
  EXPECT_EQ(RunScript("exec 2>/dev/null; printf 'in\\n' | run cat; run printf '%s|' 'a  b' '*' ''")
                .output,
            "in\na  b|*||");
  EXPECT_EQ(RunScript("run sh -c 'exit 7'").status, 7);
  EXPECT_EQ(RunScript("run leave").status, 127);  // not one of the script's own functions
}

TEST(Run, EndsWithItsCommandOnCtrlC) {
  const house::ScratchFolder scratch;
  // The server is still there for a command that tidies up.
  const house::Outcome run = RunScript("cd " + scratch.path() + R"sh(
    cat > patient <<'END'
      trap 'sleep 0.1; kill -0 $(tail -n 1 /dev/shm/run-*/processes) && exit 5' INT
      touch up
      while :; do sleep 0.01; done
END
    # Ctrl-C goes to everybody in the terminal's foreground.
    env --default-signal=INT setsid "$HOUSE_SOURCE/run" bash patient &
    until [ -e up ]; do sleep 0.01; done
    kill -INT -$!
    wait $!
)sh");
  EXPECT_EQ(run.status, 5) << run.output;
}

TEST(Run, EndsItsCommandBeforeTheMachine) {
  const house::ScratchFolder scratch;
  const house::Outcome run = RunScript("cd " + scratch.path() + R"sh(
    cat > patient <<'END'
      trap 'sleep 0.1; kill -0 $(tail -n 1 /dev/shm/run-*/processes) && touch tidy; exit' TERM
      touch up
      while :; do sleep 0.01; done
END
    "$HOUSE_SOURCE/run" bash patient &
    until [ -e up ]; do sleep 0.01; done
    kill $!; kill $!  # as a terminal does that is closed
    wait $!
    echo $? *; ls /dev/shm/run-*
)sh");
  EXPECT_THAT(run.output, HasSubstr("143 patient tidy up\n"));
  EXPECT_THAT(run.output, Not(HasSubstr("processes"))) << "something is still running";
}

TEST(Run, SharesOneMachine) {
  const house::ScratchFolder scratch;
  const house::Outcome run = RunScript("cd " + scratch.path() + R"sh(
    run sh -c 'touch first; until [ -e second ]; do sleep 0.01; done' &
    until [ -e first ]; do sleep 0.01; done
    run sh -c 'stdbuf -oL aseqdump > events & touch second
               until grep -q subscribed events; do sleep 0.01; done; kill $!' &
    wait %1
    until run aconnect System:1 aseqdump 2>/dev/null; do sleep 0.01; done
    wait
    cat events; ls /dev/shm/run-*
)sh");
  EXPECT_THAT(run.output, HasSubstr("Port subscribed"));
  EXPECT_THAT(run.output, Not(HasSubstr("processes"))) << "something is still running";
}

TEST(Run, ShowsTheMainJobWithoutADisplay) {
  const house::Outcome run = RunScript(R"sh(
    unset DISPLAY
    export DBUS_SESSION_BUS_ADDRESS=none:  # libdbus leaks when it looks for one
    run && sox "$HOUSE_BUILD/demo/sound.wav" -n stat 2>&1
)sh");
  EXPECT_EQ(run.status, 0) << run.output;
  const size_t loudest = run.output.find("Maximum amplitude:");
  ASSERT_NE(loudest, std::string::npos) << run.output;
  EXPECT_GT(std::stod(run.output.substr(loudest + 18)), 0.1);
  EXPECT_TRUE(std::filesystem::exists(house::BuildFolder() + "/demo/window.png"));
}

// What a fresh machine has when ./run builds the first time.
TEST(Packages, ServerAndStandInsNeedOnlyTheirOwn) {
  const house::ScratchFolder scratch;
  const house::Outcome run = house::Run("cd " + scratch.path() + R"sh(
    mkdir bin
    cat > bin/dpkg-query <<'END'
      #!/bin/sh
      grep -Ew 'house|server|testing' "$HOUSE_SOURCE/packages.txt" | sed 's/ .*//; s/^/installed /'
END
    chmod +x bin/dpkg-query
    export PATH=$PWD/bin:$PATH
    cmake -S "$HOUSE_SOURCE" -B build -G Ninja -DCMAKE_DISABLE_FIND_PACKAGE_GTest=ON &&
      ninja -C build -n server/all testing/all
)sh");
  EXPECT_EQ(run.status, 0) << run.output;
  EXPECT_THAT(run.output, HasSubstr("effects/ is left out. It needs qt6-base-dev"));
}

TEST(Packages, EverythingCanBeInstalled) {
  const house::ScratchFolder scratch;
  const house::Outcome run = house::Run("cmake --install $HOUSE_BUILD --prefix " + scratch.path());
  EXPECT_EQ(run.status, 0) << run.output;
}

TEST(Packages, OutsideProgramsStartInAnyTerminal) {
  const house::Outcome run = house::Run("cd /; env -i ffmpeg -version");
  EXPECT_EQ(run.status, 0) << run.output;
}

}  // namespace
