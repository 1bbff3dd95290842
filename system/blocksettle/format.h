// The Minix file system, version 1, as it lies on a device.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

constexpr int BLOCK_SIZE = 1024;

/// Behind the boot block. The inode bitmap, the zone bitmap and the inode table follow, and then
/// the zones: blocks for what is in the files.
struct SuperBlock {
  uint16_t inodes, zones;  ///< zones are counted from the device's begin
  uint16_t s_imap_blocks, s_zmap_blocks;
  uint16_t first_zone, log_zone_size;
  uint32_t max_file_size;
  uint16_t magic;
  std::byte rest[1006];
};
static_assert(sizeof(SuperBlock) == BLOCK_SIZE);

constexpr int DIRECT_ZONES = 7;

struct Inode {
  uint16_t mode, user;
  uint32_t size, time;
  uint8_t group, links;
  /// 0 stands for none. Behind the direct ones come an indirect and a double indirect zone.
  uint16_t zones[DIRECT_ZONES + 2];
};
static_assert(sizeof(Inode) == 32);

using IndirectBlock = std::array<uint16_t, BLOCK_SIZE / sizeof(uint16_t)>;
