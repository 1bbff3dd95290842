// Brings every adapter up, in the order of the probe list, and down again.

#include "drivers/BusLogic/buslogic.h"
#include "drivers/kern/io.h"
#include "drivers/kern/irq.h"
#include "drivers/kern/undo.h"

KERN_MODULE_INFO("license", "GPL");

namespace buslogic {

kern::List<Adapter, &Adapter::link> BusLogic_host_list;

namespace {

const char* BusLogic = nullptr;
KERN_PARAMETER(BusLogic, 0, "Options of the driver and its adapters");

constexpr uint16_t BusLogic_HostAdapterAddressCount[] = {0, 4, 256};

const char* BusLogic_DriverInfo(kern::ScsiHost* host) { return adapter_of(host).full_model_name; }

kern::HostTemplate BusLogic_template = {.name = "BusLogic",
                                        .proc_name = "BusLogic",
                                        .info = BusLogic_DriverInfo,
                                        .queue = BusLogic_QueueCommand,
                                        .host_reset = BusLogic_host_reset,
                                        .slave_configure = BusLogic_SlaveConfigure,
                                        .bios_param = BusLogic_BIOSDiskParameters,
                                        .proc_info = BusLogic_ProcDirectoryInfo,
                                        .can_queue = 1,
                                        .max_sectors = 128,
                                        .isa_dma = true,
                                        .joins_segments = true};

/// Only a MultiMaster answers this with that many bytes.
bool BusLogic_CheckHostAdapter(Adapter& adapter) {
  if (is_flashpoint(adapter)) return true;
  const uint8_t length = 14;
  uint8_t setup[14];
  const bool is_found =
      BusLogic_Command(adapter, INQUIRE_EXTENDED_SETUP, &length, 1, setup, sizeof setup) == length;
  if (traces(TRACE_PROBE)) {
    BusLogic_Message(NOTICE, &adapter, "BusLogic_Check(0x%X): MultiMaster %s\n", adapter.io_address,
                     is_found ? "Found" : "Not Found");
  }
  return is_found || note_silence(adapter);
}

/// Lets the adapter use the ISA bus's DMA channel by itself.
void cascade_dma_channel(int channel) {
  const auto number = static_cast<uint8_t>(channel & 3);
  if (channel >= 5) {
    kern::out8(0xC0 | number, 0xD6);
    kern::out8(number, 0xD4);
  } else {
    kern::out8(0xC0 | number, 0x0B);
    kern::out8(number, 0x0A);
  }
}

bool BusLogic_AcquireResources(Adapter& adapter) {
  if (adapter.irq == 0) {
    BusLogic_Message(ERROR, &adapter, "NO LEGAL INTERRUPT CHANNEL ASSIGNED - DETACHING\n");
    return false;
  }
  if (kern::request_irq(adapter.irq, BusLogic_InterruptHandler, true, adapter.full_model_name,
                        &adapter) != 0) {
    BusLogic_Message(ERROR, &adapter, "UNABLE TO ACQUIRE IRQ CHANNEL %d - DETACHING\n",
                     adapter.irq);
    return false;
  }
  adapter.has_irq = true;
  if (adapter.dma_channel == 0) return true;
  if (kern::request_dma_channel(adapter.dma_channel, adapter.full_model_name) != 0) {
    BusLogic_Message(ERROR, &adapter, "UNABLE TO ACQUIRE DMA CHANNEL %d - DETACHING\n",
                     adapter.dma_channel);
    return false;
  }
  adapter.has_dma_channel = true;
  cascade_dma_channel(adapter.dma_channel);
  return true;
}

void BusLogic_ReleaseResources(Adapter& adapter) {
  if (adapter.has_irq) kern::free_irq(adapter.irq, &adapter);
  if (adapter.has_dma_channel) kern::free_dma_channel(adapter.dma_channel);
  adapter.has_irq = adapter.has_dma_channel = false;
  if (!adapter.mailboxes) return;
  kern::free_coherent(adapter.device, adapter.mailbox_count * 16u, adapter.mailboxes,
                      adapter.mailboxes_address);
  adapter.mailboxes = nullptr;
}

/// Gives back what `bring_up` has taken, but for the ports.
void take_down(Adapter& adapter) {
  if (is_flashpoint(adapter)) FPT_ReleaseCard(adapter.card);  // nobody would serve its interrupts
  BusLogic_ReleaseResources(adapter);
  BusLogic_DestroyCCBs(adapter);
  adapter.link.unlink();
}

bool configure(Adapter& adapter) {
  if (!BusLogic_ReadHostAdapterConfiguration(adapter)) return false;
  BusLogic_ReportHostAdapterConfiguration(adapter);
  return BusLogic_AcquireResources(adapter) &&
         BusLogic_CreateAdditionalCCBs(adapter, adapter.initial_ccbs, false) &&
         BusLogic_InitializeHostAdapter(adapter) && BusLogic_TargetDeviceInquiry(adapter);
}

void set_limits(const Adapter& adapter) {
  kern::ScsiHost& host = *adapter.host;
  host.max_id = adapter.max_targets;
  host.max_lun = adapter.max_luns;
  host.max_channel = 0;
  host.unique_id = host.io_port = adapter.io_address;
  host.io_port_count = adapter.address_count;
  host.irq = adapter.irq;
  host.this_id = adapter.scsi_id;
  host.can_queue = adapter.driver_queue_depth;
  host.segment_limit = adapter.driver_segment_limit;
  host.isa_dma = adapter.bounces_buffers;
  host.commands_per_lun = adapter.untagged_queue_depth;
}

/// One entry of the probe list. What fails leaves nothing behind; `prototype` is for the questions
/// before there is a host.
void bring_up(Adapter& prototype, int& options_used) {
  const uint32_t ports = prototype.io_address, count = prototype.address_count;
  if (!kern::claim_ports(ports, count, "BusLogic")) return;
  kern::Undo release([&] { kern::release_ports(ports, count); });
  if (!BusLogic_ProbeHostAdapter(prototype) || !BusLogic_HardwareResetHostAdapter(prototype, true))
    return;
  kern::Undo release_card([&] {
    if (is_flashpoint(prototype)) FPT_ReleaseCard(prototype.card);
  });
  if (!BusLogic_CheckHostAdapter(prototype)) return;
  if (options_used < BusLogic_DriverOptionsCount)
    prototype.options = &BusLogic_DriverOptions[options_used++];
  BusLogic_AnnounceDriver(prototype);

  kern::ScsiHost* const host = kern::allocate_scsi_host(&BusLogic_template, sizeof(Adapter));
  if (!host) return;
  kern::Undo drop([&] { kern::drop_scsi_host(host); });
  Adapter& adapter = adapter_of(host);
  adapter = prototype;
  adapter.host = host;
  if (is_flashpoint(adapter)) FPT_MoveCardInfo(adapter.card, adapter.flashpoint);
  release_card.keep();
  BusLogic_host_list.push_back(adapter);
  kern::Undo down([&] { take_down(adapter); });
  if (!configure(adapter)) return;

  // From now on the ports belong to the adapter by its name.
  kern::release_ports(ports, count);
  release.keep();
  if (!kern::claim_ports(ports, count, adapter.full_model_name)) {
    BusLogic_Message(WARNING, &adapter,
                     "BusLogic: Release and re-register of port 0x%04lx failed \n",
                     static_cast<unsigned long>(ports));
    return;
  }
  kern::Undo release_again([&] { kern::release_ports(ports, count); });
  set_limits(adapter);
  if (kern::add_scsi_host(host, adapter.device) != 0) return;
  kern::keep_all(drop, down, release_again);
  kern::scan_scsi_host(host);
}

void prepare(Adapter& prototype, const ProbeInfo& probe) {
  prototype = {};
  prototype.type = probe.type;
  prototype.bus = probe.bus;
  prototype.io_address = probe.io_address;
  prototype.pci_address = probe.pci_address;
  prototype.device = probe.device;
  prototype.pci_bus = probe.pci_bus;
  prototype.pci_device = probe.pci_device;
  prototype.irq = probe.irq;
  prototype.address_count = BusLogic_HostAdapterAddressCount[probe.type];
}

int BusLogic_init() {
  BusLogic_host_list.clear();
  if (BusLogic) BusLogic_Setup(BusLogic);
  if (BusLogic_ProbeOptions.no_probe) return -ENODEV;
  BusLogic_ProbeInfoList = static_cast<ProbeInfo*>(
      kern::allocate_zeroed(MAX_PROBES * sizeof(ProbeInfo), kern::Wait::MAY_SLEEP));
  if (!BusLogic_ProbeInfoList) {
    BusLogic_Message(ERROR, nullptr, "BusLogic: Unable to allocate Probe Info List\n");
    return -ENOMEM;
  }
  auto* const prototype =
      static_cast<Adapter*>(kern::allocate_zeroed(sizeof(Adapter), kern::Wait::MAY_SLEEP));
  if (!prototype) {
    kern::free_memory(BusLogic_ProbeInfoList);
    BusLogic_Message(ERROR, nullptr, "BusLogic: Unable to allocate Prototype Host Adapter\n");
    return -ENOMEM;
  }
  BusLogic_InitializeProbeInfoList(*prototype);
  int options_used = 0;
  for (int i = 0; i < BusLogic_ProbeInfoCount; ++i) {
    if (BusLogic_ProbeInfoList[i].io_address == 0) continue;
    prepare(*prototype, BusLogic_ProbeInfoList[i]);
    bring_up(*prototype, options_used);
  }
  kern::free_memory(prototype);
  kern::free_memory(BusLogic_ProbeInfoList);
  BusLogic_ProbeInfoList = nullptr;
  return 0;
}

}  // namespace
}  // namespace buslogic

int init_module() { return buslogic::BusLogic_init(); }

void cleanup_module() {
  using namespace buslogic;
  while (!BusLogic_host_list.empty()) {
    Adapter& adapter = BusLogic_host_list.front();
    kern::ScsiHost* const host = adapter.host;
    kern::remove_scsi_host(host);
    take_down(adapter);
    kern::release_ports(adapter.io_address, adapter.address_count);
    kern::drop_scsi_host(host);
  }
}
