#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <vector>

#include "system/blocksettle/checked_device.h"
#include "system/blocksettle/format.h"

/// A place for each zone; 0 for none, and so for zone 0.
using ZoneMap = std::vector<uint16_t>;

/// A file system's tables in memory, and its files' zones.
class FileSystem {
 public:
  /// Reads the tables. Throws a Failure when they make no sense.
  explicit FileSystem(Device& device);

  int inodes() const { return super_.inodes; }  ///< the highest inode number
  int zones() const { return super_.zones; }    ///< behind the last zone
  int first_zone() const { return super_.first_zone; }
  /// Right behind the inode table.
  int normal_first_zone() const { return inode_table() + inode_blocks(); }
  int inode_table() const { return 2 + super_.s_imap_blocks + super_.s_zmap_blocks; }

  bool has_inode(int number) const;
  bool has_zone(int zone) const;
  /// Whether its zones are file content and not the number of a device, say.
  bool has_content(int inode) const;

  /// Reads what it takes to walk the zones of an inode. Throws a Failure unless each of them is in
  /// range, marked as used and met for the first time.
  void load(int inode);
  /// The loaded inode that has this zone; 0 for none.
  int owner(int zone) const { return owners_[zone]; }

  /// Calls `visit(zone, is_data)` for each zone of a loaded inode, in the order of the content; an
  /// indirect block comes before what it lists.
  template <typename Visit>
  void walk(int inode, const Visit& visit) const {
    const auto& zones = inodes_[inode - 1].zones;
    for (int i = 0; i < DIRECT_ZONES + 2; ++i)
      walk(zones[i], std::max(i - DIRECT_ZONES + 1, 0), visit);
  }

  /// Gives all loaded inodes the zones that `places` has for theirs, on the device too. The
  /// indirect blocks are still written where they were loaded from.
  void redirect(const ZoneMap& places, CheckedDevice& device);

  /// Writes super block and bitmaps. A zone is used when it has a place in `content`.
  void write_tables(const ZoneMap& content, CheckedDevice& device);

 private:
  int inode_blocks() const { return (super_.inodes + INODES_PER_BLOCK - 1) / INODES_PER_BLOCK; }
  void check_zone(int zone) const;

  template <typename Visit>
  void walk(uint16_t zone, int depth, const Visit& visit) const {
    if (zone == 0) return;
    visit(zone, depth == 0);
    if (depth == 0) return;
    for (const uint16_t entry : indirect_blocks_.at(zone)) walk(entry, depth - 1, visit);
  }

  static constexpr int INODES_PER_BLOCK = BLOCK_SIZE / sizeof(Inode);

  Device& device_;
  SuperBlock super_;
  std::vector<uint8_t> inode_map_, zone_map_;
  std::vector<Inode> inodes_;
  std::vector<int> loaded_inodes_;
  std::vector<uint16_t> owners_;                       ///< by zone
  std::map<uint16_t, IndirectBlock> indirect_blocks_;  ///< by the zone that they were loaded from
};
