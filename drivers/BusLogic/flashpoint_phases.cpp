// What the target wants next: data, which the card moves between the bus and memory, the command,
// its status.

#include "drivers/BusLogic/flashpoint_card.h"

namespace buslogic {
namespace {

constexpr uint8_t MASTER_BUSY = 0x80, MASTER_HALTED = 0x10, MASTER_ERRORS = 0x73;  // MASTER_STATUS
constexpr uint8_t TRANSFER_DONE = 0x01, MASTER_STATUS_VALID = 0x02;                // HOST_STATUS
constexpr uint8_t HALT_MASTER = 0x02;                 // LOW_TERMINATION
constexpr uint8_t TO_HOST = 0xE0, FROM_HOST = 0xB0;   // PORT_CONTROL
constexpr uint8_t FLUSH_IN = 0xC8, FLUSH_OUT = 0x8C;  // PORT_CONTROL
constexpr uint8_t FIFO_EMPTY = 0x40;                  // FIFO_STATUS
constexpr uint32_t FIFO_SIZE = 64;
constexpr int MANY = 65'536;
constexpr uint16_t SEGMENTS_AT_ONCE = 16;
constexpr int MOST_SURPLUS_PARTS = 8;  // each takes half a second
constexpr uint8_t RESET_BUS = 0x02;    // SCSI_CONTROL
// The bus counter and the length in a list entry take 24 bits; the top byte of an entry holds its
// direction instead.
constexpr uint32_t LENGTH_BITS = 0xFFFFFF;

bool is_master_busy(const Chip& chip) { return chip.get(MASTER_STATUS) & MASTER_BUSY; }
bool is_fifo_empty(const Chip& chip) { return chip.get(FIFO_STATUS) & FIFO_EMPTY; }

// For a command with a list, `data_length` is the size of the list itself in bytes, not that of
// the data.
uint16_t segment_count(const Ccb& sccb) {
  return static_cast<uint16_t>(sccb.head.data_length / sizeof(Segment));
}
// One past the last segment of the part that the card holds at once. With 40 segments the parts
// end at 16, 32 and 40. The answer depends on `segment`, so it changes as soon as locate_rest or
// stop_at_end moves that.
uint16_t end_of_batch(const Ccb& sccb) {
  const uint16_t rest = segment_count(sccb) - sccb.flashpoint.segment;
  return sccb.flashpoint.segment + (rest < SEGMENTS_AT_ONCE ? rest : SEGMENTS_AT_ONCE);
}
/// How much of a segment is still to move.
uint32_t rest_of(const Ccb& sccb, uint16_t index) {
  // Only the segment at which a part begins can be partly moved. A `segment_rest` of 0 stands for
  // the whole segment, not for one that is used up.
  const FPT_SccbState& state = sccb.flashpoint;
  return index == state.segment && state.segment_rest ? state.segment_rest
                                                      : sccb.list[index].length;
}

// Moving data.

void check_parity(const Chip& chip, Ccb& sccb) {
  if (!chip.interrupted(PARITY_ERROR)) return;
  note_error(sccb, DATA_PARITY_ERROR);
  chip.acknowledge(PARITY_ERROR);
}

/// True while the card's bus master is still busy.
bool FPT_busMstrTimeOut(const Chip& chip) {
  // Tries twice: it waits for the master to report a halt, and if the master is busy all the same,
  // writes 0x10 and waits for it to go idle. Both waits are bounded, so the master can still be
  // busy at the end.
  chip.set(SYSTEM_CONTROL, 0x08);
  poll_until(MANY, [&] { return (chip.get(MASTER_STATUS) & MASTER_HALTED) != 0; });
  if (is_master_busy(chip)) {
    chip.set(SYSTEM_CONTROL, 0x10);
    poll_until(MANY, [&] { return !is_master_busy(chip); });
  }
  chip.get(HOST_STATUS);
  return is_master_busy(chip);
}

// The error bits count only while HOST_STATUS says that the master's status is valid.
void check_master(const Chip& chip, Ccb& sccb) {
  if ((chip.get(HOST_STATUS) & MASTER_STATUS_VALID) && (chip.get(MASTER_STATUS) & MASTER_ERRORS))
    note_error(sccb, MASTER_ERROR);
}

/// Ends what the bus master does, whether it is done or not.
void halt_master(const Chip& chip, Ccb& sccb) {
  chip.raise(LOW_TERMINATION, HALT_MASTER);
  const bool idle = poll_until(MANY, [&] { return !is_master_busy(chip); });
  chip.lower(LOW_TERMINATION, HALT_MASTER);
  // A master that gives in only to FPT_busMstrTimeOut is no error; one that stays busy even then
  // is.
  if (!idle && FPT_busMstrTimeOut(chip)) note_error(sccb, MASTER_ERROR);
}

/// Answers the number of bytes.
uint32_t load_list(const Chip& chip, const Ccb& sccb) {
  constexpr uint32_t TO_BUS = 0xA0000000, TO_MEMORY = 0xA1000000;
  const bool inward = sccb.flashpoint.transfer_state & INWARD;
  const uint16_t first = sccb.flashpoint.segment, end = end_of_batch(sccb);
  uint32_t sum = 0, place = SEQUENCER;
  for (uint16_t i = first; i < end; ++i, place += 8) {
    const Segment& segment = sccb.list[i];
    const uint32_t length = rest_of(sccb, i);
    // Skips what has moved already: a segment of 0x200 bytes at 0x1000 with 0x80 to go starts at
    // 0x1180. For an untouched segment this is its own address.
    chip.set32(place, segment.address + segment.length - length);
    chip.set32(place + 4, (length & LENGTH_BITS) | (inward ? TO_MEMORY : TO_BUS));
    sum += length;
  }
  chip.set(LIST_SIZE, static_cast<uint8_t>((end - first) * 16));
  return sum;
}

/// On a wide bus the last byte of an odd number goes alone.
uint32_t hold_odd_byte(FPT_Card& card, Ccb& sccb, uint32_t count) {
  // 513 bytes become 512 for the bus counter, while `remaining` stays 513 and ODD_BYTE_HELD tells
  // finish_transfer and FPT_phaseChkFifo that the last byte is unsent. A count of 1 passes
  // unchanged, or the held byte could never go.
  if (count == 1 || count % 2 == 0 || !is_wide(target_of(card, sccb))) return count;
  sccb.flashpoint.transfer_state |= ODD_BYTE_HELD;
  return count - 1;
}

/// Starts the way between memory and the card. `remaining` is what it moves then; 0 when there is
/// nothing left.
void FPT_dataXferProcessor(FPT_Card& card, Ccb& sccb) {
  const Chip& chip = card.chip;
  FPT_SccbState& state = sccb.flashpoint;
  const bool inward = state.transfer_state & INWARD;
  const uint8_t control = inward ? TO_HOST : FROM_HOST;
  if (state.transfer_state & HAS_LIST) {
    // The list is written through the same window as the sequencer's program, so SEQUENCER_ACCESS
    // is taken off first. LIST_TRANSFER comes back only when the list and the count are complete.
    chip.lower(PAGE_CONTROL, LIST_TRANSFER | SEQUENCER_ACCESS);
    state.remaining = load_list(chip, sccb);
    // Returning here leaves HOST_ACTIVE clear, so nothing tries to stop a transfer that never
    // began.
    if (state.remaining == 0) return;
    chip.set32(SCSI_COUNT, inward ? state.remaining : hold_odd_byte(card, sccb, state.remaining));
    chip.set(PORT_CONTROL, control);
    chip.set(SIGNALS, inward);
    chip.raise(PAGE_CONTROL, LIST_TRANSFER);
  } else {
    if (state.remaining == 0) return;
    const uint32_t buffer = state.transfer_state & SENSING ? sccb.head.sense : sccb.head.data;
    constexpr uint8_t START_TRANSFER = 0x20;
    // `accumulated` is how far the earlier parts came, so a transfer that was broken off goes on
    // behind them: after 1536 of 4096 bytes it starts at offset 1536 with 2560 to go.
    chip.set32(HOST_ADDRESS, buffer + state.accumulated);
    chip.set32(SCSI_COUNT, state.remaining);
    // The count is split: 0x012345 goes out as 0x2345 and then 0x01.
    chip.set16(HOST_COUNT, static_cast<uint16_t>(state.remaining));
    chip.set(HOST_COUNT + 2, static_cast<uint8_t>(state.remaining >> 16));
    chip.set(PORT_CONTROL, control);
    chip.set(SIGNALS, inward);
    chip.set(HOST_CONTROL, START_TRANSFER | (inward ? 1 : 0));
  }
  card.flags |= HOST_ACTIVE;
}

/// Finds where in the loaded part of the list the remaining bytes begin.
void locate_rest(Ccb& sccb) {
  // The remaining bytes are the tail of the loaded part, so the search runs from its end. Take
  // lengths 100, 200 and 300 with 350 to go: the last segment accounts for 300, and the other 50
  // lie in the second, which goes on at its byte 150. `segment` and `segment_rest` must still be
  // as load_list saw them.
  FPT_SccbState& state = sccb.flashpoint;
  uint32_t rest = state.remaining;
  for (uint16_t i = end_of_batch(sccb); i-- > state.segment;) {
    const uint32_t length = rest_of(sccb, i);
    if (rest <= length) {
      state.segment = i;
      state.segment_rest = rest;
      return;
    }
    rest -= length;
  }
  // More is left than was loaded, so the counts contradict each other. The place in the list stays
  // as it was.
  note_error(sccb, MANAGER_ERROR);
}

// Inward, bytes from the target may still be on their way to memory, so the master gets a few
// polls before it is halted, and its errors count. Outward, a master that is still busy is normal
// and no error of the command.
void stop_halfway(const Chip& chip, Ccb& sccb) {
  const FPT_SccbState& state = sccb.flashpoint;
  if (state.transfer_state & INWARD) {
    poll_until(16, [&] { return chip.get(FIFO_COUNT) < FIFO_SIZE || !is_master_busy(chip); });
    if (is_master_busy(chip)) halt_master(chip, sccb);
    check_master(chip, sccb);
  } else if (is_master_busy(chip)) {
    FPT_busMstrTimeOut(chip);  // it has fetched bytes that the target didn't take
  } else {
    check_master(chip, sccb);
  }
}

void stop_at_end(const Chip& chip, Ccb& sccb) {
  FPT_SccbState& state = sccb.flashpoint;
  // Nothing remains to be moved here, so the master should end by itself; having to stop it is an
  // error.
  if (!poll_until(MANY, [&] { return !is_master_busy(chip); })) {
    note_error(sccb, MASTER_ERROR);
    FPT_busMstrTimeOut(chip);
  }
  check_master(chip, sccb);
  // `segment` moves behind the part just done. While segments are left, ALL_DATA stays off, which
  // makes finish_transfer start the next part.
  if (state.transfer_state & HAS_LIST) {
    state.segment = end_of_batch(sccb);
    state.segment_rest = 0;
    if (state.segment < segment_count(sccb)) return;
  }
  state.transfer_state |= ALL_DATA;
}

// Serves phases without a meaning as well as known ones that come when no command is current.
// ABORTING is also the state in which FPT_ssel programs an abort in place of the command.
void FPT_phaseIllegal(FPT_Card& card) {
  const Chip& chip = card.chip;
  chip.set(SIGNALS, chip.get(SIGNALS));
  if (card.current) {
    card.current->head.adapter_status = PHASE_FAILURE;
    card.current->flashpoint.bus_state = ABORTING;
    card.current->flashpoint.pending_message = ABORT;
  }
  accept(chip, true);
}

void transfer(FPT_Card& card, bool inward) {
  if (!card.current) return FPT_phaseIllegal(card);
  // This has to come before `bus_state` and INWARD change: FPT_phaseChkFifo needs the old values
  // to settle the part that they describe.
  if (card.flags & HOST_ACTIVE) FPT_phaseChkFifo(card);  // the part before is done
  const Chip& chip = card.chip;
  Ccb& sccb = *card.current;
  FPT_SccbState& state = sccb.flashpoint;
  state.bus_state = static_cast<uint8_t>(inward ? RECEIVING_DATA : SENDING_DATA);
  state.transfer_state &= static_cast<uint8_t>(~(NOTHING_MOVED | INWARD));
  if (inward) state.transfer_state |= INWARD;
  chip.set(PORT_CONTROL, 0x80);
  chip.acknowledge(COUNT_DONE);
  chip.set(START_DATA, 0xCA);
  FPT_dataXferProcessor(card, sccb);
  // With nothing to move, the target wants more than the command has. FPT_sxfrp then drops or pads
  // the surplus.
  if (state.remaining > 0) return;
  // A command that didn't name this direction gets its surplus handled without an overrun.
  if (sccb.head.control & (inward ? DIRECTION_IN : DIRECTION_OUT)) note_error(sccb, OVERRUN);
  // Eight such parts are put up with, the ninth resets the bus.
  if (++state.surplus_parts > MOST_SURPLUS_PARTS) {  // it would never end
    chip.set(SCSI_CONTROL, RESET_BUS);               // which the next interrupt reports
    return;
  }
  chip.acknowledge(PHASE_EVENTS);
  FPT_sxfrp(card);
  follow_next_phase(card);
}

void FPT_phaseCommand(FPT_Card& card) {
  if (!card.current) return FPT_phaseIllegal(card);
  const Chip& chip = card.chip;
  chip.set(SIGNALS, 0);
  // program_cdb writes into the sequencer's program, which this makes reachable until the function
  // returns.
  const PageBit access(chip, SEQUENCER_ACCESS);
  program_cdb(chip, *card.current);
  chip.set(PORT_CONTROL, 0x80);
  card.current->flashpoint.bus_state = COMMAND_PHASE;
  chip.set(START, 0x22);
}

void FPT_phaseStatus(FPT_Card& card) {
  card.chip.set(SIGNALS, 0);
  card.chip.set(START_DATA, 0x2A);
}

void FPT_phaseDataOut(FPT_Card& card) { transfer(card, false); }
void FPT_phaseDataIn(FPT_Card& card) { transfer(card, true); }

// Indexed by the phase bits of SIGNALS, so the order is fixed. The lowest bit is set where the
// target sends, which FPT_sxfrp relies on; 2 and 3 are no valid phases.
constexpr void (*FPT_s_PhaseTbl[])(FPT_Card&) = {
    FPT_phaseDataOut, FPT_phaseDataIn, FPT_phaseIllegal, FPT_phaseIllegal,
    FPT_phaseCommand, FPT_phaseStatus, FPT_phaseMsgOut,  FPT_phaseMsgIn};

}  // namespace

// FPT_phaseChkFifo and finish_transfer settle the counts first, because `remaining` alone decides
// here: above 0 the part is broken off and its place in the list looked up, at 0 it is closed as
// complete.
void FPT_hostDataXferAbort(FPT_Card& card, Ccb& sccb) {
  const Chip& chip = card.chip;
  const FPT_SccbState& state = sccb.flashpoint;
  card.flags &= static_cast<uint8_t>(~HOST_ACTIVE);
  const auto unload_list = [&] {
    if (!(state.transfer_state & HAS_LIST)) return;
    chip.lower(PAGE_CONTROL, LIST_TRANSFER);
    chip.set(LIST_SIZE, 0);
  };
  if (state.remaining > 0) {
    unload_list();
    if (state.transfer_state & HAS_LIST) locate_rest(sccb);
    stop_halfway(chip, sccb);
  } else {
    // The list stays loaded until the master is idle, which may still need it for the last bytes.
    stop_at_end(chip, sccb);
    unload_list();
  }
  chip.set(INTERRUPT_MASK, 0x05);
}

void FPT_phaseChkFifo(FPT_Card& card) {
  if (!card.current) return;
  const Chip& chip = card.chip;
  Ccb& sccb = *card.current;
  FPT_SccbState& state = sccb.flashpoint;
  const auto drain = [&] {
    // False means that the master went idle with bytes still in the FIFO: it has done all that it
    // was given.
    wait_until([&] { return is_fifo_empty(chip) || !is_master_busy(chip); });
    return is_fifo_empty(chip);
  };
  // In that case the loaded part counts as moved and the next one is started, so that the bytes
  // left in the FIFO have somewhere to go.
  if (state.bus_state == RECEIVING_DATA && !drain()) {
    state.accumulated += state.remaining;
    state.remaining = 0;
    check_parity(chip, sccb);
    FPT_hostDataXferAbort(card, sccb);
    FPT_dataXferProcessor(card, sccb);
    drain();
  }
  // The bus counter holds what the target hasn't moved yet, without the held byte. If 512 of 513
  // bytes were counted and 100 are left, `rest` becomes 101 and `accumulated` grows by 412.
  uint32_t rest = chip.get32(SCSI_COUNT) & LENGTH_BITS;
  if (state.transfer_state & ODD_BYTE_HELD) ++rest;
  state.transfer_state &= static_cast<uint8_t>(~ODD_BYTE_HELD);
  chip.set32(SCSI_COUNT, 0);
  chip.set(PORT_CONTROL, 0);
  state.accumulated += state.remaining - rest;
  state.remaining = rest;
  check_parity(chip, sccb);
  FPT_hostDataXferAbort(card, sccb);
  // The FIFO is reset only after the master was stopped, so that nothing stale gets into the next
  // transfer.
  chip.set(FIFO_IN, 0);
  chip.set(FIFO_OUT, 0);
  chip.set(FIFO_STATUS, 0);
  chip.acknowledge(COUNT_DONE);
}

// Lets the target finish a data phase for which there is no memory: what it sends is read and
// dropped, what it asks for is filled with PADDING, until the phase changes or the bus is lost.
void FPT_sxfrp(FPT_Card& card) {
  const Chip& chip = card.chip;
  chip.clear_fifo();
  if ((card.flags & HOST_ACTIVE) && card.current) FPT_hostDataXferAbort(card, *card.current);
  if (chip.interrupted(0xDF00)) return;
  constexpr uint8_t PADDING = 0xFA, INPUT_PHASE = 0x01;
  const auto is_over = [&] { return chip.interrupted(BUS_FREE | BUS_RESET); };
  chip.set32(SCSI_COUNT, 0);
  const uint8_t phase = chip.get(SIGNALS) & PHASE;
  chip.acknowledge(COUNT_DONE);
  chip.set(SIGNALS, phase);
  wait_until([&] {
    if (is_over() || (chip.get(SIGNALS) & PHASE) != phase) return true;
    const bool is_input = phase & INPUT_PHASE;
    chip.set(PORT_CONTROL, is_input ? FLUSH_IN : FLUSH_OUT);
    if (is_input && !is_fifo_empty(chip)) chip.get(FIFO_DATA);
    if (!is_input && is_fifo_empty(chip)) chip.set(FIFO_DATA, PADDING);
    return false;
  });
  // Once the target makes its next request, whatever the FIFO still holds is surplus and is thrown
  // away.
  wait_until([&] { return is_over() || chip.signals(REQUEST); });
  chip.set(PORT_CONTROL, FLUSH_IN);
  wait_until([&] {
    if (is_fifo_empty(chip)) return true;
    chip.get(FIFO_DATA);
    return false;
  });
  // The event stays pending, so follow_next_phase sees it and stops as well.
  if (is_over()) return;
  chip.acknowledge(PHASE_EVENTS);  // the end of the data
  chip.set(START_DATA, 0x28);
  wait_until([&] { return chip.interrupted(0x1F00); });
  if (chip.interrupted(COMMAND_COMPLETED | DISCONNECTED))
    wait_until([&] { return chip.interrupted(BUS_FREE | RESELECTED); });
}

void follow_next_phase(FPT_Card& card) {
  const Chip& chip = card.chip;
  // With one of these pending there is no next phase to serve, and they are left unacknowledged.
  if (chip.interrupted(BUS_FREE | BUS_RESET | DISCONNECTED | COMMAND_COMPLETED)) return;
  chip.acknowledge(0x1F00);  // that of the phase which we look at now
  // This can lead back here through transfer; `surplus_parts` bounds that for a target that keeps
  // asking for data.
  FPT_phaseDecode(card);
}

void FPT_phaseDecode(FPT_Card& card) {
  card.chip.clear_fifo();
  const uint8_t signals = card.chip.get(SIGNALS);
  if (signals & BUSY) FPT_s_PhaseTbl[signals & PHASE](card);  // else the next interrupt says it
}

// The bus counter has run out, so all that it counted has moved. The counts are settled and the
// part closed before the bus shows what comes next: more of the command's data, surplus, or
// another phase.
void finish_transfer(FPT_Card& card) {
  const Chip& chip = card.chip;
  chip.acknowledge(COUNT_DONE);
  if (!card.current) return;
  Ccb& sccb = *card.current;
  FPT_SccbState& state = sccb.flashpoint;
  if (state.bus_state != SENDING_DATA && state.bus_state != RECEIVING_DATA) return;
  // Of 513 bytes 512 have gone, so `remaining` becomes 1. FPT_hostDataXferAbort then takes its
  // halfway branch, and locate_rest points at the last byte, with which the next load begins.
  const uint32_t rest = state.transfer_state & ODD_BYTE_HELD ? 1 : 0;
  state.transfer_state &= static_cast<uint8_t>(~ODD_BYTE_HELD);
  state.accumulated += state.remaining - rest;
  state.remaining = rest;
  // The list covered the held byte too, so it may already be in the FIFO; the next load fetches it
  // again.
  if (rest > 0) {
    chip.set(FIFO_OUT, 0);
    chip.set(FIFO_STATUS, 0);
  }
  check_parity(chip, sccb);
  FPT_hostDataXferAbort(card, sccb);
  wait_until([&] { return !chip.signals(ACKNOWLEDGE); });
  const auto has_bytes = [&] { return (chip.get(FIFO_PENDING) & 0x1F) != 0; };
  bool is_over = false;
  poll_until(12'290, [&] {
    is_over = chip.interrupted(BUS_FREE | BUS_RESET);
    return is_over || is_fifo_empty(chip) || has_bytes() || chip.signals(REQUEST);
  });
  if (is_over) return;
  const uint8_t signals = chip.get(SIGNALS);
  // Phases 0 and 1 are the data phases. BUSY without REQUEST there means that the target may yet
  // ask for more.
  const bool wants_data = (signals & (BUSY | REQUEST)) == BUSY && (signals & PHASE) <= 1;
  if (is_fifo_empty(chip) && !has_bytes() && !wants_data) {
    chip.set(PORT_CONTROL, 0);
    return;
  }
  chip.set(PORT_CONTROL, 0x80);
  // ALL_DATA is off while the list has further parts or the held byte is still to go. Otherwise
  // all that the target still moves is surplus.
  if (!(state.transfer_state & ALL_DATA)) return transfer(card, state.transfer_state & INWARD);
  FPT_sxfrp(card);
  follow_next_phase(card);
}

}  // namespace buslogic
