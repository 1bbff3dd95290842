// Power cuts and damaged devices, on images in memory.

#include "system/remap/relocation.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <numeric>
#include <random>
#include <stdexcept>
#include <string>
#include <vector>

#include "system/remap/format.h"
#include "system/remap/tests/layout.h"

namespace {

constexpr size_t BSIZE = 512;

/// Keeps what was written, in order; a sync is an empty write.
class Disk : public Device {
 public:
  explicit Disk(std::string content) : content(std::move(content)) {}

  uint64_t size() const override { return content.size(); }
  void expect(uint64_t, uint64_t) override {}
  void read(uint64_t offset, std::span<std::byte> bytes) override {
    if (offset + bytes.size() > content.size()) throw std::runtime_error("read beyond the end");
    std::memcpy(bytes.data(), &content[offset], bytes.size());
  }
  void write(uint64_t offset, std::span<const std::byte> bytes) override {
    if (offset + bytes.size() > content.size()) throw std::runtime_error("write beyond the end");
    if (bytes.empty()) return;
    writes.push_back(
        {offset, std::string(reinterpret_cast<const char*>(bytes.data()), bytes.size())});
    std::memcpy(&content[offset], bytes.data(), bytes.size());
  }
  void sync() override { writes.push_back({0, ""}); }

  struct Write {
    uint64_t offset;
    std::string bytes;
  };
  std::string content;
  std::vector<Write> writes;
};

struct Layout {
  Layout(std::mt19937& random, int nblocks, double mapped)
      : device(nblocks * BSIZE + 100, '\0'), image(device) {
    MakeLayout(random, BSIZE, 1 + random() % 4, mapped, device, image);
  }
  std::string device, image;
};

std::string Relocate(Disk& disk) {
  static std::FILE* const nowhere = std::fopen("/dev/null", "w");
  try {
    relocate(disk, nowhere);
    return "";
  } catch (const std::runtime_error& error) {
    return error.what();
  }
}

Superblock ReadSuperblock(const std::string& device) {
  Superblock super;
  std::memcpy(&super, device.data(), sizeof super);
  if (super.magic != REMAP_MAGIC) std::memcpy(&super, &device[SUPERBLOCKS[0]], sizeof super);
  return super;
}

}  // namespace

TEST(Relocation, CompletesAfterAPowerCutAtAnyWrite) {
  int cuts = 0, refused = 0;
  for (unsigned seed = 0; seed < 20; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    const int nblocks = 20 + random() % 400;
    const Layout layout(random, nblocks, (random() % 100 + 1) / 100.0);
    Disk whole(layout.device);
    if (const std::string message = Relocate(whole); !message.empty()) {
      EXPECT_EQ(message, "cannot allocate temporary block");
      EXPECT_TRUE(whole.writes.empty());
      ++refused;
      continue;
    }
    ASSERT_TRUE(whole.content == layout.image);

    std::string written = layout.device, synced = written;
    int32_t last = 0;  // where the sector waits that is written last
    const auto expect_completion = [&](const std::string& device) {
      ++cuts;
      Disk rest(device);
      const std::string message = Relocate(rest);
      if (message == "wrong superblock signature") {  // only that is left to clear
        rest.content.replace(last * BSIZE, BSIZE, BSIZE, '\0');
      } else {
        ASSERT_EQ(message, "");
      }
      ASSERT_TRUE(rest.content == layout.image);
    };
    for (size_t i = 0, last_sync = 0; i < whole.writes.size(); ++i) {
      const auto& [offset, bytes] = whole.writes[i];
      if (const Superblock super = ReadSuperblock(written); super.magic == REMAP_MAGIC)
        last = super.kept[0] > 0 ? super.kept[0] : super.block0;
      if (bytes.empty()) {
        // Of what was not synced yet, the disk may have any sectors.
        std::string mixed = synced;
        for (size_t j = last_sync; j < i; ++j) {
          const auto& [start, data] = whole.writes[j];
          for (size_t at = 0, size; at < data.size(); at += size) {
            size = std::min(512 - (start + at) % 512, data.size() - at);
            if (random() % 2) mixed.replace(start + at, size, data, at, size);
          }
        }
        ASSERT_NO_FATAL_FAILURE(expect_completion(mixed)) << "sync " << i;
        synced = written;
        last_sync = i;
      } else {
        written.replace(offset, bytes.size(), bytes);
        ASSERT_NO_FATAL_FAILURE(expect_completion(written)) << "write " << i;
      }
    }
  }
  EXPECT_GT(cuts, 1000);
  EXPECT_GT(refused, 0);
}

TEST(Relocation, SurvivesDamage) {
  std::mt19937 random(1);
  for (int i = 0; i < 30; ++i) {
    const Layout layout(random, 300, 0.3);
    Disk whole(layout.device);
    ASSERT_EQ(Relocate(whole), "");
    for (int j = 0; j < 30; ++j) {
      std::string device = layout.device;
      const size_t cut = j < 10 ? 0 : random() % whole.writes.size();
      for (size_t k = 0; k < cut; ++k)
        device.replace(whole.writes[k].offset, whole.writes[k].bytes.size(), whole.writes[k].bytes);
      const Superblock super = ReadSuperblock(device);
      if (super.magic != REMAP_MAGIC) continue;

      const auto any = static_cast<int32_t>(random());
      const int32_t values[] = {0, -1, 1, 299, 300, 512, INT32_MAX, INT32_MIN, any & 255, any};
      std::vector<int32_t> blocks = {0, super.indexhead};
      for (const auto& log : super.logblocks) blocks.push_back(log[0]);
      const int32_t block = blocks[random() % blocks.size()];
      const size_t word = random() % (block == 0 ? sizeof super / 4 : random() % 2 ? 4 : BSIZE / 4);
      const int32_t value = values[random() % std::size(values)];
      std::memcpy(&device[block * BSIZE + word * 4], &value, 4);

      Disk damaged(device);
      const std::string message = Relocate(damaged);
      if (message.empty()) continue;
      EXPECT_THAT(message, testing::ContainsRegex("signature|damaged|beyond the image|allocate"));
      EXPECT_TRUE(damaged.writes.empty() || super.state != NO_LOG);
    }
  }
}
