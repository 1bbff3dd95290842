// The ext2 file system.

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>

#include "system/inodecopy/filesystem.h"
#include "system/inodecopy/report.h"

namespace {

constexpr uint32_t ROOT_INODE = 2, MAGIC = 0xEF53;
constexpr uint32_t SPARSE_SUPERBLOCKS = 1, GROUPS_APART = 0x10, LARGE_DESCRIPTORS = 0x80;
constexpr uint32_t USES_EXTENTS = 0x80000, HOLDS_DATA = 0x10000000;
constexpr uint32_t NO_GROUP = UINT32_MAX;

/// Little-endian.
template <typename Number>
Number Field(const char* record, size_t offset) {
  Number number;
  std::memcpy(&number, record + offset, sizeof number);
  return number;
}
uint16_t Field16(const char* record, size_t offset) { return Field<uint16_t>(record, offset); }
uint32_t Field32(const char* record, size_t offset) { return Field<uint32_t>(record, offset); }

struct GroupDescriptor {
  uint32_t block_bitmap, inode_bitmap, inode_table;
  uint16_t free_blocks, free_inodes;
};

class Ext2 : public FileSystem {
 public:
  explicit Ext2(const char* device) : device_(open(device, O_RDONLY | O_CLOEXEC)) {
    if (device_ < 0) error("%s: open %s: %m", "ext2fs_open", device);
    std::array<char, 1024> superblock;
    if (!Read(superblock.data(), superblock.size(), 1024)) error("%s: read superblock: %m", device);
    const char* const fields = superblock.data();
    if (Field16(fields, 56) != MAGIC) error("%s: bad magic number in superblock", device);

    inode_count_ = Field32(fields, 0);
    block_count_ = Field32(fields, 4);
    first_data_block_ = Field32(fields, 20);
    const uint32_t log_block_size = Field32(fields, 24);
    blocks_per_group_ = Field32(fields, 32);
    inodes_per_group_ = Field32(fields, 40);
    const bool sized = Field32(fields, 76) > 0;
    if (sized) inode_size_ = Field16(fields, 88);
    const uint32_t features = sized ? Field32(fields, 96) : 0;
    if (features & LARGE_DESCRIPTORS) descriptor_size_ = Field16(fields, 254);
    if (log_block_size > 6 || first_data_block_ > block_count_)
      error("%s: damaged superblock", device);
    block_size_ = 1024u << log_block_size;
    // A group's bitmaps are one block each.
    const uint32_t most = 8 * block_size_;
    if (blocks_per_group_ == 0 || blocks_per_group_ > most || inodes_per_group_ == 0 ||
        inodes_per_group_ > most || inode_size_ < 128 || inode_size_ > block_size_ ||
        descriptor_size_ < 32 || descriptor_size_ > block_size_)
      error("%s: damaged superblock", device);
    if (features & GROUPS_APART) error("%s: groups in an unknown order", device);
    group_count_ =
        (uint64_t{block_count_} + blocks_per_group_ - first_data_block_ - 1) / blocks_per_group_;

    if (Field32(fields, 100) & SPARSE_SUPERBLOCKS) detail("File system has sparse super blocks\n");
    detail("First data block is %u\n", first_data_block_);
    detail("inodes %u root ino %u blocks %u blocks/group %u\n", inode_count_, ROOT_INODE,
           block_count_, blocks_per_group_);
  }
  ~Ext2() override { close(device_); }
  Ext2(const Ext2&) = delete;
  Ext2& operator=(const Ext2&) = delete;

  size_t block_size() const override { return block_size_; }

  GenericInode lookup(uint32_t number) override {
    if (number < 1 || number > inode_count_) error("invalid inode number: %u", number);
    const uint32_t group = (number - 1) / inodes_per_group_;
    const uint32_t index = (number - 1) % inodes_per_group_;
    const uint64_t table = uint64_t{ReadGroup(group).inode_table} * block_size_;
    std::array<char, 128> raw;
    ReadRandom(raw.data(), raw.size(), table + uint64_t{index} * inode_size_, "inode block");

    GenericInode inode;
    const char* const fields = raw.data();
    inode.mode = Field16(fields, 0);
    inode.owner = Field16(fields, 2);
    inode.size = Field32(fields, 4);
    inode.accessed = Field32(fields, 8);
    inode.changed = Field32(fields, 12);
    inode.modified = Field32(fields, 16);
    inode.deleted = Field32(fields, 20);
    inode.group = Field16(fields, 24);
    inode.links = Field16(fields, 26);
    const bool is_file = (inode.mode & 0170000) == 0100000;
    if (is_file) inode.size |= uint64_t{Field32(fields, 108)} << 32;
    for (size_t i = 0; i < 12; ++i) inode.direct.push_back(Field32(fields, 40 + 4 * i));
    for (size_t i = 0; i < 3; ++i) inode.indirect.push_back(Field32(fields, 88 + 4 * i));
    const uint32_t flags = Field32(fields, 32);
    inode.obstacle = flags & HOLDS_DATA     ? "holds its data itself"
                     : flags & USES_EXTENTS ? "uses extents"
                                            : nullptr;
    detail("%u m/l/s=%o/%d/%lu u/g=%u/%u macd=%u/%u/%u/%u\n", number, inode.mode, inode.links,
           inode.size, inode.owner, inode.group, inode.modified, inode.accessed, inode.changed,
           inode.deleted);
    return inode;
  }

  void walk_inodes(uint32_t first, uint32_t last, unsigned wanted,
                   const InodeVisitor& visit) override {
    if (first < 1 || first > inode_count_)
      error("%s: invalid start inode number: %u", "ext2fs_inode_walk", first);
    if (last < first || last > inode_count_)
      error("%s: invalid last inode number: %u", "ext2fs_inode_walk", last);
    BlockBuffer bitmap = fs_buf_alloc(block_size_);
    uint32_t group = NO_GROUP;
    for (uint32_t number = first; number <= last; ++number) {
      if (const uint32_t own = (number - 1) / inodes_per_group_; own != group) {
        group = own;
        ReadBitmap(bitmap, ReadGroup(group).inode_bitmap, inodes_per_group_, "inode bitmap");
      }
      const unsigned allocated =
          IsSet(bitmap, (number - 1) % inodes_per_group_) ? ALLOCATED : UNALLOCATED;
      if (!(wanted & allocated)) continue;
      const GenericInode inode = lookup(number);
      const unsigned flags = allocated | (inode.links > 0 ? LINKED : UNLINKED) |
                             (inode.changed != 0 ? USED : NEVER_USED);
      if ((flags & wanted) == flags) visit(number, inode, flags);
    }
  }

  void walk_blocks(uint32_t first, uint32_t last, unsigned wanted,
                   const BlockVisitor& visit) override {
    if (first < 1 || first < first_data_block_ || first >= block_count_)
      error("%s: invalid start block number: %u", "ext2fs_block_walk", first);
    if (last < first || last >= block_count_)
      error("%s: invalid last block number: %u", "ext2fs_block_walk", last);
    BlockBuffer bitmap = fs_buf_alloc(block_size_), data = fs_buf_alloc(block_size_);
    GroupDescriptor descriptor = {};
    uint32_t group = NO_GROUP, base = 0, table_end = 0;
    for (uint32_t block = first; block <= last; ++block) {
      if (const uint32_t own = (block - first_data_block_) / blocks_per_group_; own != group) {
        group = own;
        base = first_data_block_ + group * blocks_per_group_;
        descriptor = ReadGroup(group);
        table_end =
            descriptor.inode_table + (inodes_per_group_ * inode_size_ - 1) / block_size_ + 1;
        ReadBitmap(bitmap, descriptor.block_bitmap, blocks_per_group_, "block bitmap");
        const auto offset = [&](uint32_t place) { return long{place} - long{base}; };
        detail("group %u dbase %u bmap %+ld imap %+ld inos %+ld..%ld\n", group, base,
               offset(descriptor.block_bitmap), offset(descriptor.inode_bitmap),
               offset(descriptor.inode_table), offset(table_end) - 1);
      }
      unsigned flags = IsSet(bitmap, block - base) ? ALLOCATED : UNALLOCATED;
      if (block <= descriptor.block_bitmap || block == descriptor.inode_bitmap ||
          (block >= descriptor.inode_table && block < table_end)) {
        if (flags == UNALLOCATED)
          warning("unallocated meta block %u!! dbase %u dmin %u", block, base, table_end);
        flags |= METADATA;
      }
      if (!(flags & wanted)) continue;
      fs_read_block(data, block_size_, block, "data block");
      visit(block, data, flags);
    }
  }

  void fs_read_block(BlockBuffer& buffer, size_t length, uint32_t block,
                     const char* what) override {
    if (length % SECTOR != 0)
      panic("%s: len %zu not multiple of %zu", "fs_read_block", length, SECTOR);
    if (length > buffer.data.size())
      panic("%s: len %zu > %zu", "fs_read_block", length, buffer.data.size());
    const uint64_t offset = uint64_t{block} * block_size_;
    detail("%s: read block %u offs %lu len %zu (%s)\n", "fs_read_block", block, offset, length,
           what);
    if (!Read(buffer.data.data(), length, offset)) error("read (%zu@%lu): %m", length, offset);
    buffer.used = length;
    buffer.block = block;
  }

 private:
  /// False, with errno set, when not all of it can be read.
  bool Read(char* bytes, size_t length, uint64_t offset) const {
    while (length > 0) {
      const ssize_t read = pread(device_, bytes, length, static_cast<off_t>(offset));
      if (read < 0 && errno == EINTR) continue;
      if (read == 0) errno = EIO;  // beyond the end
      if (read <= 0) return false;
      bytes += read;
      length -= read;
      offset += read;
    }
    return true;
  }

  void ReadRandom(char* bytes, size_t length, uint64_t offset, const char* what) const {
    detail("%s: read offs %lu len %zu (%s)\n", "fs_read_random", offset, length, what);
    if (!Read(bytes, length, offset)) error("read: %m");
  }

  GroupDescriptor ReadGroup(uint32_t group) {
    if (group == cached_group_) return cached_descriptor_;
    if (group >= group_count_) error("invalid group descriptor number: %u", group);
    std::array<char, 32> raw;
    const uint64_t table = block_size_ == 1024 ? 2048 : block_size_;
    ReadRandom(raw.data(), raw.size(), table + uint64_t{group} * descriptor_size_,
               "group descriptor");
    const char* const fields = raw.data();
    cached_descriptor_ = {Field32(fields, 0), Field32(fields, 4), Field32(fields, 8),
                          Field16(fields, 12), Field16(fields, 14)};
    cached_group_ = group;
    detail("\tgroup %u: %u/%u free blocks/inodes\n", group, cached_descriptor_.free_blocks,
           cached_descriptor_.free_inodes);
    return cached_descriptor_;
  }

  static bool IsSet(const BlockBuffer& bitmap, uint32_t index) {
    return bitmap.data[index / 8] >> index % 8 & 1;
  }

  void ReadBitmap(BlockBuffer& bitmap, uint32_t block, uint32_t count, const char* what) {
    fs_read_block(bitmap, block_size_, block, what);
    if (verbosity() < 2) return;
    for (uint32_t i = 0; i < count; ++i)
      detail("%c%s", IsSet(bitmap, i) ? '1' : '.', i % 10 == 9 ? "|" : "");
    detail("\n");
  }

  const int device_;
  uint32_t inode_count_, block_count_, first_data_block_;
  uint32_t blocks_per_group_, inodes_per_group_;
  uint32_t block_size_, inode_size_ = 128, descriptor_size_ = 32;
  uint64_t group_count_;
  uint32_t cached_group_ = NO_GROUP;
  GroupDescriptor cached_descriptor_ = {};
};

}  // namespace

BlockBuffer fs_buf_alloc(size_t size) {
  if (size % SECTOR != 0) error("%s: size %zu not multiple of %zu", "fs_buf_alloc", size, SECTOR);
  BlockBuffer buffer;
  buffer.data.resize(size);
  return buffer;
}

std::unique_ptr<FileSystem> ext2fs_open(const char* device) {
  return std::make_unique<Ext2>(device);
}
