// The three programs on a loop device, as a user would call them.

#include <fcntl.h>
#include <gmock/gmock.h>

#include <algorithm>
#include <climits>
#include <cstdio>
#include <fstream>
#include <numeric>
#include <random>
#include <stdexcept>
#include <string>
#include <vector>

#include "support/command.h"
#include "support/scratch_folder.h"
#include "system/remap/relocation.h"

using testing::EndsWith;
using testing::StartsWith;

namespace {

/// Loses its power after so many writes.
class FailingFile : public File {
 public:
  FailingFile(const std::string& path, int writes)
      : File("opening", path.c_str(), O_RDWR), left(writes) {}
  void write(uint64_t offset, std::span<const std::byte> bytes) override {
    if (left-- == 0) throw std::runtime_error("power cut");
    File::write(offset, bytes);
  }
  int left;
};

/// A loop device with a file system on it, mounted on "m".
class LoopDevice {
 public:
  explicit LoopDevice(const std::string& mke2fs_options, const std::string& size = "20001K") {
    Expect("truncate -s " + size + " disk; /sbin/mke2fs -q " + mke2fs_options + R"( disk; mkdir m
      /sbin/losetup -f --show disk >loop; mount $(cat loop) m)");
  }
  ~LoopDevice() { Run("umount m; /sbin/losetup -d $loop"); }

  house::Outcome Run(const std::string& line) const {
    return house::Run("cd " + scratch_.path() + "; loop=$(cat loop 2>/dev/null); " + line);
  }
  void Expect(const std::string& line, const std::string& output = "") const {
    const auto outcome = Run(line);
    EXPECT_EQ(outcome.output, output) << line;
    EXPECT_EQ(outcome.status, 0) << line;
  }

  std::string path(const std::string& name) const { return scratch_.path(name); }

  /// Copies the image block by block in any order, so that it lies all over the device.
  void Scatter() const {
    constexpr size_t BLOCK = 1024;
    std::mt19937 random(1);
    std::string image = scratch_.read("image");
    // What the file system in the image doesn't use gets many small holes.
    for (size_t at = 17 << 20; at + BLOCK <= image.size(); at += BLOCK)
      if (random() % 3) image.replace(at, BLOCK, BLOCK, 'x');
    scratch_.write("image", image);

    std::vector<size_t> blocks(image.size() / BLOCK);
    std::iota(blocks.begin(), blocks.end(), 0);
    std::shuffle(blocks.begin(), blocks.end(), random);
    std::fstream file(scratch_.path("m/image"), std::ios::binary | std::ios::in | std::ios::out);
    for (const size_t block : blocks) {
      const std::string bytes = image.substr(block * BLOCK, BLOCK);
      if (bytes.find_first_not_of('\0') == bytes.npos) continue;
      file.seekp(block * BLOCK);
      file << bytes << std::flush;
    }
  }

 private:
  const house::ScratchFolder scratch_;
};

}  // namespace

TEST(Remap, TurnsADeviceIntoAnImage) {
  if (!house::IsRoot() || !house::MayMount()) GTEST_SKIP() << "needs root, who may mount";
  const struct {
    std::string options, image_size;
  } cases[] = {{"-t ext2 -b 1024", "20481024"},
               {"-t ext2 -b 4096", "20480000"},
               {"-t ext4 -b 1024", "20481024"}};
  for (const auto& [options, image_size] : cases) {
    SCOPED_TRACE(options);
    const LoopDevice device(options);
    device.Expect("Imagespan $loop m/image; stat -c '%s %a' m/image", image_size + " 600\n");
    device.Expect(R"(mkdir files; seq 1000000 >files/numbers; cp /bin/bash files
      cp m/image image; /sbin/mke2fs -q -t ext4 -d files image)");
    device.Scatter();
    device.Expect("Mapseed m/image m/index super; cmp image m/image");

    device.Expect("umount m; dd if=super of=$loop conv=notrunc status=none");
    const auto outcome = device.Run("Overlayer $loop");
    EXPECT_EQ(outcome.status, 0);
    EXPECT_THAT(outcome.output,
                StartsWith("Loading indexblocks... done.\nRelocating block group at 1..."));
    EXPECT_THAT(outcome.output, EndsWith("... done.\nAnd now the block0...\n"));
    device.Expect("cmp -n $(stat -c %s image) image $loop");
    device.Expect("/sbin/e2fsck -fn $loop >report 2>&1 || cat report");
    device.Expect("/sbin/debugfs -R 'cat numbers' $loop 2>/dev/null | cmp - files/numbers");
  }
}

TEST(Remap, HidesAHalfDoneDeviceFromOtherSystems) {
  if (!house::IsRoot() || !house::MayMount()) GTEST_SKIP() << "needs root, who may mount";
  std::FILE* const nowhere = std::fopen("/dev/null", "w");
  for (const std::string options : {"-t ext2 -b 1024", "-t ext4 -b 4096"}) {
    SCOPED_TRACE(options);
    const LoopDevice device(options, "140M");  // so large that each has a spare superblock
    device.Expect(
        "Imagespan $loop m/image; mkdir files; cp /bin/bash files; /sbin/mke2fs -q " + options +
        " -d files m/image; sync m/image; cp m/image image; Mapseed m/image m/index super");
    device.Expect("umount m; dd if=super of=$loop conv=notrunc,fsync status=none; cp disk half");
    FailingFile whole(device.path("half"), INT_MAX);
    relocate(whole, nowhere);
    const int writes = INT_MAX - whole.left;

    // The last ones but one, before a spare superblock is in place.
    for (const int cut : {5, writes / 2, writes - 8}) {
      SCOPED_TRACE(cut);
      device.Expect("cp disk half");
      FailingFile half(device.path("half"), cut);
      EXPECT_THROW(relocate(half, nowhere), std::runtime_error);
      device.Expect(R"(PATH=$PATH:/sbin
        for tool in "blkid -p half" "e2fsck -fp half" "e2fsck -fy half" "mount half m"; do
          $tool >/dev/null 2>&1 && echo "$tool"; done; true)");
      half.left = INT_MAX;
      relocate(half, nowhere);
      device.Expect("cmp -n $(stat -c %s image) image half");
    }
  }
  std::fclose(nowhere);
}

TEST(Remap, RefusesWhatIsInUse) {
  if (!house::IsRoot() || !house::MayMount()) GTEST_SKIP() << "needs root, who may mount";
  const LoopDevice device("");
  device.Expect(
      "Imagespan $loop m/image; /sbin/mke2fs -q m/image; mkdir inner; mount m/image inner");
  EXPECT_EQ(device.Run("Imagespan $loop m/image").output, "Imagespan: 'm/image' isn't empty\n");
  const auto seeded = device.Run("Mapseed m/image m/index super");
  EXPECT_EQ(seeded.status, 1);
  EXPECT_THAT(seeded.output,
              testing::ContainsRegex("Mapseed: 'm/image' is in use by /dev/loop[0-9]+\n"));
  device.Expect("umount inner; test ! -e m/index");

  for (const std::string name : {"$loop", "disk"}) {
    const auto refused = device.Run("Overlayer " + name);
    EXPECT_EQ(refused.status, 1);
    EXPECT_THAT(refused.output,
                testing::ContainsRegex("opening '/dev/loop[0-9]+': Device or resource busy\n"));
  }
  device.Expect("umount m; /sbin/losetup -f --show $loop >outer; mount $(cat outer) m");
  EXPECT_THAT(device.Run("Overlayer $loop").output,
              testing::ContainsRegex("opening '/dev/loop[0-9]+': Device or resource busy\n"));
  device.Expect("umount m; /sbin/losetup -d $(cat outer)");
  EXPECT_EQ(device.Run("truncate -s 1M copy; flock copy Overlayer copy").output,
            "Overlayer: another program is at work on 'copy': Device or resource busy\n");
}

TEST(Remap, RefusesAnImageWhosePlacesAreUnknown) {
  if (!house::IsRoot()) GTEST_SKIP() << "needs root";
  const house::ScratchFolder scratch;
  const auto run = [&](const std::string& line) {
    return house::Run("cd " + scratch.path() + "; " + line);
  };
  if (run("truncate -s 320M disk; /sbin/mkfs.xfs -q disk; mkdir m; mount disk m").status != 0)
    GTEST_SKIP() << "needs XFS";
  // A copy shares the image's blocks.
  const auto outcome =
      run("truncate -s 1M m/image; seq 9999 >>m/image; cp --reflink=always m/image m/copy\n"
          "Mapseed m/image m/index super; ls super");
  EXPECT_THAT(outcome.output,
              StartsWith("Mapseed: the file system doesn't tell where the image's blocks are\n"));
  EXPECT_NE(outcome.status, 0);
  run("umount m");
}

TEST(Remap, SaysWhatIsWrong) {
  const house::ScratchFolder scratch;
  scratch.write("file", std::string(5000, 'x'));
  const struct {
    std::string line, output;
  } cases[] = {
      {"Imagespan file 2>/dev/null", "Usage: Imagespan DEVICE IMAGE\n"},
      {"Imagespan none new", "Imagespan: opening 'none': No such file or directory\n"},
      {"Imagespan file new", "Imagespan: opening 'file': Inappropriate ioctl for device\n"},
      {"Mapseed file new >/dev/null", "Usage: Mapseed IMAGE INDEX SUPERBLOCK\n"},
      {"Mapseed none new super", "Mapseed: opening 'none': No such file or directory\n"},
      // An image that has a block size: in many containers, files in /tmp have none.
      {"Mapseed /dev/null none/new super",
       "Mapseed: creating 'none/new': No such file or directory\n"},
      {"Mapseed file file super", "Mapseed: 'file' is the image\n"},
      {"Mapseed file new ./file", "Mapseed: './file' is the image\n"},
      {"Overlayer >/dev/null", "Usage: Overlayer DEVICE\n"},
      {"Overlayer none", "Overlayer: opening 'none': No such file or directory\n"},
      {"Overlayer file", "Overlayer: wrong superblock signature\n"},
  };
  for (const auto& [line, output] : cases) {
    const auto outcome = house::Run("cd " + scratch.path() + "; " + line);
    EXPECT_EQ(outcome.output, output) << line;
    EXPECT_EQ(outcome.status, 1) << line;
  }
  EXPECT_EQ(scratch.read("file"), std::string(5000, 'x'));
}
