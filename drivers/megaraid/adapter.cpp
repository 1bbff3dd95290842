// Brings controllers up and down, and talks to the mailbox while nothing else does.

#include "drivers/kern/io.h"
#include "drivers/kern/irq.h"
#include "drivers/kern/time.h"
#include "drivers/kern/undo.h"
#include "drivers/megaraid/megaraid.h"
#include "drivers/megaraid/registers.h"

// Probing claims a controller's registers, sets up its mailbox, asks the firmware for its limits
// and only then allocates command blocks and adds the SCSI host. Until that has succeeded, Undo
// guards take everything back in reverse order; afterwards megaraid_remove_one does so by hand.
// The questions go through issue_scb_block, which marks a controller as silent when no answer
// comes and then refuses further commands to it. Controllers that are up stand in two tables with
// hba_count as their common length. The module's parameters are brought into range before the
// driver is registered, since probing uses them.
KERN_MODULE_INFO("description", "Korvane MegaRAID legacy driver");
KERN_MODULE_INFO("license", "GPL");
KERN_MODULE_INFO("version", "2.00.4");

namespace megaraid {

unsigned max_cmd_per_lun = 63;
uint16_t max_sectors_per_io = 128, max_mbox_busy_wait = 10;
KERN_PARAMETER(max_cmd_per_lun, 0,
               "Maximum number of commands which can be issued to a single LUN "
               "(default=DEF_CMD_PER_LUN=63)");
KERN_PARAMETER(max_sectors_per_io, 0,
               "Maximum number of sectors per I/O request (default=MAX_SECTORS_PER_IO=128)");
KERN_PARAMETER(max_mbox_busy_wait, 0,
               "Maximum wait for mailbox in microseconds if busy (default=MBOX_BUSY_WAIT=10)");

mega_adapter* hba_soft_state[MAX_CONTROLLERS];
mega_controller_info mcontroller[MAX_CONTROLLERS];
// Slots below this number are in use in both tables, and the same index means the same controller.
// A probe fills the slot at hba_count and raises the count only after the host has been added.
int hba_count = 0;
kern::SpinLock tables_lock;
kern::ProcEntry* mega_proc_dir_entry = nullptr;

namespace {

constexpr unsigned long CAN_64_BIT = 0x04000000;
constexpr uint32_t MEMORY_SIZE = 128, PORTS = 16, FIRST_PORT = 0x10;  // behind the resource's start
constexpr uint32_t MAILBOX_ALIGNMENT = 16, SEGMENT_64 = 8;            // before the mailbox
constexpr uint32_t MAILBOX_BLOCK = SEGMENT_64 + MAILBOX_ALIGNMENT + sizeof(Mailbox);
constexpr uint16_t INTEL = 0x8086, HP = 0x103C;

// Negative while no character device is registered, which is how cleanup_module knows.
int major_number = -1;

MailboxHead with_address(MailboxHead head, uint32_t address) {
  head.address = address;
  return head;
}

/// "H01.07" of its bytes for one vendor; the others have plain text.
void make_version(char out[7], const char* bytes, bool is_packed) {
  if (is_packed) {
    // The bytes 07 01 48 give "H01.07": the letter comes from the third byte, and the two numbers
    // stand in reverse order, each printed from its low half behind a zero. With the terminator
    // that fills all seven places of `out`.
    kern::format(out, 7, "%c%d%d.%d%d", bytes[2], 0, bytes[1] & 0x0F, 0, bytes[0] & 0x0F);
  } else {
    kern::format(out, 7, "%.4s", bytes);
  }
}

/// The inquiry of older firmware, put where the newer one has the same things.
void take_old_inquiry(mega_adapter& adapter, const uint8_t* inquiry) {
  ProductInfo& product = adapter.product;
  product.max_commands = inquiry[0];
  product.channels = inquiry[3];
  product.dram_size = inquiry[11];
  for (int i = 0; i < 4; ++i) {
    product.firmware_version[i] = static_cast<char>(inquiry[4 + i]);
    product.bios_version[i] = static_cast<char>(inquiry[13 + i]);
  }
  // The row {28, 153, 32} copies bytes 28 to 59 of the inquiry to bytes 153 to 184 of the buffer.
  // Later code can then use the newer offsets, whichever inquiry was answered. The source must lie
  // behind byte 467 of the buffer, the last one written, or the copy would destroy what it has yet
  // to read.
  static constexpr struct {
    int from, to, size;
  } MOVES[] = {{1, 132, 1},  {12, 133, 1}, {24, 137, 1}, {28, 153, 32},
               {60, 313, 8}, {68, 353, 8}, {76, 393, 75}};
  for (const auto& move : MOVES) {
    for (int i = 0; i < move.size; ++i) adapter.buffer[move.to + i] = inquiry[move.from + i];
  }
}

/// Learns what the controller is. False when it doesn't say that.
bool mega_query_adapter(mega_adapter& adapter) {
  kern::ScsiHost& host = *adapter.host;
  const uint8_t* const answer = adapter.buffer + INQUIRY_SIZE;  // behind the inquiry
  const uint32_t answer_address = adapter.buffer_address + INQUIRY_SIZE;
  const MailboxHead enquiry = make_head(FIRMWARE, ENQUIRY_3, ENQUIRY_3_FULL);
  // Whether the newer inquiry works decides has_40_drives. Only when it fails is the older one
  // tried, and when that fails too the probe gives up.
  if (issue_scb_block(adapter, with_address(enquiry, adapter.buffer_address)) == 0) {
    adapter.has_40_drives = true;
    const int status =
        issue_scb_block(adapter, with_address(make_head(FIRMWARE, PRODUCT_INFO), answer_address));
    if (status != 0) kern::log("<4>megaraid: Product_info cmd failed with error: %d\n", status);
    adapter.product = *reinterpret_cast<const ProductInfo*>(answer);
  } else if (issue_scb_block(adapter, with_address(make_head(ADAPTER_INQUIRY), answer_address)) ==
             0) {
    take_old_inquiry(adapter, answer);
  } else {
    kern::log("<4>megaraid: inquiry failed.\n");
    return false;
  }

  ProductInfo& product = adapter.product;
  if (product.channels > 5) product.channels = 5;  // with the logical ones, as many as we map
  // Has to be taken before the question about segments below, whose answer is put at the same
  // address. most_drives comes after has_40_drives is settled.
  adapter.logical_drives = adapter.buffer[LAYOUT_40LD.drives];
  if (adapter.logical_drives > most_drives(adapter)) adapter.logical_drives = most_drives(adapter);
  // This is the highest channel number, not a count. Five physical channels and four logical ones
  // are numbered 0 to 8.
  host.max_channel = product.channels + 3;
  host.max_id = 16;
  host.max_lun = 7;
  host.commands_per_lun = static_cast<int>(max_cmd_per_lun);
  adapter.command_limit = product.max_commands < MAX_COMMANDS ? product.max_commands : MAX_COMMANDS;
  // One less than the blocks that make_blocks prepares, so one is left over even when the SCSI
  // layer has queued all that it may.
  host.can_queue = adapter.command_limit - 1;

  const MailboxHead segments = make_head(MANAGE, MOST_SEGMENTS);
  // Firmware that can't answer gets 26. The tests below keep the value between 1 and MAX_SEGMENTS.
  // Both make_blocks and free_blocks compute the size of a list from it, so it must not change
  // while lists exist.
  adapter.segment_limit =
      issue_scb_block(adapter, with_address(segments, adapter.buffer_address)) == 0
          ? adapter.buffer[0]
          : 26;
  if (adapter.segment_limit > MAX_SEGMENTS) adapter.segment_limit = MAX_SEGMENTS;
  if (adapter.segment_limit < 1) adapter.segment_limit = 1;
  host.segment_limit = adapter.segment_limit;

  const bool is_packed = adapter.device->subsystem_vendor == HP;
  make_version(adapter.firmware_version, product.firmware_version, is_packed);
  make_version(adapter.bios_version, product.bios_version, is_packed);
  kern::log("<5>megaraid: [%s:%s] detected %d logical drives.\n", adapter.firmware_version,
            adapter.bios_version, adapter.logical_drives);
  // Only status 0 means yes, so a refusal and a missing answer both count as no.
  adapter.has_long_cdb = issue_scb_block(adapter, make_head(MANAGE, SUPPORTS_LONG_CDB)) == 0;
  if (adapter.has_long_cdb) kern::log("<5>megaraid: supports extended CDBs.\n");
  return true;
}

// The array has exactly three places. A caller with two versions has to repeat one, because a
// place left out would be a null pointer that the loop reads through.
bool is_one_of(const char* text, const char* const (&texts)[3]) {
  for (const char* candidate : texts) {
    int i = 0;
    while (text[i] && text[i] == candidate[i]) ++i;
    // Both texts must have ended here. "3.0" and "3.00" part where the first one ends, and so
    // differ.
    if (text[i] == candidate[i]) return true;
  }
  return false;
}

// Needs the versions as make_version writes them, so it runs after mega_query_adapter. The first
// case only logs; the second also takes back the can_64_bit that the probe had found.
void warn_of_firmware(mega_adapter& adapter) {
  const kern::PciDevice& device = *adapter.device;
  if (device.subsystem_vendor == 0x1111 && device.subsystem_device == 0x1111 &&
      is_one_of(adapter.firmware_version, {"3.00", "3.01", "3.01"})) {
    kern::log(
        "<4>megaraid: Your  card is a Dell PERC 2/SC RAID controller with  firmware\n"
        "megaraid: 3.00 or 3.01.  This driver is known to have corruption issues\n"
        "megaraid: with those firmware versions on this specific card.  In order\n"
        "megaraid: to protect your data, please upgrade your firmware to version\n"
        "megaraid: 3.10 or later, available from the Dell Technical Support web\n"
        "megaraid: site at\n"
        "https://www.dell.com/support\n");
  }
  if (device.subsystem_vendor == HP &&
      (device.subsystem_device == 0x60E7 || device.subsystem_device == 0x60E8) &&
      is_one_of(adapter.firmware_version, {"H01.07", "H01.08", "H01.09"})) {
    kern::log(
        "<4>megaraid: Firmware H.01.07, H.01.08, and H.01.09 on 1M/2M controllers\n"
        "megaraid: do not support 64 bit addressing.\n"
        "megaraid: DISABLING 64 bit support.\n");
    adapter.can_64_bit = false;
  }
}

// Each physical channel has one bit: 0x01 makes channel 0 "raid" and channel 1 "scsi". Without an
// answer all of them count as raid. This has to run before order_channels, which may shift the
// bits.
void read_channel_class(mega_adapter& adapter) {
  const MailboxHead head = make_head(CHANNEL_CLASS);
  adapter.channel_class = issue_scb_block(adapter, with_address(head, adapter.buffer_address)) == 0
                              ? adapter.buffer[0]
                              : 0xFF;
  for (int i = 0; i < adapter.product.channels; ++i) {
    kern::log("<6>megaraid: channel[%d] is %s.\n", i,
              adapter.channel_class >> i & 1 ? "raid" : "scsi");
  }
}

/// Which drive the BIOS starts from, if it says so in a whole record.
void read_boot_drive(mega_adapter& adapter) {
  const MailboxHead head = make_head(BIOS_PRIVATE_DATA);
  if (issue_scb_block(adapter, with_address(head, adapter.buffer_address)) != 0) return;
  const uint8_t* const record = adapter.buffer;
  uint16_t sum = 0;
  for (int i = 0; i < 14; ++i) sum = static_cast<uint16_t>(sum + record[i]);
  // The first 14 bytes and the word behind them, low byte first, must add up to zero in 16 bits.
  // If the bytes add up to 0x0123, the word has to be 0xFEDD, stored as DD FE. Otherwise neither
  // kind of boot drive is set.
  if (static_cast<uint16_t>(sum + (record[14] | record[15] << 8)) != 0) return;
  // 0x93 means target 3 on physical channel 1. With the high bit clear the whole byte is the
  // number of a logical drive, so 0x02 means drive 2.
  if (record[1] & 0x80) {
    adapter.boots_physical = true;
    adapter.boot_channel = record[1] >> 4 & 7;
    adapter.boot_target = record[1] & 0x0F;
  } else {
    adapter.boots_logical = true;
    adapter.boot_drive = record[1];
  }
}

/// The drives that the BIOS starts from come first.
void order_channels(mega_adapter& adapter) {
  // With two physical channels, starting from a physical drive makes channels 2 to 5 the logical
  // ones. In all other cases, also without a valid boot record, 0 to 3 are logical.
  const int physical = adapter.product.channels;
  if (adapter.boots_physical) {
    for (int i = physical; i < physical + 4; ++i) adapter.is_logical_channel[i] = true;
  } else {
    for (int i = 0; i < 4; ++i) adapter.is_logical_channel[i] = true;
    // The physical channels now begin at 4 and their bits move with them: that of physical channel
    // 1 goes from bit 1 to bit 5.
    adapter.channel_class <<= 4;
  }
}

// Goes through all MAX_COMMANDS blocks, beyond command_limit too, and passes over null pointers.
// So it also cleans up after a make_blocks that stopped halfway, provided that the array was
// zeroed at first. The pointers aren't cleared, so it may run only once.
void free_blocks(mega_adapter& adapter) {
  const uint32_t list_size = static_cast<uint32_t>(adapter.segment_limit) * SEGMENT_ROOM;
  for (int i = 0; i < MAX_COMMANDS; ++i) {
    const mega_scb& block = adapter.blocks[i];
    kern::Device* const device = adapter.device;
    if (block.long_record) {
      kern::free_coherent(device, sizeof(mega_ext_pthru_record), block.long_record,
                          block.long_record_address);
    }
    if (block.record)
      kern::free_coherent(device, sizeof(mega_pthru_record), block.record, block.record_address);
    if (block.list) kern::free_coherent(device, list_size, block.list, block.list_address);
  }
}

/// False when the memory doesn't suffice; what there is stays with the blocks.
bool make_blocks(mega_adapter& adapter) {
  const uint32_t list_size = static_cast<uint32_t>(adapter.segment_limit) * SEGMENT_ROOM;
  const auto allocate = [&](uint32_t size, uint32_t* address, const char* message) {
    void* const memory =
        kern::allocate_coherent(adapter.device, size, address, kern::Wait::MAY_SLEEP);
    if (!memory) kern::log("%s", message);
    return memory;
  };
  for (int i = 0; i < adapter.command_limit; ++i) {
    mega_scb& block = adapter.blocks[i];
    block.index = i;
    block.list = static_cast<SegmentEntry*>(
        allocate(list_size, &block.list_address, "<4>RAID: Can't allocate sglist.\n"));
    if (!block.list) return false;
    block.record = static_cast<mega_pthru_record*>(allocate(
        sizeof(mega_pthru_record), &block.record_address, "<4>RAID: Can't allocate passthru.\n"));
    if (!block.record) return false;
    block.long_record = static_cast<mega_ext_pthru_record*>(
        allocate(sizeof(mega_ext_pthru_record), &block.long_record_address,
                 "<4>Can't allocate extended passthru.\n"));
    if (!block.long_record) return false;
    // Only a block that has all three pieces gets here. Each goes to the front, so the list begins
    // with the highest index.
    adapter.free_list.push_front(block);
  }
  return true;
}

void start_mailbox(mega_adapter& adapter) {
  // At the first boundary that leaves room for the 64-bit segment before it.
  const uint32_t offset = MAILBOX_ALIGNMENT;
  static_assert(SEGMENT_64 <= MAILBOX_ALIGNMENT);
  // An offset of 16 keeps whatever 16-byte alignment the block has. The low bits of this address
  // must be clear, because the doorbell writes put their command there with OR.
  adapter.mailbox_address = adapter.mailbox_block_address + offset;
  auto* const block = static_cast<uint8_t*>(adapter.mailbox_block);
  adapter.mailbox = reinterpret_cast<Mailbox*>(block + offset);
  // With mapped registers the address goes along with the doorbell write. A controller behind
  // ports is told it once, below.
  if (adapter.is_memory_mapped) return;
  const auto base = static_cast<uint32_t>(adapter.base);
  const uint32_t resource = base - FIRST_PORT;
  // The low byte goes first: 0x12345678 is written as 78, 56, 34, 12 to ports 4 to 7. These are
  // counted from the start of the resource, while adapter.base lies 16 ports further on.
  for (int i = 0; i < 4; ++i) {
    kern::out8_pause(static_cast<uint8_t>(adapter.mailbox_address >> 8 * i),
                     resource + 4 + static_cast<uint32_t>(i));
  }
  kern::out8_pause(0x00, resource + 0x0B);
  kern::out8_pause(ACKNOWLEDGE, base + COMMAND_PORT);
  kern::out8_pause(INTERRUPTS_ON, base + TOGGLE_PORT);
}

// Writes the slot at hba_count, so it has to run before the probe raises the count, and after the
// number of drives and the host's unique_id are known.
void describe_controller(const mega_adapter& adapter, const kern::PciId& id) {
  const kern::PciDevice& device = *adapter.device;
  mcontroller[hba_count] = {.base = adapter.base,
                            .irq = static_cast<uint8_t>(device.irq),
                            .drives = static_cast<uint8_t>(adapter.logical_drives),
                            .bus = device.bus,
                            .padding = 0,
                            .device = id.device,
                            .function = device.function,
                            .padding_2 = 0,
                            .pci_id = 0xFFFF,
                            .vendor = id.vendor,
                            .slot = device.slot,
                            .padding_3 = {},
                            .unique_id = adapter.host->unique_id};
}

/// Some devices have the ID of a controller and are none.
bool is_controller(kern::PciDevice* device) {
  // Other vendors' IDs are enough by themselves. With this one, a certain subsystem is turned away
  // at once, and the rest must show one of two signatures in their configuration space.
  if (device->vendor != INTEL) return true;
  if (device->subsystem_vendor == 0x0E11 && device->subsystem_device == 0xC000) return false;
  const uint16_t signature = kern::read_config16(device, 0xA0);
  return signature == 0xCCCC || signature == 0x3344;
}

// The interrupt line is freed first, so that the handler can't take the answers for which
// issue_scb_block polls. The flushes still need registers and mailbox, which must therefore
// outlive this call. It ends with a wait of eleven seconds, even when the flushes have failed.
void shut_down(mega_adapter& adapter) {
  kern::free_irq(adapter.device->irq, &adapter);
  for (const Opcode flush : {FLUSH_ADAPTER, FLUSH_SYSTEM}) {
    if (issue_scb_block(adapter, make_head(flush), LONGEST_COMMAND) < 0)
      kern::log("<4>megaraid: the cache could not be flushed.\n");
  }
  if (adapter.pend_cmds > 0) kern::log("<4>megaraid: pending commands!!\n");
  for (int i = 0; i < 11; ++i) kern::delay_milliseconds(1000);  // the cache is on its way
}

// Gives 0 or -ENODEV, whatever the reason. The guards run from the last to the first on an early
// return, so the order in which they are declared is also the order of cleaning up, reversed.
// Whatever a guard needs must be declared before it.
int megaraid_probe_one(kern::PciDevice* device, const kern::PciId* id) {
  if (hba_count >= MAX_CONTROLLERS || kern::enable_device(device) != 0) return -ENODEV;
  kern::Undo disable([&] { kern::disable_device(device); });
  kern::set_bus_master(device);
  if (!is_controller(device)) return -ENODEV;
  const bool can_64_bit = (id->data & CAN_64_BIT) || kern::read_config32(device, 0xA4) == 0x299;
  kern::log("<5>megaraid: found 0x%4.04x:0x%4.04x:bus %d:", id->vendor, id->device, device->bus);
  kern::log("slot %d:func %d\n", device->slot, device->function);

  const kern::PciDevice::Resource& resource = device->resources[0];
  const bool is_memory = resource.is_memory;
  const uint32_t first = is_memory ? resource.start : resource.start + FIRST_PORT;
  // For ports this is final. For memory the mapping replaces it below, while `first` stays the
  // address that was claimed and has to be released.
  uintptr_t base = first;
  if (is_memory ? !kern::claim_device_memory(first, MEMORY_SIZE, "megaraid")
                : !kern::claim_ports(first, PORTS, "megaraid")) {
    if (is_memory) kern::log("<4>megaraid: mem region busy!\n");
    return -ENODEV;
  }
  kern::Undo release([&] {
    if (is_memory) {
      kern::release_device_memory(first, MEMORY_SIZE);
    } else {
      kern::release_ports(first, PORTS);
    }
  });
  if (is_memory) base = kern::map_device_memory(first, MEMORY_SIZE);
  if (base == 0) {
    kern::log("<4>megaraid: could not map hba memory\n");
    return -ENODEV;
  }
  // Declared only after the test for 0, so a failed mapping is never unmapped.
  kern::Undo unmap([&] {
    if (is_memory) kern::unmap_device_memory(base);
  });

  kern::ScsiHost* const host = kern::allocate_scsi_host(&megaraid_template, sizeof(mega_adapter));
  if (!host) return -ENODEV;
  // The adapter lies in the host's own memory. The guards that read it are declared later and so
  // run before this one.
  kern::Undo drop([&] { kern::drop_scsi_host(host); });
  mega_adapter& adapter = adapter_of(host);
  kern::log("<5>scsi%d:Found MegaRAID controller at 0x%lx, IRQ:%d\n", host->number, base,
            device->irq);
  adapter.host = host;
  adapter.device = device;
  adapter.base = base;
  adapter.is_memory_mapped = is_memory;
  adapter.can_64_bit = can_64_bit;
  adapter.free_list.clear();
  adapter.pending_list.clear();
  host->commands_per_lun = static_cast<int>(max_cmd_per_lun);
  host->max_sectors = max_sectors_per_io;
  host->irq = device->irq;
  if (is_memory) {
    host->memory_base = first;
  } else {
    host->io_port = resource.start;
    host->io_port_count = PORTS;
  }
  // Bus 2 with device function 0x28 gives 0x0228.
  host->unique_id = static_cast<uint32_t>(device->bus << 8 | device_function(*device));

  const auto out_of_memory = [] {
    kern::log("<4>megaraid: out of RAM.\n");
    return -ENODEV;
  };
  adapter.buffer = static_cast<uint8_t*>(
      kern::allocate_coherent(device, BUFFER_SIZE, &adapter.buffer_address, kern::Wait::MAY_SLEEP));
  if (!adapter.buffer) return out_of_memory();
  kern::Undo free_buffer(
      [&] { kern::free_coherent(device, BUFFER_SIZE, adapter.buffer, adapter.buffer_address); });
  // Zeroed, because free_blocks takes every pointer that isn't null for memory to be freed.
  adapter.blocks = static_cast<mega_scb*>(
      kern::allocate_zeroed(MAX_COMMANDS * sizeof(mega_scb), kern::Wait::MAY_SLEEP));
  if (!adapter.blocks) return out_of_memory();
  kern::Undo free_array([&] { kern::free_memory(adapter.blocks); });

  if (kern::request_irq(device->irq, megaraid_isr, true, "megaraid", &adapter) != 0) {
    kern::log("<4>megaraid: Couldn't register IRQ %d!\n", device->irq);
    return -ENODEV;
  }
  kern::Undo free_line([&] { kern::free_irq(device->irq, &adapter); });
  adapter.mailbox_block = kern::allocate_coherent(
      device, MAILBOX_BLOCK, &adapter.mailbox_block_address, kern::Wait::MAY_SLEEP);
  if (!adapter.mailbox_block) return out_of_memory();
  // The interrupt line was requested earlier and is therefore still held when this guard runs.
  kern::Undo free_mailbox([&] {
    adapter.mailbox = nullptr;  // a neighbour's interrupt may still come
    kern::free_coherent(device, MAILBOX_BLOCK, adapter.mailbox_block,
                        adapter.mailbox_block_address);
  });
  start_mailbox(adapter);

  if (!mega_query_adapter(adapter)) return -ENODEV;
  warn_of_firmware(adapter);
  // The result isn't looked at, and the next question reuses the buffer. If the firmware stays
  // silent here, the test of is_silent below notices it.
  issue_scb_block(adapter, with_address(make_head(BIOS_STATE, 1), adapter.buffer_address));
  read_channel_class(adapter);
  read_boot_drive(adapter);
  order_channels(adapter);
  adapter.can_delete_drives = issue_scb_block(adapter, make_head(MANAGE, SUPPORTS_DELETION)) == 0;
  // The questions after mega_query_adapter fall back on defaults when they fail. A controller that
  // fell silent during one of them would otherwise pass for one that merely lacks a feature.
  if (adapter.is_silent) return -ENODEV;

  // Declared before make_blocks, which may fail with part of the memory already allocated.
  kern::Undo free_records([&] { free_blocks(adapter); });
  if (!make_blocks(adapter)) return -ENODEV;
  kern::set_dma_mask(device, UINT32_MAX);
  adapter.own_id = host->this_id = 7;
  const MailboxHead cluster = make_head(CLUSTER_ID);
  if (issue_scb_block(adapter, with_address(cluster, adapter.buffer_address)) == 0) {
    // Three bytes with the lowest first: 06 01 00 gives 0x0106. Without an answer the ID stays 7.
    adapter.own_id = host->this_id =
        static_cast<int>(adapter.buffer[0] | adapter.buffer[1] << 8 | adapter.buffer[2] << 16);
    adapter.has_cluster = true;
    kern::log("<5>megaraid: Cluster driver, initiator id:%d\n", host->this_id);
  }

  // megaraid_remove_one and megaraid_shutdown find the host, and through it the adapter, by this
  // pointer.
  device->driver_data = host;
  describe_controller(adapter, *id);
  hba_soft_state[hba_count] = &adapter;
  make_reports(adapter);
  kern::Undo remove([&] { remove_reports(adapter); });
  if (kern::add_scsi_host(host, device) != 0) return -ENODEV;
  ++hba_count;
  // From here on the guards do nothing, and megaraid_remove_one is responsible for the same
  // things. Whatever is newly acquired in this function has to be released there as well.
  kern::keep_all(disable, release, unmap, drop, free_buffer, free_array, free_line, free_mailbox,
                 free_records, remove);
  kern::scan_scsi_host(host);
  return 0;
}

/// The tables stay without gaps: programs know controllers by their index.
void forget_controller(const mega_adapter& adapter) {
  const kern::LockedIrq locked(tables_lock);
  // Of three controllers, removing the first moves the others to slots 0 and 1 and empties slot 2.
  // The adapter must be in the table, since the last slot is given up and the count lowered in any
  // case.
  int index = 0;
  while (index < hba_count && hba_soft_state[index] != &adapter) ++index;
  for (; index + 1 < hba_count; ++index) {
    hba_soft_state[index] = hba_soft_state[index + 1];
    mcontroller[index] = mcontroller[index + 1];
  }
  hba_soft_state[--hba_count] = nullptr;
}

void megaraid_remove_one(kern::PciDevice* device) {
  auto* const host = static_cast<kern::ScsiHost*>(device->driver_data);
  mega_adapter& adapter = adapter_of(host);
  // The host is taken from the SCSI layer before the controller is shut down. The registers stay
  // until shut_down has sent its flushes through them.
  kern::remove_scsi_host(host);
  forget_controller(adapter);
  shut_down(adapter);
  if (adapter.is_memory_mapped) {
    kern::unmap_device_memory(adapter.base);
    // Memory was claimed under the address that the host remembers, as adapter.base holds the
    // mapped one. For ports adapter.base is itself the first port claimed.
    kern::release_device_memory(host->memory_base, MEMORY_SIZE);
  } else {
    kern::release_ports(static_cast<uint32_t>(adapter.base), PORTS);
  }
  forget_commands(adapter);
  free_blocks(adapter);
  remove_reports(adapter);
  kern::free_coherent(device, BUFFER_SIZE, adapter.buffer, adapter.buffer_address);
  // free_blocks reads this array, so it has to be done by now.
  kern::free_memory(adapter.blocks);
  kern::free_coherent(device, MAILBOX_BLOCK, adapter.mailbox_block, adapter.mailbox_block_address);
  // The adapter is part of the host's memory, so nothing may use it after this line.
  kern::drop_scsi_host(host);
  kern::disable_device(device);
}

// Flushes the caches and gives up the interrupt line, but leaves the host, its memory and the
// tables as they are.
void megaraid_shutdown(kern::PciDevice* device) {
  shut_down(adapter_of(static_cast<kern::ScsiHost*>(device->driver_data)));
}

constexpr kern::PciId megaraid_pci_tbl[] = {
    {0x101E, 0x9010}, {0x101E, 0x9060}, {INTEL, 0x1960}, {0, 0}};

kern::PciDriver megaraid_pci_driver = {.name = "megaraid_legacy",
                                       .ids = megaraid_pci_tbl,
                                       .probe = megaraid_probe_one,
                                       .remove = megaraid_remove_one,
                                       .shutdown = megaraid_shutdown};

}  // namespace

// The limits for commands, segments and sectors are only starting values. For each host the probe
// replaces them with what the firmware and the module's parameters say.
kern::HostTemplate megaraid_template = {.name = "MegaRAID",
                                        .proc_name = "megaraid_legacy",
                                        .info = megaraid_info,
                                        .queue = megaraid_queue,
                                        .abort = megaraid_abort,
                                        .device_reset = megaraid_reset,
                                        .bus_reset = megaraid_reset,
                                        .host_reset = megaraid_reset,
                                        .bios_param = megaraid_biosparam,
                                        .can_queue = MAX_COMMANDS,
                                        .this_id = 7,
                                        .segment_limit = MAX_SEGMENTS,
                                        .commands_per_lun = 63,
                                        .max_sectors = 128,
                                        .joins_segments = true};

// The command must be in the mailbox already. With mapped registers the two answer fields are
// cleared first, and the fence keeps these writes ahead of the doorbell, so the controller can't
// start on a mailbox that is only half prepared.
void ring_doorbell(mega_adapter& adapter) {
  volatile Mailbox& mailbox = *adapter.mailbox;
  if (adapter.is_memory_mapped) {
    mailbox.poll = 0;
    mailbox.acknowledged = 0;
    std::atomic_thread_fence(std::memory_order_release);
    kern::write32(adapter.mailbox_address | COMMAND_READY, adapter.base + INBOUND);
    return;
  }
  const auto base = static_cast<uint32_t>(adapter.base);
  kern::out8_pause(INTERRUPTS_ON, base + TOGGLE_PORT);
  kern::out8_pause(ISSUE, base + COMMAND_PORT);
}

// Sends one command and waits until it is done, so it may be called only where sleeping is
// allowed. Gives the firmware's status, 0 for success, or -1 when no answer came. A missing answer
// sets is_silent, and later calls then return -1 at once, so a dead controller costs the long wait
// only once.
int issue_scb_block(mega_adapter& adapter, const MailboxHead& head, uint32_t most) {
  if (adapter.is_silent) return -1;
  // The controller changes the mailbox by itself. Without volatile the loops below could go on
  // testing an old value.
  volatile Mailbox& mailbox = *adapter.mailbox;
  const auto wait = [&](auto condition) {
    if (wait_briefly(condition)) return true;
    // Counts turns of a millisecond each, after the brief wait has failed. Each long wait gets the
    // full number again; it isn't a limit for the whole command.
    uint32_t left = most;
    for (; left > 0 && !condition(); --left) kern::sleep_milliseconds(1);
    return left > 0;
  };
  const auto fail = [&] {
    adapter.is_silent = true;
    kern::log("<4>megaraid: the firmware doesn't answer.\n");
    return -1;
  };
  // The mailbox may be filled only when the controller has taken the command before, or that one
  // would be overwritten.
  if (!wait([&] { return !mailbox.busy; })) {
    kern::log("<4>megaraid: Blocked mailbox......!!\n");
    return fail();
  }
  put_head(adapter, head, BLOCKING_ID);
  // These values stand for "no answer yet". They must be in place before the command is issued, or
  // an old answer could be taken for the new one.
  mailbox.count = NONE_REPORTED;
  mailbox.status = NONE_REPORTED;
  if (adapter.is_memory_mapped) {
    ring_doorbell(adapter);
    // The answer comes in two steps, first the count and then the poll byte. Only after both is it
    // acknowledged, in the mailbox and through the doorbell, and the controller has to confirm
    // that before the status is returned.
    if (!wait([&] { return mailbox.count != NONE_REPORTED; })) return fail();
    mailbox.count = NONE_REPORTED;
    if (!wait_briefly([&] { return mailbox.poll == POLLED; })) return fail();
    mailbox.poll = 0;
    mailbox.acknowledged = POLLED;
    kern::write32(adapter.mailbox_address | COMMAND_TAKEN, adapter.base + INBOUND);
    return is_acknowledged(adapter) ? mailbox.status : fail();
  }
  const auto base = static_cast<uint32_t>(adapter.base);
  // Interrupts are off while this loop polls the status port, so the answer doesn't raise one.
  // They are turned on again once the answer has been taken.
  kern::out8_pause(INTERRUPTS_OFF, base + TOGGLE_PORT);
  kern::out8_pause(ISSUE, base + COMMAND_PORT);
  uint8_t state;
  // The condition leaves the value it read last in `state`, and the same value is written back to
  // the port below.
  if (!wait([&] { return ((state = kern::in8_pause(base + STATUS_PORT)) & IS_VALID) != 0; }))
    return fail();
  kern::out8_pause(state, base + STATUS_PORT);
  kern::out8_pause(INTERRUPTS_ON, base + TOGGLE_PORT);
  kern::out8_pause(ACKNOWLEDGE, base + COMMAND_PORT);
  return mailbox.status;
}

}  // namespace megaraid

int init_module() {
  using namespace megaraid;
  // A limit of 0 means the most there can be, not none. This has to come before the driver is
  // registered, as that can probe controllers at once, and the probe copies the limit into each
  // host.
  if (max_cmd_per_lun == 0 || max_cmd_per_lun > MAX_COMMANDS) max_cmd_per_lun = MAX_COMMANDS;
  if (max_mbox_busy_wait > 10) max_mbox_busy_wait = 10;
  mega_proc_dir_entry = kern::make_proc_folder("megaraid", nullptr);
  if (!mega_proc_dir_entry) kern::log("<4>megaraid: failed to create megaraid root\n");
  // Without the driver the module is of no use, so this error is returned and the folder taken
  // back. A missing folder or character device is only logged.
  if (const int error = kern::register_pci_driver(&megaraid_pci_driver); error != 0) {
    if (mega_proc_dir_entry) kern::remove_proc_entry("megaraid", nullptr);
    return error;
  }
  major_number = kern::register_character_device("megadev_legacy", &megadev_fops);
  if (major_number < 0) kern::log("<4>megaraid: failed to register char device\n");
  return 0;
}

void cleanup_module() {
  using namespace megaraid;
  if (major_number >= 0) kern::unregister_character_device(major_number, "megadev_legacy");
  // This takes down the controllers that are still there through megaraid_remove_one, which also
  // removes their reports. The common folder goes only after that.
  kern::unregister_pci_driver(&megaraid_pci_driver);
  if (mega_proc_dir_entry) kern::remove_proc_entry("megaraid", nullptr);
}
