/*
 * Hands out memory and keeps the table through which simulated devices reach it by bus address.
 * `Allocate` enters each block in the ledger and in `blocks`; `Map` gives a range of bus addresses
 * to memory, and `read_memory` and `write_memory` find the way back through `Find`. Freeing goes
 * through `forget_memory`, which also drops mappings that still point into the block. Bus
 * addresses below 16 MB belong to ISA devices, that is, to a null device, and those above to all
 * others.
 */
#include "drivers/kern/memory.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string>

#include "drivers/kern/device.h"
#include "drivers/kern/internal.h"
#include "drivers/kern/machine.h"

namespace kern {
namespace {

/// What a device can reach, by its bus address.
struct Mapping {
  char* memory;
  size_t size;
  Direction direction;
  bool permanent;  ///< until the memory is freed
};

constexpr size_t LARGEST = 4 << 20;  ///< that can be had in one piece
constexpr uint64_t ISA_BEGIN = 0x100000, ISA_END = 0x1000000;

// By the first bus address. `Map` keeps the ranges apart, so at most one entry can hold an
// address.
std::map<uint32_t, Mapping> mappings;
std::map<uintptr_t, size_t> blocks;  ///< of the heap
// Where the next search begins. It moves on past each new mapping, so the addresses of an unmapped
// buffer come into use again only after the range has wrapped, and a late access by a device is
// noticed.
uint64_t next_isa = ISA_BEGIN, next_other = ISA_END;

uint64_t RoundUp(uint64_t value) { return (value + PAGE_SIZE - 1) / PAGE_SIZE * PAGE_SIZE; }

/// Finds room with an unused page behind it. The place within the page stays the memory's own.
uint32_t Map(Device* device, void* memory, size_t size, Direction direction, bool permanent) {
  // For 100 bytes at offset 0x10 of a page, 0x74 bytes round up to one page, and the unused one
  // makes `length` 0x2000. If `next` is 0x100000, the address is 0x100010 and `next` becomes
  // 0x102000.
  const uint64_t offset = key_of(memory) % PAGE_SIZE, length = RoundUp(offset + size) + PAGE_SIZE;
  const uint64_t begin = device ? ISA_END : ISA_BEGIN;
  // The mask is the highest address the device can reach, so the end lies one above it. The sum is
  // 64 bits wide, as a full 32-bit mask gives 0x100000000.
  const uint64_t end = device ? std::min<uint64_t>(device->dma_mask, UINT32_MAX) + 1 : ISA_END;
  uint64_t& next = device ? next_other : next_isa;
  for (bool wrapped = false;;) {
    if (next + length > end) {
      // The end may be reached once, as the search may have begun in the middle. Reaching it again
      // means that the whole range was tried.
      if (wrapped) fatal_finding("there is no room for another mapping of %zu bytes", size);
      wrapped = true;
      next = begin;
    }
    // Two neighbours can be in the way: the first mapping at or above `next`, when it begins
    // inside the wanted range, and the one below, when it or its unused page reaches past `next`.
    // Either moves `next` behind itself, and the tests begin anew.
    const auto behind = mappings.lower_bound(static_cast<uint32_t>(next));
    if (behind != mappings.end() && behind->first < next + length) {
      next = RoundUp(behind->first + behind->second.size) + PAGE_SIZE;
      continue;
    }
    if (behind != mappings.begin()) {
      const auto before = std::prev(behind);
      const uint64_t free = RoundUp(before->first + before->second.size) + PAGE_SIZE;
      if (free > next) {
        next = free;
        continue;
      }
    }
    const auto address = static_cast<uint32_t>(next + offset);
    mappings[address] = {static_cast<char*>(memory), size, direction, permanent};
    next += length;
    return address;
  }
}

// Address, size and direction must all be those of the mapping. Otherwise it is a finding, and the
// mapping stays.
void Unmap(uint32_t address, size_t size, Direction direction) {
  const auto mapping = mappings.find(address);
  if (mapping == mappings.end() || mapping->second.size != size ||
      mapping->second.direction != direction) {
    finding("bus address %#x is unmapped with other values than it was mapped with", address);
    return;
  }
  mappings.erase(mapping);
}

/// The mapping that holds the whole range, or null.
const Mapping* Find(uint32_t address, size_t size, uint32_t& offset) {
  // The entry before the first one above `address` is the only one that can hold it. In a mapping
  // of 512 bytes, 256 bytes at offset 256 just fit and 257 don't.
  auto mapping = mappings.upper_bound(address);
  if (mapping == mappings.begin()) return nullptr;
  --mapping;
  offset = address - mapping->first;
  return uint64_t{offset} + size <= mapping->second.size ? &mapping->second : nullptr;
}

void* Allocate(size_t size, size_t alignment, const char* kind, Wait wait, Place place) {
  if (wait == Wait::MAY_SLEEP) check_sleep("an allocation", place);
  // The failure is asked for first, so a request that is too large counts as an attempt, too.
  // Nothing has been noted yet, so a null answer leaves nothing to give back.
  if (acquisition_fails() || size > LARGEST) return nullptr;
  void* memory = nullptr;
  // A request for 0 bytes still gets a block of its own, with an address that can be noted and
  // freed.
  if (posix_memalign(&memory, alignment, std::max<size_t>(size, 1)) != 0) return nullptr;
  std::memset(memory, 0xA5, size);  // what was there before is nobody's business
  take_note(kind, key_of(memory), std::to_string(size) + " bytes", place);
  remember_memory(memory, size);
  return memory;
}

void Free(void* memory, const char* kind) {
  // The kind is part of the note's key: a page given to `free_memory` is a finding and isn't
  // freed, and neither is a block that was already given back.
  if (!memory || !drop_note(kind, key_of(memory))) return;
  // The mappings go before the memory does, so that no device can reach a block that the heap may
  // hand out again.
  forget_memory(memory);
  std::free(memory);
}

}  // namespace

void remember_memory(void* memory, size_t size) { blocks[key_of(memory)] = size; }

void forget_memory(void* memory) {
  const auto block = blocks.find(key_of(memory));
  if (block == blocks.end()) return;
  std::erase_if(mappings, [&](const auto& entry) {
    const uint64_t begin = key_of(entry.second.memory);
    // Looks for mappings that begin inside the block. The minimum of 1 lets an empty block still
    // match its own address.
    if (begin < block->first || begin >= block->first + std::max<size_t>(block->second, 1))
      return false;
    // A permanent mapping is meant to end here. Any other should have been unmapped before, so it
    // is reported, but it is removed as well.
    if (!entry.second.permanent) finding("memory is freed while it is mapped for a device");
    return true;
  });
  blocks.erase(block);
}

void* allocate(size_t size, Wait wait, Place place) {
  return Allocate(size, alignof(std::max_align_t), "memory", wait, place);
}

void* allocate_zeroed(size_t size, Wait wait, Place place) {
  void* const memory = allocate(size, wait, place);
  if (memory) std::memset(memory, 0, size);
  return memory;
}

void free_memory(void* memory) { Free(memory, "memory"); }

void* allocate_page(Wait wait, Place place) {
  return Allocate(PAGE_SIZE, PAGE_SIZE, "page", wait, place);
}

void free_page(void* page) { Free(page, "page"); }

uint64_t top_of_memory() { return uint64_t{512} << 20; }

void* allocate_coherent(Device* device, size_t size, uint32_t* bus_address, Wait wait,
                        Place place) {
  void* const memory = Allocate(size, PAGE_SIZE, "coherent memory", wait, place);
  if (!memory) return nullptr;
  std::memset(memory, 0, size);
  *bus_address = Map(device, memory, size, Direction::BOTH, false);
  return memory;
}

void free_coherent(Device*, size_t size, void* memory, uint32_t bus_address) {
  // Unmapped first, since `forget_memory` would report a mapping that is still there.
  Unmap(bus_address, size, Direction::BOTH);
  Free(memory, "coherent memory");
}

uint32_t map_buffer(Device* device, void* memory, size_t size, Direction direction, Place place) {
  const uint32_t address = Map(device, memory, size, direction, false);
  take_note("mapping", address, std::to_string(size) + " bytes", place);
  return address;
}

void unmap_buffer(Device*, uint32_t bus_address, size_t size, Direction direction) {
  // Without a note `drop_note` has already reported it, and `Unmap` would only add a second
  // finding for the same mistake.
  if (drop_note("mapping", bus_address)) Unmap(bus_address, size, direction);
}

int map_segments(Device* device, Segment* segments, int count, Direction direction, Place place) {
  for (int i = 0; i < count; ++i) {
    segments[i].bus_address =
        map_buffer(device, segments[i].memory, segments[i].length, direction, place);
  }
  return count;
}

void unmap_segments(Device* device, Segment* segments, int count, Direction direction) {
  for (int i = 0; i < count; ++i)
    unmap_buffer(device, segments[i].bus_address, segments[i].length, direction);
}

// The first request maps the whole block that holds the address, and later ones find that mapping
// again, so all places in a block keep their distances. A pointer 0x100 bytes into the block gets
// the mapping's address plus 0x100.
uint32_t bus_address(const void* memory) {
  const uint64_t key = key_of(memory);
  auto block = blocks.upper_bound(key);
  if (block == blocks.begin() || key >= std::prev(block)->first + std::prev(block)->second)
    fatal_finding("a bus address is wanted of memory that isn't allocated");
  --block;
  for (const auto& [address, mapping] : mappings) {
    if (mapping.permanent && key_of(mapping.memory) == block->first)
      return address + static_cast<uint32_t>(key - block->first);
  }
  // Being no null device, it makes `Map` choose from the range above 16 MB.
  static Device any{"permanent mappings", UINT32_MAX, nullptr};
  return Map(&any, reinterpret_cast<void*>(block->first), block->second, Direction::BOTH, true) +
         static_cast<uint32_t>(key - block->first);
}

bool set_dma_mask(Device* device, uint64_t mask) {
  // `Map` begins at 16 MB for such devices, so a smaller mask would leave it no room: 0xFFFFFF is
  // refused, while 0x1FFFFFF is taken.
  if (acquisition_fails() || mask < ISA_END) return false;
  device->dma_mask = mask;
  return true;
}

int request_dma_channel(int channel, const char* owner, Place place) {
  // Channel 4 links the two DMA controllers of a PC and can't serve a device.
  if (channel < 0 || channel > 7 || channel == 4) return -EINVAL;
  if (acquisition_fails() || has_note("dma channel", channel)) return -EBUSY;
  take_note("dma channel", channel, std::to_string(channel) + " of " + owner, place);
  return 0;
}

void free_dma_channel(int channel) { drop_note("dma channel", channel); }

// The devices' side.

bool read_memory(uint32_t bus_address, void* out, size_t size) {
  uint32_t offset;
  const Mapping* const mapping = Find(bus_address, size, offset);
  // The direction is seen from the device: a buffer mapped as FROM_DEVICE may be filled by it but
  // not read. `write_memory` has the mirrored test.
  if (!mapping || mapping->direction == Direction::FROM_DEVICE) {
    finding("a device reads %zu bytes at bus address %#x, which %s", size, bus_address,
            mapping ? "it may only write" : "aren't mapped");
    return false;
  }
  std::memcpy(out, mapping->memory + offset, size);
  return true;
}

bool write_memory(uint32_t bus_address, const void* bytes, size_t size) {
  uint32_t offset;
  const Mapping* const mapping = Find(bus_address, size, offset);
  if (!mapping || mapping->direction == Direction::TO_DEVICE) {
    finding("a device writes %zu bytes at bus address %#x, which %s", size, bus_address,
            mapping ? "it may only read" : "aren't mapped");
    return false;
  }
  std::memcpy(mapping->memory + offset, bytes, size);
  return true;
}

}  // namespace kern
