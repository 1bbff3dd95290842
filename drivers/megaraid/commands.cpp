// The road of a command: a block, the mailbox, an interrupt, and back.

#include "drivers/kern/io.h"
#include "drivers/kern/time.h"
#include "drivers/megaraid/megaraid.h"
#include "drivers/megaraid/registers.h"

namespace megaraid {
namespace {

// Carries SCSI commands from the mid-layer to the RAID firmware and back. megaraid_queue turns a
// command into a block or answers it at once; a block joins the pending list, and run_pending
// posts it through the mailbox. The interrupt handler copies the reported ids, and complete_id
// sets the results, frees the blocks and puts the commands on the completed list, which
// mega_rundoneq empties by calling their callbacks. These steps share the adapter's lists and run
// under its lock. The driver's own commands take the same road with one reserved block and
// command, under a mutex of their own.
constexpr uint32_t BUS_BUSY = 0x20000, BAD_TARGET = 0x40000, ABORTED = 0x50000, ERROR = 0x70000,
                   WAS_RESET = 0x80000, SENSE_VALID = 0x08000000;  // in results
constexpr uint32_t CHECK_CONDITION = 2, RESERVATION_CONFLICT = 0x18;
// No case of result_of names this value, so it falls to the default there: an INQUIRY that found
// such a disk ends as BAD_TARGET | 0xF0, which is 0x400F0.
constexpr uint8_t HIDDEN = 0xF0;  ///< instead of the status of disks that belong to RAID drives
constexpr int MOST_REPORTED = 46;
constexpr uint32_t RESET_TIME_OUT = 30000;  // milliseconds

enum ScsiOpcode : uint8_t {
  TEST_UNIT_READY = 0x00,
  READ_6 = 0x08,
  WRITE_6 = 0x0A,
  INQUIRY = 0x12,
  RESERVE_UNIT = 0x16,
  RELEASE_UNIT = 0x17,
  MODE_SENSE = 0x1A,
  READ_CAPACITY = 0x25,
  READ_10 = 0x28,
  WRITE_10 = 0x2A,
  READ_12 = 0xA8,
  WRITE_12 = 0xAA
};

/// The first bytes of a command's data, however it lies in memory; null for none.
uint8_t* first_data(const ScsiCommand& command, uint32_t* length) {
  // For a command with several segments this is the first segment alone, so callers must stop at
  // the length given here, not at the command's whole length.
  if (command.segment_count > 0) {
    *length = command.segments[0].length;
    return static_cast<uint8_t*>(command.segments[0].memory);
  }
  *length = command.length;
  return static_cast<uint8_t*>(command.buffer);
}

// The completed list: the link is kept with each command.

ScsiCommand*& next_completed(ScsiCommand* command) {
  // The link lies in the command's scratch bytes, so it means something only while the command is
  // on the completed list.
  return *reinterpret_cast<ScsiCommand**>(command->scratch);
}

// Appends at the tail, so callbacks run in the order of completion. The link is cleared first
// because the scratch bytes may hold anything.
void add_completed(mega_adapter& adapter, ScsiCommand* command) {
  next_completed(command) = nullptr;
  if (adapter.last_completed) {
    next_completed(adapter.last_completed) = command;
  } else {
    adapter.first_completed = command;
  }
  adapter.last_completed = command;
}

// Takes the whole list off the adapter before the first callback, so a command completed meanwhile
// starts a fresh list instead of changing the one being walked. The callers here hold the
// adapter's lock, so callbacks run under it.
void mega_rundoneq(mega_adapter& adapter) {
  ScsiCommand* command = adapter.first_completed;
  adapter.first_completed = adapter.last_completed = nullptr;
  while (command) {
    ScsiCommand* const next = next_completed(command);  // the callback may use the command again
    command->done(command);
    command = next;
  }
}

// Blocks.

/// Answers how many list elements the firmware gets; 0 when the address is that of the data itself.
int mega_build_sglist(mega_adapter& adapter, mega_scb& block, uint32_t* address, uint32_t* length) {
  ScsiCommand& command = *block.command;
  *address = *length = 0;
  // With no data the block stays unmarked as mapped, and unmap_data later leaves it alone.
  if (command.length == 0) return 0;
  block.is_mapped = true;
  *length = command.length;
  // A single segment needs no list: its memory is mapped like a plain buffer and the answer is 0.
  block.is_list = command.segment_count > 1;
  if (!block.is_list) {
    uint32_t size;
    uint8_t* const data = first_data(command, &size);
    *address = block.buffer_address =
        kern::map_buffer(adapter.device, data, size, command.direction);
    return 0;
  }
  // Mapping may answer a count other than segment_count. The list is filled by the answer, while
  // unmap_data passes the original segment_count again.
  const int count = kern::map_segments(adapter.device, command.segments, command.segment_count,
                                       command.direction);
  for (int i = 0; i < count; ++i)
    block.list[i] = {command.segments[i].bus_address, command.segments[i].length};
  *address = block.list_address;
  return count;
}

// Needs block.command, so it must run before that is cleared. The flag makes a second call
// harmless.
void unmap_data(mega_adapter& adapter, mega_scb& block) {
  if (!block.is_mapped) return;
  block.is_mapped = false;
  ScsiCommand& command = *block.command;
  if (block.is_list) {
    kern::unmap_segments(adapter.device, command.segments, command.segment_count,
                         command.direction);
  } else {
    kern::unmap_buffer(adapter.device, block.buffer_address, command.length, command.direction);
  }
}

// Ends a block's life: the data is unmapped while the command is still known, then the block
// leaves the pending list. Callers that still need the command must keep their own pointer, as
// block.command is null afterwards. The internal block never belonged to the free list and must
// not get into it, or take_block would hand it to an ordinary command.
void mega_free_scb(mega_adapter& adapter, mega_scb& block) {
  unmap_data(adapter, block);
  if (block.link.is_linked()) block.link.unlink();
  block.state = FREE;
  block.command = nullptr;
  if (&block != &adapter.int_scb) adapter.free_list.push_front(block);
}

// Building a block of a command.

/// What a command gets: a block to post, an answer at once, or the request to come again.
struct Built {
  // Null with is_refused false means that the command has already been answered and waits on the
  // completed list.
  mega_scb* block = nullptr;
  bool is_refused = false;
};

// Ends a command without the firmware. The callback doesn't run here but in the mega_rundoneq at
// the end of megaraid_queue.
Built answer(mega_adapter& adapter, ScsiCommand* command, uint32_t result) {
  command->result = result;
  add_completed(adapter, command);
  return {};
}

// Null when all blocks are in use. The head is cleared because a block taken again still has the
// fields of its last command.
mega_scb* take_block(mega_adapter& adapter, ScsiCommand* command) {
  if (adapter.free_list.empty()) return nullptr;
  mega_scb& block = adapter.free_list.pop_front();
  block.state = ACTIVE;
  block.command = command;
  block.head = {};
  return &block;
}

/// Once for each channel.
void announce_scan(mega_adapter& adapter, unsigned channel, int physical) {
  // One bit for each channel: channel 2 is bit 2, value 4.
  if (adapter.scanned_channels >> channel & 1) return;
  adapter.scanned_channels |= 1u << channel;
  if (physical < 0) {
    kern::log("<5>scsi%d: scanning scsi channel %d ", adapter.host->number, channel);
    kern::log("for logical drives.\n");
  } else {
    kern::log("<5>scsi%d: scanning scsi channel %d [P%d] ", adapter.host->number, channel,
              physical);
    kern::log("for physical devices.\n");
  }
}

/// The firmware's number of a logical drive. The BIOS's boot drive stands first for the mid-layer.
int drive_number(const mega_adapter& adapter, unsigned channel, unsigned id) {
  // A channel has 15 usable ids, as the adapter's own is skipped. With own_id 7, id 8 on channel 0
  // is drive 7, and id 8 on channel 1 is 15 + 8 - 1 = 22.
  int number = static_cast<int>(channel * 15 + id);
  if (static_cast<int>(id) > adapter.own_id) --number;
  if (!adapter.boots_logical) return number;
  // The boot drive moves to the front and those before it move up by one. With boot_drive 2, the
  // numbers 0, 1, 2, 3 become drives 2, 0, 1, 3.
  if (number == 0) return adapter.boot_drive;
  return number <= adapter.boot_drive ? number - 1 : number;
}

bool is_transfer(uint8_t opcode) {
  return opcode == READ_6 || opcode == WRITE_6 || opcode == READ_10 || opcode == WRITE_10 ||
         opcode == READ_12 || opcode == WRITE_12;
}

/// After a deletion, reads and writes name drives through the firmware's map.
uint8_t mapped_drive(const mega_adapter& adapter, int drive) {
  // The map is used only when the firmware can delete drives and has deleted one: drive 3 is then
  // 0x83.
  return static_cast<uint8_t>(adapter.can_delete_drives && adapter.reads_drive_map ? drive + 0x80
                                                                                   : drive);
}

// Reads big-endian bytes: 0x12, 0x34 give 0x1234. Up to four bytes fit.
uint32_t number_of(const uint8_t* bytes, int count) {
  uint32_t number = 0;
  for (int i = 0; i < count; ++i) number = number << 8 | bytes[i];
  return number;
}

/// What a read or write names, in sectors; the mailbox has 16 bits for the count.
struct Extent {
  uint32_t block;
  uint16_t count;
};
// Any opcode not named here is read with the ten-byte layout, so callers check is_transfer first.
Extent extent_of(const uint8_t* cdb) {
  switch (cdb[0]) {
    case READ_6:
    case WRITE_6:
      // The short form has a 21-bit block number, so the mask drops the upper three bits of byte
      // 1. A count of 0 means 256 sectors.
      return {number_of(cdb + 1, 3) & 0x1FFFFF, static_cast<uint16_t>(cdb[4] ? cdb[4] : 256)};
    case READ_12:
    case WRITE_12:
      return {number_of(cdb + 2, 4), static_cast<uint16_t>(number_of(cdb + 8, 2))};
    default:
      return {number_of(cdb + 2, 4), static_cast<uint16_t>(number_of(cdb + 7, 2))};
  }
}

void fill_transfer(mega_adapter& adapter, mega_scb& block, int drive) {
  const uint8_t* const cdb = block.command->cdb;
  const Extent extent = extent_of(cdb);
  MailboxHead& head = block.head;
  // Bit 1 tells the directions apart in all six opcodes: 0x0A, 0x2A and 0xAA have it, 0x08, 0x28
  // and 0xA8 don't.
  head.command = cdb[0] & 2 ? WRITE_DRIVE : READ_DRIVE;
  head.drive = mapped_drive(adapter, drive);
  head.sectors = extent.count;
  head.block = extent.block;
  uint32_t address, length;
  head.segments = static_cast<uint8_t>(mega_build_sglist(adapter, block, &address, &length));
  head.address = address;
}

// Handles a command for a RAID drive. Everything that can be answered or rejected without the
// firmware comes before take_block, so no early return has a block to give back.
Built build_logical(mega_adapter& adapter, ScsiCommand* command, unsigned channel) {
  const kern::ScsiDevice& device = *command->device;
  const uint8_t opcode = command->cdb[0];
  if (device.lun != 0) return answer(adapter, command, BAD_TARGET);
  const int drive = drive_number(adapter, channel, device.id);
  if (drive > most_drives(adapter)) return answer(adapter, command, BAD_TARGET);

  const bool is_cluster_command =
      opcode == TEST_UNIT_READY || opcode == RESERVE_UNIT || opcode == RELEASE_UNIT;
  // Without a cluster there are no reservations to ask about: TEST_UNIT_READY succeeds at once,
  // and reserving or releasing is rejected.
  if (is_cluster_command && !adapter.has_cluster)
    return answer(adapter, command, opcode == TEST_UNIT_READY ? 0 : BAD_TARGET);
  if (opcode == MODE_SENSE) {  // there are no pages
    uint32_t length;
    uint8_t* const data = first_data(*command, &length);
    // Bounded both by the first segment and by the allocation length in byte 4 of the command.
    for (uint32_t i = 0; i < length && i < command->cdb[4]; ++i) data[i] = 0;
    return answer(adapter, command, 0);
  }
  const bool passes_through = opcode == INQUIRY || opcode == READ_CAPACITY;
  if (!is_cluster_command && !passes_through && !is_transfer(opcode))
    return answer(adapter, command, BAD_TARGET);
  // The firmware goes by the sectors alone.
  if (is_transfer(opcode) && extent_of(command->cdb).count * SECTOR > command->length)
    return answer(adapter, command, ERROR);

  mega_scb* const block = take_block(adapter, command);
  // No block is free: the command is on no list and its callback won't run; megaraid_queue answers
  // 1.
  if (!block) return {nullptr, true};
  if (is_cluster_command) {
    const ClusterCode code = opcode == TEST_UNIT_READY ? RESERVATIONS
                             : opcode == RESERVE_UNIT  ? RESERVE
                                                       : RELEASE;
    // Cluster commands carry no data, so nothing is mapped and the head says it all.
    block->head = make_head(CLUSTER, code, static_cast<uint8_t>(drive));
  } else if (passes_through) {
    announce_scan(adapter, device.channel, -1);
    mega_pthru_record& record = *block->record;
    // The record belongs to the block and is used again and again, so old sense data and lengths
    // must go first.
    record = {};
    record.flags = AUTOMATIC_SENSE | LOGICAL;
    record.drive = static_cast<uint8_t>(drive);
    record.sense_length = SENSE_LENGTH;
    // A command longer than the record's field is cut to fit it.
    record.cdb_length =
        command->cdb_length < sizeof record.cdb ? command->cdb_length : sizeof record.cdb;
    for (int i = 0; i < record.cdb_length; ++i) record.cdb[i] = command->cdb[i];
    uint32_t address, length;
    record.segments = static_cast<uint8_t>(mega_build_sglist(adapter, *block, &address, &length));
    record.address = address;
    record.length = length;
    // The head points to the record, and the record to the data. result_of looks at this code
    // again to find where the sense data lies.
    block->head.command = PASSTHROUGH;
    block->head.address = block->record_address;
  } else {
    fill_transfer(adapter, *block, drive);
  }
  return {block};
}

// Serves both record types, which share their field names. The record's drive field takes the lun
// here. The command bytes are copied by cdb_length; build_physical has already turned away more
// than ten for the short record.
template <typename Record>
void fill_physical(mega_adapter& adapter, mega_scb& block, Record& record, unsigned channel,
                   unsigned target) {
  const ScsiCommand& command = *block.command;
  record = {};
  record.flags = LONG_TIME_OUT | AUTOMATIC_SENSE;
  record.drive = static_cast<uint8_t>(command.device->lun);
  set_device(adapter, record, channel, target);
  record.sense_length = SENSE_LENGTH;
  record.cdb_length = command.cdb_length;
  for (int i = 0; i < command.cdb_length; ++i) record.cdb[i] = command.cdb[i];
  uint32_t address, length;
  record.segments = static_cast<uint8_t>(mega_build_sglist(adapter, block, &address, &length));
  record.address = address;
  record.length = length;
}

// Handles a command for a device on a physical channel. Rejections come before take_block, as in
// build_logical. The adapter's has_long_cdb decides which of the block's two records is filled,
// and the head's code and address must match that choice.
Built build_physical(mega_adapter& adapter, ScsiCommand* command, unsigned channel,
                     unsigned target) {
  if (command->device->lun > 7 || (!adapter.has_long_cdb && command->cdb_length > 10))
    return answer(adapter, command, BAD_TARGET);
  mega_scb* const block = take_block(adapter, command);
  if (!block) return {nullptr, true};
  if (command->cdb[0] == INQUIRY || command->cdb[0] == READ_CAPACITY)
    announce_scan(adapter, command->device->channel, static_cast<int>(channel));
  if (adapter.has_long_cdb) {
    fill_physical(adapter, *block, *block->long_record, channel, target);
    block->head.command = EXTENDED_PASSTHROUGH;
    block->head.address = block->long_record_address;
  } else {
    fill_physical(adapter, *block, *block->record, channel, target);
    block->head.command = PASSTHROUGH;
    block->head.address = block->record_address;
  }
  return {block};
}

// Chooses the road by the device's channel, whose numbering depends on which kind of drive the
// machine boots from.
Built mega_build_cmd(mega_adapter& adapter, ScsiCommand* command) {
  // The address is compared as well as the opcode, so a mid-layer command with the same first byte
  // isn't taken for the driver's own. start_internal has already filled int_scb.
  if (command->cdb[0] == INTERNAL_COMMAND && command == &adapter.int_command)
    return {&adapter.int_scb};
  const kern::ScsiDevice& device = *command->device;
  // The bound protects the array; channels from 9 up count as physical.
  const bool is_logical = device.channel < 9 && adapter.is_logical_channel[device.channel];
  // Here physical channels come first and logical ones follow: with two channels on the card,
  // device channel 2 is logical channel 0.
  if (adapter.boots_physical) {
    if (is_logical)
      return build_logical(adapter, command, device.channel - adapter.product.channels);
    const auto boot = static_cast<unsigned>(adapter.boot_target);
    // Swaps id 0 with the boot target, so that the boot disk is seen first. With boot_target 3, id
    // 0 goes to 3, 3 goes to 0, and 5 stays.
    const unsigned target = device.id == 0 ? boot : device.id == boot ? 0 : device.id;
    return build_physical(adapter, command, device.channel, target);
  }
  if (is_logical) return build_logical(adapter, command, device.channel);
  // In this order the physical channels start at 4: device channel 5 is channel 1 of the card.
  return build_physical(adapter, command, device.channel - 4, device.id);
}

// Posting.

bool post(mega_adapter& adapter, mega_scb& block) {
  // Waits about max_mbox_busy_wait microseconds at most for the mailbox. On false nothing has been
  // changed, and the block stays pending for a later run_pending.
  volatile Mailbox& mailbox = *adapter.mailbox;
  for (int i = 0; mailbox.busy && i < max_mbox_busy_wait; ++i) kern::delay_microseconds(1);
  if (mailbox.busy) return false;
  put_head(adapter, block.head, block.index);
  ++adapter.pend_cmds;
  // Marked before the doorbell rings, because complete_id accepts an id only if its block is
  // ISSUED.
  block.state |= ISSUED;
  ring_doorbell(adapter);
  return true;
}

// Completions.

/// The status of an INQUIRY that has found a part of a RAID drive.
bool is_hidden_disk(const mega_adapter& adapter, const ScsiCommand& command) {
  const unsigned channel = command.device->channel;
  if (command.cdb[0] != INQUIRY || channel >= 9 || adapter.is_logical_channel[channel] ||
      !(adapter.channel_class >> channel & 1))
    return false;
  uint32_t length;
  const uint8_t* const data = first_data(command, &length);
  // The low five bits of the first INQUIRY byte are the device type, and 0 is a disk. Tapes,
  // CD-ROMs and the like stay visible.
  return length > 0 && (data[0] & 0x1F) == 0;
}

uint32_t result_of(const mega_scb& block, uint8_t status) {
  ScsiCommand& command = *block.command;
  switch (status) {
    case 0:
      return 0;
    case 2: {
      // Only the two passthrough codes leave sense data in a record. For other codes a minimal
      // sense is made up here, and the result lacks SENSE_VALID.
      const bool is_long = block.head.command == EXTENDED_PASSTHROUGH;
      if (!is_long && block.head.command != PASSTHROUGH) {
        command.sense[0] = 0x70;
        command.sense[2] = 0x0B;  // aborted command
        return CHECK_CONDITION;
      }
      for (int i = 0; i < SENSE_LENGTH; ++i)
        command.sense[i] = is_long ? block.long_record->sense[i] : block.record->sense[i];
      return SENSE_VALID | CHECK_CONDITION;
    }
    case 8:
      // The mid-layer gets both the host's and the target's view: 0x20000 | 8 is 0x20008.
      return BUS_BUSY | status;
    default: {
      const uint8_t opcode = command.cdb[0];
      // For these commands the failure means that another host holds the drive, so the result is
      // 0x70018. With status 1 a READ_10 would get 0x40001 instead.
      if (opcode == TEST_UNIT_READY ||
          (status == 1 && (opcode == RESERVE_UNIT || opcode == RELEASE_UNIT)))
        return ERROR | RESERVATION_CONFLICT;
      return BAD_TARGET | status;
    }
  }
}

/// What waits gets the drive's number as it is from now on.
void renumber_pending(mega_adapter& adapter) {
  for (mega_scb& block : adapter.pending_list) {
    const bool is_transfer = block.head.command == READ_DRIVE || block.head.command == WRITE_DRIVE;
    // Issued blocks are already with the firmware under the old number. The test against 0x80
    // keeps a number from being raised twice; 3 becomes 0x83.
    if (!(block.state & ISSUED) && is_transfer && block.head.drive < 0x80) block.head.drive += 0x80;
  }
}

/// The firmware has deleted a drive, or hasn't: what waited for that goes on, even if the program
/// no longer does.
void finish_deletion(mega_adapter& adapter, uint8_t status) {
  // Only the first successful deletion switches to the map; blocks built later get their numbers
  // from mapped_drive.
  if (status == 0 && !adapter.reads_drive_map) {
    adapter.reads_drive_map = true;
    renumber_pending(adapter);
  }
  // Cleared on failure too, or the commands held back by run_pending would never go out.
  adapter.quiescent = false;
}

// Ends the command behind one reported id. The id comes from the firmware, so its range is checked
// before it is used as an index, and the block must be issued and have a command. An id that fails
// is logged and changes nothing, not even pend_cmds.
void complete_id(mega_adapter& adapter, uint8_t id, uint8_t status) {
  mega_scb* const block = id == INTERNAL_ID   ? &adapter.int_scb
                          : id < MAX_COMMANDS ? &adapter.blocks[id]
                                              : nullptr;
  if (!block || !(block->state & ISSUED) || !block->command) {
    kern::log("<2>megaraid: invalid command ");
    kern::log("Id %d, scb->state:%x, scsi cmd:%p\n", id, block ? block->state : 0,
              static_cast<void*>(block ? block->command : nullptr));
    return;
  }
  --adapter.pend_cmds;
  // Kept here because mega_free_scb clears the block's pointer.
  ScsiCommand* const command = block->command;
  // The error handler has asked for this command, so the firmware's status no longer counts. If
  // both requests are set, the abort decides the result.
  if (block->state & (ABORT_REQUESTED | RESET_REQUESTED)) {
    const bool aborts = block->state & ABORT_REQUESTED;
    kern::log("<4>megaraid: %s cmd %x[%x] complete.\n", aborts ? "aborted" : "reset",
              command->serial_number, id);
    command->result = aborts ? ABORTED : WAS_RESET;
  } else if (id == INTERNAL_ID) {
    // The driver's own commands get the bare status, which mega_internal_command passes to its
    // caller.
    command->result = status;
    if (block->head.command == MANAGE && (block->head.sectors & 0xFF) == DELETE_DRIVE)
      finish_deletion(adapter, status);
  } else {
    if (is_hidden_disk(adapter, *command)) status = HIDDEN;
    command->result = result_of(*block, status);
  }
  mega_free_scb(adapter, *block);
  add_completed(adapter, command);
}

/// Takes what the firmware has reported. False when there is nothing.
bool take_completions(mega_adapter& adapter) {
  volatile Mailbox& mailbox = *adapter.mailbox;
  const auto base = static_cast<uint32_t>(adapter.base);
  if (adapter.is_memory_mapped) {
    if (kern::read32(adapter.base + OUTBOUND) != COMPLETIONS) return false;
    // Writing the value back clears the interrupt at the card.
    kern::write32(COMPLETIONS, adapter.base + OUTBOUND);
  } else {
    const uint8_t state = kern::in8_pause(base + STATUS_PORT);
    if (!(state & IS_VALID)) return false;
    kern::out8_pause(state, base + STATUS_PORT);
  }
  // A card that is gone announces reports at each interrupt of its neighbours.
  const auto has_report = [&] { return mailbox.count != NONE_REPORTED; };
  // Normally the report gets a brief wait to arrive. After one that didn't come, the next call
  // looks just once, so a dead card doesn't cost that wait at each interrupt. A report that is
  // there restores the waiting.
  adapter.has_missed_report =
      !(adapter.has_missed_report ? has_report() : wait_briefly(has_report));
  if (adapter.has_missed_report) return false;
  const int count = mailbox.count < MOST_REPORTED ? mailbox.count : MOST_REPORTED;
  // Reset before the acknowledgement, so that the next count seen is a new one. Status and ids are
  // copied out first too, as the firmware may write the mailbox again once acknowledged.
  mailbox.count = NONE_REPORTED;
  const uint8_t status = mailbox.status;
  uint8_t ids[MOST_REPORTED];
  for (int i = 0; i < count; ++i) ids[i] = mailbox.completed[i];
  if (adapter.is_memory_mapped) {
    kern::write32(COMMAND_TAKEN, adapter.base + INBOUND);
    is_acknowledged(adapter);
  } else {
    kern::out8_pause(ACKNOWLEDGE, base + COMMAND_PORT);
  }
  // One status holds for all the ids of a report.
  for (int i = 0; i < count; ++i) complete_id(adapter, ids[i], status);
  return true;
}

// Error handling.

int megaraid_abort_and_reset(mega_adapter& adapter, ScsiCommand* command, int request) {
  const char* const word = request == ABORT_REQUESTED ? "ABORTING" : "RESET";
  const kern::ScsiDevice& device = *command->device;
  kern::log("<4>megaraid: %s-%x cmd=%x <c=%d t=%d l=%d>\n", word, command->serial_number,
            command->cdb[0], device.channel, device.id, device.lun);
  const kern::LockedIrq locked(adapter.lock);
  int result = kern::SCSI_FAILED;
  // The pending list holds both waiting and issued blocks. A waiting one is freed and answered
  // here, with success. An issued one belongs to the firmware and is merely marked: the answer is
  // failure, and complete_id gives the command its result if it is reported later. A command not
  // on the list is a failure too.
  for (mega_scb& block : adapter.pending_list) {
    if (block.command != command) continue;
    block.state |= request;
    const bool is_issued = block.state & ISSUED;
    kern::log("<4>megaraid: %s-%x[%x], %s owner.\n", word, command->serial_number, block.index,
              is_issued ? "fw" : "driver");
    if (!is_issued) {
      mega_free_scb(adapter, block);
      command->result = request == ABORT_REQUESTED ? ABORTED : WAS_RESET;
      add_completed(adapter, command);
      result = kern::SCSI_SUCCESS;
    }
    // The block may just have been unlinked, so the walk must not go on from it.
    break;
  }
  mega_rundoneq(adapter);
  return result;
}

// The driver's own commands.

void mega_internal_done(ScsiCommand* command) {
  // Runs as the callback, under the adapter's lock, so it does no more than wake the waiter.
  adapter_of(command->device->host).int_completion.signal();
}

void free_lost_memory(mega_adapter& adapter) {
  DmaMemory& lost = adapter.int_lost_memory;
  if (lost.memory) kern::free_coherent(adapter.device, lost.size, lost.memory, lost.address);
  lost = {};
}

/// False while the firmware still has one that nobody waits for. With the mutex.
bool start_internal(mega_adapter& adapter, const MailboxHead& head) {
  // A late command signals in the end. That signal must be taken before the block is used again,
  // or the next wait would end at once with the old answer.
  if (adapter.int_is_lost && !adapter.int_completion.wait_for(0)) return false;
  adapter.int_is_lost = false;
  // The late command has finished, so the firmware no longer writes to the memory it was lent.
  free_lost_memory(adapter);
  mega_scb& block = adapter.int_scb;
  block = {};
  block.index = INTERNAL_ID;
  block.state = ACTIVE;
  block.command = &adapter.int_command;
  block.head = head;
  adapter.int_device = {};
  adapter.int_device.host = adapter.host;
  adapter.int_command = {};
  adapter.int_command.device = &adapter.int_device;
  adapter.int_command.cdb[0] = INTERNAL_COMMAND;
  // Takes the adapter's lock, so callers of start_internal must not hold it.
  megaraid_queue(&adapter.int_command, mega_internal_done);
  return true;
}

/// Error handling must go on, so this waits neither for other users nor for a dead firmware.
bool reset_reservations(mega_adapter& adapter) {
  if (!adapter.int_mtx.try_lock()) return false;
  bool is_done = false;
  if (start_internal(adapter, make_head(CLUSTER, RESET_RESERVATIONS))) {
    // On a time-out the block stays with the firmware, and start_internal refuses until the late
    // signal comes.
    adapter.int_is_lost = !adapter.int_completion.wait_for(RESET_TIME_OUT);
    is_done = !adapter.int_is_lost && adapter.int_command.result == 0;
  }
  adapter.int_mtx.unlock();
  return is_done;
}

}  // namespace

// Posts waiting blocks in the order they came and stops at the first that finds the mailbox busy.
// The rest stay pending until the next command or interrupt calls this again. Needs the adapter's
// lock.
void run_pending(mega_adapter& adapter) {
  for (mega_scb& block : adapter.pending_list) {
    if (block.state & ISSUED) continue;
    // While a drive is deleted, only the command that does it goes out.
    if (adapter.quiescent && &block != &adapter.int_scb) continue;
    if (!post(adapter, block)) return;
  }
}

// Answers 1 when no block is free; the command is then untouched by any list and the mid-layer
// must send it again. Otherwise 0, and the callback comes later, or even before this returns if
// the command was answered without the firmware.
int megaraid_queue(ScsiCommand* command, void (*done)(ScsiCommand*)) {
  mega_adapter& adapter = adapter_of(command->device->host);
  command->done = done;
  const kern::LockedIrq locked(adapter.lock);
  const Built built = mega_build_cmd(adapter, command);
  if (built.block) {
    built.block->state |= PENDING;
    adapter.pending_list.push_back(*built.block);
    run_pending(adapter);
  }
  mega_rundoneq(adapter);
  return built.is_refused ? 1 : 0;
}

bool megaraid_isr(int, void* context) {
  mega_adapter& adapter = *static_cast<mega_adapter*>(context);
  if (!adapter.mailbox) return false;  // a neighbour's interrupt, before ours can come
  const kern::LockedIrq locked(adapter.lock);
  bool handled = false;
  // Loops until nothing is reported, so reports that arrive meanwhile are taken as well.
  // Completions free blocks and may end a deletion, so run_pending follows each round. False tells
  // the kernel that the interrupt wasn't this card's.
  while (take_completions(adapter)) {
    handled = true;
    mega_rundoneq(adapter);
    run_pending(adapter);
  }
  return handled;
}

int megaraid_abort(ScsiCommand* command) {
  return megaraid_abort_and_reset(adapter_of(command->device->host), command, ABORT_REQUESTED);
}

int megaraid_reset(ScsiCommand* command) {
  mega_adapter& adapter = adapter_of(command->device->host);
  // Comes before the lock is taken in megaraid_abort_and_reset, because the reservation command is
  // itself queued and completed under that lock.
  kern::log(reset_reservations(adapter) ? "<6>megaraid: reservation reset.\n"
                                        : "<4>megaraid: reservation reset failed.\n");
  return megaraid_abort_and_reset(adapter, command, RESET_REQUESTED);
}

// Drops the pending blocks without results or callbacks, and frees memory lent to a lost command.
// It takes no lock, and the firmware must no longer be using any of this.
void forget_commands(mega_adapter& adapter) {
  while (!adapter.pending_list.empty()) mega_free_scb(adapter, adapter.pending_list.front());
  free_lost_memory(adapter);
}

// Sends one of the driver's own commands and sleeps until it ends. Answers the firmware's status,
// 0 to 255, -EBUSY while a lost command is still out, or -EIO on a time-out. The address in the
// head is replaced by the area's, or by 0 without one.
int mega_internal_command(mega_adapter& adapter, mega_command& command, DmaArea* area) {
  const kern::Locked locked(adapter.int_mtx);
  command.head.address = area ? area->address() : 0;
  if (!start_internal(adapter, command.head)) return -EBUSY;
  if (!adapter.int_completion.wait_for(LONGEST_COMMAND)) {
    adapter.int_is_lost = true;
    // The firmware may still write to the area, so its memory passes from the caller to the
    // adapter, which frees it once the late command has ended or in forget_commands.
    if (area) adapter.int_lost_memory = area->release();
    return -EIO;
  }
  command.status = static_cast<uint8_t>(adapter.int_command.result);
  return command.status;
}

bool mega_adapinq(mega_adapter& adapter, DmaArea& area) {
  mega_command inquiry{adapter.has_40_drives ? make_head(FIRMWARE, ENQUIRY_3, ENQUIRY_3_FULL)
                                             : make_head(ADAPTER_INQUIRY),
                       0, 0, 0};
  // A negative error counts as failure just like a firmware status other than 0.
  return mega_internal_command(adapter, inquiry, &area) == 0;
}

}  // namespace megaraid
