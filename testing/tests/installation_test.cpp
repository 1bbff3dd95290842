// What `cmake --install` leaves runs without the build folder.
#include <gmock/gmock.h>

#include "support/command.h"
#include "support/scratch_folder.h"

namespace {

// Run has put the build's bin first in PATH, so ${PATH#*:} takes off just that entry. A file that
// still names the build folder is listed by grep, and a failed installation prints its log: either
// spoils the comparison below.
TEST(Installation, RunsFromItsPlace) {
  const house::ScratchFolder scratch;
  const house::Outcome run = house::Run("cd " + scratch.path() + R"sh(
    export HOME=$PWD
    cmake --install "$HOUSE_BUILD" --strip --prefix system >log 2>&1 || cat log
    grep -rFl "$HOUSE_BUILD/" system  # nothing points back

    PATH=$PWD/system/bin:${PATH#*:}  # without the build's programs
    kload dummy.ko </dev/null
    sox -n -r 44100 -c 2 in.wav synth 1 sine 440
    echo run | engine-shell -i:in.wav -o:out.flac -pn:hall 2>>messages
    soxi -D out.flac
    cat >concert <<'END'
      gyrel >messages 2>&1 &
      until grep -q 'SDL Ready' messages || ! kill -0 $!; do sleep 0.01; done
      kill $!
      wait
END
    private-space --server system sh concert 2>>messages
    grep "SDL Ready\|Couldn't" messages || cat messages
)sh");
  // 1.000000 is the length in seconds that soxi reads from out.flac, made from one second of sine.
  EXPECT_EQ(run.output,
            "load 0\n"
            "- \n"
            "1.000000\n"
            "VIDEO: SDL Ready!\n");
}

}  // namespace
