// Ports and device memory. A module may use only what it has claimed; while it loads, also what
// nobody has.
#pragma once

#include <cstddef>
#include <cstdint>

#include "drivers/kern/place.h"

namespace kern {

uint8_t in8(uint32_t port);
uint16_t in16(uint32_t port);
uint32_t in32(uint32_t port);
void out8(uint8_t value, uint32_t port);
void out16(uint16_t value, uint32_t port);
void out32(uint32_t value, uint32_t port);

/// With a pause after the access, for slow devices.
uint8_t in8_pause(uint32_t port);
void out8_pause(uint8_t value, uint32_t port);

/// `count` 32-bit words through one port; `words` needs no alignment.
void in32_block(uint32_t port, void* words, size_t count);
void out32_block(uint32_t port, const void* words, size_t count);

/// False when a part of the range is taken.
bool claim_ports(uint32_t first, uint32_t count, const char* owner, Place place = Place::current());
void release_ports(uint32_t first, uint32_t count);
bool are_ports_free(uint32_t first, uint32_t count);

bool claim_device_memory(uint32_t first, uint32_t size, const char* owner,
                         Place place = Place::current());
void release_device_memory(uint32_t first, uint32_t size);

/// Device memory as the driver sees it: an address for the functions below, not for the processor.
/// 0 when it can't be mapped.
uintptr_t map_device_memory(uint32_t first, uint32_t size, Place place = Place::current());
void unmap_device_memory(uintptr_t mapped);
uint8_t read8(uintptr_t mapped);
uint32_t read32(uintptr_t mapped);
void write8(uint8_t value, uintptr_t mapped);
void write32(uint32_t value, uintptr_t mapped);

}  // namespace kern
