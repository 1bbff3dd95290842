// How Mapseed describes the image that a device is to become, and what Overlayer notes there on its
// way. All numbers are 32-bit words in the host's byte order. Blocks are counted from the start of
// the device.
#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>

constexpr uint32_t REMAP_MAGIC = 0x39485761;
constexpr int32_t NO_BLOCK = -1;
constexpr int32_t LOG_SLOTS = 10;

/// How far Overlayer is with a block group.
enum LogState : int32_t {
  NO_LOG,         ///< nothing is pending
  LOGGED,         ///< the logs are written, nothing else is
  TARGETS_FREED,  ///< the index is changed, and the moves of `moverec0` are made
  GROUP_PLACED,   ///< those of `moverec1`, too
  ALL_PLACED,     ///< nothing is left but the image's first block and those that `kept` names
  SPARES_PLACED,  ///< their copies can go, but for the one with the last sector
};

/// Where other systems look for an ext2, ext3 or ext4, in bytes: its superblock, and the spare one
/// of a file system with blocks of 1, 2 or 4 KB. What they found on a half-done device they would
/// mount or repair, and so destroy it.
constexpr uint64_t SUPERBLOCKS[] = {1 << 10, (8 << 20) + (1 << 10), 32 << 20, 128 << 20};

/// Stands at byte 0 of the device, and at SUPERBLOCKS[0] for the last few writes.
struct Superblock {
  uint32_t magic;
  int32_t state;
  int32_t bsize;      ///< bytes of a block
  int32_t nblocks;    ///< of the image
  int32_t indexhead;  ///< the first index block
  int32_t nextgroup;  ///< the index block whose group is next, or NO_BLOCK after the last
  int32_t block0;     ///< where the image's first block is; 0 when it is a hole
  /// Where the logs are, moverec0, moverec1, moverec2 and fixrec: their records one after another,
  /// cut into blocks.
  int32_t logblocks[4][LOG_SLOTS];
  int32_t logcount[4];  ///< records

  /// REMAP_MAGIC when Overlayer has written what follows. Mapseed doesn't.
  uint32_t has_kept;
  /// For each of SUPERBLOCKS: NO_BLOCK when the image's block for this place goes there with its
  /// group. Else the place stays clear until ALL_PLACED, and from then on this is where the block
  /// waits; 0 when it is a hole.
  int32_t kept[std::size(SUPERBLOCKS)];
};
constexpr size_t SEED_SIZE = offsetof(Superblock, has_kept);  ///< bytes that Mapseed writes
static_assert(SEED_SIZE == 204);

/// Copy a block.
struct MoveRecord {
  int32_t from, to;
};

/// Store a word in an index block.
struct FixRecord {
  int32_t block;
  int32_t offset;  ///< in bytes
  int32_t value;
};

/// The first word of an index block names the next one, or is NO_BLOCK. Then come chunks: a header,
/// which is the number of a block of the image and a count, and the places of so many blocks from
/// that one on. The last chunk is followed by a header with count 0, or has no room for another
/// header and a place behind it. Holes and the image's first block are in no chunk.
constexpr int32_t HEADER_WORDS = 2;
