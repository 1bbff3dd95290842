// The commands of FlashPoint cards: they wait for their target, are sent, may be parked while the
// target works, and end.

#include <iterator>

#include "drivers/BusLogic/flashpoint_card.h"

namespace buslogic {
namespace {

constexpr uint8_t BIOS_ACTIVE = 0x10, MANAGER_WANTED = 0x02, MANAGER_ACTIVE = 0x01;  // SEMAPHORE
constexpr uint8_t RUN_ALL = 0x54, RUN_CONNECTED = 0x20, RUN_MESSAGES = 0x22;         // START
constexpr uint8_t START_SELECTION = 0x55;                                            // SCSI_CONTROL
constexpr uint8_t MAY_DISCONNECT = 0x40;  // in an identify message

void prepare(FPT_Card& card, Ccb& sccb) {
  FPT_TargetInfo& target = target_of(card, sccb);
  FPT_SccbState& state = sccb.flashpoint;
  // This clears the links and `tag` as well, so it must run before the command is queued or holds
  // a slot.
  state = {};
  if (sccb.head.opcode == INITIATOR_WITH_LIST) {
    state.transfer_state = HAS_LIST;
  } else {
    // With a list, `remaining` stays 0 until load_list has added up the first part.
    state.remaining = sccb.head.data_length;
  }
  // No data counts as all data moved, so FPT_queueCmdComplete finds no underrun.
  if (sccb.head.data_length == 0) state.transfer_state |= ALL_DATA;
  if (is_tagged(sccb)) {
    if (tag_state(target) == TAGS_REJECTED) {
      sccb.head.control &= static_cast<uint8_t>(~TAG_ENABLE);
    } else {
      // This comes before the test below, which gives leave to disconnect to every target that
      // uses tags.
      set_state(target, TAG_STATE, TAGS_USED);
    }
  }
  const bool may_disconnect = (target.status & DISCONNECTS) || tag_state(target) == TAGS_USED;
  // LUN 3 gives 0xC3 with leave to disconnect and 0x83 without.
  state.identify = 0x80 | (may_disconnect ? MAY_DISCONNECT : 0) | sccb.head.lun;
  state.pending_message = NO_OPERATION;
  sccb.head.adapter_status = sccb.head.target_status = 0;
}

void append(FPT_TargetInfo& target, Ccb& sccb) {
  sccb.flashpoint.previous = target.last;
  sccb.flashpoint.next = nullptr;
  (target.last ? target.last->flashpoint.next : target.first) = &sccb;
  target.last = &sccb;
}

// The command must be in this target's queue. Where a neighbour is missing, `first` or `last` is
// changed instead, so taking out a lone command leaves both null.
void remove(FPT_TargetInfo& target, Ccb& sccb) {
  Ccb *const next = sccb.flashpoint.next, *const previous = sccb.flashpoint.previous;
  (previous ? previous->flashpoint.next : target.first) = next;
  (next ? next->flashpoint.previous : target.last) = previous;
  sccb.flashpoint.next = sccb.flashpoint.previous = nullptr;
}

/// The first one of a target whose LUN isn't busy.
Ccb* find_ready(const FPT_Card& card, const FPT_TargetInfo& target) {
  // In these cases busy[0] stands for the whole target, and only the head of the queue may go.
  if (!(card.flags & QUEUES_PER_LUN) || tag_state(target) == TAGS_USED)
    return target.busy[0] ? nullptr : target.first;
  Ccb* found = nullptr;
  for (Ccb* sccb = target.first; sccb; sccb = sccb->flashpoint.next) {
    // The lowest free LUN wins, and the strict comparison keeps the order within a LUN. With LUNs
    // 2, 0, 0 queued it is the second command, or the first while LUN 0 is busy.
    if (!target.busy[sccb->head.lun] && (!found || sccb->head.lun < found->head.lun)) found = sccb;
  }
  return found;
}

/// By its number the command is found again when its target comes back.
bool take_slot(FPT_Card& card, Ccb& sccb) {
  // Slot 0 means none and is never given out. A command that has a number already keeps it.
  uint8_t& slot = sccb.flashpoint.tag;
  if (slot == 0) {
    uint8_t next = card.next_slot;
    // The search starts behind the number given last and wraps from MAX_SLOTS - 1 to 1, so it
    // looks at each number at most once.
    for (int tries = MAX_SLOTS - 1; tries > 0 && slot == 0; --tries) {
      next = next < MAX_SLOTS - 1 ? next + 1 : 1;
      if (!card.slots[next]) slot = next;
    }
    if (slot == 0) return false;
    card.next_slot = slot;
    card.slots[slot] = &sccb;
  }
  // program_command sends no number with an untagged command, so its slot is also noted under its
  // LUN.
  if (!is_tagged(sccb)) target_of(card, sccb).slots[lun_index(card, sccb)] = slot;
  return true;
}

/// Writes the messages that ask for wide transfers.
void program_width_request(const Chip& chip) {
  // An extended message with two bytes to follow: 3 asks for a width, 1 means 16 bits.
  // LAST_MESSAGE_FOLLOWS stands before the final byte, not behind it.
  constexpr uint16_t REQUEST_FOR_16_BITS[] = {SEND_MESSAGE | EXTENDED, SEND_MESSAGE | 2,
                                              SEND_MESSAGE | 3,        LAST_MESSAGE_FOLLOWS,
                                              SEND_MESSAGE | 1,        END_OF_PROGRAM};
  // Program words are two bytes wide, so offset 8 is word 4, to which program_identify jumps.
  for (uint32_t i = 0; i < std::size(REQUEST_FOR_16_BITS); ++i)
    chip.program(SEQUENCER + 8 + 2 * i, REQUEST_FOR_16_BITS[i]);
}

/// The identify message without leave to disconnect; what is at word 4 follows.
void program_identify(const Chip& chip, const Ccb& sccb) {
  chip.program(SEQUENCER,
               SEND_MESSAGE | static_cast<uint8_t>(sccb.flashpoint.identify & ~MAY_DISCONNECT));
  chip.program(SEQUENCER + 2, JUMP | 4);
}

/// True when the target is first asked for its width or its rate: the command follows later.
bool program_negotiation(FPT_Card& card, Ccb& sccb) {
  FPT_TargetInfo& target = target_of(card, sccb);
  // One question per selection: the width first, the rate once the width is settled. False lets
  // the command itself go out, also when FPT_sisyncn has just given up on the rate. FPT_sisyncn
  // works on `card.current`, which has to be `sccb`.
  if (target.status & WIDE_SETTLED) {
    if ((target.status & RATE_STATE) == RATE_SETTLED || !FPT_sisyncn(card, false)) return false;
    sccb.flashpoint.bus_state = SELECTING_WITH_RATE;
    return true;
  }
  program_identify(card.chip, sccb);
  program_width_request(card.chip);
  set_state(target, WIDE_STATE, WIDE_ACTIVE);
  sccb.flashpoint.bus_state = SELECTING_WITH_WIDTH;
  return true;
}

// Names the command by its tag type and number and sends no command bytes. The shift binds tighter
// than the |, so 0x20 is joined to the shifted control bits.
void program_abort(const Chip& chip, const Ccb& sccb) {
  program_identify(chip, sccb);
  chip.program(SEQUENCER + 8, SEND_MESSAGE | 0x20 | sccb.head.control >> TAG_SHIFT);
  chip.program(SEQUENCER + 10, SEND_MESSAGE | sccb.flashpoint.tag);
  chip.program(SEQUENCER + 12, END_OF_PROGRAM);
}

// The command bytes start at word 4 in both forms. With a tag, words 0, 1 and 3 are filled;
// without one, word 0 jumps to word 2 and the identify message is word 3. Word 2 isn't written
// here. Negotiation uses the same words, so they have to be written anew for each selection.
void program_command(FPT_Card& card, Ccb& sccb) {
  const Chip& chip = card.chip;
  FPT_SccbState& state = sccb.flashpoint;
  if (is_tagged(sccb)) {
    card.flags |= TAGS_STARTED;
    chip.program(SEQUENCER, SEND_MESSAGE | state.identify);
    chip.program(SEQUENCER + 2, SEND_MESSAGE | 0x20 | sccb.head.control >> TAG_SHIFT);
    chip.program(SEQUENCER + 6, SEND_MESSAGE | state.tag);
    state.bus_state = SELECTING_WITH_TAG;
  } else {
    chip.program(SEQUENCER, JUMP | 2);
    chip.program(SEQUENCER + 6, SEND_MESSAGE | state.identify);
    state.bus_state = SELECTING;
  }
  program_cdb(chip, sccb);
}

/// Makes the next one current, if there is one.
void FPT_queueSearchSelect(FPT_Card& card) {
  for (int i = 0; i < MAX_TARGETS; ++i) {
    FPT_TargetInfo& target = card.targets[card.scan_target];
    // Moving on before the test makes the next search begin with the following target, so that one
    // with a long queue can't hold up the others.
    card.scan_target = (card.scan_target + 1) % MAX_TARGETS;
    if (Ccb* const sccb = find_ready(card, target)) {
      remove(target, *sccb);
      card.current = sccb;
      return;
    }
  }
}

}  // namespace

// The caller must have SEQUENCER_ACCESS. Six command bytes take offsets 8 to 18, and the end goes
// to 20; from twelve bytes on no end is written.
void program_cdb(const Chip& chip, const Ccb& sccb) {
  uint32_t place = SEQUENCER + 8;
  const int length = sccb.head.cdb_length;
  for (int i = 0; i < length; ++i, place += 2) chip.program(place, SEND_COMMAND | sccb.head.cdb[i]);
  if (length < 12) chip.program(place, END_OF_PROGRAM);
}

// Clearing `tag` makes a second call do nothing and lets take_slot give a new number.
void release_slot(FPT_Card& card, Ccb& sccb) {
  uint8_t& slot = sccb.flashpoint.tag;
  if (slot == 0) return;
  card.slots[slot] = nullptr;
  slot = 0;
}

void FPT_queueAddSccb(FPT_Card& card, Ccb& sccb) { append(target_of(card, sccb), sccb); }

// The command goes back to the head of the queue, not the tail, so it keeps its turn. There must
// be a current one.
void FPT_queueSelectFail(FPT_Card& card) {
  Ccb& sccb = *card.current;
  card.current = nullptr;
  FPT_TargetInfo& target = target_of(card, sccb);
  sccb.flashpoint.previous = nullptr;
  sccb.flashpoint.next = target.first;
  (target.first ? target.first->flashpoint.previous : target.last) = &sccb;
  target.first = &sccb;
}

// A tagged command frees its target for the next one while it is parked; an untagged one leaves
// its busy flag set. The slot is kept, so the command can be found again.
void FPT_queueDisconnect(FPT_Card& card, Ccb& sccb) {
  if (is_tagged(sccb)) {
    target_of(card, sccb).busy[0] = false;
    ++target_of(card, sccb).tagged_count;
  }
  card.current = nullptr;
}

void FPT_queueCmdComplete(FPT_Card& card, Ccb& sccb) {
  FPT_SccbState& state = sccb.flashpoint;
  CcbHead& head = sccb.head;
  constexpr uint8_t CHECK_CONDITION = 2;
  // Only a command that has no error so far can become an underrun. The listed opcodes report it
  // on each card, others only where REPORTS_UNDERRUNS is set.
  if (!(state.transfer_state & ALL_DATA) && (head.control & (DIRECTION_IN | DIRECTION_OUT)) &&
      head.adapter_status == 0 && head.target_status != CHECK_CONDITION) {
    constexpr uint8_t ALWAYS_WHOLE[] = {0x08, 0x0A, 0x1B, 0x28, 0x2A, 0x2E};
    bool is_underrun = card.flags & REPORTS_UNDERRUNS;
    for (const uint8_t opcode : ALWAYS_WHOLE) is_underrun |= head.cdb[0] == opcode;
    if (is_underrun) head.adapter_status = UNDERRUN;
  }
  // An outcome set earlier stands. The underrun test has to come first, as its result makes this
  // an error.
  if (state.completion == 0)
    state.completion = head.adapter_status || head.target_status ? SCCB_ERROR : SCCB_SUCCESS;
  // Gives the command its own CDB back, which was saved when the sense data were asked for.
  if (state.transfer_state & SENSING) {
    head.cdb_length = state.saved_cdb_length;
    for (size_t i = 0; i < std::size(state.saved_cdb); ++i) head.cdb[i] = state.saved_cdb[i];
  }
  // The last command to end undoes what FPT_StartSccb did for the first.
  if (card.commands > 0 && --card.commands == 0) {
    if (card.flags & SAVES_POWER) {
      card.chip.set(CLOCK, 0x53);
      card.chip.set(SYSTEM_CONTROL, 0x01);
    }
    card.chip.lower(SEMAPHORE, MANAGER_ACTIVE);
  }
  release_slot(card, sccb);
  if (card.current == &sccb) card.current = nullptr;
  if (!card.current) card.flags |= SELECTS_NEXT;
  // Last, because the command is handed on here: its slot and `current` no longer point to it.
  BusLogic_QueueCompletedCCB(&sccb);
}

// Goes by the slots, so commands that wait in the queue without one stay there. The current
// command is left out too.
void FPT_queueFlushSccb(FPT_Card& card, int target, uint8_t adapter_status) {
  for (Ccb* sccb : card.slots) {
    if (!sccb || sccb == card.current || sccb->head.target != target) continue;
    note_error(*sccb, adapter_status);
    FPT_queueCmdComplete(card, *sccb);
  }
  card.targets[target].tagged_count = 0;
}

// Flipping bits 2 and 3 gives the place of a target's register: target 0 is at 12, 5 at 9 and 15
// at 3.
void FPT_sssyncv(FPT_Card& card, int target, uint8_t value) {
  card.chip.set(SYNCHRONOUS + (static_cast<uint32_t>(target) ^ 12), value);
}

// Only what `eeprom` still asks for is negotiated again. refuse_rate and refuse_width clear those
// bits, so a refusal outlasts this. Until there is a new agreement the target is set to narrow
// transfers.
void forget_negotiation(FPT_Card& card, int index) {
  FPT_TargetInfo& target = card.targets[index];
  if (target.eeprom & RATE) set_state(target, RATE_STATE, 0);
  if (target.eeprom & WIDE) set_state(target, WIDE_STATE, 0);
  FPT_sssyncv(card, index, NARROW_TRANSFERS);
}

void refuse_rate(FPT_TargetInfo& target) {
  set_state(target, RATE_STATE, RATE_SETTLED);
  target.eeprom &= static_cast<uint8_t>(~RATE);
}

void refuse_width(FPT_TargetInfo& target) {
  set_state(target, WIDE_STATE, WIDE_SETTLED);
  target.eeprom &= static_cast<uint8_t>(~WIDE);
}

bool FPT_sisyncn(FPT_Card& card, bool message_only) {
  Ccb& sccb = *card.current;
  FPT_TargetInfo& target = target_of(card, sccb);
  if (target.status & RATE_STATE) {  // it was asked before, and never answered
    refuse_rate(target);
    return false;
  }
  constexpr uint8_t OFFSET = 15;
  // The same scheme as for the width: three bytes follow, 1 asks for a rate, then come the period
  // and the offset.
  const uint16_t request[] = {
      SEND_MESSAGE | EXTENDED, SEND_MESSAGE | 3,
      SEND_MESSAGE | 1,        static_cast<uint16_t>(SEND_MESSAGE | PERIODS[target.eeprom & RATE]),
      LAST_MESSAGE_FOLLOWS,    SEND_MESSAGE | OFFSET,
      END_OF_PROGRAM};
  const Chip& chip = card.chip;
  const PageBit access(chip, SEQUENCER_ACCESS);
  program_identify(chip, sccb);
  for (uint32_t i = 0; i < std::size(request); ++i) chip.program(SEQUENCER + 8 + 2 * i, request[i]);
  // With `message_only` the messages run at once and RATE_STATE isn't touched here; otherwise
  // FPT_ssel starts them along with the selection.
  if (message_only) {
    chip.set(START, RUN_MESSAGES);
  } else {
    set_state(target, RATE_STATE, RATE_ASKED);
  }
  return true;
}

void FPT_ssel(FPT_Card& card) {
  const Chip& chip = card.chip;
  Ccb& sccb = *card.current;
  FPT_SccbState& state = sccb.flashpoint;
  FPT_TargetInfo& target = target_of(card, sccb);
  // The target may have rejected tags after prepare had looked.
  if (tag_state(target) == TAGS_REJECTED) sccb.head.control &= static_cast<uint8_t>(~TAG_ENABLE);
  if (card.flags & TAGS_STARTED) {
    if (is_tagged(sccb) && target.contingent_allegiance) return FPT_queueSelectFail(card);
    if (!is_tagged(sccb) && !target.contingent_allegiance && tag_state(target) == TAGS_USED &&
        target.tagged_count > 0) {
      // Untagged commands can't mix with tagged ones that are still out. The flag keeps find_ready
      // from sending more to this target, so that their number can fall.
      target.busy[0] = true;  // until one of those is done
      return FPT_queueSelectFail(card);
    }
  }
  // All numbers are in use, so the command waits at the head of its queue.
  if (!take_slot(card, sccb)) return FPT_queueSelectFail(card);
  target.busy[lun_index(card, sccb)] = true;
  {
    const PageBit access(chip, SEQUENCER_ACCESS);
    chip.set(SELECTION_ID, sccb.head.target);
    chip.set(TARGET_ID, sccb.head.target);
    // An abort comes before all else, and a negotiation before the command, which then stays
    // current or has to be selected again.
    if (state.bus_state == ABORTING) {
      program_abort(chip, sccb);
    } else if (!program_negotiation(card, sccb)) {
      program_command(card, sccb);
    }
  }
  chip.set16(FIFO_OUT, 0);
  chip.set(FIFO_STATUS, 0);
  // While the target is still connected, its phase events are left pending.
  chip.acknowledge(state.is_connected ? 0x8049 : 0x8049 | PHASE_EVENTS);
  chip.set(PORT_CONTROL, 0x80);
  // The flag holds for one start: the target is on the bus already, so no selection is needed.
  if (state.is_connected) {
    state.is_connected = false;
    chip.clear_fifo();
    chip.set(START, RUN_CONNECTED);
  } else {
    chip.set(START, RUN_ALL);
    chip.set(SCSI_CONTROL, START_SELECTION);
  }
}

void select_next(FPT_Card& card) {
  if (!card.current) FPT_queueSearchSelect(card);
  if (card.current) FPT_ssel(card);
}

void FPT_StartSccb(FPT_CardHandle handle, Ccb* started) {
  FPT_Card& card = FPT_BL_Card[handle];
  const Chip& chip = card.chip;
  Ccb& sccb = *started;
  // Both numbers are used as indices from here on, so this comes first. Such a command ends at
  // once and isn't counted in `commands`.
  if (sccb.head.target >= MAX_TARGETS || sccb.head.lun >= MAX_LUNS) {
    sccb.head.adapter_status = SELECTION_TIME_OUT;
    sccb.flashpoint.completion = SCCB_ERROR;
    return BusLogic_QueueCompletedCCB(&sccb);
  }
  prepare(card, sccb);
  if (card.commands++ == 0) {
    chip.raise(SEMAPHORE, MANAGER_ACTIVE);
    if (card.flags & SAVES_POWER) chip.power_up();
  }
  FPT_queueAddSccb(card, sccb);
  // While the BIOS has the card, the command only stays queued and MANAGER_WANTED is raised.
  if (chip.get(SEMAPHORE) & BIOS_ACTIVE) {
    chip.raise(SEMAPHORE, MANAGER_WANTED);
  } else if (!card.current && !(chip.get(PAGE_CONTROL) & INTERRUPTS_HELD)) {
    // Set during the selection, so that a call that comes in between finds it above and only
    // queues its command.
    const PageBit held(chip, INTERRUPTS_HELD);
    select_next(card);
  }
}

}  // namespace buslogic
