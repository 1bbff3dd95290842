// Looks for adapters, in the order in which the BIOS numbers their disks.

#include "drivers/BusLogic/buslogic.h"
#include "drivers/kern/io.h"

namespace buslogic {

// Builds the list of places where host adapters may sit and later tests one such place.
// BusLogic_InitializeProbeInfoList walks the PCI devices, then the ISA addresses, and lends one
// prototype adapter to the helpers, which point its io_address at card after card to send
// commands. The helpers append to the shared list and count, so the list must have room for
// MAX_PROBES entries beforehand and the count must start at 0, because the number of FlashPoints
// serves as the index of the first MultiMaster. The order of the entries is the result that
// matters. BusLogic_ProbeHostAdapter then checks at the ports whether an adapter really answers.
ProbeInfo* BusLogic_ProbeInfoList = nullptr;
int BusLogic_ProbeInfoCount = 0;

namespace {

constexpr uint16_t BUSLOGIC_VENDOR = 0x104B, FLASHPOINT_DEVICE = 0x8130,
                   MULTIMASTER_DEVICE = 0x1040, OLD_MULTIMASTER_DEVICE = 0x0140;
// One past the last ISA index. take_isa_address returns it for "none", and the same value is sent
// to an adapter to switch its ISA address off.
constexpr uint8_t NO_ISA_ADDRESS = ISA_COUNT;

bool is_list_full() { return BusLogic_ProbeInfoCount >= MAX_PROBES; }

// With limited_isa the user's mask decides alone and the ports are not tested; otherwise the
// address qualifies when its four ports are free.
bool qualifies(int index) {
  const ProbeOptions& options = BusLogic_ProbeOptions;
  // The shift binds tighter than the mask: isa_addresses 0x05 admits indexes 0 and 2 and turns
  // down index 1.
  if (options.limited_isa) return options.isa_addresses >> index & 1;
  return kern::are_ports_free(ISA_ADDRESSES[index], 4);
}

void BusLogic_AppendProbeAddressISA(uint32_t address) {
  // A full list drops the address without a message, unlike append.
  if (is_list_full()) return;
  ProbeInfo& probe = BusLogic_ProbeInfoList[BusLogic_ProbeInfoCount++];
  probe = {};
  probe.type = MULTIMASTER;
  probe.bus = ISA;
  probe.io_address = address;
}

/// By bus and device; equal ones keep their order.
void BusLogic_SortProbeInfo(ProbeInfo* list, int count) {
  // The bus outweighs any device number below 256: bus 1 device 2 gives 258 and comes after bus 0
  // device 31, which gives 31.
  const auto place = [](const ProbeInfo& probe) { return probe.pci_bus << 8 | probe.pci_device; };
  for (int end = count - 1; end > 0; --end) {
    for (int i = 0; i < end; ++i) {
      // Swapping only when strictly greater is what keeps equal entries in their order.
      if (place(list[i]) <= place(list[i + 1])) continue;
      const ProbeInfo first = list[i];
      list[i] = list[i + 1];
      list[i + 1] = first;
    }
  }
}

/// The probe of a PCI device, once its resources make sense. False, after saying why, if they
/// don't. One that another driver runs is left alone.
bool examine(kern::PciDevice* device, AdapterType type, ProbeInfo& probe) {
  // The ports are checked before the device is enabled, so a device in use elsewhere isn't
  // touched. These three refusals are silent; the ones further down print a message.
  if (!kern::are_ports_free(device->resources[0].start, device->resources[0].size) ||
      kern::enable_device(device) != 0 || !kern::set_dma_mask(device, UINT32_MAX))
    return false;
  const char* const kind = type == MULTIMASTER ? "MultiMaster" : "FlashPoint";
  probe = {type,
           PCI,
           device->resources[0].start,
           device->resources[1].start,
           device,
           device->bus,
           device->slot,
           static_cast<uint8_t>(device->irq)};
  const auto complain_about_io = [&] {
    BusLogic_Message(ERROR, nullptr, "at PCI Bus %d Device %d I/O Address 0x%X\n", probe.pci_bus,
                     probe.pci_device, probe.io_address);
    return false;
  };
  if (device->resources[0].is_memory) {
    BusLogic_Message(ERROR, nullptr, "BusLogic: Base Address0 0x%X not I/O for %s Host Adapter\n",
                     probe.io_address, kind);
    return complain_about_io();
  }
  // A missing second region, of size 0, is accepted; one that exists must be memory.
  if (device->resources[1].size > 0 && !device->resources[1].is_memory) {
    BusLogic_Message(ERROR, nullptr,
                     "BusLogic: Base Address1 0x%X not Memory for %s Host Adapter\n",
                     probe.pci_address, kind);
    BusLogic_Message(ERROR, nullptr, "at PCI Bus %d Device %d PCI Address 0x%X\n", probe.pci_bus,
                     probe.pci_device, probe.pci_address);
    return false;
  }
  if (probe.irq == 0) {
    BusLogic_Message(ERROR, nullptr, "BusLogic: IRQ Channel %d invalid for %s Host Adapter\n",
                     probe.irq, kind);
    return complain_about_io();
  }
  if (traces(TRACE_PROBE)) {
    BusLogic_Message(NOTICE, nullptr,
                     type == MULTIMASTER ? "BusLogic: PCI MultiMaster Host Adapter detected at\n"
                                         : "BusLogic: FlashPoint Host Adapter detected at\n");
    BusLogic_Message(NOTICE, nullptr,
                     "BusLogic: PCI Bus %d Device %d I/O Address 0x%X PCI Address 0x%X\n",
                     probe.pci_bus, probe.pci_device, probe.io_address, probe.pci_address);
  }
  return true;
}

/// False, after saying so, when the list is full.
bool append(const ProbeInfo& probe) {
  if (is_list_full()) {
    BusLogic_Message(WARNING, nullptr, "BusLogic: Too many Host Adapters detected\n");
    return false;
  }
  BusLogic_ProbeInfoList[BusLogic_ProbeInfoCount++] = probe;
  return true;
}

int BusLogic_InitializeFlashPointProbeInfo() {
  const int first = BusLogic_ProbeInfoCount;
  kern::PciDevice* device = nullptr;
  // A device that append turns away doesn't end the loop, so each further one is warned about too.
  while ((device = kern::next_pci_device(BUSLOGIC_VENDOR, FLASHPOINT_DEVICE, device))) {
    ProbeInfo probe;
    if (examine(device, FLASHPOINT, probe)) append(probe);
  }
  // Sorts just the entries added here; what was in the list before keeps its place.
  BusLogic_SortProbeInfo(BusLogic_ProbeInfoList + first, BusLogic_ProbeInfoCount - first);
  return BusLogic_ProbeInfoCount - first;
}

/// Asks an adapter for its address on the ISA bus, and takes that away from it.
uint8_t take_isa_address(Adapter& prototype) {
  kern::out8(INTERRUPT_RESET, prototype.io_address + CONTROL);
  uint8_t information[4];
  // The answer counts only when all four bytes arrived; a short one makes the ISA address unknown.
  const bool is_known = BusLogic_Command(prototype, INQUIRE_PCI_INFORMATION, nullptr, 0,
                                         information, sizeof information) == sizeof information;
  const uint8_t disabled = NO_ISA_ADDRESS;
  // Sent even when the inquiry failed. The address must have been read by then, since this command
  // gives it up.
  BusLogic_Command(prototype, MODIFY_IO_ADDRESS, &disabled, 1, nullptr, 0);
  // An index outside the table also becomes NO_ISA_ADDRESS, so callers can use the result as an
  // index into an array of ISA_COUNT + 1.
  return is_known && information[0] < ISA_COUNT ? information[0] : NO_ISA_ADDRESS;
}

/// The setting that adapters are scanned by bus and device.
bool forces_bus_order(Adapter& prototype) {
  // An offset in the adapter's local RAM and the number of bytes to fetch from there.
  const uint8_t place[2] = {109, 1};
  uint8_t setting = 0, board[4] = {};
  BusLogic_Command(prototype, FETCH_LOCAL_RAM, place, 2, &setting, 1);
  BusLogic_Command(prototype, INQUIRE_BOARD_ID, nullptr, 0, board, sizeof board);
  // The setting counts only for boards whose third ID byte is '5'. Both buffers start as zeros, so
  // a command that delivers nothing yields false.
  return board[2] == '5' && (setting & 1);
}

/// Adapters without ports of their own on the PCI bus were found by their ISA address.
void claim_old_pci_adapters() {
  kern::PciDevice* device = nullptr;
  while ((device = kern::next_pci_device(BUSLOGIC_VENDOR, OLD_MULTIMASTER_DEVICE, device))) {
    if (kern::enable_device(device) != 0 || !kern::set_dma_mask(device, UINT32_MAX) ||
        device->resources[0].start == 0 || device->irq == 0)
      continue;
    for (int i = 0; i < BusLogic_ProbeInfoCount; ++i) {
      ProbeInfo& probe = BusLogic_ProbeInfoList[i];
      // Matches by I/O address, so the entry made for the ISA scan is turned into a PCI one in
      // place. Its position in the list stays, and no second entry appears for the same card.
      if (probe.type != MULTIMASTER || probe.io_address != device->resources[0].start) continue;
      probe = {MULTIMASTER, PCI,         probe.io_address, 0,
               device,      device->bus, device->slot,     static_cast<uint8_t>(device->irq)};
      break;
    }
  }
}

// Reserves one entry for the adapter at the first ISA address, appends the other PCI MultiMasters,
// then adds ISA addresses that none of them held. Returns the number of PCI adapters entered in
// the list, without the ISA ones and without those that claim_old_pci_adapters converts.
int BusLogic_InitializeMultiMasterProbeInfo(Adapter& prototype) {
  if (is_list_full()) return 0;
  // The one at the first ISA address comes first.
  ProbeInfo& primary = BusLogic_ProbeInfoList[BusLogic_ProbeInfoCount++];
  // An io_address of 0 marks the reserved entry as still unfilled; the tests below rely on that.
  primary = {};
  const int first = BusLogic_ProbeInfoCount;
  // The extra element takes the marks of adapters that report NO_ISA_ADDRESS.
  bool is_seen[ISA_COUNT + 1] = {};
  bool sorts = false, is_first = true;
  int count = 0;
  kern::PciDevice* device = nullptr;
  while ((device = kern::next_pci_device(BUSLOGIC_VENDOR, MULTIMASTER_DEVICE, device))) {
    ProbeInfo probe;
    if (!examine(device, MULTIMASTER, probe)) continue;
    // The commands in take_isa_address and forces_bus_order go to this address, so it must be set
    // first.
    prototype.io_address = probe.io_address;
    const uint8_t isa_address = take_isa_address(prototype);
    is_seen[isa_address] = true;
    // The first adapter that passes examine answers for all of them.
    if (is_first) sorts = forces_bus_order(prototype);
    is_first = false;
    // Once the reserved entry is taken, a second adapter that reports index 0 is appended like the
    // others.
    if (isa_address == 0 && primary.io_address == 0) {
      primary = probe;
      ++count;
    } else if (append(probe)) {
      ++count;
    }
  }
  // The reserved entry lies before first and is left out of the sort.
  if (sorts)
    BusLogic_SortProbeInfo(BusLogic_ProbeInfoList + first, BusLogic_ProbeInfoCount - first);

  if (!BusLogic_ProbeOptions.no_isa) {
    if (primary.io_address == 0 && qualifies(0)) {
      primary.type = MULTIMASTER;
      primary.bus = ISA;
      primary.io_address = ISA_ADDRESSES[0];
    }
    for (int i = 1; i < ISA_COUNT; ++i) {
      // An index that a PCI adapter reported is skipped, since that adapter is already listed by
      // its PCI ports.
      if (!is_seen[i] && qualifies(i)) BusLogic_AppendProbeAddressISA(ISA_ADDRESSES[i]);
    }
  }
  // Runs last because it looks for entries that the ISA scan has just added.
  claim_old_pci_adapters();
  return count;
}

/// Whether the BIOS's first drive belongs to a MultiMaster.
bool boots_from(Adapter& prototype, const ProbeInfo* list, int count) {
  for (int i = 0; i < count; ++i) {
    // The first PCI entry decides; later ones are not asked. Without a PCI entry the answer is
    // false.
    if (list[i].bus != PCI) continue;
    prototype.io_address = list[i].io_address;
    const uint8_t place[2] = {0x11, 1};
    uint8_t map = 0;
    BusLogic_Command(prototype, FETCH_LOCAL_RAM, place, 2, &map, 1);
    return (map & 0x18) != 0;
  }
  return false;
}

// Rotates the list left by one, moved times, which keeps the order within both groups: F1 F2 M1
// with moved 2 becomes F2 M1 F1, then M1 F1 F2.
void put_last(ProbeInfo* list, int moved, int count) {
  for (; moved > 0; --moved) {
    const ProbeInfo first = list[0];
    for (int i = 0; i + 1 < count; ++i) list[i] = list[i + 1];
    list[count - 1] = first;
  }
}

}  // namespace

// Chooses the order of the two kinds: an option fixes it, or else FlashPoints go first unless the
// BIOS's drive map speaks for a MultiMaster.
void BusLogic_InitializeProbeInfoList(Adapter& prototype) {
  const ProbeOptions& options = BusLogic_ProbeOptions;
  prototype.type = MULTIMASTER;
  if (options.no_pci) {
    for (int i = 0; i < ISA_COUNT && !options.no_isa; ++i) {
      if (qualifies(i)) BusLogic_AppendProbeAddressISA(ISA_ADDRESSES[i]);
    }
    return;
  }
  if (options.multimaster_first) {
    BusLogic_InitializeMultiMasterProbeInfo(prototype);
    BusLogic_InitializeFlashPointProbeInfo();
    return;
  }
  const int flashpoints = BusLogic_InitializeFlashPointProbeInfo();
  const int multimasters = BusLogic_InitializeMultiMasterProbeInfo(prototype);
  // With just one kind of PCI adapter found there is nothing to reorder, and the drive map isn't
  // read.
  if (options.flashpoint_first || flashpoints == 0 || multimasters == 0) return;
  if (boots_from(prototype, BusLogic_ProbeInfoList + flashpoints,
                 BusLogic_ProbeInfoCount - flashpoints))
    put_last(BusLogic_ProbeInfoList, flashpoints, BusLogic_ProbeInfoCount);
}

// A FlashPoint is left to FPT_ProbeCard, which also fills its settings; a MultiMaster is judged by
// three port reads that send it no command.
bool BusLogic_ProbeHostAdapter(Adapter& adapter) {
  if (is_flashpoint(adapter)) {
    adapter.flashpoint.base = adapter.io_address;
    adapter.flashpoint.irq = adapter.irq;
    if (!FPT_ProbeCard(adapter.flashpoint)) {
      BusLogic_Message(ERROR, &adapter,
                       "BusLogic: FlashPoint Host Adapter detected at PCI Bus %d Device %d\n",
                       adapter.pci_bus, adapter.pci_device);
      BusLogic_Message(ERROR, &adapter,
                       "BusLogic: I/O Address 0x%X PCI Address 0x%X, but FlashPoint\n",
                       adapter.io_address, adapter.pci_address);
      BusLogic_Message(ERROR, &adapter, "BusLogic: Probe Function failed to validate it.\n");
      return false;
    }
    if (traces(TRACE_PROBE)) {
      BusLogic_Message(NOTICE, &adapter, "BusLogic_Probe(0x%X): FlashPoint Found\n",
                       adapter.io_address);
    }
    return true;
  }
  const uint8_t status = kern::in8(adapter.io_address + STATUS);
  const uint8_t interrupt = kern::in8(adapter.io_address + INTERRUPT);
  const uint8_t geometry = kern::in8(adapter.io_address + GEOMETRY);
  if (traces(TRACE_PROBE)) {
    BusLogic_Message(NOTICE, &adapter,
                     "BusLogic_Probe(0x%X): Status 0x%02X, Interrupt 0x%02X, Geometry 0x%02X\n",
                     adapter.io_address, status, interrupt, geometry);
  }
  constexpr uint8_t NEVER = COMMAND_INVALID | STATUS_RESERVED | PARAMETER_BUSY | DIAGNOSTIC_ACTIVE;
  // Ports that read as 0xFF fail here, by the status bits and by the geometry; a status of 0 fails
  // as well.
  const bool is_there =
      status != 0 && !(status & NEVER) && !(interrupt & NEVER_INTERRUPTS) && geometry != 0xFF;
  return is_there || note_silence(adapter);
}

}  // namespace buslogic
