// The Initio INI-A100U2W, a PCI host adapter. Its processor runs firmware of its own, which
// executes control blocks in our memory: we post the index of a block, it answers with the index
// when the block's command is done.

#include "drivers/kern/device.h"
#include "drivers/kern/io.h"
#include "drivers/kern/irq.h"
#include "drivers/kern/lock.h"
#include "drivers/kern/memory.h"
#include "drivers/kern/module.h"
#include "drivers/kern/scsi.h"
#include "drivers/kern/time.h"
#include "drivers/kern/undo.h"

KERN_MODULE_INFO("description", "Initio A100U2W SCSI driver");
KERN_MODULE_INFO("license", "Dual BSD/GPL");
// Names the same vendor and device as IDS, 1101 and 1060; change both together.
KERN_MODULE_INFO("alias", "pci:v00001101d00001060sv*sd*bc*sc*i*");

namespace {

using kern::ScsiCommand;

// Offsets from OrcHost::base. Widths differ: the queues are single bytes, FLASH_ADDRESS takes the
// low 16 bits of a flash address with the bits above in FLASH_ADDRESS_HIGH, and BLOCKS takes a
// whole 32-bit address.
enum Register : uint32_t {
  INTERRUPT_MASK = 0xA1,
  GLOBAL_CONFIGURATION = 0xA2,
  HOST_DATA = 0xA4,
  HOST_CONTROL = 0xA5,
  HOST_STATUS = 0xA6,
  POST_QUEUE = 0xA8,
  REPLY_QUEUE = 0xAA,
  REPLY_COUNT = 0xAB,
  FIRMWARE_BASE = 0xAC,
  FLASH_ADDRESS = 0xB0,
  FLASH_ADDRESS_HIGH = 0xB2,
  FLASH_DATA = 0xB3,
  BLOCK_COUNT = 0xB7,
  BLOCKS = 0xB8,
  BLOCKS_AGAIN = 0xBC,
  RISC_CONTROL = 0xE0,
  RISC_MEMORY = 0xEC
};
constexpr uint8_t ADAPTER_RESET = 0x01, HOST_DATA_OUT = 0x40, BUS_RESET = 0x80;  // HOST_CONTROL
constexpr uint8_t CHIP_READY = 0x02;                           // HOST_CONTROL, when it is read
constexpr uint8_t FIRMWARE_READY = 0x01, HOST_DATA_IN = 0x02;  // HOST_STATUS
// The two differ in bit 2 alone. init_adapter writes the first before it talks to the firmware and
// the second once it has accepted the NVRAM.
constexpr uint8_t MASK_ALL = 0xFF, MASK_NONE = 0xFB;
constexpr uint8_t FLASH_ACCESS = 0x01;           // GLOBAL_CONFIGURATION
constexpr uint8_t DOWNLOAD = 3, DOWNLOADED = 2;  // RISC_CONTROL
constexpr uint32_t PORTS = 256;

enum FirmwareCommand : uint8_t {
  READ_VERSION = 1,
  WRITE_NVRAM = 3,
  READ_NVRAM = 4,
  ABORT_BLOCK = 6
};
constexpr uint8_t ABORT_FAILED = 1;
constexpr uint16_t NO_VERSION = 0xFFFF;

enum Opcode : uint8_t { EXECUTE = 0, DEVICE_RESET = 1 };
// The driver's own view of a block. It is separate from the bit in OrcHost::free: a block that is
// taken but still being filled is neither free there nor POSTED here.
enum BlockStatus : uint8_t { FREE = 0, POSTED = 1 };
// The low bits of the IDENTIFY message carry the LUN, so LUN 2 gives 0xC2.
constexpr uint8_t NO_LINK = 0xFF, IDENTIFY = 0xC0, SIMPLE_TAG = 0x20;
constexpr uint8_t SENSE_LENGTH = 14, MOST_CDB = 15, CHECK_CONDITION = 2;

/// What the firmware reads for a command.
struct [[gnu::packed]] ControlBlock {
  uint8_t opcode, flags, target, lun;
  uint32_t reserved_1, length, reserved_2;
  uint32_t list_length, list;
  uint32_t unused;
  // The adapter's answer is in host_status and target_status, which inia100_queue clears before
  // each command.
  uint8_t host_status, target_status, status, link;
  uint8_t sense_length, cdb_length, identify, tag;
  uint8_t cdb[15];
  // The block's own position in the array, which must survive when the rest of the block is wiped.
  uint8_t index;
  // Bus address of the ListBlock with the same index. It is kept apart from list so that list can
  // be set again from it for each command.
  uint32_t own_list;
  uint32_t unused_2[2];
};
// The adapter reads these bytes directly, so moving a field breaks the agreement with its firmware
// even if the driver still compiles.
static_assert(sizeof(ControlBlock) == 64 && offsetof(ControlBlock, list) == 20 &&
              offsetof(ControlBlock, cdb) == 36 && offsetof(ControlBlock, own_list) == 52);

// A block's index has to fit the 8-bit queue registers and the 256 bits of OrcHost::free.
// MOST_SEGMENTS is also given to the mid-layer as the limit, which keeps map_data within a list.
constexpr int BLOCKS_IN_USE = 245, MOST_SEGMENTS = 32;

/// A block's scatter/gather list. After a CHECK CONDITION it begins with the sense data.
struct [[gnu::packed]] ListBlock {
  struct [[gnu::packed]] {
    uint32_t address, length;
  } entries[MOST_SEGMENTS];
  uint32_t unused;
};
static_assert(sizeof(ListBlock) == 260);

constexpr size_t BLOCKS_SIZE = BLOCKS_IN_USE * sizeof(ControlBlock),
                 LISTS_SIZE = BLOCKS_IN_USE * sizeof(ListBlock);

struct Nvram {
  uint8_t bytes[64];
  /// The last byte makes it whole.
  uint8_t sum() const {
    // The sum wraps at 256 and leaves out byte 63, where the result is stored.
    uint8_t sum = 0;
    for (int i = 0; i < 63; ++i) sum = static_cast<uint8_t>(sum + bytes[i]);
    return sum;
  }
};
constexpr int NVRAM_VALID = 11, NVRAM_SCSI_ID = 16;

// Only 63 bytes: write_default_nvram computes the last one.
constexpr uint8_t DEFAULT_NVRAM[63] = {
    0x01, 0x11, 0x60, 0x10, 0x00, 0x01, 0x11, 0x60, 0x10, 0x00, 0x00, 0x01, 0x01, 0x01, 0x00, 0x00,
    0x07, 0x83, 0x20, 0x0A, 0x00, 0x00, 0xC8, 0xC8, 0xC8, 0xC8, 0xC8, 0xC8, 0xC8, 0xC8, 0xC8, 0xC8,
    0xC8, 0xC8, 0xC8, 0xC8, 0xC8, 0xC8, 0x07, 0x83, 0x20, 0x0A, 0x00, 0x00, 0xC8, 0xC8, 0xC8, 0xC8,
    0xC8, 0xC8, 0xC8, 0xC8, 0xC8, 0xC8, 0xC8, 0xC8, 0xC8, 0xC8, 0xC8, 0xC8, 0x00, 0x00, 0x00};

/// An adapter, in the private data of its host.
struct OrcHost {
  kern::PciDevice* device;
  uint32_t base;
  ControlBlock* blocks;
  uint32_t blocks_address;
  ListBlock* lists;
  uint32_t lists_address;
  uint32_t free[8];  ///< a bit for each block
  /// Guards `free`. It is taken inside the host's lock, never the other way round.
  kern::SpinLock allocation_lock;
  // Null for a block that carries a device reset, and for one whose command was aborted while the
  // adapter still holds the block.
  ScsiCommand* commands[BLOCKS_IN_USE];  ///< that the blocks carry
  // inia100_device_reset sets it and waits until inia100SCBPost, or a bus reset, puts it back to
  // -1.
  int reset_block;                       ///< carries a device reset; -1: none does
};

OrcHost& OrcOf(kern::ScsiHost* host) { return *static_cast<OrcHost*>(host->private_data); }
OrcHost& OrcOf(const ScsiCommand* command) { return OrcOf(command->device->host); }

// The firmware's handshakes.

void waitForPause(uint32_t milliseconds) { kern::delay_milliseconds(milliseconds); }

/// Asks up to ten times, a tenth of a second apart.
template <typename Condition>
bool wait_until(Condition condition) {
  for (int i = 0; i < 10; ++i) {
    if (condition()) return true;
    waitForPause(100);
  }
  // The pause follows the tenth check too, so giving up takes about a second.
  return false;
}

bool waitChipReady(const OrcHost& host) {
  return wait_until([&] { return (kern::in8(host.base + HOST_CONTROL) & CHIP_READY) != 0; });
}

bool waitFWReady(const OrcHost& host) {
  return wait_until([&] { return (kern::in8(host.base + HOST_STATUS) & FIRMWARE_READY) != 0; });
}

bool waitHDOoff(const OrcHost& host) {
  return wait_until([&] { return (kern::in8(host.base + HOST_CONTROL) & HOST_DATA_OUT) == 0; });
}

// Hands back the status it saw, because receive_byte writes that same value to acknowledge the
// byte.
bool waitHDIset(const OrcHost& host, uint8_t* status) {
  return wait_until([&] {
    *status = kern::in8(host.base + HOST_STATUS);
    return (*status & HOST_DATA_IN) != 0;
  });
}

// The byte has to be in place before HOST_DATA_OUT announces it. The firmware clears that bit when
// it has taken the byte, and until then another byte would overwrite it.
bool send_byte(const OrcHost& host, uint8_t value) {
  kern::out8(value, host.base + HOST_DATA);
  kern::out8(HOST_DATA_OUT, host.base + HOST_CONTROL);
  return waitHDOoff(host);
}

// On a time-out *value is left as it was.
bool receive_byte(const OrcHost& host, uint8_t* value) {
  uint8_t status;
  if (!waitHDIset(host, &status)) return false;
  *value = kern::in8(host.base + HOST_DATA);
  kern::out8(status, host.base + HOST_STATUS);  // we have it
  return true;
}

/// False when no firmware answers.
bool read_version(const OrcHost& host, uint16_t* version) {
  uint8_t low, high;
  // The low byte comes first: 0x34 and then 0x12 make version 0x1234.
  if (!send_byte(host, READ_VERSION) || !receive_byte(host, &low) || !receive_byte(host, &high))
    return false;
  *version = static_cast<uint16_t>(low | high << 8);
  return true;
}

// Bringing the adapter up.

void setup_SCBs(OrcHost& host) {
  kern::out8(BLOCKS_IN_USE, host.base + BLOCK_COUNT);
  kern::out32(host.blocks_address, host.base + BLOCKS);
  kern::out32(host.blocks_address, host.base + BLOCKS_AGAIN);
  for (int i = 0; i < BLOCKS_IN_USE; ++i) {
    ControlBlock& block = host.blocks[i];
    block.index = static_cast<uint8_t>(i);
    // Lists are 260 bytes apart, so block 2 gets lists_address + 520.
    block.own_list = block.list = host.lists_address + i * uint32_t{sizeof(ListBlock)};
  }
}

// Sets only the low 16 bits of the address. The caller must have turned on FLASH_ACCESS and
// written the bits above to FLASH_ADDRESS_HIGH.
uint8_t read_flash(const OrcHost& host, uint32_t address) {
  kern::out16(static_cast<uint16_t>(address), host.base + FLASH_ADDRESS);
  return kern::in8(host.base + FLASH_DATA);
}

/// Four bytes of the flash, as the adapter's processor has them.
uint32_t read_flash_word(const OrcHost& host, uint32_t address) {
  // The lowest address gives the lowest byte: 55 AA 01 02 becomes 0x0201AA55.
  uint32_t word = 0;
  for (int i = 0; i < 4; ++i) word |= uint32_t{read_flash(host, address + i)} << 8 * i;
  return word;
}

/// Copies the firmware from the adapter's flash into the memory of its processor.
bool load_FW(const OrcHost& host) {
  constexpr uint32_t SIZE = 4096;
  const uint8_t configuration = kern::in8(host.base + GLOBAL_CONFIGURATION);
  kern::out8(configuration | FLASH_ACCESS, host.base + GLOBAL_CONFIGURATION);
  // Puts the old configuration back on every return, including the one for a missing signature.
  const kern::Undo restore([&] { kern::out8(configuration, host.base + GLOBAL_CONFIGURATION); });
  kern::out8(0, host.base + FLASH_ADDRESS_HIGH);
  // 55 AA is how a PCI expansion ROM begins; without it there is no image to copy.
  if (read_flash(host, 0) != 0x55 || read_flash(host, 1) != 0xAA) return false;

  kern::out8(DOWNLOAD, host.base + RISC_CONTROL);
  // The word at 0x10 holds the firmware's place in the flash, of which 24 bits count. From
  // 0xFF012000 comes 0x012000: 0x01 goes to FLASH_ADDRESS_HIGH, and read_flash supplies the rest.
  const uint32_t start = read_flash_word(host, 0x10) & 0xFFFFFF;
  kern::out8(static_cast<uint8_t>(start >> 16), host.base + FLASH_ADDRESS_HIGH);
  kern::out32(start, host.base + FIRMWARE_BASE);
  for (uint32_t i = 0; i < SIZE; i += 4)
    kern::out32(read_flash_word(host, start + i), host.base + RISC_MEMORY);

  // The check goes over the image again from its first word, through the same RISC_MEMORY port, so
  // the download mode is entered anew.
  kern::out8(DOWNLOAD, host.base + RISC_CONTROL);
  bool is_equal = true;
  for (uint32_t i = 0; i < SIZE && is_equal; i += 4)
    is_equal = read_flash_word(host, start + i) == kern::in32(host.base + RISC_MEMORY);
  // Written whether or not the copy matched, so the processor isn't left in download mode.
  kern::out8(DOWNLOADED, host.base + RISC_CONTROL);
  return is_equal;
}

/// Stops the adapter, gives it its firmware and lets it run again with that value in HOST_CONTROL.
bool restart(OrcHost& host, uint8_t control) {
  kern::out8(ADAPTER_RESET, host.base + HOST_CONTROL);
  if (!waitChipReady(host)) return false;
  load_FW(host);  // whether it runs then is what counts
  // The adapter has to know its blocks before HOST_CONTROL lets it go on.
  setup_SCBs(host);
  kern::out8(control, host.base + HOST_CONTROL);
  return waitFWReady(host);
}

// Firmware that isn't ready is loaded afresh, and so is firmware that answers with NO_VERSION. In
// the remaining cases it keeps running and is only told about the blocks.
bool start_firmware(OrcHost& host) {
  if (!(kern::in8(host.base + HOST_STATUS) & FIRMWARE_READY)) return restart(host, HOST_DATA_OUT);
  uint16_t version;
  if (read_version(host, &version) && version == NO_VERSION) return restart(host, 0);
  setup_SCBs(host);
  return true;
}

/// False when the firmware doesn't answer, or the bytes don't belong together.
bool se2_rd_all(const OrcHost& host, Nvram* nvram) {
  // Each byte is an exchange of its own: the command, the offset, then the answer. The first
  // time-out ends the loop and leaves the later bytes as the caller set them.
  for (uint8_t i = 0; i < 64; ++i) {
    if (!send_byte(host, READ_NVRAM) || !send_byte(host, i) ||
        !receive_byte(host, &nvram->bytes[i]))
      return false;
  }
  // 64 zero bytes would pass, as their sum is 0 too; init_adapter's look at NVRAM_VALID turns
  // those away.
  return nvram->bytes[63] == nvram->sum();
}

void write_default_nvram(const OrcHost& host, const Nvram& present) {
  Nvram wanted{};
  for (int i = 0; i < 63; ++i) wanted.bytes[i] = DEFAULT_NVRAM[i];
  wanted.bytes[63] = wanted.sum();
  for (uint8_t i = 0; i < 64; ++i) {
    // Bytes that already hold the wanted value are not written again.
    if (wanted.bytes[i] == present.bytes[i]) continue;
    if (!send_byte(host, WRITE_NVRAM) || !send_byte(host, i) || !send_byte(host, wanted.bytes[i]))
      return;
  }
}

/// Leaves the adapter ready for commands, and answers its own SCSI ID; -1 on failure.
int init_adapter(OrcHost& host) {
  // The handshakes below are polled, and no handler is installed yet when the probe calls this.
  kern::out8(MASK_ALL, host.base + INTERRUPT_MASK);
  if (!start_firmware(host)) return -1;
  Nvram nvram{};
  if (!se2_rd_all(host, &nvram)) {
    write_default_nvram(host, nvram);
    // Reads back what the adapter holds now. The byte tested next decides, not this call's answer.
    se2_rd_all(host, &nvram);
  }
  if (nvram.bytes[NVRAM_VALID] != 1) return -1;
  kern::out8(MASK_NONE, host.base + INTERRUPT_MASK);
  return nvram.bytes[NVRAM_SCSI_ID];
}

// Blocks.

/// All of them are free.
void initAFlag(OrcHost& host) {
  // This also sets bits 245 to 255, which stand for no block; take_block stops before them.
  for (uint32_t& word : host.free) word = UINT32_MAX;
}

/// The first free one's index, or -1. With the allocation lock.
int take_block(OrcHost& host) {
  for (int i = 0; i < BLOCKS_IN_USE; ++i) {
    uint32_t& word = host.free[i / 32];
    // Block 40, for example, is bit 8 of free[1].
    const uint32_t bit = 1u << i % 32;
    if (!(word & bit)) continue;
    word &= ~bit;
    return i;
  }
  return -1;
}

int orc_alloc_scb(OrcHost& host) {
  // The interrupt handler takes this lock as well, through orc_release_scb, so interrupts must
  // stay off while it is held here.
  const kern::LockedIrq locked(host.allocation_lock);
  return take_block(host);
}

// The caller holds the allocation lock, or has to take it through orc_release_scb.
void give_block(OrcHost& host, int index) { host.free[index / 32] |= 1u << index % 32; }

void orc_release_scb(OrcHost& host, int index) {
  const kern::LockedIrq locked(host.allocation_lock);
  give_block(host, index);
}

void orc_exec_scb(OrcHost& host, int index) {
  // Marked before it is posted: the reply may come at once, and POSTED must not overwrite the FREE
  // that it sets. All other fields must be filled in by now.
  host.blocks[index].status = POSTED;
  kern::out8(static_cast<uint8_t>(index), host.base + POST_QUEUE);
}

/// Where a single buffer lies for the adapter; kept with its command.
uint32_t& mapped_buffer(ScsiCommand* command) {
  return *reinterpret_cast<uint32_t*>(command->scratch);
}

void map_data(OrcHost& host, ScsiCommand* command, int index) {
  ControlBlock& block = host.blocks[index];
  ListBlock& list = host.lists[index];
  // Stays 0 for a command without data, which has nothing to map.
  block.list_length = 0;
  if (command->length == 0) return;
  int count = 1;
  if (command->segment_count > 0) {
    // The list is filled by the count that comes back, while take_command unmaps with the
    // command's original segment_count.
    count = kern::map_segments(host.device, command->segments, command->segment_count,
                               command->direction);
    for (int i = 0; i < count; ++i)
      list.entries[i] = {command->segments[i].bus_address, command->segments[i].length};
  } else {
    mapped_buffer(command) =
        kern::map_buffer(host.device, command->buffer, command->length, command->direction);
    list.entries[0] = {mapped_buffer(command), command->length};
  }
  // The adapter wants bytes, at 8 for each entry: three segments give 24.
  block.list_length = static_cast<uint32_t>(count) * 8;
}

/// The block carries no command any more.
ScsiCommand* take_command(OrcHost& host, int index) {
  ScsiCommand* const command = host.commands[index];
  // Cleared at once, so a later reply for the same block finds null and can't unmap or finish the
  // command a second time.
  host.commands[index] = nullptr;
  if (!command || command->length == 0) return command;
  if (command->segment_count > 0) {
    kern::unmap_segments(host.device, command->segments, command->segment_count,
                         command->direction);
  } else {
    kern::unmap_buffer(host.device, mapped_buffer(command), command->length, command->direction);
  }
  return command;
}

bool has_posted_block(const OrcHost& host) {
  for (int i = 0; i < BLOCKS_IN_USE; ++i) {
    if (host.blocks[i].status == POSTED) return true;
  }
  return false;
}

/// The posted block of a command, or -1.
int find_block(const OrcHost& host, const ScsiCommand* command) {
  for (int i = 0; i < BLOCKS_IN_USE; ++i) {
    // The status matters as much as the pointer, because inia100_queue stores the command before
    // the block is posted.
    if (host.blocks[i].status == POSTED && host.commands[i] == command) return i;
  }
  return -1;
}

// What the mid-layer calls.

int inia100_queue(ScsiCommand* command, void (*done)(ScsiCommand*)) {
  OrcHost& host = OrcOf(command);
  command->done = done;
  const int index = orc_alloc_scb(host);
  // Nothing has been mapped or stored yet, so there is nothing to undo before reporting busy.
  if (index < 0) return kern::SCSI_HOST_BUSY;

  host.commands[index] = command;
  ControlBlock& block = host.blocks[index];
  const kern::ScsiDevice& device = *command->device;
  block.opcode = EXECUTE;
  block.flags = 0;
  block.target = static_cast<uint8_t>(device.id);
  block.lun = static_cast<uint8_t>(device.lun);
  block.reserved_1 = block.reserved_2 = 0;
  block.length = command->length;
  block.list = block.own_list;
  // A command without data writes no entry, and sense data from the block's last use may still lie
  // here.
  host.lists[index].entries[0] = {};
  map_data(host, command, index);
  block.host_status = block.target_status = 0;
  block.link = NO_LINK;
  block.sense_length = SENSE_LENGTH;
  block.cdb_length = command->cdb_length;
  // cdb has 15 bytes with index right behind them. The limit keeps the copy below from running
  // into it.
  if (block.cdb_length >= MOST_CDB) {
    kern::log("max cdb length= %x\b", block.cdb_length);
    block.cdb_length = MOST_CDB;
  }
  block.identify = static_cast<uint8_t>(IDENTIFY | device.lun);
  // inia100_abort looks at this again: it refuses a command that went out untagged.
  block.tag = device.supports_tags ? SIMPLE_TAG : 0;
  for (int i = 0; i < block.cdb_length; ++i) block.cdb[i] = command->cdb[i];
  orc_exec_scb(host, index);
  return 0;
}

/// The mid-layer's host byte for what the adapter says.
uint32_t host_byte(const ControlBlock& block) {
  switch (block.host_status) {
    case 0x00:
    case 0x0A:
    case 0x0B:
      return 0;
    case 0x11:
      return 3;  // time-out
    case 0x14:
      return 8;  // reset
    case 0x1A:
      return 5;  // abort
    default:
      kern::log("inia100: %x %x\n", block.host_status, block.target_status);
      return 7;  // error
  }
}

// A finished block belongs to the pending device reset, to a command, or to nobody. In each case
// it goes back to the free ones, but only at the end, after its sense data has been copied and the
// command finished.
void inia100SCBPost(OrcHost& host, int index) {
  ControlBlock& block = host.blocks[index];
  block.status = FREE;
  if (index == host.reset_block) {
    host.reset_block = -1;
  } else if (ScsiCommand* const command = take_command(host, index)) {
    if (block.target_status == CHECK_CONDITION) {
      // The sense data lies where the first list entries were, so it must be read before another
      // command can get this block.
      const auto* const sense = reinterpret_cast<const uint8_t*>(&host.lists[index]);
      for (int i = 0; i < SENSE_LENGTH; ++i) command->sense[i] = sense[i];
    }
    // The target's status is the low byte and the host byte sits in bits 16 to 23: a time-out,
    // 0x11, with target status 0 gives 0x00030000.
    command->result = block.target_status | host_byte(block) << 16;
    command->done(command);
  } else {
    // The block of an aborted command also ends here, since inia100_abort has cleared its pointer.
    kern::log("inia100SCBPost: SRB pointer is empty\n");
  }
  orc_release_scb(host, index);
}

/// With the host's lock. A dead adapter may seem to have replies for ever, or more than there can
/// be.
void take_replies(OrcHost& host) {
  const auto has_reply = [&] {
    const int count = kern::in8(host.base + REPLY_COUNT);
    // A card that is gone reads as 0xFF; 255 is more than 245 and so counts as no reply.
    return count > 0 && count <= BLOCKS_IN_USE;
  };
  for (int i = 0; i < BLOCKS_IN_USE && has_reply(); ++i) {
    const int index = kern::in8(host.base + REPLY_QUEUE);
    // An index this large would reach past the end of blocks and commands.
    if (index >= BLOCKS_IN_USE) {
      kern::log("inia100SCBPost: SRB pointer is empty\n");
      return;
    }
    inia100SCBPost(host, index);
  }
}

bool inia100_intr(int, void* context) {
  auto* const scsi_host = static_cast<kern::ScsiHost*>(context);
  // The host's lock comes first, and orc_release_scb then takes the allocation lock inside it, in
  // the order that OrcHost asks for.
  const kern::Locked locked(*scsi_host->lock);
  take_replies(OrcOf(scsi_host));
  return true;
}

int inia100_abort(ScsiCommand* command) {
  OrcHost& host = OrcOf(command);
  const kern::LockedIrq locked(host.allocation_lock);
  const int index = find_block(host, command);
  uint8_t reply;
  // The conditions run from left to right, so the firmware hears nothing about a command that
  // isn't posted or has no tag. A time-out in the handshake counts as failure too.
  if (index < 0 || host.blocks[index].tag == 0 || !send_byte(host, ABORT_BLOCK) ||
      !send_byte(host, static_cast<uint8_t>(index)) || !receive_byte(host, &reply) ||
      reply == ABORT_FAILED)
    return kern::SCSI_FAILED;
  // The block remains POSTED and taken. That keeps it from being used again, and tells
  // inia100_remove_one that the adapter may still hold it.
  take_command(host, index);  // the block itself comes back later
  return kern::SCSI_SUCCESS;
}

int inia100_device_reset(ScsiCommand* command) {
  OrcHost& host = OrcOf(command);
  const auto target = static_cast<uint8_t>(command->device->id);
  {
    // Held only until the reset is posted. The reply is handled by inia100SCBPost, which needs
    // this lock to release the block, so it can't be kept during the wait.
    const kern::LockedIrq locked(host.allocation_lock);
    if (find_block(host, command) < 0) {
      kern::log("Unable to Reset - No SCB Found\n");
      return kern::SCSI_FAILED;
    }
    // Not orc_alloc_scb, which would take the lock that is already held.
    const int index = take_block(host);
    if (index < 0) return kern::SCSI_FAILED;
    ControlBlock& block = host.blocks[index];
    // Wiping the block would lose its list address, so this is saved and put back along with the
    // index.
    const uint32_t own_list = block.own_list;
    block = {};
    block.index = static_cast<uint8_t>(index);
    block.own_list = block.list = own_list;
    block.opcode = DEVICE_RESET;
    block.target = target;
    block.link = NO_LINK;
    // Set before the block is posted, so the reply is recognised as the reset's and not taken for
    // a block without a command.
    host.reset_block = index;
    orc_exec_scb(host, index);
  }
  // Until the target has forgotten its commands, their blocks and buffers belong to the adapter.
  if (!wait_until([&] { return host.reset_block < 0; })) return kern::SCSI_FAILED;
  const kern::LockedIrq locked(host.allocation_lock);
  for (int i = 0; i < BLOCKS_IN_USE; ++i) {
    // Matches the target alone, so commands for its other LUNs are taken back as well. Their done
    // is not called here.
    if (host.blocks[i].status != POSTED || host.blocks[i].target != target) continue;
    take_command(host, i);
    host.blocks[i].status = FREE;
    give_block(host, i);
  }
  return kern::SCSI_SUCCESS;
}

int inia100_bus_reset(ScsiCommand* command) {
  OrcHost& host = OrcOf(command);
  // Keeps inia100_intr from handling replies while the bus is reset and the blocks are cleared.
  const kern::LockedIrq locked(*command->device->host->lock);
  kern::out8(BUS_RESET, host.base + HOST_CONTROL);
  // The adapter clears the bit itself when the reset is over.
  if (!wait_until([&] { return (kern::in8(host.base + HOST_CONTROL) & BUS_RESET) == 0; }))
    return kern::SCSI_FAILED;
  take_replies(host);  // or they would end whatever gets their blocks next
  // The outer lock already keeps interrupts off, so the plain form is enough here.
  const kern::Locked allocation_locked(host.allocation_lock);
  for (int i = 0; i < BLOCKS_IN_USE; ++i) {
    // Does nothing for a block without a command, so the loop needn't ask which ones are in use.
    take_command(host, i);
    host.blocks[i].status = FREE;
  }
  // Also ends the wait of a device reset that was pending.
  host.reset_block = -1;
  initAFlag(host);
  return kern::SCSI_SUCCESS;
}

// can_queue, this_id and segment_limit are only starting values. The probe replaces them for each
// host, and must do so for segment_limit, because 255 segments would not fit a list of 32 entries.
kern::HostTemplate inia100_template = {
    .name = "Initio INI-A100U2W SCSI device driver; Revision: 1.02d",
    .proc_name = "inia100",
    .queue = inia100_queue,
    .abort = inia100_abort,
    .device_reset = inia100_device_reset,
    .bus_reset = inia100_bus_reset,
    .can_queue = 1,
    .this_id = 1,
    .segment_limit = 255,
    .commands_per_lun = 1,
    .joins_segments = true,
};

// The PCI driver.

int inia100_probe_one(kern::PciDevice* device, const kern::PciId*) {
  if (kern::enable_device(device) != 0) return -ENODEV;
  kern::Undo disable([&] { kern::disable_device(device); });
  // Blocks and list entries hold 32-bit addresses, so memory above 4 GB can't be described to the
  // adapter.
  if (!kern::set_dma_mask(device, UINT32_MAX)) {
    kern::log("<4>Unable to set 32bit DMA on inia100 adapter, ignoring.\n");
    return -ENODEV;
  }
  kern::set_bus_master(device);
  const uint32_t base = device->resources[0].start;
  if (!kern::claim_ports(base, PORTS, "inia100")) {
    kern::log("<4>inia100: io port 0x%lx, is busy.\n", static_cast<unsigned long>(base));
    return -ENODEV;
  }
  kern::Undo release([&] { kern::release_ports(base, PORTS); });

  kern::ScsiHost* const scsi_host = kern::allocate_scsi_host(&inia100_template, sizeof(OrcHost));
  if (!scsi_host) return -ENODEV;
  kern::Undo drop([&] { kern::drop_scsi_host(scsi_host); });
  OrcHost& host = OrcOf(scsi_host);
  host.device = device;
  host.base = base;
  // 0 would be a valid block index, so "none" has to be set explicitly.
  host.reset_block = -1;

  host.blocks = static_cast<ControlBlock*>(
      kern::allocate_coherent(device, BLOCKS_SIZE, &host.blocks_address, kern::Wait::MAY_SLEEP));
  if (!host.blocks) {
    kern::log("inia100: SCB memory allocation error\n");
    return -ENODEV;
  }
  kern::Undo free_blocks(
      [&] { kern::free_coherent(device, BLOCKS_SIZE, host.blocks, host.blocks_address); });
  host.lists = static_cast<ListBlock*>(
      kern::allocate_coherent(device, LISTS_SIZE, &host.lists_address, kern::Wait::MAY_SLEEP));
  if (!host.lists) {
    kern::log("inia100: ESCB memory allocation error\n");
    return -ENODEV;
  }
  kern::Undo free_lists(
      [&] { kern::free_coherent(device, LISTS_SIZE, host.lists, host.lists_address); });
  // From here the blocks can be handed out; this has to come before the host is added and commands
  // arrive.
  initAFlag(host);

  // Needs both arrays allocated, as it gives their addresses to the firmware.
  const int own_id = init_adapter(host);
  if (own_id < 0) {
    kern::log("inia100: initial orchid fail!!\n");
    return -ENODEV;
  }
  scsi_host->can_queue = BLOCKS_IN_USE;
  scsi_host->segment_limit = MOST_SEGMENTS;
  scsi_host->max_id = scsi_host->max_lun = 16;
  scsi_host->this_id = own_id;
  scsi_host->unique_id = scsi_host->io_port = base;
  scsi_host->io_port_count = 255;
  scsi_host->irq = device->irq;

  // Comes after the blocks, lists and bitmap are ready, since the handler uses all of them. The
  // scsi_host pointer given here is the one that free_irq gets later.
  int error = kern::request_irq(device->irq, inia100_intr, true, "inia100", scsi_host);
  if (error != 0) {
    kern::log("<4>inia100: unable to get irq %d\n", device->irq);
    return error;
  }
  kern::Undo free_line([&] { kern::free_irq(device->irq, scsi_host); });
  device->driver_data = scsi_host;
  error = kern::add_scsi_host(scsi_host, device);
  if (error != 0) return error;
  // No step after this can fail, so from now on inia100_remove_one is responsible for the cleanup.
  kern::keep_all(disable, release, drop, free_blocks, free_lists, free_line);
  kern::scan_scsi_host(scsi_host);
  return 0;
}

void inia100_remove_one(kern::PciDevice* device) {
  auto* const scsi_host = static_cast<kern::ScsiHost*>(device->driver_data);
  OrcHost& host = OrcOf(scsi_host);
  // The host goes first, while the interrupt still works, and the handler goes before the memory
  // that it uses.
  kern::remove_scsi_host(scsi_host);
  kern::free_irq(device->irq, scsi_host);
  if (has_posted_block(host)) {  // an aborted one: the adapter would still write to it
    // Resetting the adapter ends its hold on the blocks, and only then are the lists and blocks
    // freed below.
    kern::out8(ADAPTER_RESET, host.base + HOST_CONTROL);
    waitChipReady(host);
    for (int i = 0; i < BLOCKS_IN_USE; ++i) take_command(host, i);
  }
  kern::free_coherent(device, LISTS_SIZE, host.lists, host.lists_address);
  kern::free_coherent(device, BLOCKS_SIZE, host.blocks, host.blocks_address);
  kern::release_ports(host.base, PORTS);
  // Last, because host lies in this object's private data and is used up to the line above.
  kern::drop_scsi_host(scsi_host);
}

// The entry of zeros ends the table.
constexpr kern::PciId IDS[] = {{0x1101, 0x1060}, {0, 0}};

kern::PciDriver inia100_pci_driver = {
    .name = "inia100", .ids = IDS, .probe = inia100_probe_one, .remove = inia100_remove_one};

}  // namespace

int init_module() { return kern::register_pci_driver(&inia100_pci_driver); }

void cleanup_module() { kern::unregister_pci_driver(&inia100_pci_driver); }
