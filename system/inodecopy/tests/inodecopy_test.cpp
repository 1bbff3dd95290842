#include <gmock/gmock.h>

#include <algorithm>
#include <map>

#include "support/command.h"
#include "support/scratch_folder.h"
#include "system/inodecopy/filesystem.h"

using testing::HasSubstr;

namespace {

/// An image with the files of a folder, and their inode numbers.
class Image {
 public:
  explicit Image(const std::string& options) {
    house::Run("cd " + scratch_.path() + R"(; mkdir files; cd files
      seq 100000 | head -c 5000 >small
      seq 1000000 | head -c 1200000 >large
      head -c 1024 large >sparse; head -c 1500 large | dd of=sparse bs=1024 seek=66000 2>/dev/null
      ln -s /somewhere/else link; ln -s $(printf '%080d' 7) longlink)");
    const auto made = house::Run("cd " + scratch_.path() + "; /sbin/mke2fs -q -d files " + options +
                                 " image 20M");
    EXPECT_EQ(made.status, 0) << made.output;
  }
  std::string path() const { return scratch_.path("image"); }
  std::string inode(const std::string& file) const {
    std::string number =
        house::Run("/sbin/debugfs -R 'stat " + file + "' " + path() + " 2>/dev/null").output;
    number = number.substr(number.find_first_of("0123456789"));
    return number.substr(0, number.find(' '));
  }
  /// What the program writes, compared with these files.
  void Expect(const std::string& arguments, const std::string& files) const {
    const auto outcome = house::Run("cd " + scratch_.path("files") + "; inodecopy " + arguments +
                                    " >../copy; echo $?; cat " + files + " | cmp - ../copy");
    EXPECT_EQ(outcome.output, "0\n") << arguments;
  }
  const house::ScratchFolder& scratch() const { return scratch_; }

 private:
  const house::ScratchFolder scratch_;
};

}  // namespace

TEST(Inodecopy, WritesTheFilesWhole) {
  for (const char* options :
       {"-t ext2 -b 1024 -I 128", "-t ext2 -b 1024 -I 256", "-t ext2 -b 4096"}) {
    SCOPED_TRACE(options);
    const Image image(options);
    image.Expect(image.path() + " " + image.inode("small"), "small");
    image.Expect(image.path() + " " + image.inode("large") + " " + image.inode("small"),
                 "large small");
    image.Expect(image.path() + " " + image.inode("sparse"), "sparse");
    image.scratch().write("files/packed", image.scratch().read("files/large").substr(0, 1024) +
                                              image.scratch().read("files/large").substr(0, 1500));
    if (std::string(options).find("4096") == std::string::npos)
      image.Expect("-h " + image.path() + " " + image.inode("sparse"), "packed");
    EXPECT_EQ(house::Run("inodecopy " + image.path() + " " + image.inode("link")).output,
              "/somewhere/else");
    EXPECT_EQ(house::Run("inodecopy " + image.path() + " " + image.inode("longlink")).output,
              std::string(79, '0') + "7");
  }
}

TEST(Inodecopy, RefusesWhatItCannotRead) {
  const Image image("-t ext4 -b 1024 -O inline_data");
  house::Run("cd " + image.scratch().path() +
             "; echo 1 >tiny; /sbin/debugfs -wR 'write tiny tiny' image");
  const std::string path = image.path();
  const struct {
    std::string arguments, message;
  } cases[] = {
      {path, "usage: inodecopy [-f fstype]"},
      {path + " 1x", "usage: inodecopy"},
      {path + " 0", "inodecopy: invalid inode number: 0\n"},
      {path + " 4000000000", "inodecopy: invalid inode number: 4000000000\n"},
      {path + " " + image.inode("small"), " uses extents\n"},
      {path + " " + image.inode("tiny"), " holds its data itself\n"},
      {"-f minix " + path + " 2", "inodecopy: unknown filesystem type: minix\n"},
      {image.scratch().path("files/large") + " 2", "large: bad magic number in superblock\n"},
      {"/none 2", "inodecopy: ext2fs_open: open /none: No such file or directory\n"},
  };
  for (const auto& [arguments, message] : cases) {
    const auto outcome = house::Run("inodecopy " + arguments);
    EXPECT_EQ(outcome.status, 1) << arguments;
    EXPECT_THAT(outcome.output, HasSubstr(message)) << arguments;
  }
  const Image plain("-t ext2");
  const std::string large = plain.path() + " " + plain.inode("large");
  EXPECT_EQ(house::Run("inodecopy " + large + " >/dev/full").output,
            "inodecopy: write: No space left on device\n");
  EXPECT_THAT(house::Run("inodecopy -v " + large + " >/dev/null").output,
              HasSubstr("fs_copy_indir: level 1 block"));
}

TEST(Inodecopy, WalksThroughTheFileSystem) {
  const Image image("-t ext2 -b 1024");
  const auto files = ext2fs_open(image.path().c_str());
  std::map<uint32_t, uint64_t> sizes;
  files->walk_inodes(
      11, 5000, ALLOCATED | LINKED | USED,
      [&](uint32_t number, const GenericInode& inode, unsigned) { sizes[number] = inode.size; });
  EXPECT_EQ(sizes.size(), 6u);  // ours and lost+found
  EXPECT_EQ(sizes[std::stoi(image.inode("large"))], 1200000u);

  int allocated = 0, free = 0, metadata = 0;
  files->walk_blocks(1, 20479, ALLOCATED | UNALLOCATED,
                     [&](uint32_t, const BlockBuffer&, unsigned flags) {
                       allocated += (flags & ALLOCATED) != 0;
                       free += (flags & UNALLOCATED) != 0;
                       metadata += (flags & METADATA) != 0;
                     });
  const std::string told = house::Run("/sbin/dumpe2fs -h " + image.path() + " 2>&1").output;
  EXPECT_THAT(told, HasSubstr("Free blocks:              " + std::to_string(free) + "\n"));
  EXPECT_EQ(allocated + free, 20479);
  EXPECT_GT(metadata, 600);
}
