// Reads file systems that aren't mounted, by the numbers of inodes and blocks.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

/// A file, whatever the file system.
struct GenericInode {
  uint16_t mode, links;
  uint64_t size;
  uint32_t owner, group;
  uint32_t modified, accessed, changed, deleted;
  std::vector<uint32_t> direct, indirect;  ///< addresses of blocks; 0 is a hole
  const char* obstacle;                    ///< what it does instead of listing blocks; or none
};

/// What an inode or a block is; of the walks, what they shall find.
enum WalkFlags : unsigned {
  ALLOCATED = 4,
  UNALLOCATED = 8,
  LINKED = 1,
  UNLINKED = 2,
  USED = 16,
  NEVER_USED = 32,
  METADATA = 64
};

/// Room for `fs_read_block`.
struct BlockBuffer {
  std::vector<char> data;
  size_t used = 0;
  int64_t block = -1;
};
constexpr size_t SECTOR = 512;

/// With that many bytes, a multiple of SECTOR.
BlockBuffer fs_buf_alloc(size_t size);

/// An error of the device, a damaged file system or a wrong number ends the program with a message.
class FileSystem {
 public:
  using InodeVisitor = std::function<void(uint32_t number, const GenericInode&, unsigned flags)>;
  using BlockVisitor = std::function<void(uint32_t number, const BlockBuffer&, unsigned flags)>;

  virtual ~FileSystem() = default;
  virtual size_t block_size() const = 0;
  virtual GenericInode lookup(uint32_t number) = 0;
  /// Visits the inodes whose flags are all wanted.
  virtual void walk_inodes(uint32_t first, uint32_t last, unsigned wanted,
                           const InodeVisitor& visit) = 0;
  /// Visits the blocks that have one of the wanted flags.
  virtual void walk_blocks(uint32_t first, uint32_t last, unsigned wanted,
                           const BlockVisitor& visit) = 0;
  /// The first bytes of a block, a multiple of SECTOR. `what` is its name in messages.
  virtual void fs_read_block(BlockBuffer& buffer, size_t length, uint32_t block,
                             const char* what) = 0;
};

struct FileSystemType {
  const char* name;
  std::unique_ptr<FileSystem> (*open)(const char* device);
};

std::unique_ptr<FileSystem> ext2fs_open(const char* device);

constexpr FileSystemType FILE_SYSTEM_TYPES[] = {{"ext2fs", ext2fs_open}};
