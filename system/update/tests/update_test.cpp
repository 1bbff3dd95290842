/*
 * Runs `update` in a shell, and under strace where the daemon in the background has to be watched.
 * The log of strace then shows what the daemon did and which process it is. Wrong arguments are
 * checked by the message and the exit code 2.
 */
#include <gmock/gmock.h>

#include "support/command.h"
#include "support/scratch_folder.h"

using testing::HasSubstr;

/// It doesn't go together with strace.
const std::string NO_LEAK_CHECK = "export ASAN_OPTIONS=detect_leaks=0; ";

TEST(Update, SyncsInTheBackground) {
  const house::ScratchFolder scratch;
  // The loop also ends when strace is gone, so a failed start can't hang. `readlink` comes after
  // SIGTERM and still finds the daemon, at `/`; `ls` adds nothing, as no descriptor is open.
  const auto outcome = house::Run(NO_LEAK_CHECK + "cd " + scratch.path() + R"(
    strace -qq -f -e trace=sync -o log update -s 1 &
    until grep -q 'sync()' log 2>/dev/null || ! kill -0 $!; do sleep 0.05; done
    daemon=$(sed -n 's/ .*sync().*//p' log | head -1)
    kill -TERM $daemon  # is ignored
    readlink /proc/$daemon/cwd; ls /proc/$daemon/fd
    kill -KILL $daemon; wait)");
  EXPECT_EQ(outcome.output, "/\n");
}

TEST(Update, EndsWhereTheKernelNeedsNone) {
  const house::ScratchFolder scratch;
  house::Run(NO_LEAK_CHECK + "strace -f -e trace=none -o " + scratch.path("log") + " update -f 1");
  const std::string log = scratch.read("log");
  // The parent ends at once, the daemon after its first interval: hence two exits.
  const size_t parent = log.find("exited with 0");
  EXPECT_NE(log.find("exited with 0", parent + 1), log.npos) << log;
}

TEST(Update, RefusesWhatItCannotUse) {
  const char* const help = "Try `update --help' for more information.\n2\n";
  EXPECT_EQ(house::Run("update -s 1 now; echo $?").output, help);
  EXPECT_EQ(house::Run("update -x; echo $?").output, help);
  EXPECT_EQ(house::Run("update -f -3; echo $?").output,
            "update: argument must be a positive integer\n2\n");
  EXPECT_EQ(house::Run("update -s x; echo $?").output,
            "update: argument must be positive integer\n2\n");
  EXPECT_THAT(house::Run("update --help").output, HasSubstr("--sync-interval implies"));
}
