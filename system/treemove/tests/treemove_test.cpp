#include <gmock/gmock.h>

#include "support/command.h"
#include "support/scratch_folder.h"

namespace {

/// What stands under a folder, with modes and sizes.
constexpr char LIST[] =
    "find %s -printf '%%P %%M %%s %%l\\n' | grep -v ' d.* ' | sort; "
    "find %s -type d -printf '%%P %%M\\n' | sort";

std::string List(const house::ScratchFolder& scratch, const std::string& folder) {
  char line[300];
  std::snprintf(line, sizeof line, LIST, folder.c_str(), folder.c_str());
  return house::Run("cd " + scratch.path() + "; " + line).output;
}

}  // namespace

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
}

TEST(Treemove, KeepsWhatCannotBeMoved) {
  const house::ScratchFolder scratch;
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
  EXPECT_EQ(run("treemove none to"), "255\n");

  // Nothing can be made there: not even an empty folder may go.
  run("touch to");
  run("treemove from to");
  EXPECT_EQ(run("find from | wc -l"), "5\n0\n");

  // Into a folder that exists; a file in the way of a folder stays, and so does the folder.
  run("rm to; mkdir to; touch to/sub");
  EXPECT_THAT(run("treemove from to"),
              testing::HasSubstr("Could not make directory to: File exists\n"));
  EXPECT_EQ(run("find from to | sort"),
            "from\nfrom/sub\nfrom/sub/deep\nfrom/sub/file\nto\nto/empty\nto/sub\n0\n");

  // A link in its place may be somebody else's, and lead anywhere.
  run("rm to/sub; mkdir elsewhere; ln -s ../elsewhere to/sub");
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
  if (!house::MayMount()) GTEST_SKIP() << "the last case needs the right to mount";
  // A full disk.
  EXPECT_EQ(run("mkdir from; head -c 1M /dev/zero >from/take; treemove from disk/new 2>/dev/null; "
                "echo $?;"
                "stat -c %s from/take; find disk/new"),
            "1\n1048576\ndisk/new\n");
  run("umount disk");
}

TEST(Treemove, GoesOnAfterItWasKilled) {
  if (!house::MayMount()) GTEST_SKIP() << "needs the right to mount";
  const house::ScratchFolder scratch;
  const auto run = [&](const std::string& line) {
    return house::Run("cd " + scratch.path() + "; " + line).output;
  };
  run("mkdir disk; mount -t tmpfs t disk; cp /bin/mv mv");
  // Killed while the file is copied, and before it has its name.
  for (const std::string mv : {"head -c 9 \"$3\" >\"$4\"", "./mv \"$@\""}) {
    SCOPED_TRACE(mv);
    run("mkdir -p from/closed disk/to/own; echo the whole take >from/closed/take; mkdir from/own; "
        "chmod 550 from/closed from/own; chmod 711 disk/to/own");
    scratch.write("killer", "#!/bin/sh\n" + mv + "\nkill -9 $PPID\n");
    run("chmod +x killer; mount --bind killer /bin/mv; treemove from disk/to; umount -l /bin/mv");
    EXPECT_EQ(run("cat disk/to/closed/take"),
              "cat: disk/to/closed/take: No such file or directory\n");
    run("treemove from disk/to");
    EXPECT_EQ(
        run("cat disk/to/closed/take; find disk/to -printf '%m %f\\n' | sort; ls; rm -r disk/to"),
        "the whole take\n550 closed\n644 take\n711 own\n755 to\ndisk\nkiller\nmv\n");
  }
  // A new take may have the name by then.
  EXPECT_THAT(run("mkdir from; echo first >from/take; mount --bind killer /bin/mv\n"
                  "treemove from disk/to; umount -l /bin/mv; echo second >from/take\n"
                  "treemove from disk/to; cat disk/to/take from/take"),
              testing::EndsWith("Directory not empty\nfirst\nsecond\n"));
  run("umount disk");
}

TEST(Treemove, LosesNothingToAPowerCut) {
  const house::ScratchFolder scratch;
  const auto run = [&](const std::string& line) {
    return house::Run("cd " + scratch.path() + "; " + line);
  };
  if (run("truncate -s 20M disk; /sbin/mke2fs -qt ext4 disk; mkdir m; mount disk m").status != 0)
    GTEST_SKIP() << "needs a loop device";
  // The file system ends with its journal written, and nothing else.
  const auto outcome = run(R"(mkdir from; echo the take >from/take; treemove from m/to
    python3 -c 'import fcntl, os; fcntl.ioctl(os.open("m", 0), 0x8004587d, b"\1\0\0\0")'
    umount m; mount disk m; cat m/to/take; umount m)");
  EXPECT_EQ(outcome.output, "the take\n");
}
