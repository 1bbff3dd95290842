/*
 * Reads a file system's tables into memory, checks them, and writes them back after its zones got
 * new places. The constructor takes the super-block first, since the sizes and positions of the
 * maps and the inode table follow from it. Loading an inode claims its zones and fetches its
 * indirect blocks; redirecting changes the zone numbers in loaded inodes only, so all loading has
 * to come before it.
 */
#include "system/blocksettle/file_system.h"

#include <algorithm>
#include <span>
#include <system_error>

#include "system/blocksettle/failure.h"

namespace {

constexpr int BITS_PER_BLOCK = BLOCK_SIZE * 8;

// The lowest bit of a byte comes first: number 10 is bit 2 of byte 1.
bool bit(const std::vector<uint8_t>& map, int number) { return map[number / 8] >> number % 8 & 1; }

void read(Device& device, int block, std::span<std::byte> bytes, const std::string& failure) try {
  device.read(uint64_t{BLOCK_SIZE} * block, bytes);
} catch (const std::system_error&) {
  throw Failure{failure};
}

Failure damage(const std::string& message, const std::string& detail = "") {
  return {message + "\nRun fsck to check the filesystem.", detail};
}

}  // namespace

FileSystem::FileSystem(Device& device) : device_(device) {
  read(device, 1, std::as_writable_bytes(std::span(&super_, 1)), "unable to read super-block");
  if (super_.magic != 0x137F && super_.magic != 0x138F)
    throw Failure{"bad magic number in super-block"};
  if (super_.log_zone_size != 0) throw Failure{"Only 1k blocks/zones supported"};
  // Bit 0 stands for no inode, so one map block of 8192 bits has room for 8191 inodes, hence >=
  // here.
  if (super_.s_imap_blocks < 1 || super_.s_imap_blocks > 8 ||
      super_.inodes >= super_.s_imap_blocks * BITS_PER_BLOCK)
    throw damage("bad s_imap_blocks field in super-block");
  if (super_.s_zmap_blocks < 1 || super_.s_zmap_blocks > 64 ||
      super_.zones - super_.first_zone >= super_.s_zmap_blocks * BITS_PER_BLOCK)
    throw damage("bad s_zmap_blocks field in super-block");
  if (first_zone() < normal_first_zone() || first_zone() > zones())
    throw damage("bad first data zone in super-block");
  if (device.size() / BLOCK_SIZE < super_.zones)
    throw damage("the filesystem is larger than its device");

  inode_map_ =
      allocate<uint8_t>(super_.s_imap_blocks * BLOCK_SIZE, "Unable to allocate inodes bitmap");
  read(device, 2, std::as_writable_bytes(std::span(inode_map_)), "Unable to read inode map");
  zone_map_ =
      allocate<uint8_t>(super_.s_zmap_blocks * BLOCK_SIZE, "Unable to allocate zone bitmap");
  read(device, 2 + super_.s_imap_blocks, std::as_writable_bytes(std::span(zone_map_)),
       "Unable to read zone map");
  inodes_.resize(inode_blocks() * INODES_PER_BLOCK);
  read(device, inode_table(), std::as_writable_bytes(std::span(inodes_)), "Unable to read inodes");
  // 0 means that no inode has claimed the zone yet; inode numbers start at 1.
  owners_.resize(zones());
  if (!has_inode(1)) throw damage("the root inode is not in use");
}

bool FileSystem::has_inode(int number) const {
  return number >= 1 && number <= inodes() && bit(inode_map_, number);
}

// Bit 1 belongs to the first data zone. The zone must be within the data zones, or the index
// leaves the map.
bool FileSystem::has_zone(int zone) const { return bit(zone_map_, zone - first_zone() + 1); }

bool FileSystem::has_content(int inode) const {
  const int type = inodes_[inode - 1].mode & 0xF000;
  return type == 0x4000 || type == 0x8000 || type == 0xA000;  // directory, file, symbolic link
}

void FileSystem::check_zone(int zone) const {
  const auto fail = [&](const char* detail) {
    throw damage("Invalid zone number", text_of(detail, zone));
  };
  // The range has to be checked first, since the zone is an index into the map and the owners
  // below.
  if (zone < first_zone()) fail("Zone nr %d < first_zone.");
  if (zone >= zones()) fail("Zone nr %d > zones.");
  if (!has_zone(zone)) fail("Zone nr %d is marked as free.");
  if (owners_[zone] != 0) fail("Zone nr %d is used twice.");
}

// Loading an inode with zones a second time throws, because they already have an owner.
void FileSystem::load(int inode) {
  walk(inode, [this, inode](uint16_t zone, bool is_data) {
    check_zone(zone);
    owners_[zone] = inode;
    if (is_data) return;
    read(device_, zone, std::as_writable_bytes(std::span(indirect_blocks_[zone])),
         text_of("Read error: bad block %d in read_block", zone));
  });
  loaded_inodes_.push_back(inode);
}

// An entry of 70 becomes places[70]. Unused entries are looked up as well, so places[0] must be 0.
// The owners and the keys of the indirect blocks keep the old numbers, and a changed indirect
// block is written to the zone it was read from.
void FileSystem::redirect(const ZoneMap& places, CheckedDevice& device) {
  const auto redirect_all = [&](std::span<uint16_t> zones) {
    for (uint16_t& zone : zones) zone = places[zone];
  };
  for (auto& [zone, entries] : indirect_blocks_) {
    const IndirectBlock before = entries;
    redirect_all(entries);
    if (entries != before)
      device.write_block(zone, std::as_bytes(std::span<const uint16_t, 512>(entries)),
                         owners_[zone]);
  }
  for (const int inode : loaded_inodes_) redirect_all(inodes_[inode - 1].zones);
  device.write(inode_table(), std::as_bytes(std::span(inodes_)), "Can't write inode");
  device.sync();
}

void FileSystem::write_tables(const ZoneMap& content, CheckedDevice& device) {
  // Starts with everything in use, so that bit 0 and the bits behind the last zone stay set. Only
  // zones without content are then cleared: with a first zone of 20, zone 29 is number 10, bit 2
  // of byte 1.
  std::ranges::fill(zone_map_, 0xFF);
  for (int zone = first_zone(); zone < zones(); ++zone) {
    const int number = zone - first_zone() + 1;
    if (content[zone] == 0) zone_map_[number / 8] &= ~(1 << number % 8);
  }
  device.write(1, std::as_bytes(std::span(&super_, 1)), "unable to write super-block");
  device.write(2, std::as_bytes(std::span(inode_map_)), "Unable to write inode map");
  device.write(2 + super_.s_imap_blocks, std::as_bytes(std::span(zone_map_)),
               "Unable to write zone map");
  device.sync();
}
