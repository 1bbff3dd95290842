#include <gmock/gmock.h>

#include "support/command.h"

using testing::HasSubstr;
using testing::MatchesRegex;

namespace {

/// Runs a line where the suite's log folder is new. `tool` is a program of the suite.
std::string RunTools(const std::string& line) {
  return house::Run(
             "mount -t tmpfs none /var/log && mkdir /var/log/cratevault && "
             "cd /var/log/cratevault && tool() { \"$HOUSE_BUILD/tests/cratevault-tool\" \"$@\"; "
             "};" +
             line + "; echo $?; cd /; umount /var/log")
      .output;
}

}  // namespace

TEST(DebugLog, WritesAFileForEachRun) {
  if (!house::MayMount()) GTEST_SKIP() << "needs the right to mount";
  const std::string output =
      RunTools("tool before open=client one close after; cat client/*; stat -c %a client/*");
  EXPECT_THAT(output, MatchesRegex("tool!\\[1\\]: time 1.500 says before\n"
                                   "(1 /var/log/cratevault/client/tool.[0-9]{12}.debug\n){2}"
                                   "tool: debug 1 pid [0-9]+ ruid 0 euid 0: start at .*\n"
                                   "tool!\\[3\\]: time 1.500 says one\n"
                                   "tool: time 1.500: pid [0-9]+ finish time .*\n"
                                   "640\n0\n"));
}

TEST(DebugLog, GoesOnAndMoves) {
  if (!house::MayMount()) GTEST_SKIP() << "needs the right to mount";
  const std::string output = RunTools(
      "file=$(basename $(tool open | cut -d ' ' -f 2)); tool reopen=$file rename=a/b two >&2;"
      "ls a_b; cat a_b/*");
  EXPECT_THAT(output, HasSubstr(": continuation at "));
  EXPECT_THAT(output, HasSubstr(": rename at "));
  EXPECT_THAT(output, HasSubstr("says two\n"));
  // The name is taken there, and no other can be had: the log stays where it is.
  EXPECT_THAT(
      RunTools("mkdir a; mount -t tmpfs -o ro none a; tool open rename=a three; cat tool.*"),
      HasSubstr("Cannot create tool debug file: Read-only file system\n"
                "tool!"));
}

TEST(DebugLog, RemovesOldFilesOfItsOwn) {
  if (!house::MayMount()) GTEST_SKIP() << "needs the right to mount";
  const std::string output = RunTools(
      "touch tool.000000000001.debug other.000000000001.debug tool.new.debug tool.old.debug;"
      "touch -d '5 days ago' tool.old.debug; touch -d '1 hour ago' tool.new.debug;"
      "tool open >&2; ls");
  EXPECT_THAT(output, MatchesRegex("1 .*\nother.000000000001.debug\n"
                                   "tool.[0-9]{12}.debug\ntool.[0-9]{12}.debug\n0\n"));
}

TEST(DebugLog, TwoRunsInOneSecond) {
  if (!house::MayMount()) GTEST_SKIP() << "needs the right to mount";
  // Until two have fallen into one: the second one's name is longer.
  EXPECT_EQ(RunTools("for runs in $(seq 1000); do tool open | grep -Eq '[0-9]{15}' && break; done;"
                     "[ $(ls | wc -l) = $runs ] && [ $runs -lt 1000 ]"),
            "0\n");
}
