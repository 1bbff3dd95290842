// Memory, and how devices reach it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "drivers/kern/place.h"

namespace kern {

struct Device;

constexpr size_t PAGE_SIZE = 4096;

/// Whether the caller may sleep until there is memory.
enum class Wait { MAY_SLEEP, NEVER };

/// Null when there is none. Both are given back with `free_memory`, which takes null too.
void* allocate(size_t size, Wait wait, Place place = Place::current());
void* allocate_zeroed(size_t size, Wait wait, Place place = Place::current());
void free_memory(void* memory);

/// A page-aligned page.
void* allocate_page(Wait wait, Place place = Place::current());
void free_page(void* page);

/// The machine has no memory above this address: an ISA device reaches only the first 16 MB.
uint64_t top_of_memory();

// Devices know memory by 32-bit bus addresses, which are no host addresses, and reach only what is
// mapped for them. A null device is an ISA one.

enum class Direction : uint8_t { BOTH, TO_DEVICE, FROM_DEVICE, NONE };

/// Zeroed and page-aligned memory that a device and the driver use at the same time.
void* allocate_coherent(Device* device, size_t size, uint32_t* bus_address, Wait wait,
                        Place place = Place::current());
void free_coherent(Device* device, size_t size, void* memory, uint32_t bus_address);

/// One buffer, until it is unmapped with the same values.
uint32_t map_buffer(Device* device, void* memory, size_t size, Direction direction,
                    Place place = Place::current());
void unmap_buffer(Device* device, uint32_t bus_address, size_t size, Direction direction);

/// A piece of a command's data.
struct Segment {
  void* memory;
  uint32_t length;
  uint32_t bus_address;  ///< once mapped
};

/// Fills in the bus addresses; answers the number of segments, 0 on failure. Unmapped with the same
/// values.
int map_segments(Device* device, Segment* segments, int count, Direction direction,
                 Place place = Place::current());
void unmap_segments(Device* device, Segment* segments, int count, Direction direction);

/// The address of allocated memory, a page or a network frame, for as long as that isn't freed.
uint32_t bus_address(const void* memory);

/// False when the platform can't keep to it. A new device has 32 bits.
bool set_dma_mask(Device* device, uint64_t mask);

/// The DMA controller of the ISA bus: 0, or a negative error number when the channel is taken.
int request_dma_channel(int channel, const char* owner, Place place = Place::current());
void free_dma_channel(int channel);

}  // namespace kern
