/*
 * Runs `install` in short shell scripts and compares what they print, error messages included, and
 * the status of the last command with the expected text. Most tests give Check a table of cases,
 * and CheckAfter gives each case a new WorkFolder, so that none sees the files of another. Tests
 * whose steps build on each other, or which look for only a part of the output, keep one
 * WorkFolder and call it several times. Those that need root or the right to mount skip themselves
 * where it is not given.
 */
#include <gmock/gmock.h>

#include "system/install/tests/work_folder.h"

using testing::HasSubstr;
using testing::StartsWith;

namespace {

constexpr char HINT[] = "Try `install --help' for more information.\n";

/// There are files `a` and `b` and a directory `d`.
void Check(std::initializer_list<Case> cases) {
  // Each file holds its own name, so `cat` tells which source a destination came from, and `d` is
  // empty, so `ls d` lists just what the case put there.
  CheckAfter("echo a >a; echo b >b; mkdir d", cases);
}

}  // namespace

// The `= N` at the end belongs to the last command of the line: a refused install that is followed
// by `; cat a` still ends with `= 0`. In the case with `e/a`, both sources would become `d/a`; the
// second is refused, and `cat d/a` shows that the first survived.
TEST(Install, FindsTheDestination) {
  Check({
      {"install a new && stat -c %a new", "755\n= 0\n"},
      {"install a b d && ls d", "a\nb\n= 0\n"},
      {"install -t d a b && ls d; install -T a d",
       "a\nb\ninstall: cannot overwrite directory `d' with non-directory\n= 1\n"},
      {"install -D a x/y/z && ls x/y; install -D a z && ls z", "z\nz\n= 0\n"},
      {"install -vD a x/y/z",
       "install: creating directory `x'\ninstall: creating directory `x/y'\n`a' -> `x/y/z'\n= 0\n"},
      {"install a none/",
       "install: target `none/' is not a directory: No such file or directory\n= 1\n"},
      {"install a b a; install a b none; cat a",
       "install: target `a' is not a directory\ninstall: target `none' is not a directory\n"
       "a\n= 0\n"},
      {"mkdir e; cp b e/a; install -v a e/a d; cat d/a",
       "`a' -> `d/a'\ninstall: will not overwrite just-created `d/a' with `e/a'\na\n= 0\n"},
      {"install none a d; ls d",
       "install: cannot stat `none': No such file or directory\na\n= 0\n"},
      {"install -t none a", "install: accessing `none': No such file or directory\n= 1\n"},
      {"install -t a b", "install: target `a' is not a directory\n= 1\n"},
      {"install -t d -t d a", "install: multiple target directories specified\n= 1\n"},
      {"install -T -t d a",
       "install: Cannot combine --target-directory (-t) and --no-target-directory (-T)\n= 1\n"},
      {"install -d -s d",
       "install: the strip option may not be used when installing a directory\n= 1\n"},
      {"install -d -t d d",
       "install: target directory not allowed when installing a directory\n= 1\n"},
  });
  // This folder stays empty. The operands are counted before a file is looked for, so it doesn't
  // matter that there is no `a`.
  const WorkFolder run;
  const std::string end = HINT + std::string("= 1\n");
  EXPECT_EQ(run("install"), "install: missing file operand\n" + end);
  EXPECT_EQ(run("install a"), "install: missing destination file operand after `a'\n" + end);
  EXPECT_EQ(run("install -T a b c"), "install: extra operand `c'\n" + end);
  EXPECT_EQ(run("install --strip=x a b"),
            "install: option '--strip' doesn't allow an argument\n" + end);
}

// A symbolic mode starts from 0, not from the usual 755: u+x alone gives 100, and a=r,u+w gives
// 444 + 200 = 644. +X gives 0, since the copy is no directory and has no execute bit yet. In the
// group case, `ls x` fails because the name is checked before anything is copied.
TEST(Install, SetsModesAndTimes) {
  Check({
      {"for mode in u+x 4755 a=r,u+w +X; do install -m $mode a x && stat -c %a x; done",
       "100\n4755\n644\n0\n= 0\n"},
      {"install -m 888 a x", "install: invalid mode `888'\n= 1\n"},
      // The highest number means "unchanged", and those above it would be somebody else.
      {"for owner in 4294967295 4294967296 -1 +1 nobody-here ''; do install -o \"$owner\" a x; "
       "done",
       "install: invalid user `4294967295'\ninstall: invalid user `4294967296'\n"
       "install: invalid user `-1'\ninstall: invalid user `+1'\n"
       "install: invalid user `nobody-here'\ninstall: invalid user `'\n= 1\n"},
      {"install -g 4294967296 a x; ls x",
       "install: invalid group `4294967296'\nls: cannot access 'x': No such file or directory\n"
       "= 2\n"},
      {"touch -d @1234 a; install -p a x && stat -c %Y x; install -p /dev/null y; stat -c %F y",
       "1234\nregular empty file\n= 0\n"},
  });
}

TEST(Install, GivesFilesAway) {
  // This tries a real chown instead of asking for the user's number, so a root without that right
  // skips, too.
  if (!CanGiveFilesAway()) GTEST_SKIP() << "needs root";
  // Numbers may be hexadecimal or octal: 0x1 and 01 are both 1. With -d, the parent `x` gets the
  // same mode and owner as `x/y`. When the owner can't be changed, `ls -A` must show neither `x`
  // nor a backup nor a half-made copy, and `b` keeps its old text.
  Check({
      {"install -o 0x1 -g 01 a x && stat -c '%u %g' x; install -o root a x && stat -c %u x",
       "1 1\n0\n= 0\n"},
      {"install -d -m 2750 -o 1 -g 2 x/y && stat -c '%a %u %g' x x/y", "2750 1 2\n2750 1 2\n= 0\n"},
      {"powerless install -o 1 a x; powerless install -b -o 1 -m 755 a b; cat b; ls -A",
       "install: cannot change ownership of `x': Operation not permitted\n"
       "install: cannot change ownership of `b': Operation not permitted\nb\na\nb\nd\n= 0\n"},
      // After a failure, the next one still begins here.
      {"powerless install -d -o 1 x/y z; ls",
       "install: cannot change owner and/or group of `x': Operation not permitted\n"
       "install: cannot change owner and/or group of `z': Operation not "
       "permitted\na\nb\nd\nx\nz\n= 0\n"},
  });
}

// -S asks for a backup even without -b. A plain -b continues the numbers once there is a `b.~1~`,
// hence `b.~2~`, while VERSION_CONTROL=off wins over -b and leaves no `b~`. Of the twenty installs
// at once, one saves the first text of `b`; if another took its number, that text would be gone
// and grep would fail. `n` is ambiguous because `none`, `never`, `nil` and `numbered` begin with
// it.
TEST(Install, MakesBackups) {
  Check({
      {"install -b a b && cat b b~", "a\nb\n= 0\n"},
      {"install -S .old a b && cat b.old; SIMPLE_BACKUP_SUFFIX=.x install -b a b && cat b.x",
       "b\na\n= 0\n"},
      // An empty suffix is none: the old file would be its own backup.
      {"echo longer than a >b; install -S '' a b && cat b b~; SIMPLE_BACKUP_SUFFIX= install -b a "
       "b; "
       "cat b",
       "a\nlonger than a\na\n= 0\n"},
      {"install --backup=t a b && install -b a b && ls b*", "b\nb.~1~\nb.~2~\n= 0\n"},
      // At the same time, none takes another's number.
      {"for i in {1..20}; do install --backup=t a b & done; wait; grep -q b b.*", "= 0\n"},
      {"VERSION_CONTROL=numbered install -b a b && VERSION_CONTROL=off install -b b a; ls",
       "a\nb\nb.~1~\nd\n= 0\n"},
      {"VERSION_CONTROL=n install -b a b; ls | wc -l",
       "install: ambiguous argument `n' for `$VERSION_CONTROL'\nValid arguments are:\n"
       "  - `none', `off'\n  - `simple', `never'\n  - `existing', `nil'\n  - `numbered', `t'\n"
       "Try `install --help' for more information.\n3\n= 0\n"},
      {"install --backup=nice a b | head -1",
       "install: invalid argument `nice' for `backup type'\nValid arguments are:\n"
       "  - `none', `off'\n  - `simple', `never'\n  - `existing', `nil'\n  - `numbered', `t'\n"
       "Try `install --help' for more information.\n= 0\n"},
  });
}

// With -m 555, `x` forbids new entries, so for anybody but root the mode can only be set once `y`
// is inside. A directory that exists keeps its 755 when 700 is asked for, but takes 1700. An
// operand that fails doesn't stop those after it: `x` is still made.
TEST(Install, MakesDirectories) {
  // In the last case, the `z` in the listing is the one with the absolute path. The relative one
  // would belong into `e`, which can't be entered again, so it is given up with the message.
  Check({
      {"install -d; install -v -d x/y && stat -c %a x/y x",
       "install: creating directory `x'\ninstall: creating directory `x/y'\n755\n755\n= 0\n"},
      {"install -d -m 555 x/y/z && stat -c %a x x/y x/y/z", "555\n555\n555\n= 0\n"},
      {"install -d -m 700 d && stat -c %a d; install -d -m 1700 d && stat -c %a d",
       "755\n1700\n= 0\n"},
      {"install -d a x; install -d a/x; install -d ''; ls",
       "install: `a' exists but is not a directory\ninstall: `a/x': Not a directory\n"
       "install: `': No such file or directory\na\nb\nd\nx\n= 0\n"},
      {"mkdir -m 0 d/closed; powerless install -d d/closed/x/y x; ls",
       "install: `d/closed/x/y': Permission denied\na\nb\nd\nx\n= 0\n"},
      // There is no way back.
      {"mkdir e; cd e; chmod 0 .; powerless install -d $OLDPWD/x/y z $OLDPWD/z; ls $OLDPWD",
       "install: cannot return to working directory: Permission denied\na\nb\nd\ne\nx\nz\n= 0\n"},
  });
}

TEST(Install, StripsPrograms) {
  const WorkFolder run;
  // The destination begins with a dash, which strip must not take for an option. Stripping
  // rewrites the file, so 1234 survives only if the time is set afterwards. The status is that of
  // the size comparison: the copy must be smaller than `a`.
  EXPECT_EQ(run(R"(program=$HOUSE_BUILD/tests/copy-driver; cp "$program" a; touch -d @1234 a
                   install -sp a -- -x; stat -c '%a %Y' ./-x
                   [ $(stat -c %s ./-x) -lt $(stat -c %s a) ])"),
            "755 1234\n= 0\n");
  // strip prints a complaint of its own first, so only the end is compared. The old `d/b` stays,
  // and no backup is left beside it.
  EXPECT_THAT(run("echo text >b; mkdir d; echo old >d/b; install -bs b a d; ls -A d; cat d/b"),
              testing::EndsWith("\ninstall: strip failed\nb\nold\n= 0\n"));
  // `install` is looked up before PATH is emptied, so that only strip can't be found. The
  // parentheses keep the change from the rest of the line.
  EXPECT_THAT(run("i=$(command -v install); (PATH=; \"$i\" -s a x)"),
              HasSubstr("install: cannot run strip: No such file or directory\n"));
}

TEST(Install, LosesNothingToASignal) {
  const WorkFolder run;
  // A shell without job control starts background programs with SIGINT ignored, so without `env
  // --default-signal` INT would do nothing. Descriptor 3 holds the pipe open, which keeps the copy
  // unfinished, and two entries in `d` mean that it stands beside `f` when the signal comes.
  for (const std::string signal : {"TERM", "INT", "HUP", "KILL"}) {
    run("rm -rf d; mkdir d; echo old >d/f; rm -f pipe; mkfifo pipe");
    // The source is a pipe: the copy has begun and waits for more.
    EXPECT_EQ(run("env --default-signal install -b pipe d/f & exec 3>pipe; echo new >&3\n"
                  "until [ $(ls -A d | wc -l) = 2 ]; do sleep 0.01; done\n"
                  "kill -" +
                  signal + " $!; wait $! 2>/dev/null; cat d/f; ls d"),
              "old\nf\n= 0\n")
        << signal;
    // KILL can't be caught, so a hidden partial copy may remain, which the plain `ls d` above
    // doesn't show. After the other signals it must be gone.
    if (signal != "KILL") {
      EXPECT_EQ(run("ls -A d"), "f\n= 0\n") << signal;
    }
  }
}

TEST(Install, GivesNothingAwayThroughALink) {
  if (!CanGiveFilesAway()) GTEST_SKIP() << "needs root";
  const WorkFolder run;
  // `d` is empty, so the first name that `ls -A d` prints is that of the growing copy. Closing
  // descriptor 3 ends the copy, and only then does install come to the owner, with the link
  // already in place. `secret` must keep its mode and owner.
  run("mkdir d; mkfifo pipe; echo secret >secret; chmod 600 secret");
  // Somebody else who can write to `d` replaces the copy while it grows.
  EXPECT_EQ(
      run("install -o 1 pipe d/f & exec 3>pipe; until [ \"$(ls -A d)\" ]; do sleep 0.01; done\n"
          "name=d/$(ls -A d); rm $name; ln -s ../secret $name; exec 3>&-; wait $!\n"
          "stat -c '%a %u' secret"),
      "install: cannot change ownership of `d/f': Too many levels of symbolic links\n"
      "600 0\n= 0\n");
}

TEST(Install, LosesNothingToAnUnreadableSource) {
  // Root could read a file of mode 0, hence `powerless`. There is no `b~` in the listing: the
  // source is opened before a backup is made. A failed message gives status 1 though the copy is
  // complete, and without -v a closed output does no harm, as nothing is printed.
  Check({
      {"chmod 0 a; powerless install -bv a b; cat b; ls",
       "install: cannot open `a' for reading: Permission denied\nb\na\nb\nd\n= 0\n"},
      {"install -v a x >/dev/full; echo $?; cat x",
       "install: write error: No space left on device\n1\na\n= 0\n"},
      {"install a x >&- && install -v a x >&-", "install: write error: Bad file descriptor\n= 1\n"},
  });
}

TEST(Install, LosesNothingToAFullDisk) {
  if (!house::MayMount()) GTEST_SKIP() << "needs the right to mount";
  // 99999 bytes don't fit into 64 KB, so the copy fails midway. `ls -A d` proves that the partial
  // copy is removed. The mount stays until WorkFolder's destructor takes it away.
  Check(
      {{"mount -t tmpfs -o size=64k t d; echo old >d/a; head -c 99999 /dev/urandom >a; install a "
        "d; echo $?; cat d/a; ls -A d",
        "install: writing `d/a': No space left on device\n1\nold\na\n= 0\n"}});
}

TEST(Install, LosesNothingToAPowerCut) {
  // By default ext4 itself flushes a file that is renamed over another. `noauto_da_alloc` turns
  // this off, so `new` is only there after the second mount if install has synced the data before
  // the rename.
  if (!house::IsRoot() || !house::MayMount()) GTEST_SKIP() << "needs root, who may mount";
  // The file system ends with its journal written, and nothing else.
  Check({{R"(truncate -s 20M disk; /sbin/mke2fs -qt ext4 disk; mount -o noauto_da_alloc disk d
    echo old >d/a; sync d/a; echo new >a; install a d
    python3 -c 'import fcntl, os; fcntl.ioctl(os.open("d", 0), 0x8004587d, b"\1\0\0\0")'
    umount d; mount disk d; cat d/a; umount d)",
          "new\n= 0\n"}});
}

TEST(Install, SetsSecurityContexts) {
  Check({
      {"preloaded install a x", "[x becomes 'default']\n= 0\n"},
      {"preloaded install a none && preloaded install a locked",
       "[locked becomes 'default']\n"
       "install: warning: failed to change context of locked to default: Permission denied\n= 0\n"},
      {"preloaded install -P a x", "[create as 'label-of-a']\n[create as '']\n= 0\n"},
      {"preloaded install -Z mine a x", "[create as 'mine']\n= 0\n"},
      {"preloaded install -Z refused a x",
       "install: cannot setup default context == 'refused'\n= 1\n"},
      {"preloaded install -P -Z mine a x",
       "install: cannot force target context == 'mine' and preserve it\n= 1\n"},
      {"preloaded install -Z mine -P a x",
       "[create as 'mine']\ninstall: cannot force target context and preserve it\n= 1\n"},
      {"install -PZ mine a x; cat x",
       "Warning:  ignoring --preserve_context (-P) because the kernel is not selinux-enabled.\n"
       "Warning:  ignoring --context (-Z) because the kernel is not selinux-enabled.\na\n= 0\n"},
  });
}

// Only the beginnings are compared, so the rest of both texts can change freely.
TEST(Install, TellsAboutItself) {
  const WorkFolder run;
  EXPECT_THAT(run("install --version"), StartsWith("install (tillbox) 5.97\n"));
  EXPECT_THAT(run("install --help"),
              StartsWith("Usage: install [OPTION]... [-T] SOURCE DEST\n"
                         "  or:  install [OPTION]... SOURCE... DIRECTORY\n"
                         "  or:  install [OPTION]... -t DIRECTORY SOURCE...\n"
                         "  or:  install [OPTION]... -d DIRECTORY...\n"));
}
