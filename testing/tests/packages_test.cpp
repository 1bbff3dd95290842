// What ./run and ./check do before a program starts: packages.txt and cmake/prepare.
#include <gmock/gmock.h>

#include "support/command.h"
#include "support/scratch_folder.h"

using testing::HasSubstr;

namespace {

// The sed expression takes the first column of the README's table where it stands in backquotes,
// and tr removes those and the commas: a cell `a, b` gives the names a and b. A name without a
// line of its own in the output of cmake/programs is printed, so no output means that all were
// found. If the table yields no names, no_table is looked up instead, so that the test can't pass
// on nothing.
TEST(Packages, RunFindsEveryProgramOfTheReadme) {
  const house::ScratchFolder scratch;
  const house::Outcome run =
      house::Run("cd \"$HOUSE_SOURCE\"; found=" + scratch.path("found") + R"sh(
    cmake/programs > $found
    names=$(sed -n 's/^| \(`[^|]*`\) |.*/\1/p' README.md | tr -d '`,')
    for name in ${names:-no_table}; do grep -q "^$name " $found || echo "$name"; done
)sh");
  EXPECT_EQ(run.output, "");
}

// What a fresh machine has when ./run builds the first time.
TEST(Packages, ServerAndStandInsNeedOnlyTheirOwn) {
  const house::ScratchFolder scratch;
  // ls runs only if prepare succeeds. It writes one name per line into a pipe, so the names below
  // are matched with their line ends.
  const house::Outcome run = house::Run("cd " + scratch.path() + R"sh(
    "$HOUSE_SOURCE/cmake/prepare" $PWD/build --try cat && ls build
)sh");
  EXPECT_EQ(run.status, 0) << run.output;
  EXPECT_THAT(run.output, HasSubstr("server\n"));
  EXPECT_THAT(run.output, Not(HasSubstr("effects\n")));
}

TEST(Packages, OutsideProgramsStartInAnyTerminal) {
  // A pattern without a match reaches ls as it is and makes it fail, so status 0 means that such a
  // library exists.
  if (house::Run("ls /usr/lib/*/libjack*.so*").status == 0)
    GTEST_SKIP() << "This system has another client library for them.";
  // With an empty environment, env looks for ffmpeg in the system's default folders, and no
  // variable helps the program to find its libraries.
  const house::Outcome run = house::Run("cd /; env -i ffmpeg -version");
  EXPECT_EQ(run.status, 0) << run.output;
}

/// A checkout with two packages, on a machine of its own whose user has no right to install any.
class Prepare : public testing::Test {
 protected:
  Prepare() {
    // One script plays several commands: it is called through links and chooses by the link's name
    // and the arguments, as in "id -u". The files installed, client and foreign beside it are the
    // state of the machine. sudo matches no case and fails.
    scratch_.write("machine", R"sh(#!/bin/bash
      here=$(dirname "$0")
      case "${0##*/} $*" in
        "id -u") echo 1000 ;;
        "dpkg-query "*tessaly-client) cat $here/client 2>/dev/null ;;
        dpkg-query*) sed 's/^/installed /' $here/installed ;;
        "ls "*) cat $here/foreign 2>/dev/null ;;
        "cmake -P "*) echo 77 ;;
        "cmake --build "*) mkdir -p build/lib; touch build/lib/lib{jack,tessaly}.so{,.0}
          echo "built: ${*: -1}" ;;
        cmake* | dpkg-deb*) ;;
        *) exit 1 ;;
      esac
)sh");
    // The checkout gets copies of the real scripts, which see the false commands only once this
    // folder comes first in PATH.
    house::Run("cd " + scratch_.path() + R"sh(
      chmod +x machine
      for command in id sudo dpkg-query ls cmake dpkg-deb; do ln -s machine $command; done
      mkdir -p checkout/cmake checkout/server/include/jack
      touch checkout/server/include/jack/jack.h
      for script in prepare programs missing-packages; do
        cp "$HOUSE_SOURCE/cmake/$script" checkout/cmake
      done
      echo 'g++ house' > checkout/packages.txt
      echo 'libfluidsynth-dev looper' >> checkout/packages.txt
      echo 'house_program(stompra)' > checkout/CMakeLists.txt
)sh");
  }

  // The setting runs in the scratch folder with the real commands; the changed PATH holds for
  // prepare alone. Files that it leaves are still there at the next call in the same test.
  house::Outcome Run(const std::string& setting) {
    return house::Run("cd " + scratch_.path() + "; " + setting +
                      "; PATH=$PWD:$PATH checkout/cmake/prepare build --all");
  }

  const house::ScratchFolder scratch_;
};

TEST_F(Prepare, TellsRootWhatIsMissing) {
  house::Outcome run = Run("echo libfluidsynth-dev > installed");
  EXPECT_EQ(run.status, 1);
  // The line ends right after g++, so no other package is asked for.
  EXPECT_THAT(run.output, HasSubstr(" apt-get install --no-install-recommends g++\n"));
  EXPECT_THAT(run.output, Not(HasSubstr("built")));

  // Without our client library, it would bring another one.
  run = Run("echo g++ > installed");
  EXPECT_EQ(run.status, 1);
  EXPECT_THAT(run.output, HasSubstr("-recommends libfluidsynth-dev " +
                                    scratch_.path("checkout/build/tessaly-client.deb")));
  // The file installed still holds only g++ from the call before. With a foreign libjack, the
  // placeholder takes the place of the client package.
  run = Run("echo /usr/lib/other/libjack.so.0 > foreign");
  EXPECT_EQ(run.status, 1);
  EXPECT_THAT(run.output,
              HasSubstr(scratch_.path("checkout/build/tessaly-client-placeholder.deb")));
}

TEST_F(Prepare, GoesOnWithoutTheClientPackage) {
  const std::string all = "printf 'g++\\nlibfluidsynth-dev\\n' > installed; ";
  // The false cmake prints its last argument, here checks. Nothing else may be printed when
  // nothing is missing.
  EXPECT_EQ(Run(all + "echo 2.1.77 > client").output, "built: checks\n");

  house::Outcome run = Run(all + "rm client");
  EXPECT_EQ(run.status, 0);
  EXPECT_THAT(run.output,
              HasSubstr("apt-get install " + scratch_.path("checkout/build/tessaly-client.deb")));
  EXPECT_THAT(run.output, HasSubstr("built: checks\n"));

  // The client file is still gone from the call before, yet with a foreign libjack no installation
  // is suggested.
  run = Run(all + "echo /usr/lib/other/libjack.so.0 > foreign");
  EXPECT_EQ(run.status, 0);
  EXPECT_THAT(run.output, HasSubstr("/usr/lib/other/libjack.so.0\nbuilt: checks\n"));
  EXPECT_THAT(run.output, Not(HasSubstr("apt-get")));
}

TEST_F(Prepare, SaysThatAnotherOneBuilds) {
  // This shell holds the lock through descriptor 9, which 9>&- keeps from prepare. The lock is
  // released only after prepare has said that it is waiting, so the test doesn't depend on timing.
  const house::Outcome run = house::Run("cd " + scratch_.path() + R"sh(
    printf 'g++\nlibfluidsynth-dev\n' > installed; echo 2.1.77 > client
    mkdir checkout/build
    exec 9>checkout/build/.lock; flock 9
    PATH=$PWD:$PATH checkout/cmake/prepare build --all >said 2>&1 9>&- &
    until grep -q Waiting said; do sleep 0.01; done
    flock --unlock 9; wait $!
    cat said)sh");
  EXPECT_THAT(run.output, HasSubstr("is building here ...\nbuilt: checks\n"));
}

TEST_F(Prepare, BuildsWhereTheCheckoutIsNow) {
  // CMake's cache holds absolute paths, so a build folder that has moved with its checkout can't
  // simply be used again. The script builds in first, moves it to checkout and lets one
  // configuration fail there; the call that Run adds at the end must then succeed.
  const house::Outcome run = Run(R"sh(
    printf 'g++\nlibfluidsynth-dev\n' > installed; echo 2. > client
    rm cmake  # the real one builds
    cat > checkout/CMakeLists.txt <<'END'
      cmake_minimum_required(VERSION 3.25)
      project(workstation NONE)
      add_custom_target(checks COMMAND pwd)
      if(DEFINED ENV{BROKEN})
        message(FATAL_ERROR)
      endif()
END
    mv checkout first
    PATH=$PWD:$PATH first/cmake/prepare build --all
    mv first checkout
    BROKEN=yes PATH=$PWD:$PATH checkout/cmake/prepare build --all >/dev/null 2>&1)sh");
  // The target's pwd prints the build folder in use, once before the move and once after it. The
  // failed attempt writes to /dev/null and so has no lines here.
  EXPECT_EQ(run.output, "Building ...\n" + scratch_.path("first/build") + "\nBuilding ...\n" +
                            scratch_.path("checkout/build") + "\n");
}

}  // namespace
