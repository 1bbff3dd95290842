/*
 * Runs the built program through a shell and compares its exit status and output with a table.
 * Check() makes a fresh folder of sample files for each test, then starts one command per case in
 * it. Cases don't change the files, so their order doesn't matter.
 */
#include <gtest/gtest.h>

#include "support/command.h"
#include "support/scratch_folder.h"

namespace {

struct Case {
  // Pasted into a shell command: quotes, escapes and redirections such as `</dev/null` work, and
  // parentheses must be quoted.
  const char* words;
  int status;
  // Compared even when left out, so a case without a message also checks that the program prints
  // nothing.
  const char* message = "";
};

/// The files are `old` (from 1970), `new`, `link` to it, `empty`, `pipe`, a directory `d` with a
/// sticky bit, and `set`, with both set-id bits.
void Check(std::initializer_list<Case> cases) {
  const house::ScratchFolder scratch;
  const std::string begin = "cd " + scratch.path() + "; PATH=$HOUSE_BUILD/system/bin:$PATH; ";
  house::Run(begin +
             "echo x >new; cp new old; touch -d @1 old; ln -s new link; : >empty; mkfifo pipe; "
             "mkdir -m 1755 d; : >set; chmod 6000 set");
  for (const Case& one : cases) {
    // `env` looks the program up in PATH, where the built one comes first; a bare `test` would be
    // the shell's own.
    const house::Outcome outcome = house::Run(begin + "exec env test " + one.words);
    EXPECT_EQ(outcome.status, one.status) << one.words;
    EXPECT_EQ(outcome.output, one.message) << one.words;
  }
}

}  // namespace

// The same word changes its role with the count: `-n` alone is a text and true, while `-n ''` is a
// test and false. Messages without "\n" at the end are meant to be exactly so.
TEST(Test, CountsItsWords) {
  Check({
      {"", 1},
      {"''", 1},
      {"word", 0},
      {"-n", 0},
      {"--help", 0},
      {"!", 0},
      {"! ''", 0},
      {"-n ''", 1},
      {"-z ''", 0},
      {"! -n ''", 0},
      {"'(' ')'", 2, "test: missing argument after `)'"},
      {"a b", 2, "test: missing argument after `b'"},
      {"-q a", 2, "test: -q: unary operator expected\n"},
      {"a b c", 2, "test: b: binary operator expected\n"},
      {"'(' a ')'", 0},
      {"! a = a", 1},
      {"'(' -z a ')'", 1},
      {"a = a b", 2, "test: extra argument `b'"},
      {"-N a", 2, "test: extra argument `a'"},
      {"'(' a = a ')'", 0},
      {"'(' ! a -a b", 2, "test: ')' expected\n"},
      {"'(' a = a b c", 2, "test: ')' expected, found b\n"},
      {"a -a '('", 2, "test: missing argument after `('"},
  });
}

// Covers precedence, grouping and "-l" as a plain text: `a = -l` compares with the text "-l" and
// takes no length.
TEST(Test, CombinesConditions) {
  Check({
      {"a -a ''", 1},
      {"'' -o a", 0},
      {"a -o b -a ''", 0},
      {"'(' a -o b ')' -a ''", 1},
      {"a -a ! ! b -a '(' 1 -lt 2 ')'", 0},
      // All of it is looked at.
      {"a -o 1 -eq x", 2, "test: invalid integer `x'\n"},
      {"a -a b -a", 2, "test: missing argument after `-a'"},
      {"a = -l -a b = b", 1},
      {"-l = -l -a b = b", 0},
  });
}

// The long pair exceeds 64 bits. Its left side has 30 digits and wins by length, although it
// begins with 1 and the other with 9.
TEST(Test, ComparesNumbersOfAnyLength) {
  Check({
      {"10 -gt 9", 0},
      {"' 7 ' -eq +7", 0},
      {"-0 -eq 000", 0},
      {"-10 -lt -9", 0},
      {"-1 -ge 0", 1},
      {"123456789012345678901234567890 -gt 99999999999999999999999999999", 0},
      {"5 -ne 5", 1},
      {"5 -le 5", 0},
      {"1x -eq 2y", 2, "test: invalid integer `1x'\n"},
      {"1 -eq ''", 2, "test: invalid integer `'\n"},
      {"1 -eq -+1", 2, "test: invalid integer `-+1'\n"},
      {"-l abc -eq 3", 0},
      {"3 -eq -l abc", 0},
      {"-l ab -lt -l abc", 0},
      {"-l new -nt old", 2, "test: -nt does not accept -l\n"},
      {"new -ef -l old", 2, "test: -ef does not accept -l\n"},
  });
}

// Conditions that hold are joined with -a and those that don't with -o, so a single wrong answer
// changes the status of the whole case.
TEST(Test, LooksAtFiles) {
  Check({
      {"-e new -a -a new -a -f new -a -s new -a -O new -a -G new -a -r new -a -w new", 0},
      {"-x new", 1},
      {"-e none", 1},
      {"-s empty", 1},
      {"-h link -a -L link -a -f link", 0},
      {"-L new", 1},
      {"-p pipe -a -d d -a -k d -a -c /dev/null -a -u set -a -g set", 0},
      {"-b new -o -S new -o -u new -o -g new -o -k new -o -c new -o -d new", 1},
      {"new -nt old -a old -ot new -a new -nt none -a none -ot new", 0},
      {"old -nt new -o none -nt new -o new -ot none -o new -nt link", 1},
      {"new -ef link", 0},
      {"none -ef none", 1},
      {"-t 0 </dev/null", 1},
      // Not descriptor 0.
      {"-t 4294967296", 1},
      {"-t x", 2, "test: invalid integer `x'\n"},
  });
  // `script` runs the command on a pseudo-terminal, so that -t 0 can be true, and with -e passes
  // on its exit status.
  EXPECT_EQ(house::Run("script -qec '\"$HOUSE_BUILD/system/bin/test\" -t 0' /dev/null").status, 0);
}
