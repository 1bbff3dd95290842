#include <gmock/gmock.h>

#include <cstdint>
#include <cstring>

#include "support/command.h"
#include "support/scratch_folder.h"

using testing::HasSubstr;
using testing::Not;

namespace {

/// A disk of 1 MB, written sector by sector.
class Image {
 public:
  Image() : content_(1 << 20, '\0') {}

  /// An entry of a DOS partition table, and the signature that makes it one.
  Image& Entry(int sector, int index, int type, uint32_t start, uint32_t size) {
    const size_t offset = sector * 512 + 446 + index * 16;
    content_[offset + 4] = static_cast<char>(type);
    Put(offset + 8, start);
    Put(offset + 12, size);
    content_[sector * 512 + 510] = '\x55';
    content_[sector * 512 + 511] = '\xAA';
    return *this;
  }
  Image& Put(size_t offset, uint32_t value) {
    std::memcpy(&content_[offset], &value, sizeof value);
    return *this;
  }
  const std::string& content() const { return content_; }

 private:
  std::string content_;
};

constexpr char SIGNATURE[] = "head -c 510 /dev/zero; printf '\\125\\252'";

/// A machine with one disk and these further lines of shell text that set it up. The disk's name
/// and the kernel's numbers of its partitions come as in /proc/partitions.
std::string RunOn(const Image& image, const std::string& disk, const std::string& partitions,
                  const std::string& setup, const std::string& arguments) {
  const house::ScratchFolder scratch;
  scratch.write("image", image.content());
  scratch.write("partitions", partitions);
  const std::string script = scratch.write("script", R"(
    set -e
    cd "$1"; disk=$2
    loop=$(losetup -f --show image)
    exec 5<$loop; losetup -d $loop  # gone with the last one who has it open
    mkdir dev real proc proc/ide proc/ide/$disk
    mknod dev/$disk b $(stat -c '0x%t 0x%T' $loop)
    cp -a /dev/null /dev/full /dev/zero dev
    mount --rbind /proc real; ln -s "$1/real/self" proc/self
    echo disk >proc/ide/$disk/media
    mv partitions proc
    printf 'proc /proc proc rw 0 0\n/dev/root / ext4 rw 0 0\n' >proc/mounts
    echo 'Filename Type Size' >proc/swaps
    signed() { for name; do { )" + std::string(SIGNATURE) +
                                                         R"(; } >dev/$name; done; }
    )" + setup + R"(
    mount --bind dev /dev; mount --bind proc /proc
    export ASAN_OPTIONS=detect_leaks=0  # the leak check needs the real /proc
    eval "Bootscribe $3" && cat lilo.conf.template && stat -c %a lilo.conf.template)");
  return house::Run("unshare -m bash " + script + " " + scratch.path() + " " + disk + " '" +
                    arguments + "'; echo status $?")
      .output;
}

}  // namespace

TEST(Bootscribe, WritesAMenuOfAllSystems) {
  if (!house::IsRoot() || !house::MayMount()) GTEST_SKIP() << "needs root, who may mount";
  // Two primary partitions, and an extended one whose chain leads back to its beginning.
  Image image;
  image.Entry(0, 0, 0x06, 63, 100).Entry(0, 1, 0x83, 200, 100).Entry(0, 2, 0x05, 1000, 500);
  image.Entry(1000, 0, 0x07, 1, 90).Entry(1000, 1, 0x05, 100, 100);
  image.Entry(1100, 0, 0x0B, 1, 90).Entry(1100, 1, 0x05, 0, 100);
  const std::string output =
      RunOn(image, "hdc",
            "major minor  #blocks  name\n\n  22 0 512 hdc\n  22 1 50 hdc1\n  22 2 50 hdc2\n"
            "  22 3 1 hdc3\n  22 5 45 hdc5\n  22 6 45 hdc6\n",
            "signed hdc1 hdc2 hdc3 hdc5; touch dev/hdc6",
            "/dev/hdc /dev/hdc2 \"quiet mem=64M\" /vmlinuz initrd=/initrd >lilo.conf.template");
  EXPECT_THAT(output, HasSubstr("part: /dev/hdc1, typ: 6\npart: /dev/hdc5, typ: 7\n"));
  for (const char* part :
       {"\nlba32\n", "\ndisk=/dev/hdc\nbios=0x80\n", "\nboot=/dev/hdc\nroot=/dev/hdc2\n",
        "\nprompt\ntimeout=150\n", "\nappend=\"quiet mem=64M\"\n",
        "\nimage=/vmlinuz\n\tlabel=Linux\n\tinitrd=/initrd\n\tread-only\n",
        "\nother=/dev/hdc1\n  label=\"Win/DOS(hdc1)\"\n\nother=/dev/hdc5\n  "
        "label=\"WinNT(hdc5)\"\n",
        "\n640\nstatus 0\n"})
    EXPECT_THAT(output, HasSubstr(part));
  EXPECT_THAT(output, Not(HasSubstr("other=/dev/hdc2")));
}

TEST(Bootscribe, ReadsOtherKindsOfTables) {
  if (!house::IsRoot() || !house::MayMount()) GTEST_SKIP() << "needs root, who may mount";
  Image image;
  image.Entry(0, 0, 0xA5, 10, 100).Entry(0, 1, 0x82, 200, 100);
  image.Put(11 * 512, 0x82564557).Put(11 * 512 + 148, 50).Put(11 * 512 + 160, 7);
  image.Put(201 * 512 + 12, 0x600DDEEE).Put(201 * 512 + 16, 1).Put(201 * 512 + 72, 2);
  const std::string sda = "8 0 512 sda\n8 1 50 sda1\n8 2 50 sda2\n8 5 25 sda5\n8 6 25 sda6\n";
  const std::string arguments = "/dev/sda /dev/sda9 \"\" /vmlinuz >lilo.conf.template";
  std::string output = RunOn(image, "sda", sda, "signed sda5 sda6", arguments);
  EXPECT_THAT(output, HasSubstr("part: /dev/sda5, typ: 1112735751\n"
                                "part: /dev/sda6, typ: 1397686274\n"));
  EXPECT_THAT(output, HasSubstr("\n#disk=/dev/hde\n"));
  EXPECT_THAT(output, Not(HasSubstr("\nappend=")));

  // A label that claims more partitions than there is room for.
  Image osf;
  osf.Put(64, 0x82564557).Put(64 + 132, 0x82564557).Put(64 + 136, 0xFFFF0000);
  osf.Put(212, 50).Put(212 + 12, 8);
  output = RunOn(osf, "sda", sda, "signed sda1", arguments);
  EXPECT_THAT(output, HasSubstr("part: /dev/sda1, typ: 1330839560\n"));
}

TEST(Bootscribe, SaysWhatFails) {
  if (!house::IsRoot() || !house::MayMount()) GTEST_SKIP() << "needs root, who may mount";
  const std::string sda = "8 0 512 sda\n";
  EXPECT_EQ(RunOn({}, "sda", sda, "", "/dev/fd0 /dev/sda1 \"\" /vmlinuz"), "status 1\n");
  EXPECT_THAT(RunOn({}, "sda", sda, "", "/dev/sdb /dev/sda1 \"\" /vmlinuz"),
              HasSubstr("Invalid Boot Disk\nThere is no block device '/dev/sdb'.  You need"));
  EXPECT_THAT(RunOn({}, "sda", sda, "", "/dev/sda /dev/sda1 \"\" /vmlinuz >/dev/full"),
              HasSubstr("No space left on device\nstatus 1\n"));
  EXPECT_THAT(house::Run("Bootscribe /dev/sda; echo $?").output,
              testing::AllOf(HasSubstr("Usage: bootscribe BootDeviceOrMBR"), HasSubstr("\n255\n")));
}
