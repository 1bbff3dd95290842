/*
 * Runs treemove from shell scripts in scratch folders and compares what it prints, its exit code
 * and what then stands at the source and the destination. For moves to another disk, `OtherDisk`
 * mounts a tmpfs, and its shell function `met` lets strace put errors or signals into chosen
 * system calls. So a test can stop, kill or fail a run at a given flush. Cases that need root or
 * the right to mount are skipped without it.
 */
#include <gmock/gmock.h>

#include "support/command.h"
#include "support/scratch_folder.h"

namespace {

/// What stands under a folder, with modes and sizes.
constexpr char LIST[] =
    "find %s -printf '%%P %%M %%s %%l\\n' | grep -v ' d.* ' | sort; "
    "find %s -type d -printf '%%P %%M\\n' | sort";

// Paths are printed relative to the folder, so the same tree gives the same text under another
// name. Folders are listed apart and without their sizes, which depend on the file system.
std::string List(const house::ScratchFolder& scratch, const std::string& folder) {
  char line[300];
  std::snprintf(line, sizeof line, LIST, folder.c_str(), folder.c_str());
  return house::Run("cd " + scratch.path() + "; " + line).output;
}

}  // namespace

// The umask of 77 would take the rights of group and others from what is made. Equal lists show
// that modes such as 3777 and 555 don't suffer from it.
TEST(Treemove, MovesAWholeTree) {
  if (!house::IsRoot()) GTEST_SKIP() << "needs root";
  const house::ScratchFolder scratch;
  house::Run("cd " + scratch.path() + R"(
    mkdir -p from/sub/-deep from/closed from/shared
    echo 1 >from/-file; echo 22 >"from/sub/-deep/a b"; ln -s nowhere from/link
    touch from/closed/inside
    chmod 3777 from/shared; chmod 555 from/closed; chmod 700 from)");
  const std::string before = List(scratch, "from");
  const auto outcome =
      house::Run("cd " + scratch.path() + "; umask 77; treemove -v from/ to/; echo $?");
  EXPECT_EQ(List(scratch, "to"), before);
  EXPECT_THAT(outcome.output, testing::StartsWith("from\n"));
  EXPECT_THAT(outcome.output, testing::EndsWith("\nfrom\n0\n"));
  EXPECT_EQ(house::Run("ls " + scratch.path()).output, "to\n");
  // The walk to its end must not go on above a short name.
  EXPECT_EQ(house::Run("cd " + scratch.path() +
                       "; mkdir -p a/b; timeout 600 treemove a to/a; echo $?; ls")
                .output,
            "0\nto\n");
}

TEST(Treemove, KeepsWhatCannotBeMoved) {
  const house::ScratchFolder scratch;
  // The last line is the exit code of the last command in `line`, so after a `find` or `wc` it
  // says nothing about treemove.
  const auto run = [&](const std::string& line) {
    return house::Run("cd " + scratch.path() + "; " + line + "; echo $?").output;
  };
  run("mkdir -p from/empty from/sub/deep; touch from/sub/file");
  EXPECT_EQ(run("treemove from from/sub/new"), "Could not move from into itself\n1\n");
  EXPECT_EQ(run("treemove from from/"), "Could not move from into itself\n1\n");
  EXPECT_EQ(run("cd from; treemove . new"), "Could not move . into itself\n1\n");
  // The inner folder would get the outer one's place, with some of its files in it yet.
  EXPECT_EQ(run("mkdir -p a/b/b; treemove a/b a; find a"),
            "Could not move a/b into itself\na\na/b\na/b/b\n0\n");
  EXPECT_THAT(run("treemove from ''"), testing::StartsWith("Usage: "));
  EXPECT_EQ(run("treemove none to"), "Could not move none: No such file or directory\n255\n");

  // Nothing can be made there: not even an empty folder may go.
  run("touch to");
  run("treemove from to");
  // Still five: from, from/empty, from/sub, from/sub/deep and from/sub/file. The 0 is that of
  // `wc`.
  EXPECT_EQ(run("find from | wc -l"), "5\n0\n");

  // Into a folder that exists; a file in the way of a folder stays, and so does the folder.
  run("rm to; mkdir to; touch to/sub");
  EXPECT_THAT(run("treemove from to"),
              testing::HasSubstr("Could not make directory to: File exists\n"));
  EXPECT_EQ(run("find from to | sort"),
            "from\nfrom/sub\nfrom/sub/deep\nfrom/sub/file\nto\nto/empty\nto/sub\n0\n");

  // A link in its place may be somebody else's, and lead anywhere.
  run("rm to/sub; mkdir elsewhere; ln -s ../elsewhere to/sub");
  // `elsewhere` stays empty, so nothing went through the link. from/empty is missing because the
  // move above has taken it already.
  EXPECT_EQ(run("treemove from to 2>/dev/null; find from elsewhere | sort"),
            "elsewhere\nfrom\nfrom/sub\nfrom/sub/deep\nfrom/sub/file\n0\n");

  EXPECT_EQ(run("treemove a"),
            "Usage: treemove [-v] FROM TO\nTry 'treemove --help' for more information.\n1\n");
}

TEST(Treemove, KeepsWhatIsThereAlready) {
  const house::ScratchFolder scratch;
  const auto run = [&](const std::string& line) {
    return house::Run("cd " + scratch.path() + "; " + line).output;
  };
  run("mkdir disk; mount -t tmpfs -o size=100k t disk");
  // Once within a file system and once to another disk, where files must be copied: the answers
  // are the same.
  for (const std::string to : {"to", "disk/to"}) {
    SCOPED_TRACE(to);
    EXPECT_EQ(
        run("mkdir from " + to + "; echo new >from/take; echo other >from/more; echo old >" + to +
            "/take; treemove from " + to + "; echo $?; tail -n +1 from/* " + to + "/*; rm -r from"),
        "Could not make directory " + to + ": File exists\n" + "Could not move to " + to +
            "/take: File exists\n" +
            "Could not remove directory from: Directory not empty\n1\n"
            "==> from/take <==\nnew\n\n==> " +
            to + "/more <==\nother\n\n==> " + to + "/take <==\nold\n");
  }
  // One MiB can't fit into 100k. The source must keep its 1048576 bytes, and `find` must list the
  // new folder alone, with no part of a copy in it.
  if (!house::MayMount()) GTEST_SKIP() << "the last case needs the right to mount";
  // A full disk.
  EXPECT_THAT(run("mkdir from; head -c 1M /dev/zero >from/Übung; "
                  "treemove from disk/new; echo $?; "
                  "stat -c %s from/Übung; find disk/new"),
              testing::AllOf(testing::HasSubstr("/Übung': No space left on device\n"),
                             testing::EndsWith("\n1\n1048576\ndisk/new\n")));
  run("umount disk");
}

namespace {

/// Another disk, in the folder `disk`. "met CALL:WHAT" before a program says what happens to it at
/// that call of the system.
class OtherDisk {
 public:
  OtherDisk() { Run("mkdir disk; mount -t tmpfs t disk"); }
  // This body runs before `scratch_` is destroyed, so the disk is unmounted before the folder that
  // it is mounted in goes.
  ~OtherDisk() { Run("umount disk"); }

  // `met` gives its first word to strace and runs the rest: `met syncfs:signal=KILL:when=2
  // treemove from disk/to` kills treemove at its second `syncfs`. strace writes to `log` in the
  // scratch folder, which is why some listings below name it.
  std::string Run(const std::string& line) const {
    return house::Run("cd " + scratch_.path() + R"(
      met() { what=$1; shift; strace -f -o log -e inject=$what "$@"; }
      export ASAN_OPTIONS=detect_leaks=0  # which doesn't go together with strace
      )" + line)
        .output;
  }

 private:
  const house::ScratchFolder scratch_;
};

}  // namespace

TEST(Treemove, KeepsWhatBelongsToAFile) {
  if (!house::MayMount() || !house::IsRoot()) GTEST_SKIP() << "needs root";
  const OtherDisk other;
  // `chmod` comes after `chown`, which would clear the set-ID bits of `program` again.
  other.Run(
      R"(mkdir from; cd from; echo text >text; truncate -s 1M hole; ln -s nowhere link; mkfifo pipe; echo run >program
    chown -h 1:2 text link; chown 3 program; chmod 6751 program; chmod 400 text
    touch -hd '2001-02-03 04:05:06.789012345' *
    python3 -c 'import os, struct
os.setxattr("text", "trusted.note", b"my take")
os.setxattr("text", "system.posix_acl_access", struct.pack("<I" + 5 * "HHI", 2, 1, 4, 2**32 - 1,
    2, 6, 7, 4, 4, 2**32 - 1, 16, 6, 2**32 - 1, 32, 0, 2**32 - 1))')");
  // Folders are left out, as making files in them changes their times. The blocks of `hole` show
  // whether it is still a hole: written out, its 1M would take up space.
  const std::string list = R"(
    find . ! -type d -printf '%P %M %U %G %s %T@ %l\n' | sort; stat -c %b hole
    python3 -c 'import os; print(*sorted((name, os.getxattr("text", name)) for name in os.listxattr("text")))')";
  const std::string before = other.Run("cd from" + list);
  EXPECT_THAT(before, testing::HasSubstr("my take"));
  EXPECT_EQ(other.Run("treemove from disk/to; ls -A . disk; cd disk/to" + list),
            ".:\ndisk\n\ndisk:\nto\n" + before);
}

// There are 600 files, but fewer than ten flushes. Both folders have the same 300 contents, and
// 301 is the 300 files and `sub`. In the second part the files, their folders and `to` take 41 of
// the 50 inodes, which leaves few for anything that waits.
TEST(Treemove, LetsManyFilesShareAFlush) {
  if (!house::MayMount()) GTEST_SKIP() << "needs the right to mount";
  const OtherDisk other;
  EXPECT_EQ(other.Run(R"(
    mkdir -p from/sub; for i in $(seq 300); do echo $i >from/$i; echo $i >from/sub/$i; done
    strace -f --seccomp-bpf -o log -e trace=syncfs treemove from disk/to; echo $(($(grep -c syncfs log) < 10))
    cat disk/to/* disk/to/sub/* 2>/dev/null | sort -u | wc -l; ls -A disk/to | wc -l; ls)"),
            "1\n300\n301\ndisk\nlog\n");
  // But the folders that they wait in mustn't take up the last files that the disk can have.
  EXPECT_EQ(other.Run(R"(
    umount disk; mount -t tmpfs -o nr_inodes=50 t disk
    for i in $(seq 20); do mkdir -p from/$i; touch from/$i/take; done
    treemove from disk/to; echo $?; find disk -type f | wc -l)"),
            "0\n20\n");
}

TEST(Treemove, GoesOnAfterItWasKilled) {
  if (!house::MayMount()) GTEST_SKIP() << "needs the right to mount";
  const OtherDisk other;
  // Killed while the file is copied, and before it has its name.
  for (const std::string call : {"rename", "syncfs"}) {
    SCOPED_TRACE(call);
    other.Run(
        "mkdir -p from/closed disk/to/own; echo the first take >from/closed/take; mkdir from/own; "
        "chmod 550 from/closed from/own; chmod 711 disk/to/own; "
        "met " +
        call + ":signal=KILL treemove from disk/to");
    EXPECT_EQ(other.Run("cat disk/to/closed/take"),
              "cat: disk/to/closed/take: No such file or directory\n");
    // A new take may have the name by then.
    other.Run("echo the whole take >from/closed/take; treemove from disk/to");
    // The second run leaves no hidden folder of the first. `closed` gets its 550, while `own`,
    // which was there before, keeps its 711. Then `disk/to` goes, for the next turn.
    EXPECT_EQ(other.Run("cat disk/to/closed/take; find disk/to -printf '%m %f\\n' | sort; ls; "
                        "rm -r disk/to"),
              "the whole take\n550 closed\n644 take\n711 own\n755 to\ndisk\nlog\n");
  }
  // When it has its name, it isn't known from a file of the user.
  EXPECT_THAT(other.Run("mkdir from; echo the take >from/take\n"
                        "met syncfs:signal=KILL:when=2 treemove from disk/to\n"
                        "treemove from disk/to; cat from/take disk/to/take; ls -A disk/to"),
              testing::EndsWith("Could not move to disk/to/take: File exists\n"
                                "Could not remove directory from: Directory not empty\n"
                                "the take\nthe take\ntake\n"));
}

// 143 is 128 and the 15 of SIGTERM. At the second `utimensat` the copies have no names yet: they
// vanish, and the sources stay. At the first `syncfs` the files still get their names and leave
// `from`, whose folders remain. In the last part the shell ignores SIGTERM, which the programs
// that it starts inherit, so the move goes on to its end.
TEST(Treemove, ASignalLeavesNoPartOfACopy) {
  if (!house::MayMount()) GTEST_SKIP() << "needs the right to mount";
  const OtherDisk other;
  const std::string files = "mkdir -p from/sub; touch from/take from/sub/take; ",
                    end = "echo $?; find from disk 2>/dev/null | sort; rm -rf disk/to";
  // Both copies wait for the flush.
  EXPECT_THAT(other.Run(files + "met utimensat:signal=TERM:when=2 treemove from disk/to; " + end),
              testing::EndsWith("143\ndisk\ndisk/to\ndisk/to/sub\nfrom\nfrom/sub\nfrom/sub/take\n"
                                "from/take\n"));
  // Both are about to get their names.
  EXPECT_THAT(other.Run("met syncfs:signal=TERM:when=1 treemove from disk/to; " + end),
              testing::EndsWith("143\ndisk\ndisk/to\ndisk/to/sub\ndisk/to/sub/take\ndisk/to/take\n"
                                "from\nfrom/sub\n"));
  // As `nohup` has it.
  EXPECT_EQ(
      other.Run(files + "(trap '' TERM; met utimensat:signal=TERM treemove from disk/to); " + end),
      "0\ndisk\ndisk/to\ndisk/to/sub\n"
      "disk/to/sub/take\ndisk/to/take\n");
}

// In the first part, descriptor 5 of the shell is open for writing while treemove runs. The others
// stop treemove at a flush, wait until `log` tells of it, append to the file, and send SIGCONT to
// the process whose number begins the log. An old log must go first, or else the loop would find
// the earlier stop.
TEST(Treemove, KeepsWhatIsBeingWritten) {
  if (!house::MayMount()) GTEST_SKIP() << "needs the right to mount";
  const OtherDisk other;
  const std::string end = "; cat from/take; find disk; rmdir disk/to";
  const auto stays = testing::StartsWith("Could not move from/take: somebody writes to it\n");
  EXPECT_THAT(
      other.Run("mkdir from; exec 5>from/take; echo begin >from/take; treemove from disk/to" + end),
      testing::AllOf(stays, testing::EndsWith("\nbegin\ndisk\ndisk/to\n")));
  // It grows when its copy is made.
  EXPECT_THAT(other.Run(R"(
    met syncfs:signal=STOP:when=1 treemove from disk/to &
    until grep -qs 'stopped by' log; do sleep 0.01; done
    echo end >>from/take; kill -CONT $(sed 's/ .*//;q' log); wait)" +
                        end),
              testing::AllOf(stays, testing::EndsWith("\nbegin\nend\ndisk\ndisk/to\n")));
  // Somebody writes to both, when the copy has its name.
  EXPECT_THAT(other.Run(R"(
    rm log; met syncfs:signal=STOP:when=2 treemove from disk/to &
    until grep -qs 'stopped by' log; do sleep 0.01; done
    echo more >>from/take; echo other >>disk/to/take; kill -CONT $(sed 's/ .*//;q' log); wait
    cat from/take disk/to/take)"),
              testing::AllOf(stays, testing::EndsWith("\nend\nmore\nbegin\nend\nother\n")));
}

// Root without the right to chown plays the disk without owners. The failure is reported, but the
// exit code is 0. Mode 6550 arrives as 550: with another owner, the set-ID bits would lend the
// wrong one's rights.
TEST(Treemove, MovesToADiskWithoutOwners) {
  if (!house::MayMount() || !house::IsRoot()) GTEST_SKIP() << "needs root";
  const OtherDisk other;
  EXPECT_THAT(
      other.Run(
          "mkdir from; echo the take >from/take; touch -d 2001-01-01 from/take\n"
          "ln -s nowhere from/link; chgrp -hR 1 from; chmod 6550 from/take\n"
          "setpriv --bounding-set=-chown,-dac_override treemove from disk/to; echo $?\n"
          "find disk/to/take -printf '%m %TY\n'; cat disk/to/take; readlink disk/to/link; ls"),
      testing::AllOf(testing::HasSubstr("Could not set owner of disk/to/take: "),
                     testing::EndsWith("\n0\n550 2001\nthe take\nnowhere\ndisk\n")));
}

TEST(Treemove, NamesNothingThatTheDiskMayLose) {
  if (!house::MayMount()) GTEST_SKIP() << "needs the right to mount";
  const OtherDisk other;
  other.Run("mkdir -p from/sub; touch from/take from/sub/take");
  // The second flush is that of the names.
  for (const std::string flush : {"1", "2"}) {
    // Whichever flush fails, the sources are complete and the copies gone. At the second one the
    // copies have their names already, so these are taken back. The sources then serve the next
    // turn.
    EXPECT_THAT(other.Run("met syncfs:error=EIO:when=" + flush +
                          " treemove from disk/to; echo $?; find from disk | sort; rm -r disk/to"),
                testing::EndsWith("\n1\ndisk\ndisk/to\ndisk/to/sub\nfrom\nfrom/sub\nfrom/sub/take\n"
                                  "from/take\n"))
        << flush;
  }
}

TEST(Treemove, KeepsWhatADiskDoesNotTake) {
  const house::ScratchFolder scratch;
  const auto run = [&](const std::string& line) {
    return house::Run("cd " + scratch.path() + "; " + line);
  };
  // It is smaller than it says, and only the flush shows that.
  if (run("mkdir small m; mount -t tmpfs -o size=3M t small; truncate -s 60M small/disk; "
          "/sbin/mke2fs -qt ext4 -O ^has_journal small/disk; "
          "mount small/disk m || { umount small; false; }")
          .status != 0)
    GTEST_SKIP() << "needs a loop device";
  // 16M fits into the 60M that the file system believes it has, but not into the 3M behind it. `m`
  // is unmounted before `small`, where its file is.
  EXPECT_THAT(run("mkdir from; head -c 16M /dev/zero | tr '\\0' x >from/take\n"
                  "treemove from m/to; echo $?; stat -c %s from/take; ls -A m/to; umount m small")
                  .output,
              testing::EndsWith("\n1\n16777216\n"));
}

TEST(Treemove, LosesNothingToAPowerCut) {
  const house::ScratchFolder scratch;
  const auto run = [&](const std::string& line) {
    return house::Run("cd " + scratch.path() + "; " + line);
  };
  if (run("truncate -s 20M disk; /sbin/mke2fs -qt ext4 disk; mkdir m; mount disk m").status != 0)
    GTEST_SKIP() << "needs a loop device";
  // The file system ends at once, with nothing more written.
  const auto outcome = run(R"(
    mkdir -p from old/empty; echo the take >from/take; treemove from m/to; treemove old m/old
    python3 -c 'import fcntl, os; fcntl.ioctl(os.open("m", 0), 0x8004587d, b"\2\0\0\0")'
    umount m; mount disk m; cat m/to/take; ls m/old; umount m)");
  // The empty folder must last as well, though `old` has no file whose flush could have taken it
  // along. Both moves are silent, or more lines would be here.
  EXPECT_EQ(outcome.output, "the take\nempty\n");
}
