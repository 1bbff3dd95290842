// ./run as its user has it. HOUSE_BUILD tells it that everything is built.
#include <gmock/gmock.h>
#include <sys/prctl.h>

#include <filesystem>

#include "support/command.h"
#include "support/scratch_folder.h"

using testing::AnyOf;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;

namespace {

// Puts helpers before the text: run calls the script, and show_leftovers prints a line for each
// file whose lock is still held. With -n, flock fails at once instead of waiting, so a process
// that was left behind can't block the test.
house::Outcome RunScript(const std::string& text) {
  return house::Run(
      "run() { \"$HOUSE_SOURCE/run\" \"$@\"; }\n"
      // What runs holds the lock of its file.
      "show_leftovers() {\n"
      "  for file in /dev/shm/run-*/*; do flock -n $file true || echo still running: $file; done\n"
      "}\n"
      // Its stand-ins are loaded before a sanitizer's library.
      "export ASAN_OPTIONS=verify_asan_link_order=0\n" +
      text);
}

TEST(Run, LeavesTheCommandAsItIs) {
  // printf ends each argument with a bar, so two spaces, a star and an empty argument show up
  // unchanged as "a  b|*||". Standard input must get through to cat as well.
  EXPECT_EQ(RunScript("exec 2>/dev/null; printf 'in\\n' | run cat; run printf '%s|' 'a  b' '*' ''")
                .output,
            "in\na  b|*||");
  EXPECT_EQ(RunScript("run sh -c 'exit 7'").status, 7);
  // One of the house's own programs has this name, too.
  const house::ScratchFolder scratch;
  const std::string own = "echo 'echo own' >test; chmod +x test; run ./test 2>/dev/null";
  EXPECT_EQ(RunScript("cd " + scratch.path() + "; " + own).output, "own\n");
}

TEST(Run, TellsWhatItCanDo) {
  const house::Outcome usage = RunScript("run --help");
  EXPECT_EQ(usage.status, 0);
  EXPECT_THAT(usage.output, HasSubstr("./run COMMAND [ARGUMENT...]"));
  const house::Outcome unknown = RunScript("run leave");  // one of the script's own functions
  // 127 is the status that shells give for a command that isn't found.
  EXPECT_EQ(unknown.status, 127);
  EXPECT_EQ(unknown.output, "no such program: leave\n");
}

TEST(Run, WorksInAnyFolderAndThroughALink) {
  const house::ScratchFolder scratch;
  // The folder's name has spaces, a comma and parentheses. testing is copied so that its files
  // really lie under that name, and [!t]* leaves it out of the links to the rest.
  const house::Outcome run = RunScript("cd " + scratch.path() + R"sh(
    build="$PWD/My Music, live/workstation (1)"
    mkdir -p "$build"
    cp -r "$HOUSE_BUILD/testing" "$build"
    ln -s "$HOUSE_BUILD"/[!t]* "$build"
    ln -s "$HOUSE_SOURCE/run" start
    HOUSE_BUILD=$build ./start amixer sget Master
    with-hardware "$build" aconnect -l
)sh");
  EXPECT_THAT(run.output, HasSubstr("Front Right: Playback 74"));
  EXPECT_THAT(run.output, HasSubstr("Midi Through"));
  // The dynamic linker says this of a library in LD_PRELOAD that it can't load. It splits that
  // list at spaces, so a path with a space would break there.
  EXPECT_THAT(run.output, Not(HasSubstr("cannot be preloaded")));
}

TEST(Run, EndsWithItsCommandOnCtrlC) {
  // A shell without job control starts background commands with SIGINT ignored, and bash can't
  // trap a signal that was ignored at its start; env restores the default. setsid gives the script
  // a process group of its own, which kill -INT -$! then reaches as a whole.
  const house::ScratchFolder scratch;
  // The server is still there for a command that tidies up.
  const house::Outcome run = RunScript("cd " + scratch.path() + R"sh(
    cat > patient <<'END'
      trap 'sleep 0.1; kill -0 $(cat /dev/shm/run-*/server) && exit 5' INT
      touch up
      while :; do sleep 0.01; done
END
    # Ctrl-C goes to everybody in the terminal's foreground.
    env --default-signal=INT setsid "$HOUSE_SOURCE/run" bash patient &
    until [ -e up ]; do sleep 0.01; done
    kill -INT -$!
    wait $!
)sh");
  // The trap exits with 5 only if the server still lives 0.1 seconds after the signal, and run
  // must pass that status on.
  EXPECT_EQ(run.status, 5) << run.output;
}

TEST(Run, EndsItsCommandBeforeTheMachine) {
  const house::ScratchFolder scratch;
  // Opening a fifo for writing waits for a reader, so true opens the other end and leaves. From
  // then on, whatever is written to output fails, and run must still tidy up.
  const house::Outcome run = RunScript("cd " + scratch.path() + R"sh(
    cat > patient <<'END'
      trap 'sleep 0.1; kill -0 $(cat /dev/shm/run-*/server) && touch tidy; exit' TERM
      touch up
      while :; do sleep 0.01; done
END
    mkfifo output
    true <output &  # the reader leaves at once
    "$HOUSE_SOURCE/run" bash patient >output &
    until [ -e up ]; do sleep 0.01; done
    kill $!; kill $!  # as a terminal does that is closed
    wait $!
    echo $? *; show_leftovers
)sh");
  // 143 is 128 + 15 for SIGTERM. The star lists the folder: tidy is there only if the server
  // outlived the signal long enough for the command's trap to see it.
  EXPECT_THAT(run.output, HasSubstr("143 output patient tidy up\n"));
  EXPECT_THAT(run.output, Not(HasSubstr("still running")));
}

TEST(Run, LosesItsReaderWithoutHarm) {
  const house::ScratchFolder scratch;
  // The command kills itself only when over exists, which is after the reader has closed the pipe.
  // Anything that run writes about that death therefore meets a closed pipe.
  const house::Outcome run = RunScript("cd " + scratch.path() + R"sh(
    run sh -c 'echo up; until [ -e over ]; do sleep 0.01; done; kill -KILL $$' 2>&1 | {
      read line
      exec <&-
      touch over
    }
    show_leftovers
)sh");
  EXPECT_EQ(run.output, "");
}

// An orphan that has ended stays a zombie here, and kill -0 still succeeds for a zombie.
TEST(Run, SharesOneMachine) {
  // Nobody collects what has ended, as where process 1 isn't made for it.
  ASSERT_EQ(prctl(PR_SET_CHILD_SUBREAPER, 1), 0);
  const house::ScratchFolder scratch;
  // The second run joins while the first is going, and wait %1 lets the first one end before
  // aconnect comes as a third. The event arrives only if all of them share one sequencer that
  // outlives the run that came first. aconnect is repeated until aseqdump has its port, and stdbuf
  // makes each event reach the file at once.
  const house::Outcome run = RunScript("cd " + scratch.path() + R"sh(
    run sh -c 'touch first; until [ -e second ]; do sleep 0.01; done' &
    until [ -e first ]; do sleep 0.01; done
    run sh -c 'stdbuf -oL aseqdump > events & touch second
               until grep -q subscribed events; do sleep 0.01; done; kill $!' &
    wait %1
    until run aconnect System:1 aseqdump 2>/dev/null; do sleep 0.01; done
    wait
    cat events; show_leftovers
)sh");
  EXPECT_THAT(run.output, HasSubstr("Port subscribed"));
  EXPECT_THAT(run.output, Not(HasSubstr("still running")));
}

TEST(Run, ReplacesADeadServer) {
  const house::ScratchFolder scratch;
  // The kernel drops a killed process's lock, so the plain flock returns when the server is really
  // gone. The second run then has to start another one: flock -n fails on its lock, and the
  // message appears. The first command runs on until over exists.
  const house::Outcome run = RunScript("cd " + scratch.path() + R"sh(
    run sh -c 'touch up; until [ -e over ]; do sleep 0.01; done' &
    until [ -e up ]; do sleep 0.01; done
    kill -KILL $(cat /dev/shm/run-*/server)
    flock /dev/shm/run-*/server true  # until it has ended
    run sh -c 'flock -n /dev/shm/run-*/server true || echo there is a server'
    touch over
    wait
    show_leftovers
)sh");
  EXPECT_THAT(run.output, HasSubstr("there is a server"));
  EXPECT_THAT(run.output, Not(HasSubstr("still running")));
}

// Everybody may write into /dev/shm.
TEST(Run, WritesNothingWhereOthersLeadIt) {
  const house::ScratchFolder scratch;
  const house::Outcome run = RunScript("cd " + scratch.path() + R"sh(
    shared=/dev/shm/run-$(id -u)
    rm -rf $shared
    ln -s "$PWD" $shared
    run true
    echo $? *
    rm $shared
)sh");
  // The link leads into the empty scratch folder. A star that stays a star shows that nothing was
  // written there, and 1 is run's status for its refusal.
  EXPECT_THAT(run.output, MatchesRegex("/dev/shm/run-.* must remove it.\n1 \\*\n"));
}

TEST(Run, SaysWhenNothingWillBeHeard) {
  // The server knows no such format. Both runs use it.
  const house::Outcome run =
      RunScript("SOUNDCARD_FORMAT=U8 run sh -c 'echo; \"$HOUSE_SOURCE/run\" true'");
  const std::string message = "Cannot use the sound card hw:0 .*\nNothing will be heard: .*\n";
  // The message comes once from the outer run and once from the inner one, with the empty line of
  // echo between them.
  EXPECT_THAT(run.output, MatchesRegex("(.*\n)?" + message + "\n(.*\n)?" + message));
}

TEST(Run, NamesTheUserWhomTheServerServes) {
  if (!house::IsRoot()) GTEST_SKIP() << "Only root can give a file away.";
  const house::ScratchFolder scratch;
  // Without the dac_override capability, file permissions hold for root as for anybody else, so a
  // socket that belongs to nobody turns it away. unshare is tried first because it may be
  // forbidden; the word alone is printed only where it works.
  const house::Outcome run = RunScript("run sh " + scratch.write("other", R"sh(
    chown nobody /dev/shm/jack_0
    other() { $alone setpriv --bounding-set -dac_override "$HOUSE_SOURCE/run" "$@"; }
    other echo goes on
    other || echo has ended
    kill -KILL $(cat /dev/shm/run-*/server)
    flock /dev/shm/run-*/server true  # until it has ended
    # Servers elsewhere on this machine have the same name.
    if unshare --net true 2>&-; then alone="unshare --net"; fi
    other echo goes on ${alone:+alone}
)sh") + " 2>&1 | grep -vE 'no right to|Killed'");
  const std::string serves =
      "The audio server serves the user nobody: your programs can't connect to it.\n";
  // SIGKILL leaves the server no time to remove its socket, so jack_0 is still there and still
  // belongs to nobody.
  const std::string left =
      "No audio server can start: one of the user nobody has left files in /dev/shm. nobody or "
      "root must remove them: rm /dev/shm/jack*\n";
  // With a command, run prints the message and goes on; without one it fails, which the script
  // turns into "has ended".
  const std::string before = serves + "goes on\n" + serves + "has ended\n";
  // Unless it is alone, one of those may pass for the server that was killed.
  EXPECT_THAT(run.output, AnyOf(before + left + "goes on alone\n", before + left + "goes on\n",
                                before + serves + "goes on\n"));
}

TEST(Run, ShowsTheMainJobWithoutADisplay) {
  const house::Outcome run = RunScript(R"sh(
    export DISPLAY=nowhere QT_QPA_PLATFORM=wayland
    export DBUS_SESSION_BUS_ADDRESS=none:  # libdbus leaks when it looks for one
    run && sox "$HOUSE_BUILD/demo/sound.wav" -n stat 2>&1
)sh");
  // sox runs only after run has ended with 0, so this status covers both.
  EXPECT_EQ(run.status, 0) << run.output;
  const size_t loudest = run.output.find("Maximum amplitude:");
  ASSERT_NE(loudest, std::string::npos) << run.output;
  // The label is 18 characters long, and stod skips the spaces before the number. Full scale is 1,
  // so more than 0.1 means that the demo isn't silent.
  EXPECT_GT(std::stod(run.output.substr(loudest + 18)), 0.1);
  EXPECT_TRUE(std::filesystem::exists(house::BuildFolder() + "/demo/window.png"));
}

TEST(Run, EndsTheMainJobWithTheEffectsProcessor) {
  const house::ScratchFolder scratch;
  // HOUSE_BUILD leads to a folder whose stompra is a script, while REAL keeps the true build.
  // Without the file fails, the script only sleeps and waits for Ctrl-C. With it, the script
  // starts the real program, waits until its window has the focus and kills it, so that run meets
  // a failure in the middle of its job.
  const house::Outcome run = RunScript("cd " + scratch.path() + R"sh(
    mkdir -p build/bin
    ln -s "$HOUSE_BUILD/lib" "$HOUSE_BUILD/testing" build
    ln -s "$HOUSE_BUILD/bin/tessaly" build/bin
    cat > build/bin/stompra <<'END'
#!/bin/bash
      touch up
      [ -e fails ] || exec sleep infinity
      exec 2>/dev/null
      "$REAL/bin/stompra" "$@" &
      until [[ $(xdotool getwindowfocus getwindowname) == *'real audio processor'* ]]; do
        sleep 0.01
      done
      kill -KILL $!
END
    chmod +x build/bin/stompra
    export REAL=$HOUSE_BUILD HOUSE_BUILD=$PWD/build DISPLAY=
    # Ctrl-C goes to everybody in the terminal's foreground.
    env --default-signal=INT setsid "$HOUSE_SOURCE/run" &
    until [ -e up ]; do sleep 0.01; done
    kill -INT -$!
    wait $!
    echo $?
    touch fails
    run 2>&1 | grep -o 'processor has failed'
)sh");
  // 130 is 128 + 2 for SIGINT, and the last line is all that grep -o keeps of the second run.
  EXPECT_THAT(run.output, MatchesRegex("(tessaly: .*\n)?130\nprocessor has failed\n"));
}

}  // namespace
