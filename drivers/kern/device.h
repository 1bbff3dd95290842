// Devices on the PCI bus and on the board itself, and the drivers that take them.
#pragma once

#include <cstdint>

#include "drivers/kern/place.h"

namespace kern {

struct Device {
  const char* name;
  uint64_t dma_mask;
  void* driver_data;  ///< the driver's own
};

constexpr uint16_t ANY_ID = 0xFFFF;

struct PciId {
  uint16_t vendor, device;
  uint16_t subsystem_vendor = ANY_ID, subsystem_device = ANY_ID;
  unsigned long data = 0;  ///< the driver's own
};

/// A driver may copy the record and use the copy for memory.
struct PciDevice : Device {
  uint16_t vendor, device, subsystem_vendor, subsystem_device;
  uint8_t bus, slot, function;
  int irq;
  /// A range of ports or of device memory.
  struct Resource {
    uint32_t start, size;
    bool is_memory;
  } resources[6];
};

/// Device and function in one number, as configuration addresses have them.
constexpr int device_function(const PciDevice& device) {
  return device.slot << 3 | device.function;
}

/// 0, or a negative error number.
int enable_device(PciDevice* device);
void disable_device(PciDevice* device);
/// From now on the device may reach memory.
void set_bus_master(PciDevice* device);
uint16_t read_config16(PciDevice* device, int offset);
uint32_t read_config32(PciDevice* device, int offset);

/// The next one after `previous` (null: the first) in the order of the bus, or null.
PciDevice* next_pci_device(uint16_t vendor, uint16_t device, PciDevice* previous);

struct PciDriver {
  const char* name;
  const PciId* ids;  ///< the last one has vendor 0
  /// 0 takes the device; a negative error number leaves it to others.
  int (*probe)(PciDevice* device, const PciId* id);
  void (*remove)(PciDevice* device);
  /// Before the machine is turned off; may be null.
  void (*shutdown)(PciDevice* device) = nullptr;
};

/// Probes every device that fits, now. 0, or a negative error number, whatever the probes answer.
int register_pci_driver(PciDriver* driver, Place place = Place::current());
/// Removes its devices first.
void unregister_pci_driver(PciDriver* driver);

/// A device that no bus can find; its driver has the same name.
struct PlatformDevice : Device {
  int id;      ///< -1: the only one of its name
  void* data;  ///< what the board says about it
};

/// Null when there is no memory. `name` must stay.
PlatformDevice* allocate_platform_device(const char* name, int id, Place place = Place::current());
int add_platform_device(PlatformDevice* device);
/// Also when it was never added; frees it.
void remove_platform_device(PlatformDevice* device);

struct PlatformDriver {
  const char* name;
  int (*probe)(PlatformDevice* device);
  void (*remove)(PlatformDevice* device);
  int (*suspend)(PlatformDevice* device) = nullptr;
  int (*resume)(PlatformDevice* device) = nullptr;
};

int register_platform_driver(PlatformDriver* driver, Place place = Place::current());
void unregister_platform_driver(PlatformDriver* driver);

}  // namespace kern
