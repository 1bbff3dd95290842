// Finds the disks of this machine and their partitions, by /proc and the partition tables.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

/// Partitions that no table of the DOS kind lists have a tag in the upper bytes of their type.
constexpr uint32_t BSD_TAG = 'B' << 24 | 'S' << 16, OSF_TAG = 'O' << 24 | 'S' << 16,
                   SOLARIS_TAG = 'S' << 24 | 'O' << 16;
constexpr uint32_t LOOP_TAG = 'L' << 24 | 'O' << 16 | 'P' << 8,
                   NFS_TAG = 'N' << 24 | 'F' << 16 | 'S' << 8;

struct Partition {
  std::string device;
  uint32_t type;     ///< the DOS table's, or a tag with what its own table says
  uint64_t size;     ///< KiB; 0: unknown
  std::string disk;  ///< empty: not found in a partition table
  std::string mounted_at;
  bool is_swap = false;
};

struct Disk {
  std::string device;
  uint64_t size;      ///< KiB; 0: unknown
  std::string table;  ///< "msdos", "osf", or nothing
};

struct Scan {
  std::vector<Disk> disks;
  std::vector<Partition> partitions;  ///< in the order in which they were found

  bool has_disk(const std::string& device) const;
};

Scan scan_partitions();
