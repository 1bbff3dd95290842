// The road of a command: a CCB, an outgoing mailbox or the FlashPoint manager, an interrupt, and
// back to the mid-layer.

#include "drivers/BusLogic/buslogic.h"
#include "drivers/kern/io.h"
#include "drivers/kern/lock.h"
#include "drivers/kern/time.h"

namespace buslogic {
namespace {

// These go into bits 16 to 23 of a command's result, above the target's status: HOST_ERROR alone
// gives 0x70000.
constexpr uint32_t HOST_OK = 0, HOST_TIME_OUT = 3, HOST_ABORT = 5, HOST_ERROR = 7, HOST_RESET = 8;
// `choose_tag` compares the count before raising it, so the 65th command since a reset is the
// first that can switch tags on.
constexpr uint32_t COMMANDS_BEFORE_TAGS = 64;
constexpr uint32_t LONGEST_UNORDERED = 4 * kern::TICKS_PER_SECOND;
constexpr uint8_t INQUIRY = 0x12, REQUEST_SENSE = 0x03;

uint32_t serial_number = 0;

// CCBs.

CcbGroup* allocate_group(Adapter& adapter) {
  uint32_t address;
  // The allocation may not sleep, because CCBs are also created with the host's lock held.
  auto* const group = static_cast<CcbGroup*>(
      kern::allocate_coherent(adapter.device, sizeof(CcbGroup), &address, kern::Wait::NEVER));
  if (!group) return nullptr;
  group->address = address;
  group->next = adapter.groups;
  adapter.groups = group;
  for (Ccb& ccb : group->ccbs) {
    ccb.adapter = &adapter;
    // The group is contiguous on the bus too, so a CCB has the same distance from the start of its
    // group in both address spaces. `find_ccb` relies on this to go back.
    ccb.address = address + static_cast<uint32_t>(reinterpret_cast<uint8_t*>(&ccb) -
                                                  reinterpret_cast<uint8_t*>(group));
    ccb.next = adapter.free_ccbs;
    adapter.free_ccbs = &ccb;
    ++adapter.allocated_ccbs;
  }
  return group;
}

/// Null for an address that is none of ours.
Ccb* find_ccb(Adapter& adapter, uint32_t address) {
  for (CcbGroup* group = adapter.groups; group; group = group->next) {
    // The subtraction is unsigned, so an address below the group becomes a huge offset and one
    // comparison checks both ends. For a group at 0x1000, address 0xFF0 gives 0xFFFFFFF0. The
    // remainder rejects addresses inside a CCB.
    const uint32_t offset = address - group->address;
    if (offset < sizeof group->ccbs && offset % sizeof(Ccb) == 0)
      return &group->ccbs[offset / sizeof(Ccb)];
  }
  return nullptr;
}

// Takes the head of the free list, and gets more CCBs both when the list is empty and when this
// was the last one, so that the next command needn't wait for memory. Null when there is still
// none.
Ccb* BusLogic_AllocateCCB(Adapter& adapter) {
  if (!adapter.free_ccbs) BusLogic_CreateAdditionalCCBs(adapter, adapter.incremental_ccbs, true);
  Ccb* const ccb = adapter.free_ccbs;
  if (!ccb) return nullptr;
  ccb->serial = ++serial_number;
  adapter.free_ccbs = ccb->next;
  ccb->next = nullptr;
  if (!adapter.free_ccbs) BusLogic_CreateAdditionalCCBs(adapter, adapter.incremental_ccbs, true);
  return ccb;
}

// Filling a CCB.

int bucket_of(uint32_t size) {
  // Bucket 0 is for sizes below 1024, and each further one begins at twice the size of the one
  // before: 1536 falls into bucket 1, 65536 into 7. The last, 9, takes everything from 262144 up.
  int bucket = 0;
  for (uint32_t limit = 1024; bucket < SIZE_BUCKETS - 1 && size >= limit; limit *= 2) ++bucket;
  return bucket;
}

// Describes the data in one of three ways: a list of segments, a single buffer, or nothing, with
// length and address 0. The sense buffer is mapped in each case. `BusLogic_DeallocateCCB` tells
// the cases apart by the same tests on the command, so the two must change together.
void map_data(Adapter& adapter, Ccb& ccb) {
  ScsiCommand& command = *ccb.command;
  ccb.head.opcode = INITIATOR;
  ccb.head.data_length = ccb.head.data = 0;
  if (command.segment_count > 0) {
    // The list takes as many entries as the mapping answers, while unmapping is given the
    // command's own `segment_count`.
    const int count = kern::map_segments(adapter.device, command.segments, command.segment_count,
                                         command.direction);
    for (int i = 0; i < count; ++i)
      ccb.list[i] = {command.segments[i].length, command.segments[i].bus_address};
    ccb.head.opcode = INITIATOR_WITH_LIST;
    // With a list, the length is that of the list and not of the data: three segments make 24
    // bytes. The list lies in the CCB itself, so its bus address follows from the CCB's.
    ccb.head.data_length = static_cast<uint32_t>(count) * sizeof(Segment);
    ccb.head.data = ccb.address + static_cast<uint32_t>(offsetof(Ccb, list));
  } else if (command.length > 0) {
    ccb.mapped_buffer =
        kern::map_buffer(adapter.device, command.buffer, command.length, command.direction);
    ccb.head.data_length = command.length;
    ccb.head.data = ccb.mapped_buffer;
  }
  ccb.mapped_sense =
      kern::map_buffer(adapter.device, command.sense, SENSE_LENGTH, kern::Direction::FROM_DEVICE);
  ccb.head.sense_length = SENSE_LENGTH;
  ccb.head.sense = ccb.mapped_sense;
}

/// Answers the direction bits, and counts reads and writes.
uint8_t count_transfer(TargetStatistics& counts, const ScsiCommand& command) {
  // Only the 6-byte and 10-byte forms of READ and WRITE are counted. Any other command gets no
  // direction bit.
  switch (command.cdb[0]) {
    case 0x08:
    case 0x28:
      ++counts.read_commands;
      counts.bytes_read.add(command.length);
      ++counts.read_sizes[bucket_of(command.length)];
      return DIRECTION_IN;
    case 0x0A:
    case 0x2A:
      ++counts.write_commands;
      counts.bytes_written.add(command.length);
      ++counts.write_sizes[bucket_of(command.length)];
      return DIRECTION_OUT;
    default:
      return 0;
  }
}

/// The bits for a tagged command; 0 for an untagged one. Now and then a tag is ordered, so that no
/// command is passed over for ever.
uint8_t choose_tag(Adapter& adapter, unsigned target) {
  TargetFlags& flags = adapter.flags[target];
  const bool is_idle = adapter.active_commands[target] == 0;
  // The count has to stay the first operand, since it must rise with each command, whatever the
  // other conditions say. Tags are switched on only while the target is idle, so that no untagged
  // command is still under way beside tagged ones.
  if (adapter.commands_since_reset[target]++ >= COMMANDS_BEFORE_TAGS && !flags.uses_tags &&
      is_idle && flags.supports_tags && (adapter.tagged_queuing_permitted >> target & 1)) {
    flags.uses_tags = true;
    BusLogic_Message(NOTICE, &adapter, "Tagged Queuing now active for Target %d\n", target);
  }
  if (!flags.uses_tags) return 0;
  QueueTag tag = SIMPLE_TAG;
  uint32_t& sequence_point = adapter.last_sequence_point[target];
  // An idle target has nothing that could be passed over, so the period begins anew. Otherwise,
  // once more than four seconds have gone by, one ordered tag makes the target finish the older
  // commands first. The unsigned difference stays right when the ticks wrap.
  if (is_idle) {
    sequence_point = kern::ticks();
  } else if (kern::ticks() - sequence_point > LONGEST_UNORDERED) {
    sequence_point = kern::ticks();
    tag = ORDERED_TAG;
  }
  // A simple tag gives 0x20, an ordered one 0x20 | 2 << 6 = 0xA0.
  return static_cast<uint8_t>(TAG_ENABLE | tag << TAG_SHIFT);
}

void fill(Adapter& adapter, Ccb& ccb) {
  const ScsiCommand& command = *ccb.command;
  const kern::ScsiDevice& device = *command.device;
  map_data(adapter, ccb);
  // This assignment has to come before the tag bits are or-ed in below, or it would wipe them out.
  ccb.head.control = count_transfer(adapter.statistics[device.id], command);
  ccb.head.cdb_length = command.cdb_length;
  ccb.head.adapter_status = ccb.head.target_status = 0;
  ccb.head.target = static_cast<uint8_t>(device.id);
  ccb.head.lun = static_cast<uint8_t>(device.lun);
  // This must run before `count_attempt`, which would make an idle target look busy with this very
  // command.
  const uint8_t tag = choose_tag(adapter, device.id);
  if (adapter.extended_luns) {
    ccb.head.control |= tag;
  } else {
    // Without extended LUNs the tag shares the byte with the LUN: LUN 3 with a simple tag is 0x23.
    ccb.head.lun |= tag;
  }
  // `BusLogic_QueueCommand` has already refused anything longer than the 12 bytes of the field.
  for (int i = 0; i < command.cdb_length; ++i) ccb.head.cdb[i] = command.cdb[i];
}

// Sending it.

void count_attempt(Adapter& adapter, const Ccb& ccb) {
  ++adapter.active_commands[ccb.head.target];
  ++adapter.statistics[ccb.head.target].commands_attempted;
}

/// False when the adapter hasn't taken the one that was there.
bool BusLogic_WriteOutgoingMailbox(Adapter& adapter, uint8_t action, Ccb& ccb) {
  volatile OutgoingMailbox& mailbox = *adapter.next_outgoing;
  // The adapter frees a mailbox when it has taken the command. Nothing has been changed at this
  // point, so the caller can try again with the same CCB.
  if (mailbox.action != MAILBOX_FREE) return false;
  ccb.status = CCB_ACTIVE;
  mailbox.ccb = ccb.address;
  __atomic_thread_fence(__ATOMIC_RELEASE);  // the adapter may look as soon as there is an action
  mailbox.action = action;
  // Tells the firmware to look through the mailboxes. Both sides go round them in order, so the
  // pointer moves on by one and wraps after the last.
  kern::out8(START_MAILBOX_COMMAND, adapter.io_address + PARAMETER);
  if (++adapter.next_outgoing == adapter.outgoing + adapter.mailbox_count)
    adapter.next_outgoing = adapter.outgoing;
  if (action == START_COMMAND) count_attempt(adapter, ccb);
  return true;
}

/// Others can work for a second.
void pause(Adapter& adapter) {
  // The host's lock must be held on entry; it is given up during the delay, so interrupts can free
  // mailboxes and CCBs. What the caller knew of the adapter may no longer hold afterwards.
  const kern::UnlockedIrq unlocked(*adapter.host->lock);
  kern::delay_milliseconds(1000);
}

/// False when the adapter seems to be dead.
bool send(Adapter& adapter, Ccb& ccb) {
  if (BusLogic_WriteOutgoingMailbox(adapter, START_COMMAND, ccb)) return true;
  BusLogic_Message(WARNING, &adapter, "Unable to write Outgoing Mailbox - Pausing for 1 second\n");
  pause(adapter);
  if (BusLogic_WriteOutgoingMailbox(adapter, START_COMMAND, ccb)) return true;
  BusLogic_Message(WARNING, &adapter,
                   "Still unable to write Outgoing Mailbox - Host Adapter Dead?\n");
  return false;
}

// Ends a command that never got to the adapter. The outcome travels in `result`, so the answer is
// 0 even for an error; HOST_OK is used for a command that needs no work.
int fail(ScsiCommand* command, uint32_t host_byte) {
  command->result = host_byte << 16;
  command->done(command);
  return 0;
}

// Completing it.

uint32_t result_of(Adapter& adapter, const Ccb& ccb) {
  // Sorts the adapter's status into a host byte and keeps the target's status in the low byte.
  // Adapter status 0x14 with target status 0 gives 0x80000; adapter status 0 with target status 2
  // gives just 2.
  uint32_t host_byte;
  const uint8_t status = ccb.head.adapter_status;
  switch (status) {
    case 0x00:
    case 0x0A:
    case 0x0B:
      host_byte = HOST_OK;
      break;
    case 0x11:
      host_byte = HOST_TIME_OUT;
      break;
    case 0x15:
    case 0x16:
    case 0x1A:
      BusLogic_Message(WARNING, &adapter, "BusLogic Driver Protocol Error 0x%02X\n", status);
      host_byte = HOST_ERROR;
      break;
    case 0x0C:
    case 0x12:
    case 0x13:
    case 0x17:
    case 0x1B:
    case 0x1C:
    case 0x1D:
    case 0x20:
    case 0x24:
    case 0x26:
    case 0x27:
    case 0x30:
    case 0x34:
      host_byte = HOST_ERROR;
      break;
    case 0x14:
    case 0x21:
    case 0x22:
    case 0x23:
    case 0x25:
      host_byte = HOST_RESET;
      break;
    default:
      BusLogic_Message(WARNING, &adapter, "Unknown Host Adapter Status 0x%02X\n", status);
      host_byte = HOST_ERROR;
  }
  return host_byte << 16 | ccb.head.target_status;
}

// `complete` calls this after setting the result and before freeing the CCB, since both are
// printed here.
void trace_error(Adapter& adapter, const Ccb& ccb) {
  if (!traces(TRACE_ERRORS)) return;
  const ScsiCommand& command = *ccb.command;
  const auto list = [&](const char* name, const uint8_t* bytes, int count) {
    BusLogic_Message(NOTICE, &adapter, "%s", name);
    for (int i = 0; i < count; ++i) BusLogic_Message(NOTICE, &adapter, " %02X", bytes[i]);
    BusLogic_Message(NOTICE, &adapter, "\n");
  };
  BusLogic_Message(NOTICE, &adapter,
                   "CCB #%u Target %d: Result %X Host Adapter Status %02X Target Status %02X\n",
                   ccb.serial, ccb.head.target, command.result, ccb.head.adapter_status,
                   ccb.head.target_status);
  list("CDB   ", command.cdb, command.cdb_length);
  list("Sense ", command.sense, SENSE_LENGTH);
}

/// What a target says of itself is in the first bytes of its data.
void learn_from_inquiry(Adapter& adapter, const Ccb& ccb) {
  const ScsiCommand& command = *ccb.command;
  // Only a standard inquiry counts: with a nonzero second byte, the target may answer with a page
  // of another layout.
  if (command.cdb[0] != INQUIRY || command.cdb[1] != 0 || ccb.head.adapter_status != 0) return;
  const uint32_t length = command.segment_count ? command.segments[0].length : command.length;
  const auto* const data = static_cast<const uint8_t*>(
      command.segment_count ? command.segments[0].memory : command.buffer);
  // The flags are in byte 7, so eight bytes are needed. With a list, they must all be in its first
  // segment.
  if (length < 8) return;
  TargetFlags& flags = adapter.flags[ccb.head.target];
  flags.exists = true;
  // Byte 7 of standard inquiry data has command queuing in bit 1 and 16-bit transfers in bit 5.
  flags.supports_tags = data[7] & 0x02;
  flags.supports_wide = data[7] & 0x20;
}

// Turns the completion code into a result, then frees the CCB, then calls `done`. The CCB goes
// first so that a command queued from within `done` can have it; `command` stays valid because it
// belongs to the mid-layer.
void complete(Adapter& adapter, Ccb& ccb) {
  ScsiCommand& command = *ccb.command;
  const uint8_t target = ccb.head.target;
  TargetStatistics& counts = adapter.statistics[target];
  switch (ccb.completion) {
    case COMPLETED_WITHOUT_ERROR:
      ++counts.commands_completed;
      adapter.flags[target].has_succeeded = true;
      command.result = HOST_OK;
      break;
    case ABORTED_BY_HOST:
      BusLogic_Message(WARNING, &adapter, "CCB #%u to Target %d Aborted\n", ccb.serial, target);
      count_saturating(counts.aborts_completed);
      command.result = HOST_ABORT << 16;
      break;
    case COMPLETED_WITH_ERROR:
      command.result = result_of(adapter, ccb);
      // A selection that timed out is neither counted as completed nor traced, as it is what
      // scanning an empty address looks like.
      if (ccb.head.adapter_status == 0x11) break;  // nobody there
      ++counts.commands_completed;
      trace_error(adapter, ccb);
      break;
    default:
      BusLogic_Message(WARNING, &adapter, "CCB #%u to Target %d Impossible State\n", ccb.serial,
                       target);
      command.result = HOST_ERROR << 16;
  }
  learn_from_inquiry(adapter, ccb);
  BusLogic_DeallocateCCB(&ccb);
  command.done(&command);
}

void BusLogic_ProcessCompletedCCBs(Adapter& adapter) {
  // `done` may queue another command, which a FlashPoint can finish at once, and that leads back
  // here. The inner call returns, and the loop of the outer one finds the new CCB at the end of
  // the list, so the stack doesn't grow.
  if (adapter.processes_completed) return;
  adapter.processes_completed = true;
  while (Ccb* const ccb = adapter.first_completed) {
    adapter.first_completed = ccb->next;
    // Otherwise the next completion would be hung behind a CCB that has left the list.
    if (!ccb->next) adapter.last_completed = nullptr;
    ccb->next = nullptr;
    complete(adapter, *ccb);
  }
  adapter.processes_completed = false;
}

// Empties the ring from where the last scan stopped up to the first free mailbox.
void BusLogic_ScanIncomingMailboxes(Adapter& adapter) {
  for (;;) {
    volatile IncomingMailbox& mailbox = *adapter.next_incoming;
    const uint8_t completion = mailbox.completion;
    if (completion == COMPLETION_FREE) return;
    __atomic_thread_fence(__ATOMIC_ACQUIRE);  // the adapter writes it last
    // This code reports an abort that found no command, so there is no CCB to complete and the
    // mailbox is merely freed.
    if (completion != ABORTED_NOT_FOUND) {
      Ccb* const ccb = find_ccb(adapter, mailbox.ccb);
      // A CCB must be active to be completed. One reported a second time would otherwise be queued
      // twice and damage the list.
      if (ccb && ccb->status == CCB_ACTIVE) {
        ccb->completion = completion;
        ccb->head.adapter_status = mailbox.adapter_status;
        ccb->head.target_status = mailbox.target_status;
        BusLogic_QueueCompletedCCB(ccb);
      } else {
        BusLogic_Message(WARNING, &adapter, "Illegal CCB #%u status %d in Incoming Mailbox\n",
                         ccb ? ccb->serial : 0, ccb ? ccb->status : 0);
      }
    }
    // The mailbox is given back only now, as the adapter may overwrite its fields from here on.
    mailbox.completion = COMPLETION_FREE;
    if (++adapter.next_incoming == adapter.incoming + adapter.mailbox_count)
      adapter.next_incoming = adapter.incoming;
  }
}

/// False for an interrupt that isn't ours.
bool serve_multimaster(Adapter& adapter) {
  const uint8_t interrupt = kern::in8(adapter.io_address + INTERRUPT);
  // The valid bit must be set and the three bits that never are must be clear: 0x81 passes, while
  // the 0xFF of an absent card doesn't.
  if ((interrupt & (INTERRUPT_VALID | NEVER_INTERRUPTS)) != INTERRUPT_VALID) return false;
  // The interrupt is acknowledged before the scan, so a mailbox filled meanwhile can raise a new
  // one.
  kern::out8(INTERRUPT_RESET, adapter.io_address + CONTROL);
  if (interrupt & EXTERNAL_BUS_RESET) {
    // The mailboxes are left alone, since the handler resets the adapter next.
    adapter.bus_reset_pending = true;
  } else if (interrupt & INCOMING_LOADED) {
    BusLogic_ScanIncomingMailboxes(adapter);
  }
  if (interrupt & COMMAND_COMPLETE) adapter.command_completed = true;
  return true;
}

// Reports of trouble only set flags here. The handler does the reset later, when completed
// commands have been handed back.
bool serve_flashpoint(Adapter& adapter) {
  if (!FPT_InterruptPending(adapter.card)) return false;
  switch (FPT_HandleInterrupt(adapter.card)) {
    case FPT_Event::NONE:
      break;
    case FPT_Event::EXTERNAL_BUS_RESET:
      adapter.bus_reset_pending = true;
      break;
    case FPT_Event::INTERNAL_ERROR:
      adapter.internal_error_pending = true;
      break;
  }
  return true;
}

}  // namespace

bool BusLogic_CreateAdditionalCCBs(Adapter& adapter, int count, bool reports_success) {
  if (count <= 0) return true;
  const int before = adapter.allocated_ccbs;
  // CCBs come in whole groups of seven, so a request for 10 adds 14. Fewer than wanted still count
  // as success, as long as there was one group.
  while (adapter.allocated_ccbs < before + count && allocate_group(adapter)) {
  }
  const int added = adapter.allocated_ccbs - before;
  if (added > 0) {
    if (reports_success) {
      BusLogic_Message(NOTICE, &adapter, "Allocated %d additional CCBs (total now %d)\n", added,
                       adapter.allocated_ccbs);
    }
    return true;
  }
  BusLogic_Message(NOTICE, &adapter, "Failed to allocate additional CCBs\n");
  // With no more to be had, the queue depth is cut to the CCBs that exist, so the mid-layer
  // doesn't send more commands than can be held.
  if (adapter.driver_queue_depth > adapter.allocated_ccbs) {
    adapter.driver_queue_depth = adapter.allocated_ccbs;
    adapter.host->can_queue = adapter.driver_queue_depth;
  }
  return false;
}

void BusLogic_DestroyCCBs(Adapter& adapter) {
  for_each_ccb(adapter, [](Ccb& ccb) {
    // A CCB has a command exactly while it is in use, so this ends the mappings of those still
    // out. They land in the free list, which must be dropped before the memory it runs through is
    // freed.
    if (ccb.command) BusLogic_DeallocateCCB(&ccb);
  });
  adapter.free_ccbs = nullptr;
  while (CcbGroup* const group = adapter.groups) {
    adapter.groups = group->next;
    kern::free_coherent(adapter.device, sizeof(CcbGroup), group, group->address);
  }
}

void BusLogic_DeallocateCCB(Ccb* ccb) {
  Adapter& adapter = *ccb->adapter;
  ScsiCommand& command = *ccb->command;
  // Undoes `map_data`, and needs the command's lengths for that, so the pointer to it is cleared
  // only afterwards.
  if (command.segment_count > 0) {
    kern::unmap_segments(adapter.device, command.segments, command.segment_count,
                         command.direction);
  } else if (command.length > 0) {
    kern::unmap_buffer(adapter.device, ccb->mapped_buffer, command.length, command.direction);
  }
  kern::unmap_buffer(adapter.device, ccb->mapped_sense, SENSE_LENGTH, kern::Direction::FROM_DEVICE);
  ccb->command = nullptr;
  ccb->status = CCB_FREE;
  ccb->next = adapter.free_ccbs;
  adapter.free_ccbs = ccb;
}

int BusLogic_QueueCommand(ScsiCommand* command, void (*done)(ScsiCommand*)) {
  Adapter& adapter = adapter_of(command->device->host);
  command->done = done;
  // Sense data was already fetched with the failed command. When it is there, the request is
  // answered without asking the target.
  if (command->cdb[0] == REQUEST_SENSE && command->sense[0] != 0) return fail(command, HOST_OK);
  if (command->cdb_length > sizeof CcbHead{}.cdb) return fail(command, HOST_ERROR);
  Ccb* ccb = BusLogic_AllocateCCB(adapter);
  if (!ccb) {
    // The lock is released for a second, in which running commands may end and free their CCBs.
    pause(adapter);
    ccb = BusLogic_AllocateCCB(adapter);
    if (!ccb) return fail(command, HOST_ERROR);
  }
  ccb->command = command;
  fill(adapter, *ccb);
  if (is_multimaster(adapter)) {
    if (send(adapter, *ccb)) return 0;
    BusLogic_DeallocateCCB(ccb);
    return fail(command, HOST_ERROR);
  }
  // The manager may finish the command before `FPT_StartSccb` returns. Status and counts must
  // therefore be set before the call, or they would overwrite or miss the completion.
  ccb->status = CCB_ACTIVE;
  count_attempt(adapter, *ccb);
  FPT_StartSccb(adapter.card, ccb);
  if (ccb->status == CCB_COMPLETED) BusLogic_ProcessCompletedCCBs(adapter);
  return 0;
}

// Appends to the list, so commands are handed back in the order in which they ended. It doesn't
// call `done` itself; `BusLogic_ProcessCompletedCCBs` does so later.
void BusLogic_QueueCompletedCCB(Ccb* ccb) {
  Adapter& adapter = *ccb->adapter;
  ccb->status = CCB_COMPLETED;
  ccb->next = nullptr;
  if (is_flashpoint(adapter)) ccb->completion = ccb->flashpoint.completion;
  if (adapter.last_completed) {
    adapter.last_completed->next = ccb;
  } else {
    adapter.first_completed = ccb;
  }
  adapter.last_completed = ccb;
  // The check keeps the 8-bit count from wrapping to 255, which would make the target look busy
  // for good.
  if (adapter.active_commands[ccb->head.target] > 0) --adapter.active_commands[ccb->head.target];
}

// Holds the host's lock from start to end, so `done` is called with it as well.
bool BusLogic_InterruptHandler(int, void* context) {
  Adapter& adapter = *static_cast<Adapter*>(context);
  const kern::LockedIrq locked(*adapter.host->lock);
  if (adapter.is_dead) return false;
  if (is_multimaster(adapter) && !adapter.mailboxes) return false;  // a neighbour's
  const bool handled =
      is_multimaster(adapter) ? serve_multimaster(adapter) : serve_flashpoint(adapter);
  // Commands that have ended are handed back before a reset could sweep them up with the
  // unfinished ones.
  BusLogic_ProcessCompletedCCBs(adapter);
  // A reset on the bus calls for a soft reset of the adapter, an internal error for a hard one. If
  // both are pending, the error waits for the next interrupt.
  if (adapter.bus_reset_pending) {
    BusLogic_Message(WARNING, &adapter, "Resetting %s due to External SCSI Bus Reset\n",
                     adapter.full_model_name);
    count_saturating(adapter.external_resets);
    BusLogic_ResetHostAdapter(adapter, false);
    adapter.bus_reset_pending = false;
  } else if (adapter.internal_error_pending) {
    BusLogic_Message(WARNING, &adapter, "Resetting %s due to Host Adapter Internal Error\n",
                     adapter.full_model_name);
    count_saturating(adapter.internal_errors);
    BusLogic_ResetHostAdapter(adapter, true);
    adapter.internal_error_pending = false;
  }
  return handled;
}

int BusLogic_SlaveConfigure(kern::ScsiDevice* device) {
  constexpr int AUTOMATIC_DEPTH = 28;
  Adapter& adapter = adapter_of(device->host);
  const unsigned target = device->id;
  const auto bit = static_cast<uint16_t>(1 << target);
  // A reference, so the depth chosen below is stored for the adapter and enters the sum. A depth
  // set beforehand is kept for tagged targets.
  uint8_t& depth = adapter.queue_depth[target];
  if (adapter.flags[target].supports_tags && (adapter.tagged_queuing_permitted & bit)) {
    if (depth == 0) depth = AUTOMATIC_DEPTH;
    kern::set_queue_depth(device, true, depth);
  } else {
    // With the bit cleared, `choose_tag` never switches this target to tags.
    adapter.tagged_queuing_permitted &= static_cast<uint16_t>(~bit);
    depth = static_cast<uint8_t>(adapter.untagged_queue_depth);
    kern::set_queue_depth(device, false, depth);
  }
  // There should be a CCB for each command that the known targets may hold together. Two targets
  // of 28 need 56; with 49 allocated, 7 are missing. A negative difference adds none.
  int sum = 0;
  for (int i = 0; i < adapter.max_targets; ++i) {
    if (adapter.flags[i].exists) sum += adapter.queue_depth[i];
  }
  const kern::LockedIrq locked(*device->host->lock);
  BusLogic_CreateAdditionalCCBs(adapter, sum - adapter.allocated_ccbs, false);
  return 0;
}

int BusLogic_BIOSDiskParameters(kern::ScsiDevice* device, kern::BlockDevice* disk, uint32_t sectors,
                                kern::DiskGeometry* out) {
  Adapter& adapter = adapter_of(device->host);
  // 64 heads of 32 sectors make 2048 sectors, or 1 MB, a cylinder. With extended translation,
  // disks from 1 GB have 128 heads and those from 2 GB have 255 heads of 63 sectors: 8388608
  // sectors then give 522 cylinders.
  out->heads = 64;
  out->sectors = 32;
  if (adapter.extended_translation && sectors >= 4 << 20) {
    out->heads = 255;
    out->sectors = 63;
  } else if (adapter.extended_translation && sectors >= 2 << 20) {
    out->heads = 128;
  }
  const auto cylinders = [&] {
    return static_cast<int>(sectors / static_cast<uint32_t>(out->heads * out->sectors));
  };
  out->cylinders = cylinders();
  // Four entries of 16 bytes and the signature 55 AA. Without a readable table the geometry
  // computed above stands.
  uint8_t table[66];
  if (!kern::read_partition_table(disk, table) || table[64] != 0x55 || table[65] != 0xAA) return 0;

  const uint8_t* match = nullptr;
  for (int i = 0; i < 4 && !match; ++i) {
    const uint8_t* const entry = table + i * 16;
    // Partitions usually end on the last head of a cylinder, so this byte tells the number of
    // heads: 254 stands for 255 heads and 63 sectors. The first entry with a known value is taken.
    const int end_head = entry[5];
    if (end_head != 63 && end_head != 127 && end_head != 254) continue;
    match = entry;
    out->heads = end_head + 1;
    out->sectors = end_head == 254 ? 63 : 32;
  }
  const int before = out->cylinders;
  out->cylinders = cylinders();
  // The low six bits are the sector; the upper two belong to the cylinder. Without a match the
  // first entry is used for the warning, which is left out if its head and sector are both 0.
  const int end_head = match ? match[5] : table[5],
            end_sector = (match ? match[6] : table[6]) & 0x3F;
  if (match && end_sector == out->sectors) {
    if (out->cylinders != before) {
      BusLogic_Message(WARNING, &adapter, "Adopting Geometry %d/%d from Partition Table\n",
                       out->heads, out->sectors);
    }
  } else if (end_head > 0 || end_sector > 0) {
    BusLogic_Message(WARNING, &adapter,
                     "Warning: Partition Table appears to have Geometry %d/%d which is\n",
                     end_head + 1, end_sector);
    BusLogic_Message(WARNING, &adapter,
                     "not compatible with current BusLogic Host Adapter Geometry %d/%d\n",
                     out->heads, out->sectors);
  }
  return 0;
}

}  // namespace buslogic
