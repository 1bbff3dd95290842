/*
 * Checks file access through a stream and through a memory map. The typed tests run the same steps
 * on both: open, seek, transfer, then compare position, state and content. Separate tests cover
 * where they differ, such as buffering, large files and standard output for the stream, and the
 * fixed size of the map. A short transfer at the end of a file is no error, so tests look at the
 * transfer size and the error state separately.
 */
#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <functional>

#include "base/vmr-fileio-mmap.h"
#include "base/vmr-fileio-stream.h"
#include "support/scratch_folder.h"

namespace {

// Cuts the text to what was really transferred, so a short read shows as a shorter string.
std::string Read(VMR_FILE_IO& file, int64_t bytes) {
  std::string text(bytes, '?');
  file.read_bytes(text.data(), bytes);
  text.resize(file.last_transfer_size());
  return text;
}

// file_ is declared after the folder and so is destroyed first, which ends its use of the file
// before the folder goes.
template <typename File>
class FileIo : public testing::Test {
 protected:
  house::ScratchFolder directory_;
  File file_;
};
using Files = testing::Types<VMR_FILE_IO_STREAM, VMR_FILE_IO_MMAP>;
TYPED_TEST_SUITE(FileIo, Files);

}  // namespace

// Asking for 100 bytes at 950 of 1000 gives the last 50. The file is then no longer ready, but has
// no error.
TYPED_TEST(FileIo, ReadsToTheEnd) {
  this->file_.open_path(this->directory_.write("f", std::string(950, 'a') + std::string(50, 'b')),
                        "rb");
  EXPECT_EQ(this->file_.mode(), "rb");
  EXPECT_EQ(this->file_.length(), 1000);
  this->file_.seek_to(950);
  EXPECT_TRUE(this->file_.is_ready());
  EXPECT_EQ(Read(this->file_, 100), std::string(50, 'b'));
  EXPECT_EQ(this->file_.position(), 1000);
  EXPECT_FALSE(this->file_.is_ready());
  EXPECT_FALSE(this->file_.has_error());
  EXPECT_EQ(Read(this->file_, 1), "");

  // From 1000 back to 949, the last 'a', so the read crosses into the 'b' part.
  this->file_.seek_relative(-51);
  EXPECT_EQ(Read(this->file_, 2), "ab");
  this->file_.seek_to(-5);
  EXPECT_EQ(this->file_.position(), 0);
  EXPECT_EQ(Read(this->file_, 1), "a");
}

// Content is compared after close(), when buffered bytes have reached the file.
TYPED_TEST(FileIo, WritesInPlace) {
  this->file_.open_path(this->directory_.write("f", "0123456789"), "r+b");
  this->file_.seek_to(4);
  this->file_.write_bytes("xy", 2);
  EXPECT_EQ(this->file_.last_transfer_size(), 2);
  EXPECT_EQ(this->file_.position(), 6);
  this->file_.close();
  EXPECT_EQ(this->file_.mode(), "");
  EXPECT_EQ(this->directory_.read("f"), "0123xy6789");
}

// A failed open shows in the empty mode, and later reads and seeks do nothing harmful.
TYPED_TEST(FileIo, AMissingFileIsNotReady) {
  this->file_.open_path(this->directory_.path("none"), "rb");
  EXPECT_EQ(this->file_.mode(), "");
  EXPECT_FALSE(this->file_.is_ready());
  EXPECT_EQ(Read(this->file_, 10), "");
  this->file_.seek_to(5);
  this->file_.seek_to_end();
  EXPECT_FALSE(this->file_.is_ready());
}

TEST(FileIoStream, LengthCountsWhatIsStillInTheBuffer) {
  house::ScratchFolder directory;
  VMR_FILE_IO_STREAM file;
  file.open_path(directory.path("f"), "wb");
  file.write_bytes("abc", 3);
  EXPECT_EQ(file.length(), 3);
  file.seek_to(0);
  file.seek_to_end();
  EXPECT_EQ(file.position(), 3);
}

// 3 << 30 is 3221225472, more than a signed 32-bit number holds. The skipped part is a hole, which
// takes no space on file systems that support it.
TEST(FileIoStream, GoesBeyondTwoGigabytes) {
  house::ScratchFolder directory;
  const int64_t position = int64_t{3} << 30;
  VMR_FILE_IO_STREAM file;
  file.open_path(directory.path("f"), "w+b");
  file.seek_to(position);
  file.write_bytes("x", 1);
  EXPECT_EQ(file.length(), position + 1);
  file.seek_relative(-1);
  EXPECT_EQ(file.position(), position);
  EXPECT_EQ(Read(file, 5), "x");
}

// /dev/full refuses bytes when they reach the device. One byte stays in the buffer, so the first
// write succeeds and the error waits for whatever empties it; 100,000 bytes overrun the buffer by
// themselves. Closing again must keep the first error's text.
TEST(FileIoStream, AFullDiskIsAnErrorWhateverFindsIt) {
  const std::function<void(VMR_FILE_IO&)> finders[] = {
      [](VMR_FILE_IO& file) { file.write_bytes(std::string(100'000, 'x').data(), 100'000); },
      [](VMR_FILE_IO& file) { file.flush(); },
      [](VMR_FILE_IO& file) { file.seek_to(0); },
      [](VMR_FILE_IO& file) { file.length(); },
      [](VMR_FILE_IO& file) { file.close(); },
  };
  for (const auto& find : finders) {
    VMR_FILE_IO_STREAM file;
    file.open_path("/dev/full", "wb");
    file.write_bytes("x", 1);
    EXPECT_FALSE(file.has_error());
    find(file);
    EXPECT_TRUE(file.has_error());
    EXPECT_FALSE(file.is_ready());
    file.close();
    EXPECT_EQ(file.error_text(), "No space left on device");
  }
}

// Seeking on standard output does nothing, and position and length stay 0. The file object's end
// must leave the stream open, or "def" would be lost.
TEST(FileIoStream, StandardStreamsStayOpenAndStill) {
  testing::internal::CaptureStdout();
  {
    VMR_FILE_IO_STREAM file;
    file.use_stdout();
    file.write_bytes("abc", 3);
    file.seek_to(100);
    EXPECT_EQ(file.position(), 0);
    EXPECT_EQ(file.length(), 0);
  }
  std::printf("def");
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "abcdef");
}

// A map has the size the file had at opening, so of four bytes at position 2 just two fit. Mode
// "wb" doesn't empty the file here: "01" survives. An empty file can't be mapped and counts as not
// opened.
TEST(FileIoMmap, NeverExtendsAFile) {
  house::ScratchFolder directory;
  VMR_FILE_IO_MMAP file;
  file.open_path(directory.write("f", "0123"), "wb");
  file.seek_to(2);
  file.write_bytes("abcd", 4);
  EXPECT_EQ(file.last_transfer_size(), 2);
  EXPECT_TRUE(file.is_at_end());
  file.close();
  EXPECT_EQ(directory.read("f"), "01ab");

  file.open_path(directory.write("empty", ""), "rb");
  EXPECT_EQ(file.mode(), "");
}

// Touching a mapped page past the file's new end raises SIGBUS, so a read has to stop at the
// present size. Ten pages were mapped and two remain: from page 1, three are asked for and one
// arrives.
TEST(FileIoMmap, EndsWhereAnotherProgramCutsTheFile) {
  house::ScratchFolder directory;
  const int page = getpagesize();
  const std::string path = directory.write("f", std::string(10 * page, 'x'));
  VMR_FILE_IO_MMAP file;
  file.open_path(path, "rb");
  std::filesystem::resize_file(path, 2 * page);
  file.seek_to(page);
  EXPECT_EQ(Read(file, 3 * page), std::string(page, 'x'));
  EXPECT_FALSE(file.is_ready());
  EXPECT_FALSE(file.has_error());
  file.seek_to(5 * page);
  EXPECT_EQ(Read(file, 1), "");
  // Having met the end doesn't spoil the map, and the part that remains can still be read.
  file.seek_to(0);
  EXPECT_EQ(Read(file, 1), "x");
}
