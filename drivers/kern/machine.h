// For simulated hardware: what a model implements, and how it reaches the machine. Models are
// ordinary C++; drivers never include this.
//
// A model keeps to the register contract of its device, not to any driver's habits: whatever the
// contract forbids, it reports with `finding`. It calls no other function of the kernel.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "drivers/kern/device.h"

namespace kern {

class Model {
 public:
  virtual ~Model() = default;

  /// An access to an address that the model occupies, by the driver. Sizes are 1, 2 and 4 bytes.
  virtual uint32_t read(uint32_t address, int size) = 0;
  virtual void write(uint32_t address, int size, uint32_t value) = 0;

  // For the loader's commands.

  /// The registers and what is under way, a few lines.
  virtual std::string dump() { return {}; }
  /// Something happens to the device: "error", "stall", "reset", "stray". False when it knows none
  /// such.
  virtual bool poke(std::string_view) { return false; }
  /// Bytes arrive from outside: a frame, or characters one after the other.
  virtual bool receive(const std::vector<uint8_t>&) { return false; }
  /// What it has sent since the last call: frames, or one row of characters.
  virtual std::vector<std::vector<uint8_t>> sent() { return {}; }
};

/// The text behind `kload -d MODEL,`: key and value.
using ModelOptions = std::map<std::string, std::string, std::less<>>;

/// Ports lie below this address, device memory above.
constexpr uint32_t PORTS_END = 0x10000;

/// Accesses to these addresses go to the model from now on, or no longer.
void occupy(Model& model, uint32_t first, uint32_t size);
void vacate(uint32_t first, uint32_t size);

/// A record for `add_pci_device` with a slot, an interrupt line and addresses that nobody else has.
/// The ranges come with their sizes.
PciDevice place_pci_device(uint16_t vendor, uint16_t device,
                           std::initializer_list<PciDevice::Resource> ranges);
/// Puts a device on the PCI bus. `configuration` holds its words by their offset, beyond those that
/// the record has.
void add_pci_device(const PciDevice& device, std::map<int, uint32_t> configuration = {});

/// Microseconds since the start.
uint64_t now();
/// Calls the function when that time has passed. Models live as long as the machine.
void after(uint64_t microseconds, std::function<void()> function);

/// The device's interrupt pin. Handlers run later, when the driver allows it. PCI devices hold the
/// line until they are served; on the ISA bus only its rise counts.
enum class Trigger { LEVEL, EDGE };
void set_interrupt(const Model& device, int irq, bool active, Trigger trigger);
/// A short pulse on the line, without any device behind it.
void stray_interrupt(int irq);

/// Memory by bus address, as a device reaches it: all of it must be mapped, in that direction. What
/// isn't is a finding; then nothing is moved, and the answer is false.
bool read_memory(uint32_t bus_address, void* out, size_t size);
bool write_memory(uint32_t bus_address, const void* bytes, size_t size);

/// The driver has done what the hardware doesn't allow. The run goes on, and ends with status 3.
[[gnu::format(printf, 1, 2)]] void finding(const char* format, ...);

}  // namespace kern
