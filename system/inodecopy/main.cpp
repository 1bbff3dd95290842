// Writes files of an ext2 file system that isn't mounted to standard output, by their inode
// numbers: for what can't be reached by name any more.

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>

#include "system/inodecopy/filesystem.h"
#include "system/inodecopy/report.h"

namespace {

constexpr size_t INDIRECT_LEVELS = 3;

class Copier {
 public:
  Copier(FileSystem& files, bool keep_holes)
      : files_(files), keep_holes_(keep_holes), data_(fs_buf_alloc(files.block_size())) {
    for (BlockBuffer& addresses : addresses_) addresses = fs_buf_alloc(files.block_size());
  }

  void copy(uint32_t number) {
    const GenericInode inode = files_.lookup(number);
    if (inode.obstacle) error("inode %u %s", number, inode.obstacle);
    if (S_ISLNK(inode.mode) && inode.size < 60) {  // the text lies in the place of the addresses
      char text[60];
      std::memcpy(text, inode.direct.data(), 48);
      std::memcpy(text + 48, inode.indirect.data(), 12);
      write(text, inode.size);
      return;
    }
    uint64_t remaining = inode.size;
    for (const uint32_t block : inode.direct) remaining -= copy_block(block, remaining);
    for (size_t level = 1; level <= INDIRECT_LEVELS; ++level)
      remaining -= fs_copy_indir(level, inode.indirect[level - 1], remaining);
  }

 private:
  void write(const char* bytes, size_t size) {
    if (std::fwrite(bytes, 1, size, stdout) != size) error("write: %m");
  }

  /// Answers how much of the file's remaining size that was, holes included.
  uint64_t copy_block(uint32_t block, uint64_t remaining) {
    const size_t share = std::min<uint64_t>(remaining, files_.block_size());
    if (share == 0) return 0;
    if (block != 0) {
      files_.fs_read_block(data_, (share + SECTOR - 1) / SECTOR * SECTOR, block, "data block");
      write(data_.data.data(), share);
    } else if (keep_holes_) {
      std::fill_n(data_.data.begin(), share, '\0');
      write(data_.data.data(), share);
    }
    return share;
  }

  uint64_t fs_copy_indir(size_t level, uint32_t block, uint64_t remaining) {
    if (remaining == 0) return 0;
    detail("%s: level %zu block %u\n", "fs_copy_indir", level, block);
    BlockBuffer& addresses = addresses_[level - 1];
    if (block != 0) {
      files_.fs_read_block(addresses, files_.block_size(), block, "disk address block");
    } else {
      std::fill(addresses.data.begin(), addresses.data.end(), '\0');
    }
    uint64_t copied = 0;
    for (size_t i = 0; i < addresses.data.size() && copied < remaining; i += 4) {
      uint32_t address;
      std::memcpy(&address, &addresses.data[i], sizeof address);
      copied += level == 1 ? copy_block(address, remaining - copied)
                           : fs_copy_indir(level - 1, address, remaining - copied);
    }
    return copied;
  }

  FileSystem& files_;
  const bool keep_holes_;
  BlockBuffer data_, addresses_[INDIRECT_LEVELS];
};

[[noreturn]] void usage(const char* program) {
  std::fprintf(stderr,
               "usage: %s [-f fstype] [-h (no holes)] [-H (keep holes)] [-vV] device inum...\n",
               program);
  std::exit(1);
}

const FileSystemType& find_type(const char* name) {
  for (const FileSystemType& type : FILE_SYSTEM_TYPES) {
    if (std::strcmp(type.name, name) == 0) return type;
  }
  error("unknown filesystem type: %s", name);
}

}  // namespace

int main(int argc, char** argv) try {
  const char* type = "ext2fs";
  bool keep_holes = true;
  opterr = 0;
  for (int letter; (letter = getopt(argc, argv, "f:hHvV")) != -1;) {
    switch (letter) {
      case 'f':
        type = optarg;
        break;
      case 'h':
      case 'H':
        keep_holes = letter == 'H';
        break;
      case 'v':
      case 'V':
        raise_verbosity(letter == 'V');
        break;
      default:
        usage(argv[0]);
    }
  }
  if (argc - optind < 2) usage(argv[0]);
  const auto files = find_type(type).open(argv[optind]);
  Copier copier(*files, keep_holes);
  for (int i = optind + 1; i < argc; ++i) {
    char* end;
    errno = 0;
    const unsigned long number = std::strtoul(argv[i], &end, 0);
    if (*end != 0 || !std::isdigit(static_cast<unsigned char>(argv[i][0]))) usage(argv[0]);
    if (errno != 0 || number > UINT32_MAX) error("invalid inode number: %s", argv[i]);
    copier.copy(static_cast<uint32_t>(number));
  }
  if (std::fflush(stdout) != 0) error("write: %m");
} catch (const std::bad_alloc&) {
  errno = ENOMEM;
  error("Insufficient memory: %m");
}
