// Which blocks must move where, so that each block of the image comes to its own place.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <unordered_set>
#include <vector>

#include "system/remap/contents.h"
#include "system/remap/device.h"
#include "system/remap/format.h"

/// What happens to one block group. Within an array no block is named twice, so its moves may be
/// made in any order, and again after a power cut.
struct Logs {
  std::vector<MoveRecord> moverec0;  ///< frees the targets
  std::vector<MoveRecord> moverec1;  ///< brings the group to its targets
  std::vector<MoveRecord> moverec2;  ///< brings what was in its way to where the group came from
  std::vector<FixRecord> fixrec;     ///< what changes in the index

  /// Calls `visit(number, records)` for each, in the order of the superblock.
  template <typename Self, typename Visit>
  static void for_each(Self& logs, const Visit& visit) {
    visit(0, logs.moverec0);
    visit(1, logs.moverec1);
    visit(2, logs.moverec2);
    visit(3, logs.fixrec);
  }
};

/// The index, as it will be after the groups planned so far. It only reads from the device.
class Plan {
 public:
  /// Loads the index of a device without pending logs. Throws when anything in it is damaged, or
  /// when there isn't enough memory.
  Plan(Device& device, const Superblock& super);

  /// False after the last group.
  bool has_group() const { return group_ < index_.size(); }
  /// The first block of the image in the next group.
  int32_t first_of_group() const;

  /// Plans the next group. Throws when the device is too full for it.
  void plan_group();
  const Logs& logs() const { return logs_; }
  /// What is to be committed with these logs.
  const Superblock& super() const { return super_; }

  /// Holds nothing that is needed, and isn't kept clear.
  bool is_free(int32_t block) const { return !used_[block]; }
  /// Where a block of the image is; 0 for a hole.
  int32_t place(int32_t logical) const;

 private:
  struct IndexBlock {
    int32_t block;  ///< where it is before the group's moves
    size_t chunks;  ///< its first one in `chunks_`
  };
  struct Chunk {
    int32_t first, count;
    uint32_t index_block;
    int32_t offset;    ///< of its first entry in the index block, in bytes
    uint32_t content;  ///< its first one in `contents_`
  };

  void claim(int32_t block);
  void load_chunks(const std::vector<int32_t>& words);
  void load_places(Device& device);
  void keep_superblocks_clear();
  bool is_kept(int32_t logical) const;
  std::span<const Chunk> chunks_of(size_t group) const;
  bool is_available(int32_t block) const;
  int32_t alloc_temp();
  void vacate(int32_t block);
  void put_entry(const Chunk& chunk, uint32_t content, int32_t block);
  void evict(uint32_t content, int32_t from, int32_t vacated);
  void store_logs();

  Superblock super_;
  std::vector<bool> used_;  ///< by block
  std::vector<IndexBlock> index_;
  std::vector<Chunk> chunks_;  ///< in the order of the image
  /// The image's first block, then its other blocks as the chunks name them, then the index blocks.
  /// What has come to its target is no longer found by its place.
  std::optional<Contents> contents_;
  uint32_t first_index_ = 1;  ///< content
  size_t group_;              ///< the next one, as a number in `index_`

  Logs logs_;
  std::unordered_set<int32_t> reserved_;   ///< the group's targets
  std::unordered_set<int32_t> reserved2_;  ///< temporary blocks, and those that the group leaves
  std::vector<uint32_t> moved_;            ///< index blocks
  int32_t cursor_;                         ///< where the search for a temporary block goes on
  int32_t lowest_free_ = 0;                ///< no free block lies before it
};
