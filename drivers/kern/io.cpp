/*
 * Carries a driver's port and device memory accesses to the model that occupies the address, and
 * checks that the driver may make them. Ports and device memory share one 32-bit address space, so
 * the same claims, lookup and access code serve both; mapped pointers are first turned back into
 * such addresses. Each read or write then moves the clock by a microsecond and gives interrupts a
 * chance to come. Devices can also fall silent after a set number of accesses, after which reads
 * are answered here without the model.
 */
#include "drivers/kern/io.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>

#include "drivers/kern/internal.h"
#include "drivers/kern/machine.h"

namespace kern {
namespace {

struct Range {
  uint32_t first, size;
  // One comparison checks both ends, because an address below `first` wraps to a huge number. With
  // first 0x300 and size 0x20, 0x31F gives 0x1F and is inside, while 0x2FF gives 0xFFFFFFFF and is
  // not.
  bool Holds(uint32_t address) const { return address - first < size; }
  // The ends are 64 bits wide, so a range up to the top of the address space ends at 0x100000000
  // and not at 0. Ranges that only touch don't meet.
  bool Meets(const Range& other) const {
    return first < uint64_t{other.first} + other.size && other.first < uint64_t{first} + size;
  }
};

struct Occupied : Range {
  Model* model;
};

constexpr uint32_t PAUSE_PORT = 0x80;
constexpr int MOST_POLLS = 4'000'000;
/// Device memory as drivers see it lies where no other pointer does.
constexpr uintptr_t MAPPED = uintptr_t{0x6B} << 56;

/// A device that stops answering.
struct Silent {
  Silence how;
  // 0 means dead.
  uint64_t accesses_left;
};

std::vector<Occupied> occupied;
std::map<const Model*, Silent> silent;
std::vector<Range> claims, mapped_ranges;
uint64_t accesses = 0;
// The last value read at each address, cut to the size of the access. It serves both the search
// for endless polling and the answers of a frozen device.
std::map<uint32_t, uint32_t> last_read;
int same_reads = 0;  ///< since the last write

Model* ModelAt(uint32_t address) {
  for (const Occupied& range : occupied) {
    if (range.Holds(address)) return range.model;
  }
  return nullptr;
}

bool IsClaimed(uint32_t address) {
  return std::any_of(claims.begin(), claims.end(),
                     [&](const Range& claim) { return claim.Holds(address); });
}

/// The pause port and the ISA bus's DMA controller belong to everybody.
bool IsCommon(uint32_t port) {
  return port < 0x10 || (port >= 0x80 && port < 0x90) || (port >= 0xC0 && port < 0xE0);
}

void CheckAccess(uint32_t address) {
  // The pause port needs no claim and isn't counted as an access.
  if (address == PAUSE_PORT) return;
  ++accesses;
  if (!IsCommon(address) && !IsClaimed(address) && !is_module_loading())
    finding("%s %#x is used but not claimed", address < PORTS_END ? "port" : "device memory",
            address);
}

/// Lets the device do something for the driver. False when it is dead.
template <typename Function>
bool Ask(Model& model, Function access) {
  if (is_silent(model)) return false;
  {
    // The device's work ends with this block, before the countdown below may let its pins fall.
    const AtWork working(&model);
    access();
  }
  // The access that brings the count to 0 is still carried out and answers true; the next one
  // finds the device dead.
  const auto found = silent.find(&model);
  if (found != silent.end() && --found->second.accesses_left == 0) release_pins(model);
  return true;
}

// A dead device that is gone reads as all ones. A frozen one repeats what was last read at this
// address, or 0 if nothing was. `silent.at` finds its entry, since `Ask` refuses only devices
// listed there.
uint32_t ReadModel(Model& model, uint32_t address, int size) {
  uint32_t value;
  if (Ask(model, [&] { value = model.read(address, size); })) return value;
  const auto last = last_read.find(address);
  if (silent.at(&model).how == Silence::GONE) return UINT32_MAX;
  return last != last_read.end() ? last->second : 0;
}

uint32_t Read(uint32_t address, int size) {
  CheckAccess(address);
  Model* const model = ModelAt(address);
  // Where no model is, all ones are read.
  uint32_t value = model ? ReadModel(*model, address, size) : UINT32_MAX;
  // Size 1 gives the mask 0xFF, size 2 gives 0xFFFF. Size 4 is left out because shifting a 32-bit
  // value by 32 is undefined.
  if (size < 4) value &= (1u << 8 * size) - 1;
  // A driver that reads the same for ever waits for a device that has nothing more to do.
  const auto [last, first] = last_read.try_emplace(address, value);
  // The count isn't tied to one address: a loop over several registers that all stay the same
  // counts too. A changed value, an address read for the first time or a write starts it anew.
  same_reads = !first && last->second == value ? same_reads + 1 : 0;
  last->second = value;
  if (same_reads > MOST_POLLS) fatal_finding("address %#x is polled for ever", address);
  // The clock moves first, so that an interrupt that falls due in this microsecond can be served
  // before the driver goes on with the value.
  advance(1);
  checkpoint();
  return value;
}

void Write(uint32_t address, int size, uint32_t value) {
  CheckAccess(address);
  same_reads = 0;
  // A write to an address without a model, or to a dead device, is lost, but takes its time all
  // the same.
  if (Model* const model = ModelAt(address))
    Ask(*model, [&] { model->write(address, size, value); });
  advance(1);
  checkpoint();
}

// Holds both numbers, so a release must name the same count as the claim: 0x300 and 0x20 give
// 0x30000000020.
uint64_t KeyOf(uint32_t first, uint32_t count) { return uint64_t{first} << 32 | count; }

bool Claim(const char* kind, uint32_t first, uint32_t count, const char* owner, Place place) {
  const Range range{first, count};
  // Asked before the search for overlaps, so that a claim counts as an acquisition even when the
  // range is taken.
  if (acquisition_fails()) return false;
  if (std::any_of(claims.begin(), claims.end(),
                  [&](const Range& claim) { return claim.Meets(range); }))
    return false;
  claims.push_back(range);
  char text[160];
  std::snprintf(text, sizeof text, "%#x to %#x of %s", first, first + count - 1, owner);
  take_note(kind, KeyOf(first, count), text, place);
  return true;
}

void Release(const char* kind, uint32_t first, uint32_t count) {
  // When start, count or kind don't match a note, the claim stays as it is.
  if (!drop_note(kind, KeyOf(first, count))) return;
  std::erase_if(claims, [&](const Range& claim) { return claim.first == first; });
}

// Takes the address from the low 32 bits and demands that the rest is exactly `MAPPED`:
// 0x6B000000E0000000 becomes 0xE0000000. A pointer that was moved out of its mapping, or a plain
// device address, ends the run.
uint32_t AddressOf(uintptr_t mapped) {
  const auto address = static_cast<uint32_t>(mapped & UINT32_MAX);
  if (mapped - address != MAPPED ||
      std::none_of(mapped_ranges.begin(), mapped_ranges.end(),
                   [&](const Range& range) { return range.Holds(address); }))
    fatal_finding("device memory is used at %#lx, where none is mapped", mapped);
  return address;
}

}  // namespace

void occupy(Model& model, uint32_t first, uint32_t size) {
  occupied.push_back({{first, size}, &model});
}

void vacate(uint32_t first, uint32_t size) {
  // Removes whole ranges, even those that the given one meets only in part.
  std::erase_if(occupied, [&](const Occupied& range) { return range.Meets({first, size}); });
}

void silence(const Model& device, Silence how, uint64_t accesses) {
  silent[&device] = {how, accesses};
  // With no accesses left, `Ask` never gets to its countdown, so the pins must fall here.
  if (accesses == 0) release_pins(device);
}

bool is_silent(const Model& device) {
  const auto found = silent.find(&device);
  return found != silent.end() && found->second.accesses_left == 0;
}

uint64_t take_access_count() { return std::exchange(accesses, 0); }

uint8_t in8(uint32_t port) { return static_cast<uint8_t>(Read(port, 1)); }
uint16_t in16(uint32_t port) { return static_cast<uint16_t>(Read(port, 2)); }
uint32_t in32(uint32_t port) { return Read(port, 4); }
void out8(uint8_t value, uint32_t port) { Write(port, 1, value); }
void out16(uint16_t value, uint32_t port) { Write(port, 2, value); }
void out32(uint32_t value, uint32_t port) { Write(port, 4, value); }

uint8_t in8_pause(uint32_t port) {
  const uint8_t value = in8(port);
  // Costs a second microsecond and is another point where interrupts may come. Being a write, it
  // also restarts the count of equal reads.
  out8(0, PAUSE_PORT);
  return value;
}

void out8_pause(uint8_t value, uint32_t port) {
  out8(value, port);
  out8(0, PAUSE_PORT);
}

void in32_block(uint32_t port, void* words, size_t count) {
  for (size_t i = 0; i < count; ++i) {
    const uint32_t word = in32(port);
    // Equal words in a row are normal in a block, such as a sector full of zeros, and must not
    // pass for polling.
    same_reads = 0;
    std::memcpy(static_cast<char*>(words) + 4 * i, &word, 4);
  }
}

void out32_block(uint32_t port, const void* words, size_t count) {
  for (size_t i = 0; i < count; ++i) {
    uint32_t word;
    std::memcpy(&word, static_cast<const char*>(words) + 4 * i, 4);
    // Each word is an access of its own, so an interrupt may come between two of them.
    out32(word, port);
  }
}

bool claim_ports(uint32_t first, uint32_t count, const char* owner, Place place) {
  return Claim("ports", first, count, owner, place);
}
void release_ports(uint32_t first, uint32_t count) { Release("ports", first, count); }

bool are_ports_free(uint32_t first, uint32_t count) {
  return std::none_of(claims.begin(), claims.end(), [&](const Range& claim) {
    return claim.Meets({first, count});
  });
}

bool claim_device_memory(uint32_t first, uint32_t size, const char* owner, Place place) {
  return Claim("device memory", first, size, owner, place);
}
void release_device_memory(uint32_t first, uint32_t size) { Release("device memory", first, size); }

uintptr_t map_device_memory(uint32_t first, uint32_t size, Place place) {
  if (acquisition_fails()) return 0;
  mapped_ranges.push_back({first, size});
  take_note("mapped device memory", first, std::to_string(size) + " bytes", place);
  // The low 56 bits of `MAPPED` are zero, so `first` fits in unchanged. The result is never 0,
  // which is left to mean failure.
  return MAPPED | first;
}

void unmap_device_memory(uintptr_t mapped) {
  // An address outside all mappings ends the run here. One inside a mapping but not at its start
  // gets only a finding from `drop_note`, and the mapping stays.
  const uint32_t first = AddressOf(mapped);
  if (!drop_note("mapped device memory", first)) return;
  std::erase_if(mapped_ranges, [&](const Range& range) { return range.first == first; });
}

uint8_t read8(uintptr_t mapped) { return static_cast<uint8_t>(Read(AddressOf(mapped), 1)); }
uint32_t read32(uintptr_t mapped) { return Read(AddressOf(mapped), 4); }
void write8(uint8_t value, uintptr_t mapped) { Write(AddressOf(mapped), 1, value); }
void write32(uint32_t value, uintptr_t mapped) { Write(AddressOf(mapped), 4, value); }

}  // namespace kern
