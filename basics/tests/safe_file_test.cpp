/*
 * Replaces real files in scratch folders and checks what is left there. Most tests also count the
 * folder's entries, so that a forgotten ".new" file would show. Some change the state of the whole
 * process, such as a limit, a signal's handler or the user, and put it back before they check the
 * result.
 */
#include "basics/safe_file.h"

#include <grp.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <iterator>

#include "support/process.h"
#include "support/scratch_folder.h"

namespace {

size_t CountFiles(const std::string& folder) {
  return std::distance(std::filesystem::directory_iterator(folder), {});
}

TEST(ReplaceFile, KeepsModeAndFollowsLinks) {
  house::ScratchFolder folder;
  const std::string file = folder.write("song", "old");
  chmod(file.c_str(), 0640);
  std::filesystem::create_symlink("song", folder.path("link"));
  // An error code counts as true when it holds an error, so false means success.
  EXPECT_FALSE(ReplaceFile(folder.path("link"), "new"));
  EXPECT_EQ(folder.read("song"), "new");
  struct stat status;
  ASSERT_EQ(lstat(file.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode, S_IFREG | 0640u);
  EXPECT_EQ(CountFiles(folder.path()), 2u);
}

// Else the others could no longer read what one of them has saved.
TEST(ReplaceFile, KeepsTheGroupThatSharesAFile) {
  constexpr gid_t kBand = 29, kNobody = 65534;
  house::ScratchFolder folder;
  const std::string file = folder.write("song", "old");
  if (chown(file.c_str(), 0, kBand) != 0) GTEST_SKIP() << "only root can play two users";
  chmod(file.c_str(), 0660);
  // The member makes the new file beside the old one, and so has to be able to write in the
  // folder.
  chmod(folder.path().c_str(), 0777);
  house::Process member([&] {
    // The groups come first: after setuid the process may no longer change them. The chain stops
    // at the first step that fails.
    return setgroups(1, &kBand) != 0 || setgid(kNobody) != 0 || setuid(kNobody) != 0 ||
           ReplaceFile(file, "new");
  });
  EXPECT_EQ(member.Wait(), 0);
  struct stat status;
  ASSERT_EQ(stat(file.c_str(), &status), 0);
  // The member can't give the file to root, so this rests on the second fchown, which sets the
  // group alone.
  EXPECT_EQ(status.st_gid, kBand);
  EXPECT_EQ(status.st_mode, S_IFREG | 0660u);
}

TEST(ReplaceFile, KeepsTheOldFileWhenTheDiskIsFull) {
  house::ScratchFolder folder;
  const std::string file = folder.write("song", "old");
  rlimit limit;
  getrlimit(RLIMIT_FSIZE, &limit);
  // The signal would end the program. When it is ignored, write fails with EFBIG instead.
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  const rlimit small = {4096, limit.rlim_max};
  setrlimit(RLIMIT_FSIZE, &small);
  // The first write gets 4096 of the 10000 bytes to the disk and the next one fails, so a
  // half-written file has to be removed.
  const std::error_code error = ReplaceFile(file, std::string(10000, 'x'));
  setrlimit(RLIMIT_FSIZE, &limit);
  std::signal(SIGXFSZ, handler);
  EXPECT_EQ(error, std::errc::file_too_large);
  EXPECT_EQ(folder.read("song"), "old");
  EXPECT_EQ(CountFiles(folder.path()), 1u);
  EXPECT_EQ(ReplaceFile(folder.path("no/such/song"), "x"), std::errc::no_such_file_or_directory);
}

TEST(ReplaceFile, RespectsWriteProtection) {
  house::ScratchFolder folder;
  const std::string file = folder.write("song", "old");
  chmod(file.c_str(), 0444);
  // Root may write it.
  constexpr uid_t kNobody = 65534;
  const bool is_root = getuid() == 0;
  if (is_root) {
    // The folder changes hands, too, so that only the file's own mode forbids the replacement.
    for (const std::string& path : {folder.path(), file})
      ASSERT_EQ(chown(path.c_str(), kNobody, kNobody), 0);
    // The real user has to change as well, since access() goes by it. The saved one stays root,
    // which allows the way back.
    ASSERT_EQ(setresuid(kNobody, kNobody, 0), 0);
  }
  const std::error_code error = ReplaceFile(file, "new");
  if (is_root && setresuid(0, 0, 0) != 0) FAIL();
  EXPECT_EQ(error, std::errc::permission_denied);
  EXPECT_EQ(folder.read("song"), "old");
  EXPECT_EQ(CountFiles(folder.path()), 1u);
}

TEST(ReplaceFile, TidiesUpBehindAKilledProgram) {
  house::ScratchFolder folder;
  // Nobody has it locked, so it is emptied and used again.
  folder.write("song.new0", "half a so");
  EXPECT_FALSE(ReplaceFile(folder.path("song"), "x"));
  EXPECT_EQ(folder.read("song"), "x");
  EXPECT_EQ(CountFiles(folder.path()), 1u);
}

TEST(FileReplacement, ChangesNothingWithoutCommit) {
  house::ScratchFolder folder;
  const std::string file = folder.write("song", "old");
  {
    // The first holds the lock on "song.new0", so the second moves on to "song.new1".
    FileReplacement first(file), second(file);
    first.Write("first");
    EXPECT_NE(first.path(), second.path());
    EXPECT_EQ(folder.read("song"), "old");
    second.Write("second");
    EXPECT_FALSE(second.Commit());
    first.Fail(std::make_error_code(std::errc::io_error));
    EXPECT_EQ(first.Commit(), std::errc::io_error);
  }
  EXPECT_EQ(folder.read("song"), "second");
  EXPECT_EQ(CountFiles(folder.path()), 1u);
}

TEST(FileReplacement, LeavesDevicesAndPipes) {
  house::ScratchFolder folder;
  const std::string pipe = folder.path("pipe");
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  FileReplacement file(pipe);
  file.Write("sound");
  EXPECT_EQ(file.Commit(), std::errc::operation_not_supported);
  EXPECT_TRUE(std::filesystem::is_fifo(pipe));
  EXPECT_EQ(CountFiles(folder.path()), 1u);
}

}  // namespace
