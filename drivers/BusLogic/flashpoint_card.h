// What the files of the FlashPoint manager share: the chip's ports, and what is known of the cards
// and their targets.
#pragma once

#include "drivers/BusLogic/buslogic.h"
#include "drivers/kern/io.h"
#include "drivers/kern/time.h"

namespace buslogic {

// Ports, from the card's first one.
constexpr uint32_t IDENTITY = 0x00, SEMAPHORE = 0x0C, SYSTEM_CONTROL = 0x0F, INTERRUPT_MASK = 0x17,
                   HOST_COUNT = 0x18, HOST_CONTROL = 0x1B, HOST_ADDRESS = 0x1C, EEPROM = 0x22,
                   LOW_TERMINATION = 0x26, LIST_SIZE = 0x28, PAGE_CONTROL = 0x29, PCI_STATUS = 0x2D,
                   REVISION = 0x33, STACK_DATA = 0x34, STACK_ADDRESS = 0x35, MASTER_STATUS = 0x36,
                   HOST_STATUS = 0x37, FIFO_COUNT = 0x38, ENABLES = 0x40, INTERRUPTS = 0x42,
                   SIGNALS = 0x44, SCSI_CONTROL = 0x45, PORT_CONTROL = 0x46, FIFO_CONTROL = 0x47,
                   SCSI_COUNT = 0x48, FIFO_DATA = 0x4C, BUS_MODE = 0x4E, OWN_ID_LOW = 0x50,
                   OWN_ID_HIGH = 0x51, ARBITRATION_ID = 0x52, SELECTION_ID = 0x53,
                   SYNCHRONOUS = 0x54, START_DATA = 0x64, START_MESSAGE = 0x65, START = 0x67,
                   TARGET_STATUS = 0x68, LAST_MESSAGE = 0x69, TARGET_ID = 0x6B, TIMER = 0x6C,
                   CLOCK = 0x6D, FIFO_OUT = 0x6E, FIFO_IN = 0x6F, FIFO_PENDING = 0x70,
                   FIFO_STATUS = 0x71, PARITY_CONTROL = 0x72, SENSE_CONTROL = 0x73,
                   SCSI_DATA = 0x74, SCSI_DATA_HIGH = 0x75, SEQUENCER = 0x80;

constexpr uint8_t CLOCK_RUNNING = 0x13;
constexpr uint8_t NORMAL_TIMER = 0xB1, QUARTER_SECOND = 0x99;  // TIMER
// PAGE_CONTROL.
constexpr uint8_t LIST_TRANSFER = 0x01, SEQUENCER_ACCESS = 0x02, INTERRUPTS_HELD = 0x08,
                  NARROW_CARD = 0x10;
// INTERRUPTS.
constexpr uint16_t TIMED_OUT = 0x0001, RESELECTED = 0x0002, SCAM_SELECTED = 0x0004,
                   PARITY_ERROR = 0x0020, BUS_RESET = 0x0080, DISCONNECTED = 0x0100,
                   PHASE_CHANGED = 0x0200, SELECTION_DUE = 0x0400, COMMAND_COMPLETED = 0x0800,
                   SEQUENCER_STOPPED = 0x1000, REQUEST_SEEN = 0x2000, COUNT_DONE = 0x4000,
                   BUS_FREE = 0x8000;
// What a target has caused that may be gone by now. A later one must not be taken for it.
constexpr uint16_t PHASE_EVENTS = PHASE_CHANGED | SEQUENCER_STOPPED | COUNT_DONE;
// SIGNALS.
constexpr uint8_t PHASE = 0x07, NEUTRAL_PHASE = 0x02, MESSAGE_OUT_PHASE = 0x06,
                  MESSAGE_IN_PHASE = 0x07, ATTENTION = 0x08, ACKNOWLEDGE = 0x10, REQUEST = 0x20,
                  BUSY = 0x40, SELECT = 0x80;

// SCSI messages.
enum Message : uint8_t {
  EXTENDED = 0x01,
  SAVE_DATA_POINTER = 0x02,
  RESTORE_POINTERS = 0x03,
  DISCONNECT = 0x04,
  ABORT = 0x06,
  MESSAGE_REJECT = 0x07,
  NO_OPERATION = 0x08,
  MESSAGE_PARITY_ERROR = 0x09,
  BUS_DEVICE_RESET = 0x0C,
  ABORT_TAG = 0x0D,
  IGNORE_WIDE_RESIDUE = 0x23
};

/// Waits for a state of the card, but not for one that has stopped.
template <typename Condition>
bool wait_until(Condition condition) {
  constexpr uint32_t LONGEST = kern::TICKS_PER_SECOND / 2;
  for (const uint32_t start = kern::ticks(); !condition();) {
    if (kern::ticks() - start > LONGEST) return false;
  }
  return true;
}
template <typename Condition>
bool poll_until(int most, Condition condition) {
  while (!condition()) {
    if (most-- == 0) return false;
  }
  return true;
}

struct Chip {
  uint32_t base;
  uint16_t enables;  ///< the interrupts that are wanted

  uint8_t get(uint32_t port) const { return kern::in8(base + port); }
  uint16_t get16(uint32_t port) const { return kern::in16(base + port); }
  uint32_t get32(uint32_t port) const { return kern::in32(base + port); }
  void set(uint32_t port, uint8_t value) const { kern::out8(value, base + port); }
  void set16(uint32_t port, uint16_t value) const { kern::out16(value, base + port); }
  void set32(uint32_t port, uint32_t value) const { kern::out32(value, base + port); }
  void raise(uint32_t port, uint8_t bits) const { set(port, get(port) | bits); }
  void lower(uint32_t port, uint8_t bits) const {
    set(port, get(port) & static_cast<uint8_t>(~bits));
  }

  bool is_narrow() const { return get(PAGE_CONTROL) & NARROW_CARD; }
  bool interrupted(uint16_t bits) const { return get16(INTERRUPTS) & bits; }
  void acknowledge(uint16_t bits) const { set16(INTERRUPTS, bits); }
  bool signals(uint8_t bits) const { return get(SIGNALS) & bits; }
  void clear_fifo() const {
    set(FIFO_CONTROL, 0x02);
    set(FIFO_CONTROL, 0);
  }
  void switch_interrupts_off() const { set16(ENABLES, 0); }
  void power_up() const {
    set(CLOCK, CLOCK_RUNNING);
    set(SYSTEM_CONTROL, 0);
  }
  /// A word of the sequencer's program, with SEQUENCER_ACCESS.
  void program(uint32_t place, uint16_t word) const { set16(place, word); }
};

/// Holds a bit of PAGE_CONTROL for a block.
class PageBit {
 public:
  PageBit(const Chip& chip, uint8_t bit)
      : chip_(chip), bit_(bit), was_set_(chip.get(PAGE_CONTROL) & bit) {
    if (!was_set_) chip.raise(PAGE_CONTROL, bit);
  }
  ~PageBit() {
    if (!was_set_) chip_.lower(PAGE_CONTROL, bit_);
  }
  PageBit(const PageBit&) = delete;
  PageBit& operator=(const PageBit&) = delete;

 private:
  const Chip chip_;
  const uint8_t bit_;
  const bool was_set_;
};

// Sequencer words; SEND_COMMAND and SEND_MESSAGE carry a byte, JUMP the number of a word.
constexpr uint16_t JUMP = 0x2000, END_OF_PROGRAM = 0x2010, LAST_MESSAGE_FOLLOWS = 0x6800,
                   SEND_COMMAND = 0x8400, SEND_MESSAGE = 0x8600;

// Configuration bytes.
constexpr uint8_t HAS_PARITY = 0x01, RESETS_BUS = 0x02, TERMINATES_LOW = 0x04,
                  TERMINATES_HIGH = 0x08, TRANSLATES = 0x10;  // system
constexpr uint8_t RENEGOTIATION = 0x04, LUN_QUEUES = 0x08;    // SCSI
constexpr uint8_t SCAM_ON = 0x04, SCAM_LEVEL_2_ON = 0x08;     // SCAM

/// How the BIOS has set up a card.
struct FPT_NvRamInfo {
  uint32_t base;
  uint8_t model, system, scsi, scam, scsi_id;
  uint8_t synchronous[MAX_TARGETS / 2];
  uint32_t scam_table[MAX_TARGETS];
};

constexpr int MAX_LUNS = 32, MAX_SLOTS = 255;  // slot 0 isn't used

struct FPT_TargetInfo {
  Ccb *first, *last;  ///< those that wait for their selection
  bool contingent_allegiance;
  uint8_t tagged_count;     ///< disconnected commands with tags
  uint8_t status;           ///< of TargetStatus
  uint8_t eeprom;           ///< RATE and WIDE
  uint8_t slots[MAX_LUNS];  ///< of the untagged command of each LUN
  bool busy[MAX_LUNS];
};
enum TargetStatus : uint8_t {
  DISCONNECTS = 0x01,
  TAG_STATE = 0x0C,
  TAGS_USED = 0x04,
  TAGS_REJECTED = 0x08,
  WIDE_STATE = 0x30,
  WIDE_ACTIVE = 0x10,  ///< or just asked for
  WIDE_SETTLED = 0x20,
  RATE_STATE = 0xC0,
  RATE_ASKED = 0x40,
  RATE_SETTLED = 0xC0
};
constexpr uint8_t RATE = 0x03, WIDE = 0x80;  // EEPROM values
constexpr uint8_t NARROW_TRANSFERS = 0x10;   // in a synchronous register
/// The shortest transfer period for each RATE, in units of 4 ns.
constexpr uint8_t PERIODS[] = {0, 50, 25, 12};

struct FPT_Card {
  Chip chip;  ///< base 0: the entry is free
  Ccb* current;
  FPT_CardInfo* info;
  FPT_NvRamInfo* nvram;  ///< null: the EEPROM has the settings
  uint16_t commands;     ///< accepted and not completed
  uint8_t next_slot;
  uint8_t scan_target;
  uint8_t flags;  ///< of CardFlag
  uint8_t own_id;
  Ccb* slots[MAX_SLOTS];  ///< commands that were sent, by their tags
  FPT_TargetInfo targets[MAX_TARGETS];
};
enum CardFlag : uint8_t {
  TAGS_STARTED = 0x01,
  QUEUES_PER_LUN = 0x02,
  RENEGOTIATES = 0x04,  ///< after each CHECK CONDITION
  REPORTS_UNDERRUNS = 0x08,
  SAVES_POWER = 0x10,
  HOST_ACTIVE = 0x20,  ///< between memory and the card
  SELECTS_NEXT = 0x40,
  EEPROM_CHANGED = 0x80
};

// FPT_SccbState.
enum BusState : uint8_t {
  IDLE,
  SELECTING,
  SELECTING_WITH_RATE = 3,
  SELECTING_WITH_WIDTH,
  SELECTING_WITH_TAG,
  COMMAND_PHASE,
  SENDING_DATA,
  RECEIVING_DATA,
  PARKED,
  ABORTING = 11
};
enum TransferState : uint8_t {
  INWARD = 0x01,
  ALL_DATA = 0x02,
  HAS_LIST = 0x04,
  SENSING = 0x08,
  ODD_BYTE_HELD = 0x10,
  NOTHING_MOVED = 0x80  ///< since the target saved its pointer
};
constexpr uint8_t SCCB_SUCCESS = 1, SCCB_ERROR = 4;

// Adapter statuses.
constexpr uint8_t UNDERRUN = 0x0C, SELECTION_TIME_OUT = 0x11, OVERRUN = 0x12, PHASE_FAILURE = 0x14,
                  TARGET_WAS_RESET = 0x25, MANAGER_ERROR = 0x27, MASTER_ERROR = 0x30,
                  DATA_PARITY_ERROR = 0x34;

inline FPT_TargetInfo& target_of(FPT_Card& card, const Ccb& sccb) {
  return card.targets[sccb.head.target];
}
inline uint8_t tag_state(const FPT_TargetInfo& target) { return target.status & TAG_STATE; }
inline void set_state(FPT_TargetInfo& target, uint8_t mask, uint8_t state) {
  target.status = static_cast<uint8_t>((target.status & ~mask) | state);
}
inline bool is_tagged(const Ccb& sccb) { return sccb.head.control & TAG_ENABLE; }
/// The first error stays.
inline void note_error(Ccb& sccb, uint8_t adapter_status) {
  if (sccb.head.adapter_status == 0) sccb.head.adapter_status = adapter_status;
}
/// Whether its transfers are 16 bits wide.
inline bool is_wide(const FPT_TargetInfo& target) {
  return (target.status & WIDE_STATE) == (WIDE_ACTIVE | WIDE_SETTLED);
}
/// The index for `busy` and `slots`.
inline int lun_index(const FPT_Card& card, const Ccb& sccb) {
  const FPT_TargetInfo& target = card.targets[sccb.head.target];
  return (card.flags & QUEUES_PER_LUN) && tag_state(target) != TAGS_USED ? sccb.head.lun : 0;
}

// flashpoint.cpp

bool is_there(const Chip& chip);
extern FPT_Card FPT_BL_Card[8];  ///< a handle is an index

void FPT_Wait(const Chip& chip, uint8_t timer);
void FPT_Wait1Second(const Chip& chip);
void FPT_XbowInit(Chip& chip, uint8_t scam_configuration);
void FPT_SccbMgrTableInitTarget(FPT_Card& card, int target);
/// The same, but what waits in its queue stays.
void forget_outstanding(FPT_Card& card, int target);
void set_own_id(FPT_Card& card, uint8_t id);
uint8_t system_configuration(const FPT_Card& card);
uint8_t scam_configuration(const FPT_Card& card);

// flashpoint_eeprom.cpp

uint16_t FPT_utilEERead(const Chip& chip, uint16_t word);
/// Between `FPT_utilEEWriteOnOff` with true and false.
void FPT_utilEEWrite(const Chip& chip, uint16_t value, uint16_t word);
void FPT_utilEEWriteOnOff(const Chip& chip, bool on);
/// What word 0 must be.
uint16_t eeprom_sum(const Chip& chip);
/// Writes the factory's settings when there are no valid ones.
void check_eeprom(const Chip& chip);
uint8_t FPT_RdStack(const Chip& chip, uint8_t index);
void FPT_WrStack(const Chip& chip, uint8_t index, uint8_t value);

// flashpoint_queue.cpp

void FPT_queueAddSccb(FPT_Card& card, Ccb& sccb);
/// Puts the current SCCB back, in front of the others.
void FPT_queueSelectFail(FPT_Card& card);
/// Selects the target of the current SCCB, or of the next one.
void select_next(FPT_Card& card);
void FPT_queueDisconnect(FPT_Card& card, Ccb& sccb);
void FPT_queueCmdComplete(FPT_Card& card, Ccb& sccb);
/// Ends all disconnected commands of a target.
void FPT_queueFlushSccb(FPT_Card& card, int target, uint8_t adapter_status);
void release_slot(FPT_Card& card, Ccb& sccb);

/// Selects the target of the current SCCB.
void FPT_ssel(FPT_Card& card);
/// Writes a request for a transfer rate, if the target is to have one; with `message_only` it is
/// sent at once, to a connected target.
bool FPT_sisyncn(FPT_Card& card, bool message_only);
void FPT_sssyncv(FPT_Card& card, int target, uint8_t value);
/// Width and rate are to be settled anew.
void forget_negotiation(FPT_Card& card, int target);
void refuse_rate(FPT_TargetInfo& target);
void refuse_width(FPT_TargetInfo& target);
/// The current SCCB's, for a sequencer that sends it in the next command phase.
void program_cdb(const Chip& chip, const Ccb& sccb);

// flashpoint_phases.cpp

/// Does what the target's present phase asks for.
void FPT_phaseDecode(FPT_Card& card);
/// The bytes that were to move have moved.
void finish_transfer(FPT_Card& card);
/// The target has ended a transfer early: notes how far it has come.
void FPT_phaseChkFifo(FPT_Card& card);
/// Stops the way between memory and the card.
void FPT_hostDataXferAbort(FPT_Card& card, Ccb& sccb);
/// Ends a data phase without data.
void FPT_sxfrp(FPT_Card& card);
/// Does what the target wants after that, if it is still there.
void follow_next_phase(FPT_Card& card);

// flashpoint_messages.cpp

void FPT_phaseMsgOut(FPT_Card& card);
void FPT_phaseMsgIn(FPT_Card& card);
/// Answers a byte from the target, or 0 when it could not be had; `sccb` may be null.
uint8_t FPT_sfm(const Chip& chip, Ccb* sccb);
void FPT_SendMsg(const Chip& chip, uint8_t message);
/// Lets the target go on after a byte; with attention it will ask for a message.
void accept(const Chip& chip, bool attention = false);

// flashpoint_interrupt.cpp

/// Resets the bus. False when the card doesn't do so.
bool FPT_sresb(FPT_Card& card);

// flashpoint_scam.cpp

/// Gives IDs to the devices that want one.
void FPT_scini(FPT_Card& card);
void answer_scam_selection(FPT_Card& card);

}  // namespace buslogic
