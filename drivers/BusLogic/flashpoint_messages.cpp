// SCSI messages, byte by byte: how fast and how wide a target transfers, and what goes wrong.

#include <iterator>

#include "drivers/BusLogic/flashpoint_card.h"

namespace buslogic {
namespace {

constexpr int PATIENCE = 20'000;
constexpr uint8_t WAIT_FOR_PHASE = 0x28, LEAVE_TO_SEQUENCER = 0x2A;  // START_MESSAGE
constexpr uint16_t ANSWERED = 0x9F00;                                // INTERRUPTS

void go_on(const Chip& chip, bool attention = false) {
  accept(chip, attention);
  chip.set(START_MESSAGE, WAIT_FOR_PHASE);
}

void reset_fifo(const Chip& chip) {
  chip.set(FIFO_STATUS, 0);
  chip.set(FIFO_OUT, 0);
  chip.set(FIFO_IN, 0);
}

/// In the message out phase.
void send_by_hand(const Chip& chip, uint8_t message) {
  chip.acknowledge(0xE000);
  chip.set(PORT_CONTROL, 0x02);
  chip.set(SCSI_DATA, message);
  chip.set(SIGNALS, ACKNOWLEDGE | NEUTRAL_PHASE);
  wait_until([&] { return !chip.signals(REQUEST); });
  chip.set(SIGNALS, NEUTRAL_PHASE);
  chip.set(PORT_CONTROL, 0);
}

bool ends_connection(uint8_t message) {
  return message == ABORT || message == BUS_DEVICE_RESET || message == ABORT_TAG;
}

/// Sends an extended message: its length, its code and its arguments.
template <size_t SIZE>
void answer(const Chip& chip, const uint8_t (&message)[SIZE]) {
  accept(chip, true);
  {
    const PageBit access(chip, SEQUENCER_ACCESS);
    uint32_t place = SEQUENCER + 8;
    const auto program = [&](uint16_t word) {
      chip.program(place, word);
      place += 2;
    };
    program(SEND_MESSAGE | EXTENDED);
    for (size_t i = 0; i < SIZE; ++i) {
      if (i == SIZE - 1) program(LAST_MESSAGE_FOLLOWS);
      program(SEND_MESSAGE | message[i]);
    }
    program(END_OF_PROGRAM);
  }
  chip.set(PORT_CONTROL, 0x80);
  chip.acknowledge(0xFF00);
  chip.set(START, 0x22);
  wait_until([&] { return chip.interrupted(ANSWERED); });
}

void settle_width(FPT_Card& card, Ccb& sccb, uint8_t width) {
  FPT_TargetInfo& target = target_of(card, sccb);
  FPT_SccbState& state = sccb.flashpoint;
  const bool wide = (target.eeprom & WIDE) && width != 0;
  FPT_sssyncv(card, sccb.head.target, wide ? 0 : NARROW_TRANSFERS);
  set_state(target, WIDE_STATE, WIDE_SETTLED | (wide ? WIDE_ACTIVE : 0));
  if (state.bus_state != SELECTING_WITH_WIDTH) {
    answer(card.chip, {2, 3, wide});
  } else if ((target.status & RATE_STATE) != RATE_SETTLED) {
    accept(card.chip, true);
    state.bus_state = SELECTING_WITH_RATE;
    if (!FPT_sisyncn(card, true)) card.chip.set(START_MESSAGE, WAIT_FOR_PHASE);
  } else {
    go_on(card.chip);
  }
}

/// The code of a synchronous register for a period in units of 4 ns.
uint8_t period_code(uint8_t period) {
  constexpr uint8_t LIMITS[] = {13, 26, 39, 51, 63, 76, 88};
  uint8_t code = 0;
  while (code < std::size(LIMITS) && period >= LIMITS[code]) ++code;
  return static_cast<uint8_t>(code << 5);
}

void settle_rate(FPT_Card& card, Ccb& sccb, uint8_t period, uint8_t offset) {
  FPT_TargetInfo& target = target_of(card, sccb);
  constexpr uint8_t SLOWEST = 100, MOST_AHEAD = 15;
  const uint8_t rate = target.eeprom & RATE;
  if (period < PERIODS[rate]) period = PERIODS[rate];
  if (rate == 0 || offset == 0 || period > SLOWEST) period = offset = 0;
  if (offset > MOST_AHEAD) offset = MOST_AHEAD;
  FPT_sssyncv(card, sccb.head.target,
              period_code(period) | offset | (is_wide(target) ? 0 : NARROW_TRANSFERS));
  set_state(target, RATE_STATE, RATE_SETTLED);
  if (sccb.flashpoint.bus_state == SELECTING_WITH_RATE) {
    go_on(card.chip);
  } else {
    answer(card.chip, {3, 1, period, offset});
  }
}

void read_extended(FPT_Card& card, Ccb& sccb) {
  const Chip& chip = card.chip;
  const auto next = [&] {
    accept(chip);
    return FPT_sfm(chip, &sccb);
  };
  constexpr uint8_t RATE_REQUEST = 1, WIDTH_REQUEST = 3;
  const uint8_t length = next(), code = next();
  const bool is_width = code == WIDTH_REQUEST && length == 2;
  const bool is_rate = code == RATE_REQUEST && length == 3;
  const uint8_t first = is_width || is_rate ? next() : 0, second = is_rate ? next() : 0;
  if (sccb.flashpoint.pending_message == MESSAGE_PARITY_ERROR) {
    chip.set(START_MESSAGE, WAIT_FOR_PHASE);
  } else if (is_width) {
    settle_width(card, sccb, first);
  } else if (is_rate) {
    settle_rate(card, sccb, first, second);
  } else {
    sccb.flashpoint.pending_message = MESSAGE_REJECT;
    go_on(chip, true);
  }
}

/// Back to where the target last saved its pointer.
void restore_pointers(Ccb& sccb) {
  FPT_SccbState& state = sccb.flashpoint;
  if (state.transfer_state & NOTHING_MOVED) return;
  const uint32_t accumulated = state.accumulated = state.saved_accumulated;
  if (state.transfer_state & HAS_LIST) {
    uint32_t sum = 0;
    state.segment = 0;
    while (sum < accumulated) sum += sccb.list[state.segment++].length;
    state.segment_rest = sum - accumulated;
    if (state.segment_rest > 0) --state.segment;
  } else {
    const uint32_t length =
        state.transfer_state & SENSING ? sccb.head.sense_length : sccb.head.data_length;
    state.remaining = length - accumulated;
  }
  if (sccb.head.data_length > 0) state.transfer_state &= static_cast<uint8_t>(~ALL_DATA);
}

/// The target doesn't take what it was last asked for.
void note_reject(FPT_Card& card, Ccb& sccb) {
  const Chip& chip = card.chip;
  FPT_TargetInfo& target = target_of(card, sccb);
  const uint8_t bus_state = sccb.flashpoint.bus_state;
  const bool had_request = bus_state == SELECTING_WITH_RATE || bus_state == SELECTING_WITH_WIDTH;
  const bool is_about_us =
      had_request || (target.status & RATE_STATE) != 0 || tag_state(target) == TAGS_USED;
  accept(chip);
  wait_until([&] { return chip.signals(REQUEST) || chip.interrupted(BUS_FREE); });
  if (bus_state == SELECTING_WITH_RATE) {
    refuse_rate(target);
  } else if (bus_state == SELECTING_WITH_WIDTH) {
    refuse_width(target);
  } else if (tag_state(target) == TAGS_USED) {
    set_state(target, TAG_STATE, TAGS_REJECTED);
  }
  if (chip.interrupted(BUS_FREE)) return;
  if (!is_about_us) {
    chip.set(START_MESSAGE, WAIT_FOR_PHASE);
    return;
  }
  // The command goes on without a tag, and is found again by its LUN.
  sccb.head.control &= static_cast<uint8_t>(~TAG_ENABLE);
  const int lun = lun_index(card, sccb);
  target.busy[lun] = true;
  target.slots[lun] = sccb.flashpoint.tag;
  chip.set(START_MESSAGE, WAIT_FOR_PHASE);
}

}  // namespace

void accept(const Chip& chip, bool attention) {
  wait_until([&] { return !chip.signals(REQUEST); });
  chip.set(SIGNALS, NEUTRAL_PHASE | (attention ? ATTENTION : 0));
}

uint8_t FPT_sfm(const Chip& chip, Ccb* sccb) {
  const auto wait = [&] { return poll_until(PATIENCE, [&] { return chip.signals(REQUEST); }); };
  const bool came = wait();
  chip.set(PORT_CONTROL, 0x80);
  const uint8_t message = chip.get(SCSI_DATA);
  chip.set(SIGNALS, ACKNOWLEDGE | MESSAGE_IN_PHASE);
  const bool is_damaged = chip.interrupted(PARITY_ERROR) && (chip.get(BUS_MODE) & 0x01);
  chip.set(SIGNALS, ACKNOWLEDGE | NEUTRAL_PHASE);
  reset_fifo(chip);
  if (!is_damaged) return came ? message : 0;

  // The rest of the message is of no use. The target then asks what is the matter.
  if (sccb) sccb->flashpoint.pending_message = MESSAGE_PARITY_ERROR;
  wait_until([&] {
    accept(chip, true);
    if (!wait() || (chip.get(SIGNALS) & PHASE) != MESSAGE_IN_PHASE) return true;
    chip.get(SCSI_DATA);
    chip.set(SIGNALS, ACKNOWLEDGE | NEUTRAL_PHASE);
    return false;
  });
  chip.acknowledge(PARITY_ERROR);
  return 0;
}

void FPT_SendMsg(const Chip& chip, uint8_t message) {
  wait_until([&] { return chip.signals(REQUEST) || !chip.signals(BUSY); });
  const bool is_connected = chip.signals(BUSY);
  chip.acknowledge(REQUEST_SEEN);
  if (!is_connected || (chip.get(SIGNALS) & PHASE) != MESSAGE_OUT_PHASE) return;
  send_by_hand(chip, message);
  if (!ends_connection(message)) return;
  wait_until([&] { return chip.interrupted(BUS_FREE | REQUEST_SEEN); });
  chip.acknowledge(BUS_FREE);
}

void FPT_phaseMsgOut(FPT_Card& card) {
  const Chip& chip = card.chip;
  Ccb* const sccb = card.current;
  const uint8_t message = sccb ? sccb->flashpoint.pending_message : uint8_t{ABORT};
  if (sccb) {
    FPT_SccbState& state = sccb->flashpoint;
    if (state.bus_state <= SELECTING_WITH_TAG && message == NO_OPERATION) {
      state.is_connected = true;
      return FPT_ssel(card);
    }
    if (state.bus_state > SELECTING_WITH_TAG && message == ABORT)
      FPT_queueFlushSccb(card, sccb->head.target, TARGET_WAS_RESET);
  }
  send_by_hand(chip, message);
  if (ends_connection(message)) {
    wait_until([&] { return chip.interrupted(BUS_FREE | REQUEST_SEEN); });
    if (chip.interrupted(BUS_FREE)) {
      chip.acknowledge(BUS_FREE);
      if (!sccb) {
        card.flags |= SELECTS_NEXT;
        return;
      }
      target_of(card, *sccb).busy[lun_index(card, *sccb)] = false;
      note_error(*sccb, TARGET_WAS_RESET);
      return FPT_queueCmdComplete(card, *sccb);
    }
  }
  if (message == MESSAGE_PARITY_ERROR) {
    if (sccb) sccb->flashpoint.pending_message = NO_OPERATION;
    chip.set(START_MESSAGE, WAIT_FOR_PHASE);
  } else {
    FPT_sxfrp(card);
  }
}

void FPT_phaseMsgIn(FPT_Card& card) {
  const Chip& chip = card.chip;
  if (card.flags & HOST_ACTIVE) FPT_phaseChkFifo(card);
  const uint8_t first = chip.get(SCSI_DATA);
  if (first == DISCONNECT || first == SAVE_DATA_POINTER) {
    chip.set(START_MESSAGE, LEAVE_TO_SEQUENCER);
    return;
  }
  Ccb* const sccb = card.current;
  const uint8_t message = FPT_sfm(chip, sccb);
  const auto is_damaged = [&] {
    return sccb && sccb->flashpoint.pending_message == MESSAGE_PARITY_ERROR;
  };
  if (message == 0) {
    if (!is_damaged()) accept(chip);
    chip.set(START_MESSAGE, WAIT_FOR_PHASE);
    return;
  }
  if (!sccb) return go_on(chip, true);  // nobody knows what it speaks of
  switch (message) {
    case EXTENDED:
      return read_extended(card, *sccb);
    case RESTORE_POINTERS:
      restore_pointers(*sccb);
      return go_on(chip);
    case MESSAGE_REJECT:
      return note_reject(card, *sccb);
    case IGNORE_WIDE_RESIDUE:
      accept(chip);
      FPT_sfm(chip, sccb);
      if (!is_damaged()) accept(chip);
      chip.set(START_MESSAGE, WAIT_FOR_PHASE);
      return;
    case NO_OPERATION:
    case 0x0F:
    case 0x10:
      return go_on(chip);
    default:
      if (message >= 0x80) return go_on(chip);  // an identify message
      note_error(*sccb, PHASE_FAILURE);
      sccb->flashpoint.pending_message = MESSAGE_REJECT;
      go_on(chip, true);
  }
}

}  // namespace buslogic
