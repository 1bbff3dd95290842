#pragma once

#include <cstddef>
#include <vector>

#include "system/blocksettle/checked_device.h"
#include "system/blocksettle/file_system.h"

/// A new place for the content of each zone, seen from both sides.
struct Relocation {
  ZoneMap n2d_map;      ///< the block that holds the zone's future content now; 0: none
  ZoneMap d2n_map;      ///< the zone that the block's present content belongs to; 0: none
  ZoneMap owners = {};  ///< the inode that the zone's future content belongs to
};

struct MoveStatistics {
  unsigned reads, read_groups, read_aheads;
  unsigned writes, write_groups;
  unsigned migrations, forces;
};

/// Moves the content of zones through a pool of buffers, so that blocks are read and written in
/// groups, in the order in which they lie.
class Mover {
 public:
  static constexpr int64_t SMALLEST_POOL = 20;

  /// Allocates all that the work needs. Throws a Failure when there isn't as much memory.
  Mover(Relocation relocation, int first_zone, int64_t pool_size, int verbose, Display& display);

  /// With no device nothing is read or written, but counted and shown all the same.
  MoveStatistics run(CheckedDevice* device);

 private:
  struct Buffer {
    bool is_used;
    uint16_t dest_zone;  ///< whose future content it holds
    bool is_output;      ///< to be written there next; otherwise its block had to be cleared
    bool is_full;        ///< has been read
    std::byte bytes[BLOCK_SIZE];
  };

  void take_buffer(int dest_zone, bool is_output);
  void free_buffer(Buffer* buffer);
  /// Sets `selected_` to the used buffers that meet the condition, sorted by the key.
  template <typename Condition, typename Key>
  void select(const Condition& condition, const Key& key);

  void flush();
  void read_selected();
  void write_selected();
  void make_space();
  void migrate();
  void force();

  ZoneMap n2d_map_, d2n_map_, owners_;
  const int first_zone_, verbose_;
  Display& display_;
  CheckedDevice* device_ = nullptr;
  MoveStatistics statistics_ = {};

  std::vector<Buffer> pool_;
  std::vector<Buffer*> free_buffers_, selected_;
  std::vector<Buffer*> buffer_of_;  ///< by dest_zone
};
