// The interrupts of FlashPoint cards: all that happens on the bus is seen here first.

#include "drivers/BusLogic/flashpoint_card.h"

namespace buslogic {
namespace {

constexpr uint16_t LOW_GROUP = 0x0095;
constexpr uint8_t MASTER_ABORT = 0x20;    // PCI_STATUS
constexpr uint8_t BUS_RESET_SEEN = 0x02;  // SCSI_CONTROL
constexpr uint8_t CHECK_CONDITION = 0x02, TASK_SET_FULL = 0x28;

void stop_transfer(FPT_Card& card) {
  if ((card.flags & HOST_ACTIVE) && card.current) FPT_hostDataXferAbort(card, *card.current);
}

bool& busy_flag(FPT_Card& card, const Ccb& sccb) {
  return target_of(card, sccb).busy[lun_index(card, sccb)];
}

void complete(FPT_Card& card, Ccb& sccb) {
  busy_flag(card, sccb) = false;
  FPT_queueCmdComplete(card, sccb);
}

// The low group.

void recover_master(FPT_Card& card) {
  const Chip& chip = card.chip;
  stop_transfer(card);
  if (chip.get(PCI_STATUS) & MASTER_ABORT) {
    chip.lower(PCI_STATUS, MASTER_ABORT);
    chip.set(0x13, 0);
  }
  if (!card.current) return;
  note_error(*card.current, MASTER_ERROR);
  FPT_sxfrp(card);
  const uint8_t kept = chip.get(EEPROM) & 0xC0;
  chip.set(EEPROM, kept | 0x28);
  chip.set(EEPROM, kept);
  follow_next_phase(card);
}

/// Another device has reset the bus.
void follow_bus_reset(FPT_Card& card) {
  Chip& chip = card.chip;
  chip.power_up();
  stop_transfer(card);
  chip.clear_fifo();
  FPT_sresb(card);
  wait_until([&] { return !(chip.get(SCSI_CONTROL) & BUS_RESET_SEEN); });
  FPT_XbowInit(chip, scam_configuration(card));
  FPT_scini(card);
  chip.acknowledge(LOW_GROUP);
}

void note_absent_target(FPT_Card& card) {
  card.chip.clear_fifo();
  card.chip.acknowledge(0xB049);
  if (!card.current) return;
  Ccb& sccb = *card.current;
  sccb.head.adapter_status = SELECTION_TIME_OUT;
  forget_negotiation(card, sccb.head.target);
  complete(card, sccb);
}

/// True when the bus was reset.
bool serve_low_group(FPT_Card& card, uint16_t interrupts, uint8_t master_status) {
  constexpr uint8_t FAILURES = 0x63;
  if (master_status & FAILURES) {
    recover_master(card);
  } else if (interrupts & BUS_RESET) {
    follow_bus_reset(card);
    return true;
  } else if (interrupts & 0x0010) {
    card.chip.acknowledge(0x0010);
    if (card.current) FPT_sxfrp(card);
  } else if (interrupts & TIMED_OUT) {
    note_absent_target(card);
  } else if (interrupts & SCAM_SELECTED) {
    answer_scam_selection(card);
  }
  card.chip.acknowledge(LOW_GROUP);
  return false;
}

// The end of a command.

/// Sends it once more.
void repeat(FPT_Card& card, Ccb& sccb) {
  release_slot(card, sccb);
  card.flags |= SELECTS_NEXT;
}

/// Has the target say what was wrong, in place of the command.
void request_sense(FPT_Card& card, Ccb& sccb) {
  CcbHead& head = sccb.head;
  FPT_SccbState& state = sccb.flashpoint;
  constexpr uint8_t REQUEST_SENSE = 0x03, DEFAULT_LENGTH = 14, MAY_DISCONNECT = 0x40;
  if (head.sense_length == 0) head.sense_length = DEFAULT_LENGTH;
  state.identify &= static_cast<uint8_t>(~MAY_DISCONNECT);
  state.saved_cdb_length = head.cdb_length;
  for (size_t i = 0; i < sizeof state.saved_cdb; ++i) state.saved_cdb[i] = head.cdb[i];
  const uint8_t cdb[] = {
      REQUEST_SENSE, static_cast<uint8_t>(head.cdb[1] & 0xE0), 0, 0, head.sense_length, 0};
  for (size_t i = 0; i < sizeof cdb; ++i) head.cdb[i] = cdb[i];
  head.cdb_length = sizeof cdb;
  head.control = 0;
  state.remaining = head.sense_length;
  state.accumulated = state.saved_accumulated = 0;
  state.transfer_state = SENSING;
  state.is_connected = false;
  repeat(card, sccb);
}

void end_command(FPT_Card& card) {
  const Chip& chip = card.chip;
  wait_until([&] { return chip.interrupted(BUS_FREE | RESELECTED); });
  if (card.flags & HOST_ACTIVE) FPT_phaseChkFifo(card);
  chip.acknowledge(0xFF00);
  const uint8_t status = chip.get(TARGET_STATUS);
  if (!card.current) return;
  Ccb& sccb = *card.current;
  FPT_SccbState& state = sccb.flashpoint;
  FPT_TargetInfo& target = target_of(card, sccb);
  constexpr uint8_t NO_SENSE_WANTED = 1;
  target.contingent_allegiance = false;
  if (status == 0) return complete(card, sccb);
  if (status == TASK_SET_FULL) {
    release_slot(card, sccb);
    FPT_queueSelectFail(card);
    busy_flag(card, sccb) = target.tagged_count > 0;  // until one of those is done
    if (target.tagged_count == 0) card.flags |= SELECTS_NEXT;
    return;
  }
  if (state.bus_state == SELECTING_WITH_RATE) {
    refuse_rate(target);
    return repeat(card, sccb);
  }
  if (state.bus_state == SELECTING_WITH_WIDTH) {
    refuse_width(target);
    return repeat(card, sccb);
  }
  if (status == CHECK_CONDITION && (card.flags & RENEGOTIATES)) {
    if (target.eeprom & RATE) set_state(target, RATE_STATE, 0);
    if (target.eeprom & WIDE) set_state(target, WIDE_STATE, 0);
  }
  if (state.transfer_state & SENSING) return complete(card, sccb);
  state.completion = SCCB_ERROR;
  sccb.head.target_status = status;
  if (status != CHECK_CONDITION || sccb.head.sense_length == NO_SENSE_WANTED)
    return complete(card, sccb);
  target.contingent_allegiance = true;
  request_sense(card, sccb);
}

// Disconnection and reselection.

void park(FPT_Card& card) {
  const Chip& chip = card.chip;
  if (card.flags & HOST_ACTIVE) FPT_phaseChkFifo(card);
  if (!card.current) return;
  Ccb& sccb = *card.current;
  if (chip.get(LAST_MESSAGE) == SAVE_DATA_POINTER) {
    chip.set(LAST_MESSAGE, 0);
    sccb.flashpoint.transfer_state |= NOTHING_MOVED;
    sccb.flashpoint.saved_accumulated = sccb.flashpoint.accumulated;
  }
  sccb.flashpoint.bus_state = PARKED;
  FPT_queueDisconnect(card, sccb);
}

/// False when the target is gone, but the bus isn't free.
bool disconnect(FPT_Card& card) {
  const Chip& chip = card.chip;
  park(card);
  constexpr uint8_t STILL_THERE = BUSY | REQUEST | MESSAGE_IN_PHASE;
  wait_until([&] {
    return chip.interrupted(BUS_FREE | RESELECTED) ||
           (chip.interrupted(REQUEST_SEEN) && chip.get(SIGNALS) == STILL_THERE);
  });
  if (!chip.interrupted(BUS_FREE | RESELECTED)) return false;
  chip.acknowledge(BUS_FREE | DISCONNECTED);
  card.flags |= SELECTS_NEXT;
  return true;
}

/// The command that we were about to send has to wait.
void lose_arbitration(FPT_Card& card) {
  Ccb& sccb = *card.current;
  FPT_SccbState& state = sccb.flashpoint;
  FPT_TargetInfo& target = target_of(card, sccb);
  card.chip.clear_fifo();
  card.chip.set(SCSI_CONTROL, 0x05);
  if (state.bus_state == SELECTING_WITH_WIDTH) set_state(target, WIDE_STATE, 0);
  if (state.bus_state == SELECTING_WITH_RATE) set_state(target, RATE_STATE, 0);
  busy_flag(card, sccb) = false;
  if (state.bus_state != ABORTING) {
    state.bus_state = IDLE;
    release_slot(card, sccb);
  }
  FPT_queueSelectFail(card);
}

struct Identity {
  uint8_t lun, tag;  ///< 0: the command has no tag
};

/// What the target says of the command. False when it can't be understood.
bool read_identity(FPT_Card& card, const FPT_TargetInfo& target, Identity& identity) {
  const Chip& chip = card.chip;
  constexpr uint8_t LUN = 0x1F, LAST_IDENTIFY = 0x9F;
  const uint8_t identify = FPT_sfm(chip, nullptr);
  identity = {static_cast<uint8_t>(identify & LUN), 0};
  if (identify == 0) return false;
  if (identify > LAST_IDENTIFY || tag_state(target) != TAGS_USED || target.tagged_count == 0 ||
      target.contingent_allegiance)
    return true;
  accept(chip);
  if (FPT_sfm(chip, nullptr) == 0) return false;
  accept(chip);
  identity.tag = FPT_sfm(chip, nullptr);
  return identity.tag != 0;
}

/// Null when there is none.
Ccb* find_parked(FPT_Card& card, int index, const Identity& identity) {
  FPT_TargetInfo& target = card.targets[index];
  const bool per_lun = (card.flags & QUEUES_PER_LUN) && tag_state(target) != TAGS_USED;
  const int lun = per_lun ? identity.lun : 0;
  const uint8_t slot = identity.tag ? identity.tag : target.slots[lun];
  Ccb* const sccb = slot < MAX_SLOTS ? card.slots[slot] : nullptr;
  if (!sccb || sccb->head.target != index || sccb->flashpoint.bus_state != PARKED) return nullptr;
  if (identity.tag) --target.tagged_count;
  target.busy[lun] = true;
  return sccb;
}

/// A target that doesn't say what it is about is reset.
void give_up_target(FPT_Card& card, int target) {
  FPT_SendMsg(card.chip, BUS_DEVICE_RESET);
  forget_negotiation(card, target);
  FPT_queueFlushSccb(card, target, TARGET_WAS_RESET);
  forget_outstanding(card, target);
}

/// A parked command goes on.
void reselect(FPT_Card& card) {
  const Chip& chip = card.chip;
  if (chip.interrupted(DISCONNECTED)) {
    park(card);
    chip.acknowledge(BUS_FREE | DISCONNECTED);
  }
  chip.acknowledge(0xA042 | PHASE_EVENTS);
  if (card.current) lose_arbitration(card);
  chip.set16(FIFO_OUT, 0);
  const int target = chip.get(SELECTION_ID) >> 4;
  const auto go_on = [&](bool attention) {
    chip.acknowledge(REQUEST_SEEN);  // that of the byte before
    accept(chip, attention);
    wait_until([&] {
      return chip.interrupted(REQUEST_SEEN | BUS_RESET) || chip.signals(REQUEST) ||
             !chip.signals(BUSY);
    });
    // Otherwise it is gone, and the request is perhaps another target's.
    if (!chip.interrupted(BUS_FREE)) FPT_phaseDecode(card);
  };
  for (bool again = false;; again = true) {
    wait_until([&] { return chip.signals(REQUEST) || !chip.signals(BUSY); });
    chip.acknowledge(REQUEST_SEEN);
    if (!chip.signals(BUSY)) return;
    if ((chip.get(SIGNALS) & PHASE) != MESSAGE_IN_PHASE) return go_on(true);
    Identity identity;
    if (read_identity(card, card.targets[target], identity)) {
      card.current = find_parked(card, target, identity);
      return go_on(!card.current);  // it will be told to abort what we don't know
    }
    if (again) {
      give_up_target(card, target);
      return FPT_phaseDecode(card);
    }
    FPT_SendMsg(chip, MESSAGE_PARITY_ERROR);
  }
}

/// The sequencer has stopped in the middle.
void resume_sequencer(FPT_Card& card) {
  const Chip& chip = card.chip;
  constexpr uint8_t LAST_WORD = 39;
  chip.acknowledge(0x3040);
  if ((chip.get(0x4F) & 0x3F) <= LAST_WORD) return FPT_phaseDecode(card);
  const uint8_t fifo = chip.get(FIFO_IN), target = chip.get(TARGET_ID);
  chip.set(SENSE_CONTROL, 0x08);
  chip.set(SELECTION_ID, static_cast<uint8_t>(target << 4 | target));
  chip.set(SENSE_CONTROL, 0);
  chip.set(FIFO_IN, fifo);
  chip.set(START, 0x20);
}

void note_bus_free(FPT_Card& card) {
  const Chip& chip = card.chip;
  chip.acknowledge(BUS_FREE);
  stop_transfer(card);
  if (!card.current) return;
  Ccb& sccb = *card.current;
  FPT_TargetInfo& target = target_of(card, sccb);
  chip.clear_fifo();
  switch (sccb.flashpoint.bus_state) {
    case SELECTING_WITH_RATE:
      refuse_rate(target);
      break;
    case SELECTING_WITH_WIDTH:
      refuse_width(target);
      break;
    case SELECTING_WITH_TAG:
      if (target.tagged_count == 0 && (!chip.signals(BUSY) || chip.interrupted(RESELECTED)))
        set_state(target, TAG_STATE, TAGS_REJECTED);
      break;
    default:
      sccb.flashpoint.bus_state = IDLE;
      note_error(sccb, PHASE_FAILURE);
      return complete(card, sccb);
  }
  card.flags |= SELECTS_NEXT;
}

/// Whether the current command was understood by its target.
bool is_connected(const FPT_Card& card) {
  return card.current && card.current->flashpoint.bus_state > SELECTING_WITH_TAG;
}

/// False after an error of the card itself.
bool serve_high_group(FPT_Card& card, uint16_t interrupts) {
  const Chip& chip = card.chip;
  if (interrupts & COMMAND_COMPLETED) {
    end_command(card);
  } else if ((interrupts & DISCONNECTED) && !(interrupts & RESELECTED)) {
    return disconnect(card);
  } else if ((interrupts & (BUS_FREE | DISCONNECTED)) == BUS_FREE && is_connected(card)) {
    note_bus_free(card);  // before another target has the bus
  } else if (interrupts & RESELECTED) {
    reselect(card);
  } else if ((interrupts & PHASE_CHANGED) && !(interrupts & BUS_FREE)) {
    chip.acknowledge(PHASE_CHANGED | COUNT_DONE);
    FPT_phaseDecode(card);
  } else if (interrupts & 0x1040) {
    resume_sequencer(card);
  } else if (interrupts & COUNT_DONE) {
    finish_transfer(card);
  } else if (interrupts & BUS_FREE) {
    note_bus_free(card);
  } else if (interrupts & SELECTION_DUE) {
    chip.acknowledge(SELECTION_DUE);
    card.flags |= SELECTS_NEXT;
  }
  return true;
}

}  // namespace

bool FPT_sresb(FPT_Card& card) {
  const Chip& chip = card.chip;
  constexpr uint8_t SHORT_TIME = 3;
  const PageBit held(chip, INTERRUPTS_HELD);
  chip.acknowledge(0xFFFF);
  chip.set(SCSI_CONTROL, 0x02);
  const uint8_t timer = chip.get(TIMER);
  chip.set(TIMER, SHORT_TIME);
  chip.set(PORT_CONTROL, 0x81);
  const bool is_alive = wait_until([&] { return chip.interrupted(TIMED_OUT); });
  chip.set(TIMER, timer);
  chip.set(SCSI_CONTROL, 0x01);
  FPT_Wait(chip, SHORT_TIME);
  chip.acknowledge(0xFFFF);
  chip.set(INTERRUPT_MASK, chip.get(INTERRUPT_MASK));
  for (int target = 0; target < MAX_TARGETS; ++target) {
    forget_negotiation(card, target);
    FPT_SccbMgrTableInitTarget(card, target);
  }
  card.current = nullptr;
  card.scan_target = 0;
  card.next_slot = 1;
  card.commands = 0;
  card.flags &= static_cast<uint8_t>(~(TAGS_STARTED | HOST_ACTIVE | SELECTS_NEXT));
  return is_alive;
}

bool FPT_InterruptPending(FPT_CardHandle card) {
  const Chip& chip = FPT_BL_Card[card].chip;
  if (chip.base == 0) return false;  // a neighbour's may come at any time
  constexpr uint8_t NO_CARD = 0xFF;
  const uint8_t status = chip.get(HOST_STATUS);
  return (status & 0x20) && (status != NO_CARD || is_there(chip));
}

FPT_Event FPT_HandleInterrupt(FPT_CardHandle handle) {
  FPT_Card& card = FPT_BL_Card[handle];
  const Chip& chip = card.chip;
  const PageBit held(chip, INTERRUPTS_HELD);
  uint8_t master_status = chip.get(HOST_STATUS) & 0x02 ? chip.get(MASTER_STATUS) & 0x73 : 0;
  chip.set(INTERRUPT_MASK, 0x05);
  constexpr uint32_t LONGEST = 10 * kern::TICKS_PER_SECOND;  // a dead card would go on for ever
  const uint32_t start = kern::ticks();
  for (;;) {
    const uint16_t interrupts = chip.get16(INTERRUPTS) & chip.enables;
    if (interrupts == 0 && master_status == 0) return FPT_Event::NONE;
    bool is_fine = true;
    if ((interrupts & LOW_GROUP) || master_status) {
      if (serve_low_group(card, interrupts, master_status)) return FPT_Event::EXTERNAL_BUS_RESET;
      master_status = 0;
    } else {
      is_fine = serve_high_group(card, interrupts);
    }
    if (!is_fine || kern::ticks() - start > LONGEST) {
      BusLogic_Message(WARNING, nullptr,
                       "Internal FlashPoint Error detected - Resetting Host Adapter\n");
      return FPT_Event::INTERNAL_ERROR;
    }
    if (card.flags & SELECTS_NEXT) {
      card.flags &= static_cast<uint8_t>(~SELECTS_NEXT);
      select_next(card);
    }
  }
}

}  // namespace buslogic
