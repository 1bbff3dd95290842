// How Mapseed describes the image that a device is to become, and what Overlayer notes there on its
// way. All numbers are 32-bit words in the host's byte order. Blocks are counted from the start of
// the device.
#pragma once

#include <cstdint>

constexpr uint32_t REMAP_MAGIC = 0x39485761;
constexpr int32_t NO_BLOCK = -1;
constexpr int32_t LOG_SLOTS = 10;

/// How far Overlayer is with a block group.
enum LogState : int32_t {
  NO_LOG,         ///< nothing is pending
  LOGGED,         ///< the logs are written, nothing else is
  TARGETS_FREED,  ///< the index is changed, and the moves of `moverec0` are made
  GROUP_PLACED,   ///< those of `moverec1`, too
};

/// Stands at byte 0 of the device.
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
};
static_assert(sizeof(Superblock) == 204);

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
