// The work itself, on images in memory.

#include "system/blocksettle/settle.h"

#include <gmock/gmock.h>

#include <cerrno>
#include <functional>
#include <set>
#include <system_error>

#include "system/blocksettle/failure.h"
#include "system/blocksettle/tests/minix_image.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// A device in memory that can fail at given blocks, for the next few calls, or at a sync. A
// failing write leaves `content` as it was, whereas a lost sync takes it back to the state of the
// last good one.
class Disk : public Device {
 public:
  explicit Disk(std::string content) : content(std::move(content)) {}

  uint64_t size() const override { return content.size(); }
  void expect(uint64_t, uint64_t) override {}
  void read(uint64_t offset, std::span<std::byte> bytes) override {
    // The number sinks only while it is positive, so it ends at 0. Waiting for the first write
    // keeps these failures out of the planning, which writes nothing.
    if (writes > 0 && read_failures > 0 && read_failures--) Fail();
    Access(bad_to_read, reads, offset, bytes.size());
    std::memcpy(bytes.data(), &content[offset], bytes.size());
  }
  void write(uint64_t offset, std::span<const std::byte> bytes) override {
    if (failures > 0 && failures--) Fail();
    Access(bad_to_write, writes, offset, bytes.size());
    std::memcpy(&content[offset], bytes.data(), bytes.size());
  }
  void sync() override {
    if (is_sync_broken) Fail();
    // Counts the syncs down: with 1 the first succeeds and the second fails, leaving -1. A start
    // at -1 only sinks further and doesn't match.
    if (lost_at-- == 0) {
      content = synced_;
      Fail();
    }
    synced_ = content;
  }

  std::string content;
  std::set<int> bad_to_read, bad_to_write;  ///< blocks
  bool is_sync_broken = false;
  int failures = 0;       ///< of the next writes
  int read_failures = 0;  ///< of the next reads, once something was written
  int lost_at = -1;       ///< the sync that fails, and loses what was written since the one before
  int reads = 0, writes = 0;

 private:
  // Must be declared after `content`, from which it is initialised.
  std::string synced_ = content;

  static void Fail() { throw std::system_error(EIO, std::generic_category()); }
  void Access(const std::set<int>& bad, int& count, uint64_t offset, size_t size) {
    if (offset + size > content.size()) Fail();
    ++count;
    // Finds the first bad block at or after the start. An access to 3072 bytes at 2048 covers
    // blocks 2 to 4: a bad block 4 begins at 4096, before the end at 5120, so it fails; a bad
    // block 5 doesn't matter.
    const auto first = bad.lower_bound(offset / BLOCK_SIZE);
    if (first != bad.end() && *first * uint64_t{BLOCK_SIZE} < offset + size) Fail();
  }
};

class Recorder : public Display {
 public:
  void progress(const std::string& line) override { text += line + "\n"; }
  void warn(const std::string& line) override { progress(line); }
  void table(const std::string& title, const std::vector<std::string>& lines) override {
    progress(title);
    for (const std::string& line : lines) progress(line);
  }
  std::string text;
};

struct Result {
  int errors;  ///< -1: refused
  std::string text;
};

// Checks on the way that planning writes nothing and that a Failure comes only before the first
// write, so -1 also means an untouched disk. The disk's counter is not reset, hence a disk that
// was written to can't be used for another call.
Result Settle(Disk& disk, const Settings& settings = {}) {
  Recorder recorder;
  try {
    FileSystem files(disk);
    const Relocation plan = make_plan(files, settings, recorder);
    EXPECT_EQ(disk.writes, 0);
    const int errors = carry_out(plan, files, disk, settings, recorder);
    return {errors, recorder.text};
  } catch (const Failure& failure) {
    EXPECT_EQ(disk.writes, 0);
    return {-1, recorder.text + failure.detail + "\n" + failure.message};
  }
}

void ExpectSound(const std::string& image) {
  const house::ScratchFolder scratch;
  scratch.write("image", image);
  const auto outcome = house::Run("/sbin/fsck.minix -f " + scratch.path("image"));
  EXPECT_EQ(outcome.status, 0) << outcome.output;
  EXPECT_EQ(outcome.output, "Forcing filesystem check on " + scratch.path("image") + ".\n");
}

std::vector<int> DifferentBlocks(const std::string& a, const std::string& b) {
  std::vector<int> blocks;
  for (size_t at = 0; at < a.size(); at += BLOCK_SIZE) {
    if (a.compare(at, BLOCK_SIZE, b, at, BLOCK_SIZE) != 0) blocks.push_back(at / BLOCK_SIZE);
  }
  return blocks;
}

// The zone must belong to some inode, since nothing else ends the search. An indirect zone counts
// for the inode whose content it lists.
int OwnerOf(int zone, const std::string& content) {
  MinixImage image(content);
  int inode = 1;
  while (!std::ranges::count(image.Zones(inode), zone)) ++inode;
  return inode;
}

std::string StatisticsOf(const std::string& text) {
  return text.substr(text.find(" Relocation statistics "));
}

}  // namespace

// For each seed, the statistics of a read-only run must match those of the real one, contents must
// survive, files must lie in one piece, and a second run must find nothing to do.
TEST(Settle, RandomFileSystems) {
  for (unsigned seed = 0; seed < 25; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    const int blocks = 60 + random() % (random() % 4 ? 500 : 5000);
    const bool has_bad_blocks = random() % 2;
    std::string bad;
    // Twelve bad blocks, evenly spread from the end: with 1000 blocks the step is 26, which gives
    // 999, 973 and so on down to 713.
    for (int i = 0; i < 12; ++i) bad += std::to_string(blocks - 1 - i * (blocks / 40 + 1)) + "\n";
    MinixImage image(
        blocks, std::string(random() % 2 ? "-n 14" : "") + (has_bad_blocks ? " -l bad" : ""), bad);
    image.Fill(random, random() % 3 ? random() % 100 / 100.0 : 1);
    const auto contents = image.Contents();

    Settings settings;
    settings.shows_summary = true;
    settings.verbose = random() % 4;
    settings.pool_size = random() % 2 ? 20 : 20 + random() % 600;
    if (has_bad_blocks) settings.bad_inode = 2;
    settings.priorities = "";
    for (int i = 0; i < 20; ++i)
      *settings.priorities += (random() % 3 ? " " : " =") + std::to_string(random() % 50);

    Disk disk(image.bytes);
    settings.is_read_only = true;
    const std::string forecast = Settle(disk, settings).text;
    ASSERT_EQ(disk.writes, 0);
    settings.is_read_only = false;
    const Result result = Settle(disk, settings);
    ASSERT_EQ(result.errors, 0) << result.text;
    EXPECT_EQ(StatisticsOf(result.text), StatisticsOf(forecast));

    MinixImage settled(disk.content);
    ASSERT_TRUE(settled.Contents() == contents);
    ExpectSound(settled.bytes);
    std::set<int> fixed;
    if (has_bad_blocks) {
      for (const int zone : image.Zones(2)) fixed.insert(zone);
      // Entry 7 of the inode is only the list of the bad blocks after the seventh. It is an
      // ordinary zone and may move, while the bad blocks themselves must stay.
      fixed.erase(image.inode(2).zones[7]);
      EXPECT_TRUE(std::ranges::includes(settled.Zones(2), fixed));
    }
    for (int number = 1; number <= settled.super().inodes; ++number) {
      const std::vector<int> zones = settled.Zones(number);
      if (!settled.HasInode(number) || (has_bad_blocks && number == 2)) continue;
      // Zones() gives an indirect zone right before what it lists, so these have to be consecutive
      // too. Only bad blocks are stepped over: if 25 is bad, 26 follows 24.
      for (size_t i = 1; i < zones.size(); ++i) {
        int next = zones[i - 1] + 1;
        while (fixed.contains(next)) ++next;
        ASSERT_EQ(zones[i], next) << "inode " << number;
      }
    }

    // A settled image must be stable: the second run may neither read a buffer nor change a byte.
    Disk again(settled.bytes);
    EXPECT_THAT(Settle(again, settings).text, HasSubstr("     0 buffer  reads in   0 groups"));
    EXPECT_TRUE(again.content == settled.bytes);
  }
}

TEST(Settle, PrioritiesAndBadBlocks) {
  MinixImage image(1000, "-l bad", "900\n20\n17\n25\n");
  std::mt19937 random(1);
  image.Fill(random, 0.5);
  Settings settings;
  settings.bad_inode = 2;
  settings.verbose = 3;
  std::vector<int> files;  // some that have zones
  for (int number = 3; files.size() < 4; ++number) {
    if (!image.Zones(number).empty()) files.push_back(number);
  }
  // Replaces A, B and C by inode numbers, each at the first place where the letter follows a
  // space.
  const auto with_numbers = [&](std::string text) {
    // C has a lower number than B, so an order by number alone would fail the checks below.
    const std::pair<char, int> names[] = {{'A', files[0]}, {'B', files[3]}, {'C', files[2]}};
    for (const auto& [name, number] : names)
      text.replace(text.find(std::string(" ") + name) + 1, 1, std::to_string(number));
    return text;
  };
  // Several odd entries in one text: 0 and 999 are out of range, 351 is free, -300 is raised to
  // -100, and 1x brings the error that ends the expected listing.
  settings.priorities = with_numbers("=6 A\n=5 B 0 999\t351 =-300 C 1x 9");

  Disk disk(image.bytes);
  const Result result = Settle(disk, settings);
  EXPECT_EQ(result.errors, 0);
  const std::string listing =
      "Reading inode priorities...\n"
      "Priority 6:\n   A\n"
      "Priority 5:\n   B\n"
      "Warning: inode priority file: bad inode number 0.\n"
      "Warning: inode priority file: bad inode number 999.\n"
      "Warning: inode priority file: inode 351 not in use.\n"
      "Priority -100:\n   C\n"
      "Error in inode priorities file\n";
  EXPECT_THAT(result.text, HasSubstr(with_numbers(listing)));
  MinixImage settled(disk.content);
  EXPECT_TRUE(settled.Contents() == image.Contents());
  EXPECT_THAT(settled.Zones(2), ElementsAre(17, 20, 25, 900));

  // The root, A and B come first, C comes last.
  int next = settled.super().first_zone;
  // Here `next` runs through the zones without a gap, stepping over the bad blocks 17, 20 and 25.
  // The root leads although the priorities don't mention it.
  for (const int number : {1, files[0], files[3]}) {
    for (const int zone : settled.Zones(number)) {
      while (next == 17 || next == 20 || next == 25) ++next;
      EXPECT_EQ(zone, next++);
    }
  }
  // Behind C nothing may be in use up to the bad block 900, which shows that C is last.
  for (int zone = settled.Zones(files[2]).back() + 1; zone < 900; ++zone)
    EXPECT_FALSE(settled.HasZone(zone));
}

TEST(Settle, RefusesDamage) {
  MinixImage sound(400, "-l bad", "300\n");
  std::mt19937 random(1);
  sound.Fill(random, 0.7);
  // Asking for mode 0100644 passes over the file that Fill() sets aside for the remaining space,
  // which has 0100600.
  int large = 2;  // a file with an indirect block
  while (sound.inode(large).mode != 0100644 || sound.inode(large).zones[7] == 0) ++large;
  const int indirect = sound.inode(large).zones[7];
  // Some values lie just beyond a limit. A map of one block has 8192 bits, and bit 0 is taken, so
  // 8192 inodes don't fit. The last of 400 zones is 399, so 400 is refused. Cutting at 1500 bytes
  // leaves 476 of the super-block's 1024.
  const struct {
    const char* message;
    std::function<void(MinixImage&)> damage;
  } cases[] = {
      {"bad magic number in super-block", [](auto& image) { image.super().magic = 0x2468; }},
      {"Only 1k blocks/zones supported", [](auto& image) { image.super().log_zone_size = 1; }},
      {"bad s_imap_blocks field", [](auto& image) { image.super().s_imap_blocks = 0; }},
      {"bad s_imap_blocks field", [](auto& image) { image.super().s_imap_blocks = 9; }},
      {"bad s_imap_blocks field", [](auto& image) { image.super().inodes = 8192; }},
      {"bad s_zmap_blocks field", [](auto& image) { image.super().s_zmap_blocks = 0; }},
      {"bad s_zmap_blocks field", [](auto& image) { image.super().s_zmap_blocks = 65; }},
      {"bad s_zmap_blocks field", [](auto& image) { image.super().zones = 9000; }},
      {"bad first data zone", [](auto& image) { --image.super().first_zone; }},
      {"bad first data zone", [](auto& image) { image.super().first_zone = 401; }},
      {"larger than its device", [](auto& image) { image.bytes.resize(399 * BLOCK_SIZE); }},
      {"unable to read super-block", [](auto& image) { image.bytes.resize(1500); }},
      {"the root inode is not in use", [](auto& image) { image.FlipInode(1); }},
      {"Zone nr 3 < first_zone.\nInvalid zone number\nRun fsck",
       [&](auto& image) { image.inode(large).zones[0] = 3; }},
      {"Zone nr 400 > zones.\nInvalid zone number\nRun fsck",
       [&](auto& image) { image.entries(indirect)[500] = 400; }},
      {" is marked as free.\nInvalid zone number\nRun fsck",
       [&](auto& image) { image.FlipZone(indirect); }},
      {" is used twice.\nInvalid zone number\nRun fsck",
       [&](auto& image) { image.entries(indirect)[0] = image.inode(1).zones[0]; }},
      {"Zone nr 300 is used twice.", [&](auto& image) { image.inode(large).zones[3] = 300; }},
  };
  Settings settings;
  settings.bad_inode = 2;
  for (const auto& [message, damage] : cases) {
    MinixImage image = sound;
    damage(image);
    Disk disk(image.bytes);
    const Result result = Settle(disk, settings);
    EXPECT_EQ(result.errors, -1) << message;
    EXPECT_THAT(result.text, HasSubstr(message));
  }

  // Whatever else may be wrong, it never accesses what isn't there, and comes to an end.
  for (int i = 0; i < 1000; ++i) {
    // One to three bytes change in the super-block, the maps, the inode table or an indirect zone,
    // half of the time within the first 32 bytes of the block. Success and refusal are both fine;
    // the checks inside Settle() still apply.
    MinixImage image = sound;
    for (int faults = 1 + random() % 3; faults > 0; --faults) {
      const int blocks[] = {1, 2, 3, sound.InodeTable(), indirect};
      const size_t place =
          blocks[random() % 5] * BLOCK_SIZE + random() % (random() % 2 ? 32 : 1024);
      image.bytes[place] = random();
    }
    // Index 16 is the zero that ends the literal, so zero bytes occur too.
    settings.priorities = "";
    while (random() % 30) *settings.priorities += " \n=-0123456789x\xff"[random() % 17];
    Disk disk(image.bytes);
    Settle(disk, settings);
  }
}

TEST(Settle, KeepsWhatOnlyFsckCanBringBack) {
  MinixImage image(1000);
  std::mt19937 random(1);
  image.Fill(random, 0.7);
  MinixImage damaged = image;
  // Only the inode's own bit is cleared; its zones stay marked as used, without an owner. Once the
  // bit is set again, the inode must still lead to its old content.
  damaged.FlipInode(7);
  Disk disk(damaged.bytes);
  EXPECT_EQ(Settle(disk).errors, 0);
  MinixImage mended(disk.content);
  mended.FlipInode(7);
  EXPECT_TRUE(mended.Contents() == image.Contents());
  ExpectSound(mended.bytes);
}

TEST(Settle, GapBehindTheInodeTable) {
  MinixImage image(1000);
  // Raising first_zone by one leaves block 15 unused and shifts the meaning of the zone map: bit
  // 1, which marks the root's zone, now stands for 16. So the root's block is copied there and its
  // inode is changed to match.
  ++image.super().first_zone;
  image.bytes.replace(16 * BLOCK_SIZE, BLOCK_SIZE, image.bytes, 15 * BLOCK_SIZE, BLOCK_SIZE);
  image.inode(1).zones[0] = 16;
  std::mt19937 random(1);
  image.Fill(random, 0.7);
  Disk disk(image.bytes);
  const Result result = Settle(disk);
  EXPECT_EQ(result.errors, 0);
  EXPECT_THAT(result.text, HasSubstr("Warning: Firstzone != Norm_firstzone\n"));
  EXPECT_TRUE(MinixImage(disk.content).Contents() == image.Contents());
}

TEST(Settle, ReadAndWriteErrors) {
  MinixImage image(500);
  std::mt19937 random(1);
  image.Fill(random, 0.7);
  Disk whole(image.bytes);
  EXPECT_EQ(Settle(whole).errors, 0);
  const auto expect_message = [](const Result& result) {
    EXPECT_THAT(result.text, HasSubstr("WARNING - There were " + std::to_string(result.errors) +
                                       " read-write errors.\nRun fsck to check the filesystem.\n"));
  };

  int refused = 0, undone = 0, lost = 0;
  for (int block = 1; block < 500; ++block) {
    SCOPED_TRACE(block);
    Disk disk(image.bytes);
    disk.bad_to_write = {block};
    Result result = Settle(disk);
    if (result.errors > 0) expect_message(result);
    // Three outcomes are allowed: nothing was moved and the image is as before; the result equals
    // that of the run without faults; or just the bad block differs, with one error. The message
    // then names the inode that owns the block after the move.
    if (result.text.find("Nothing was moved.") != result.text.npos) {
      ASSERT_TRUE(disk.content == image.bytes);
      ++undone;
    } else if (!DifferentBlocks(disk.content, whole.content).empty()) {
      ASSERT_THAT(DifferentBlocks(disk.content, whole.content), ElementsAre(block));
      ASSERT_EQ(result.errors, 1);
      // Blocks before first_zone belong to no inode, so OwnerOf() would find none.
      if (block >= image.super().first_zone) {
        EXPECT_THAT(result.text,
                    HasSubstr(text_of("Write error: bad block %d in write_block, inode %d\n", block,
                                      OwnerOf(block, whole.content))));
      }
    }

    disk = Disk(image.bytes);
    disk.bad_to_read = {block};
    result = Settle(disk);
    if (result.errors < 0) {
      ASSERT_TRUE(disk.content == image.bytes);
      ++refused;
    } else if (!DifferentBlocks(disk.content, whole.content).empty()) {
      // The loss shows at the block's new place, so only the count is compared here. The message
      // names the old place, and the owner according to the image before the move.
      ASSERT_EQ(DifferentBlocks(disk.content, whole.content).size(), 1);
      ASSERT_EQ(result.errors, 1);
      EXPECT_THAT(result.text,
                  HasSubstr(text_of("Read error: bad block %d in read_block, inode %d\n", block,
                                    OwnerOf(block, image.bytes))));
      expect_message(result);
      ++lost;
    }
  }
  // Makes sure that the loop really met these outcomes often enough to test them.
  EXPECT_GT(refused, 5);
  EXPECT_GT(undone, 5);
  EXPECT_GT(lost, 10);

  // What fails once is tried again.
  for (int sync = 0; sync < 2; ++sync) {
    Disk disk(image.bytes);
    disk.failures = disk.read_failures = 2;
    // Loses the first sync, then in the next round the second. What was written since the sync
    // before has to be written again, or the result would differ from `whole`.
    disk.lost_at = sync;
    EXPECT_EQ(Settle(disk).errors, 0);
    EXPECT_LT(disk.lost_at, 0);
    EXPECT_EQ(disk.read_failures, 0);
    EXPECT_TRUE(disk.content == whole.content);
  }

  Disk disk(image.bytes);
  // In this mode the disk doesn't go back to an earlier state by itself, so an unchanged image
  // means that the program left no write behind.
  disk.is_sync_broken = true;
  expect_message(Settle(disk));
  EXPECT_TRUE(disk.content == image.bytes);
}
