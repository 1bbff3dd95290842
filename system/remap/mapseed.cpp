// Records where the blocks of an image file lie on the device that is to become this image.

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <exception>
#include <filesystem>
#include <span>
#include <stdexcept>
#include <string>
#include <system_error>
#include <vector>

#include "system/remap/device.h"
#include "system/remap/format.h"

namespace {

/// Where a block of the file is on its device; 0 for a hole.
int32_t physical_block(const File& file, int32_t block) {
  if (ioctl(file.descriptor(), FIBMAP, &block) < 0)
    throw std::system_error(errno, std::generic_category(), "FIBMAP");
  return block;
}

/// Answers the next block that may have a place. Some file systems name none for data either, XFS
/// for a file that shares blocks with a copy: that is refused, for Overlayer would clear it.
int32_t skip_hole(File& image, int32_t block, int32_t bsize) {
  const uint64_t offset = uint64_t(bsize) * block;
  const off_t data = lseek(image.descriptor(), static_cast<off_t>(offset), SEEK_DATA);
  if (data < 0 && errno == ENXIO) return INT32_MAX;  // there is no more
  if (data < 0) throw std::system_error(errno, std::generic_category(), "lseek");
  if (data / bsize > block) return static_cast<int32_t>(data / bsize);
  std::vector<std::byte> bytes(bsize);
  image.read(offset, bytes);
  if (std::ranges::any_of(bytes, [](std::byte byte) { return byte != std::byte{0}; }))
    throw std::runtime_error("the file system doesn't tell where the image's blocks are");
  return block + 1;
}

/// The index file: where each block of the image is.
class Index {
 public:
  Index(const char* path, int32_t bsize)
      : file_("creating", path, O_RDWR | O_CREAT | O_TRUNC, 0600),
        bsize_(bsize),
        end_(bsize / 4),
        ib_(end_ + HEADER_WORDS) {}

  /// In the order of the image.
  void add(int32_t logical, int32_t physical) {
    if (logical != expected_) open_chunk(logical);
    if (position_ >= end_) {
      write_indexblock();
      open_chunk(logical);
    }
    ib_[position_++] = physical;
    ++ib_[chunk_ + 1];
    expected_ = logical + 1;
  }

  /// Answers the place of the first index block.
  int32_t finalize_index() {
    write_indexblock();
    file_.sync();  // gives each block its place
    int32_t next = NO_BLOCK;
    for (int32_t i = metasize_ - 1; i >= 0; --i) {
      file_.write(uint64_t{bsize_} * i, std::as_bytes(std::span(&next, 1)));
      next = physical_block(file_, i);
    }
    file_.sync();
    return next;
  }

 private:
  void open_chunk(int32_t first) {
    chunk_ = position_;
    ib_[chunk_] = first;
    position_ += HEADER_WORDS;
  }

  void write_indexblock() {
    file_.write(uint64_t{bsize_} * metasize_, std::as_bytes(std::span(ib_).first(end_)));
    std::fill(ib_.begin(), ib_.end(), 0);
    position_ = 1;
    ++metasize_;
  }

  File file_;
  const uint32_t bsize_;
  const size_t end_;
  std::vector<int32_t> ib_;  ///< the block at work, and room for a header that no longer fits
  size_t position_ = 1, chunk_ = 0;
  int32_t expected_ = 0;  ///< continues the chunk
  int32_t metasize_ = 0;  ///< blocks written
};

void refuse_same(const char* image, const char* output) {
  std::error_code ignored;
  if (std::filesystem::equivalent(image, output, ignored))
    throw std::runtime_error(std::string("'") + output + "' is the image");
}

}  // namespace

int main(int argc, char** argv) try {
  if (argc != 4) {
    std::fprintf(stderr, "Usage: %s IMAGE INDEX SUPERBLOCK\n", argv[0]);
    return 1;
  }
  File image("opening", argv[1], O_RDONLY);
  refuse_same(argv[1], argv[2]);
  refuse_same(argv[1], argv[3]);
  // Through one, what isn't written back yet would be recorded as holes.
  if (const auto loops = loop_devices(image); !loops.empty())
    throw std::runtime_error(std::string("'") + argv[1] + "' is in use by " + loops[0]);
  Superblock super = {};
  super.magic = REMAP_MAGIC;
  super.bsize = image.block_size();
  const uint64_t nblocks = image.size() / super.bsize;
  if (nblocks > INT32_MAX) throw std::runtime_error("the image has too many blocks");
  super.nblocks = static_cast<int32_t>(nblocks);

  Index index(argv[2], super.bsize);
  for (int32_t logical = 0; logical < super.nblocks;) {
    const int32_t physical = physical_block(image, logical);
    if (physical == 0) {
      logical = skip_hole(image, logical, super.bsize);
      continue;
    }
    if (logical == 0) {
      super.block0 = physical;
    } else {
      index.add(logical, physical);
    }
    ++logical;
  }
  super.indexhead = super.nextgroup = index.finalize_index();

  File file("creating", argv[3], O_WRONLY | O_CREAT | O_TRUNC, 0600);
  file.write(0, std::as_bytes(std::span(&super, 1)).first(SEED_SIZE));
  file.sync();
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s: %s\n", argv[0], error.what());
  return 1;
}
