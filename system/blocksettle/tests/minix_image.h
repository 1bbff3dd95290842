// File systems made by mkfs.minix, and filled here, since kernels can't always mount them.
#pragma once

#include <algorithm>
#include <cstring>
#include <map>
#include <numeric>
#include <random>
#include <stdexcept>
#include <string>
#include <vector>

#include "support/command.h"
#include "support/scratch_folder.h"
#include "system/blocksettle/format.h"

// Keeps the device as one string, and the accessors return references right into it. They become
// invalid when `bytes` is resized or replaced. A change made through them is at once seen by the
// other methods; only free_ is kept apart, and Fill() renews it.
class MinixImage {
 public:
  /// `options` are those of mkfs.minix; "bad" is a file that lists `bad_blocks`.
  explicit MinixImage(int blocks, const std::string& options = "",
                      const std::string& bad_blocks = "") {
    const house::ScratchFolder scratch;
    scratch.write("bad", bad_blocks);
    const auto outcome =
        house::Run("cd " + scratch.path() + "; truncate -s " + std::to_string(blocks) +
                   "K image; /sbin/mkfs.minix -1 " + options + " image");
    if (outcome.status != 0) throw std::runtime_error(outcome.output);
    bytes = scratch.read("image");
  }
  explicit MinixImage(std::string content) : bytes(std::move(content)) {}

  std::string bytes;

  SuperBlock& super() { return At<SuperBlock>(1); }
  Inode& inode(int number) { return (&At<Inode>(InodeTable()))[number - 1]; }
  uint16_t* entries(int zone) { return &At<uint16_t>(zone); }
  int InodeTable() { return 2 + super().s_imap_blocks + super().s_zmap_blocks; }

  bool HasInode(int number) { return Byte(2, number) >> number % 8 & 1; }
  bool HasZone(int zone) {
    // Bit 0 stands for no zone. With first_zone 15, zone 15 has bit 1, and zone 30 has bit 16, the
    // lowest one of byte 2.
    const int bit = zone - super().first_zone + 1;
    return Byte(2 + super().s_imap_blocks, bit) >> bit % 8 & 1;
  }
  void FlipInode(int number) { Byte(2, number) ^= 1 << number % 8; }
  void FlipZone(int zone) {
    const int bit = zone - super().first_zone + 1;
    Byte(2 + super().s_imap_blocks, bit) ^= 1 << bit % 8;
  }

  /// All zones of an inode, in the order of the content, indirect ones before what they list.
  std::vector<int> Zones(int number) {
    std::vector<int> zones;
    if (HasContent(number)) {
      // The second argument is the number of indirections: 0 for entries 0 to 6, 1 for entry 7, 2
      // for entry 8.
      for (int i = 0; i < 9; ++i) Collect(inode(number).zones[i], std::max(i - 6, 0), zones);
    }
    return zones;
  }

  /// What a user would find, by inode.
  std::map<int, std::string> Contents() {
    // Two images compare equal if only the places differ: zone numbers are blanked in a copy of
    // the inode, while its other fields take part. A device keeps its entries, since the first is
    // no place but its number.
    std::map<int, std::string> contents;
    for (int number = 1; number <= super().inodes; ++number) {
      if (!HasInode(number)) continue;
      Inode head = inode(number);
      std::string& content = contents[number];
      if (HasContent(number)) {
        for (int i = 0; i < 9; ++i) Append(head.zones[i], std::max(i - 6, 0), content);
        std::memset(head.zones, 0, sizeof head.zones);
      }
      content.append(reinterpret_cast<const char*>(&head), sizeof head);
    }
    return contents;
  }

  /// Adds directories, files, holes and links, on zones from everywhere, until about that part of
  /// the device is full; with 1 it is full.
  void Fill(std::mt19937& random, double part) {
    free_.clear();
    for (int zone = super().first_zone; zone < super().zones; ++zone) {
      if (!HasZone(zone)) free_.push_back(zone);
    }
    // Allocate() takes from the end, so neighbouring blocks of a file land far apart.
    std::ranges::shuffle(free_, random);
    // Folders are written last.
    const size_t rest = std::max<size_t>(free_.size() * (1 - part), 25 + super().inodes / 25);
    std::map<int, std::string> folders = {
        {1, bytes.substr(inode(1).zones[0] * BLOCK_SIZE, inode(1).size)}};

    int last = 0;  // a file that takes what is left
    for (int number = 2; number <= super().inodes && free_.size() > rest; ++number) {
      if (HasInode(number)) continue;
      FlipInode(number);
      // This iterator stays valid when folders[number] adds an element further down, as std::map
      // never moves its elements.
      auto folder = std::next(folders.begin(), random() % folders.size());
      AddEntry(folder->second, number, "f" + std::to_string(number));
      Inode& head = inode(number);
      head.links = 1;
      const unsigned kind = random() % 20;
      if (last == 0) {
        last = number;
        head.mode = 0100600;
      } else if (kind == 0) {
        head.mode = random() % 2 ? 020644 : 060644;
        head.zones[0] = random();  // the number of a device
      } else if (kind == 1) {
        head.mode = 0120777;
        Write(number, "f2", random, 0);
      } else if (kind <= 4 && folders.size() < 20) {
        head.mode = 040755;
        // The entry "." is the second link to the new folder, and ".." is one more to its parent.
        head.links = 2;
        ++inode(folder->first).links;
        AddEntry(folders[number], number, ".");
        AddEntry(folders[number], folder->first, "..");
      } else {
        head.mode = 0100644;
        if (random() % 8 == 0) {
          AddEntry(folders[1], number, "l" + std::to_string(number));
          ++head.links;
        }
        size_t blocks = random() % (kind == 5 ? 900 : kind <= 8 ? 60 : 9);
        // Beyond `rest`, 5 zones are spared, because a last block of 100 bytes and up to 3
        // indirect zones (entry 7, entry 8 and one below it) may come on top of `blocks`.
        blocks = std::min(blocks, free_.size() > rest + 5 ? free_.size() - rest - 5 : 0);
        std::string content(blocks * BLOCK_SIZE + random() % 2 * 100, '\0');
        // A random word every 64 bytes makes blocks differ, so that swapped ones show.
        for (size_t i = 0; i + 4 <= content.size(); i += 64) {
          const uint32_t word = random();
          std::memcpy(&content[i], &word, sizeof word);
        }
        Write(number, content, random, random() % 4 == 0 ? 5 : 0);
      }
    }
    // The root gives up its zone and, being first in the map, gets the same one back from the end
    // of free_, cleared by Allocate().
    FlipZone(inode(1).zones[0]);
    free_.push_back(inode(1).zones[0]);
    inode(1).zones[0] = 0;
    for (const auto& [number, content] : folders) Write(number, content, random, 0);
    if (part == 1 && last != 0) {
      // Beyond 7 blocks, one zone must be left for the list in entry 7: of 30 free zones, 29 get
      // content.
      const size_t blocks = free_.size() - (free_.size() > 7);
      Write(last, std::string(blocks * BLOCK_SIZE, 'x'), random, 0);
    }
  }

 private:
  template <typename T>
  T& At(size_t block) {
    return reinterpret_cast<T&>(bytes.at(block * BLOCK_SIZE));
  }
  char& Byte(int block, int bit) { return bytes.at(block * BLOCK_SIZE + bit / 8); }
  bool HasContent(int number) {
    // The upper four bits hold the type: 4 is a directory, 8 a regular file, 10 a symbolic link.
    // Devices have no zones to follow.
    const int type = inode(number).mode >> 12;
    return type == 4 || type == 8 || type == 10;
  }

  void Collect(int zone, int depth, std::vector<int>& zones) {
    if (zone == 0) return;
    zones.push_back(zone);
    for (int i = 0; depth > 0 && i < 512; ++i) Collect(entries(zone)[i], depth - 1, zones);
  }
  void Append(int zone, int depth, std::string& content) {
    // A mark instead of zeros tells a hole from a block of zeros. An absent indirect zone adds
    // just one mark for everything below it.
    if (zone == 0) {
      content += "hole";
    } else if (depth == 0) {
      content.append(bytes, zone * BLOCK_SIZE, BLOCK_SIZE);
    } else {
      for (int i = 0; i < 512; ++i) Append(entries(zone)[i], depth - 1, content);
    }
  }

  // Fills the slot only if it is 0. The slot usually lies in `bytes`, whose size stays the same,
  // so the reference survives. Clearing the zone matters, since a new indirect zone thereby begins
  // as 512 holes.
  uint16_t Allocate(uint16_t& zone) {
    if (zone != 0) return zone;
    if (free_.empty()) throw std::runtime_error("The image is full.");
    zone = free_.back();
    free_.pop_back();
    FlipZone(zone);
    std::memset(&bytes[zone * BLOCK_SIZE], 0, BLOCK_SIZE);
    return zone;
  }

  void AddEntry(std::string& folder, uint16_t number, const std::string& name) {
    std::string entry(super().magic == 0x137F ? 16 : 32, '\0');
    std::memcpy(entry.data(), &number, 2);
    folder += entry.replace(2, name.size(), name);
  }

  /// One of `holes` blocks is left out, if it isn't 0.
  void Write(int number, const std::string& content, std::mt19937& random, int holes) {
    inode(number).size = content.size();
    for (size_t i = 0; i * BLOCK_SIZE < content.size(); ++i) {
      if (holes != 0 && random() % holes == 0) continue;
      uint16_t* const zones = inode(number).zones;
      uint16_t* slot;
      if (i < 7) {
        slot = &zones[i];
      } else if (i < 7 + 512) {
        slot = &entries(Allocate(zones[7]))[i - 7];
      } else {
        // Block 1100, for example, is 581 past the first one of entry 8: 581 / 512 = 1 picks the
        // second indirect zone, and the remainder 69 the entry in it.
        uint16_t& indirect = entries(Allocate(zones[8]))[(i - 519) / 512];
        slot = &entries(Allocate(indirect))[(i - 519) % 512];
      }
      const std::string block = content.substr(i * BLOCK_SIZE, BLOCK_SIZE);
      std::memcpy(&bytes[Allocate(*slot) * BLOCK_SIZE], block.data(), block.size());
    }
  }

  std::vector<uint16_t> free_;
};
