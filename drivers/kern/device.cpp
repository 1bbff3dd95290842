/*
 * Keeps the PCI slots and platform devices of the simulated machine and brings them together with
 * their drivers. PCI devices must be in place before their driver registers, because that is when
 * its probe is called; platform devices and drivers may come in either order. Unregistering a
 * driver calls its remove function for the devices it took. Many calls that acquire something
 * first ask acquisition_fails(), so that a test can make them fail.
 */
#include "drivers/kern/device.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <string>
#include <tuple>

#include "drivers/kern/internal.h"
#include "drivers/kern/machine.h"

namespace kern {
namespace {

struct PciSlot {
  PciDevice device;
  // Words by their offset, a multiple of 4. They come before the values that read_config32() makes
  // from the record.
  std::map<int, uint32_t> configuration;
  PciDriver* driver = nullptr;
};

// Each slot has its own memory, so pointers that drivers hold to a device stay good when others
// are inserted.
std::vector<std::unique_ptr<PciSlot>> slots;  ///< in the order of the bus
std::vector<PlatformDevice*> platform_devices;
std::vector<PlatformDriver*> platform_drivers;
std::map<const PlatformDevice*, PlatformDriver*> bound;

bool Fits(uint16_t wanted, uint16_t id) { return wanted == ANY_ID || wanted == id; }

/// By its place, so that a driver's copy of the record will do.
PciSlot& SlotOf(const PciDevice* device) {
  for (const auto& slot : slots) {
    if (slot->device.bus == device->bus &&
        device_function(slot->device) == device_function(*device))
      return *slot;
  }
  fatal_finding("a PCI device is used that isn't there");
}

void Bind(PlatformDriver* driver, PlatformDevice* device) {
  if (std::strcmp(driver->name, device->name) != 0 || bound.contains(device)) return;
  // A driver without a probe takes the device. After a failed probe the device stays free for
  // another driver of that name.
  if (!driver->probe || driver->probe(device) == 0) bound[device] = driver;
}

void Unbind(const PlatformDevice* device) {
  const auto binding = bound.find(device);
  if (binding == bound.end()) return;
  PlatformDriver* const driver = binding->second;
  // The entry goes before the driver's remove function runs, so the driver had to be read from it
  // first.
  bound.erase(binding);
  if (driver->remove) driver->remove(const_cast<PlatformDevice*>(device));
}

}  // namespace

PciDevice place_pci_device(uint16_t vendor, uint16_t device,
                           std::initializer_list<PciDevice::Resource> ranges) {
  static uint8_t next_slot = 8;
  static uint32_t next_port = 0xC000, next_memory = 0xF0000000;
  static constexpr int IRQS[] = {11, 10, 9, 5, 15, 14, 12, 7};
  PciDevice record{};
  record.name = "pci";
  record.dma_mask = UINT32_MAX;
  record.vendor = vendor;
  record.device = device;
  // Slot 8 gets 11, slot 9 gets 10. After eight devices the numbers repeat, so the ninth shares 11
  // with the first.
  record.irq = IRQS[next_slot % std::size(IRQS)];
  record.slot = next_slot++;
  int index = 0;
  for (PciDevice::Resource range : ranges) {
    uint32_t& next = range.is_memory ? next_memory : next_port;
    const uint32_t room = range.is_memory ? PORTS_END : 0x100;
    range.start = range.size > 0 ? next : 0;
    // Rounded up to whole units: 0x20 ports use up 0x100, and 0x180 use up 0x200. An empty range
    // takes nothing but keeps its index.
    next += (range.size + room - 1) / room * room;
    record.resources[index++] = range;
  }
  return record;
}

void add_pci_device(const PciDevice& device, std::map<int, uint32_t> configuration) {
  auto slot = std::make_unique<PciSlot>(PciSlot{device, std::move(configuration)});
  // Before the first slot with a higher place, which keeps the list in bus order for
  // next_pci_device() and the probes.
  const auto place = std::find_if(slots.begin(), slots.end(), [&](const auto& other) {
    return std::tuple(device.bus, device_function(device)) <
           std::tuple(other->device.bus, device_function(other->device));
  });
  slots.insert(place, std::move(slot));
}

int enable_device(PciDevice* device) {
  // Only for its check: a device that isn't there ends in a fatal finding.
  SlotOf(device);
  return acquisition_fails() ? -ENODEV : 0;
}

void disable_device(PciDevice* device) { SlotOf(device); }

void set_bus_master(PciDevice* device) { SlotOf(device); }

uint32_t read_config32(PciDevice* device, int offset) {
  const PciSlot& slot = SlotOf(device);
  const auto word = slot.configuration.find(offset & ~3);
  if (word != slot.configuration.end()) return word->second;
  switch (offset & ~3) {
    case 0:
      // Vendor in the low half: vendor 0x1234 and device 0x5678 read as 0x56781234.
      return slot.device.vendor | uint32_t{slot.device.device} << 16;
    case 0x2C:
      return slot.device.subsystem_vendor | uint32_t{slot.device.subsystem_device} << 16;
    default:
      return 0;
  }
}

uint16_t read_config16(PciDevice* device, int offset) {
  // Offset 0x2E reads the word at 0x2C and shifts it by 2 * 8 = 16 bits, which leaves the upper
  // half.
  return static_cast<uint16_t>(read_config32(device, offset) >> (offset & 2) * 8);
}

PciDevice* next_pci_device(uint16_t vendor, uint16_t device, PciDevice* previous) {
  auto slot = slots.begin();
  if (previous) {
    // Compared by address, unlike in SlotOf(), so a driver's copy of the record isn't found and
    // the search ends with null.
    slot = std::find_if(slots.begin(), slots.end(),
                        [&](const auto& other) { return &other->device == previous; });
    if (slot != slots.end()) ++slot;
  }
  for (; slot != slots.end(); ++slot) {
    PciDevice& found = (*slot)->device;
    if (Fits(vendor, found.vendor) && Fits(device, found.device)) return &found;
  }
  return nullptr;
}

int register_pci_driver(PciDriver* driver, Place place) {
  if (acquisition_fails()) return -ENOMEM;
  take_note("pci driver", key_of(driver), driver->name, place);
  for (const auto& slot : slots) {
    PciDevice& device = slot->device;
    // The first entry that fits decides: if its probe fails, later entries aren't tried. A slot
    // that has a driver is passed over.
    for (const PciId* id = driver->ids; id->vendor != 0 && !slot->driver; ++id) {
      if (!Fits(id->vendor, device.vendor) || !Fits(id->device, device.device) ||
          !Fits(id->subsystem_vendor, device.subsystem_vendor) ||
          !Fits(id->subsystem_device, device.subsystem_device))
        continue;
      if (driver->probe(&device, id) == 0) slot->driver = driver;
      break;
    }
  }
  return 0;
}

void unregister_pci_driver(PciDriver* driver) {
  for (const auto& slot : slots) {
    if (slot->driver != driver) continue;
    // The slot still counts as the driver's while its remove function runs.
    driver->remove(&slot->device);
    slot->driver = nullptr;
  }
  drop_note("pci driver", key_of(driver));
}

PlatformDevice* allocate_platform_device(const char* name, int id, Place place) {
  if (acquisition_fails()) return nullptr;
  auto* const device = new PlatformDevice{{name, UINT32_MAX, nullptr}, id, nullptr};
  take_note("platform device", key_of(device), name, place);
  return device;
}

int add_platform_device(PlatformDevice* device) {
  // After a failure the device is in no list but still allocated; the caller must give it to
  // remove_platform_device().
  if (acquisition_fails()) return -ENOMEM;
  platform_devices.push_back(device);
  for (PlatformDriver* driver : platform_drivers) Bind(driver, device);
  return 0;
}

void remove_platform_device(PlatformDevice* device) {
  if (!drop_note("platform device", key_of(device))) return;
  // The driver's remove function gets the device, so this must come before the delete.
  Unbind(device);
  std::erase(platform_devices, device);
  delete device;
}

int register_platform_driver(PlatformDriver* driver, Place place) {
  if (acquisition_fails()) return -ENOMEM;
  take_note("platform driver", key_of(driver), driver->name, place);
  platform_drivers.push_back(driver);
  for (PlatformDevice* device : platform_devices) Bind(driver, device);
  return 0;
}

void unregister_platform_driver(PlatformDriver* driver) {
  // Unbind() changes only the bindings, not the list that is walked here, so the devices stay and
  // another driver can take them later.
  for (const PlatformDevice* device : platform_devices) {
    const auto binding = bound.find(device);
    if (binding != bound.end() && binding->second == driver) Unbind(device);
  }
  std::erase(platform_drivers, driver);
  drop_note("platform driver", key_of(driver));
}

}  // namespace kern
