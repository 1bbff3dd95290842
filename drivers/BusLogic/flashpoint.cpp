// FlashPoint cards: finding one, its settings, its reset.

#include "drivers/BusLogic/flashpoint.h"

#include <iterator>

#include "drivers/BusLogic/flashpoint_card.h"

namespace buslogic {

// Finds FlashPoint cards, reads their settings and makes them ready for commands. FPT_ProbeCard
// fills an FPT_CardInfo from the settings the BIOS left in the chip, or else from the EEPROM, but
// takes no entry of this table. FPT_ResetCard then claims an entry by storing the base, rebuilds
// its tables, sets up the chip and returns the index as the handle. FPT_ReleaseCard stores the
// settings back in the chip and frees the entry. The saved BIOS settings live in a second table,
// which is searched by base.
FPT_Card FPT_BL_Card[8];

namespace {

constexpr uint16_t FIRMWARE_REVISION = 3110;
// Leaves SCAM_SELECTED out; FPT_XbowInit adds it when SCAM level 2 is on.
constexpr uint16_t DEFAULT_ENABLES = 0xDFC3;
constexpr uint8_t WANTED_INTERRUPTS = 0x05;
constexpr uint8_t BUS_RESET_ASSERTED = 0x02;  // SCSI_CONTROL

constexpr uint16_t PROGRAM[] = {
    0x86C0, 0x8620, 0x6800, 0x8600, 0x8400, 0x8400, 0x8400, 0x8400, 0x8400, 0x8400, 0x8400,
    0x8400, 0x8400, 0x8400, 0x8400, 0x8400, 0x4812, 0x2C13, 0x8802, 0x4912, 0x571D, 0x0C02,
    0x2219, 0x4401, 0x571D, 0x0C04, 0x2224, 0x4407, 0x8801, 0x5524, 0x4400, 0x5725, 0x0C00,
    0x2225, 0x4407, 0x8808, 0x8810, 0x8810, 0x8804, 0x8810, 0x1307, 0x2100, 0x8810};

FPT_NvRamInfo FPT_nvRamInfo[4];
unsigned nvram_count = 0;

// Null means that the card's settings come from the EEPROM; the helpers below take that null as
// their sign to read it.
FPT_NvRamInfo* find_nvram(uint32_t base) {
  for (unsigned i = 0; i < nvram_count; ++i) {
    if (FPT_nvRamInfo[i].base == base) return &FPT_nvRamInfo[i];
  }
  return nullptr;
}

/// Whether it still has the BIOS's settings.
bool is_initialized(const Chip& chip) {
  const uint8_t timer = chip.get(TIMER);
  // All three signs must hold: the stored SCSI ID equals the chip's arbitration ID, the clock
  // runs, and the timer has one of the two values used here. Otherwise the stored settings are not
  // relied on.
  return FPT_RdStack(chip, 4) == (chip.get(ARBITRATION_ID) & 0x0F) &&
         (chip.get(CLOCK) & CLOCK_RUNNING) == CLOCK_RUNNING &&
         (timer == QUARTER_SECOND || timer == NORMAL_TIMER);
}

// The stack indexes and port offsets must match write_nvram, which puts the same values back on
// release.
void read_nvram(const Chip& chip, FPT_NvRamInfo& nvram) {
  nvram.base = chip.base;
  nvram.model = FPT_RdStack(chip, 0);
  nvram.system = FPT_RdStack(chip, 1);
  nvram.scsi = FPT_RdStack(chip, 2);
  nvram.scam = FPT_RdStack(chip, 3);
  nvram.scsi_id = FPT_RdStack(chip, 4);
  for (uint8_t i = 0; i < std::size(nvram.synchronous); ++i)
    nvram.synchronous[i] = FPT_RdStack(chip, 5 + i);
  for (uint32_t i = 0; i < std::size(nvram.scam_table); ++i)
    nvram.scam_table[i] = chip.get32(0xC0 + 4 * i);
}

void write_nvram(const Chip& chip, const FPT_NvRamInfo& nvram) {
  FPT_WrStack(chip, 0, nvram.model);
  FPT_WrStack(chip, 1, nvram.system);
  FPT_WrStack(chip, 2, nvram.scsi);
  FPT_WrStack(chip, 3, nvram.scam);
  FPT_WrStack(chip, 4, nvram.scsi_id);
  for (uint8_t i = 0; i < std::size(nvram.synchronous); ++i)
    FPT_WrStack(chip, 5 + i, nvram.synchronous[i]);
  for (uint32_t i = 0; i < std::size(nvram.scam_table); ++i)
    chip.set32(0xC0 + 4 * i, nvram.scam_table[i]);
}

/// The settings of two targets: a byte for each, the even one's low.
uint16_t synchronous_word(const Chip& chip, const FPT_NvRamInfo* nvram, int pair) {
  // One EEPROM word serves two targets, so targets 6 and 7, pair 3, are in word 22.
  if (!nvram) return FPT_utilEERead(chip, static_cast<uint16_t>(19 + pair));
  const unsigned byte = nvram->synchronous[pair];
  // Spreads four 2-bit fields to where the EEPROM word has them. For example 0xB7 becomes 0x8343:
  // the even target gets 0x43, rate 3 with disconnection, and the odd one 0x83, rate 3 and wide.
  return static_cast<uint16_t>((byte & 0x03) | (byte << 4 & 0xC0) | (byte << 4 & 0x300) |
                               byte >> 6 << 14);
}

uint8_t system_of(const Chip& chip, const FPT_NvRamInfo* nvram) {
  return nvram ? nvram->system : static_cast<uint8_t>(FPT_utilEERead(chip, 8));
}
uint8_t scam_of(const Chip& chip, const FPT_NvRamInfo* nvram) {
  return nvram ? nvram->scam : static_cast<uint8_t>(FPT_utilEERead(chip, 10));
}

void read_targets(FPT_CardInfo& info, const Chip& chip, const FPT_NvRamInfo* nvram) {
  info.synchronous_permitted = info.fast_permitted = info.ultra_permitted = 0;
  info.disconnect_permitted = info.wide_permitted = 0;
  constexpr uint8_t MAY_DISCONNECT = 0x40;
  for (int target = 0; target < MAX_TARGETS; ++target) {
    // An odd target's settings are in the high byte, so the word is shifted right by 8 for it.
    const unsigned settings = synchronous_word(chip, nvram, target / 2) >> 8 * (target % 2);
    const unsigned rate = settings & RATE;
    const auto bit = static_cast<uint16_t>(1 << target);
    // The rates build on each other: rate 2 sets the synchronous and the fast bit, rate 3 all
    // three.
    if (rate >= 1) info.synchronous_permitted |= bit;
    if (rate >= 2) info.fast_permitted |= bit;
    if (rate == 3) info.ultra_permitted |= bit;
    if (settings & MAY_DISCONNECT) info.disconnect_permitted |= bit;
    if (settings & WIDE) info.wide_permitted |= bit;
  }
}

void read_model(FPT_CardInfo& info, const Chip& chip, const FPT_NvRamInfo* nvram) {
  if (nvram) {
    constexpr char MODELS[][3] = {"", "30", "32", "50", "52"};
    const unsigned number = nvram->model & 0x0F;
    // A number outside the table falls back to the empty entry, which leaves the model as just
    // "9"; number 3 gives "950".
    const char* const digits = MODELS[number < std::size(MODELS) ? number : 0];
    info.model[0] = '9';
    info.model[1] = digits[0];
    info.model[2] = digits[0] ? digits[1] : '\0';
    return;
  }
  // The first character is the high byte of word 2; the other two are the low and then the high
  // byte of word 3.
  const uint16_t last = FPT_utilEERead(chip, 3);
  info.model[0] = static_cast<char>(FPT_utilEERead(chip, 2) >> 8);
  info.model[1] = static_cast<char>(last);
  info.model[2] = static_cast<char>(last >> 8);
}

/// Whether cables end at the card's connectors.
void sense_termination(FPT_CardInfo& info, const Chip& chip) {
  constexpr uint8_t SENSE_INPUT = 0x80, SENSE_ENABLE = 0x08, STROBE = 0x10;
  const auto senses = [&] { return (chip.get(EEPROM) & SENSE_INPUT) != 0; };
  bool low = false, high = false;
  // The way of sensing depends on the model's digits, so read_model must have run before.
  if (info.model[1] == '3') {
    low = senses();
  } else {
    const uint8_t control = chip.get(SENSE_CONTROL), port = chip.get(EEPROM);
    // These models show both halves on one input, with the strobe choosing: low gives the low
    // half, high the high one.
    if (info.model[2] == '0') {
      chip.lower(SENSE_CONTROL, STROBE);
      low = senses();
      chip.raise(SENSE_CONTROL, STROBE);
      high = senses();
    } else {
      chip.raise(EEPROM, SENSE_ENABLE);
      chip.raise(SENSE_CONTROL, STROBE);
      // Other models shift the answers out bit by bit. The first two are the low and the high
      // half; the remaining clocks just complete the eight.
      for (int bit = 0; bit < 8; ++bit) {
        if (bit == 0) low = senses();
        if (bit == 1) high = senses();
        chip.lower(SENSE_CONTROL, STROBE);
        chip.raise(SENSE_CONTROL, STROBE);
      }
      chip.set(EEPROM, port);
    }
    // Both ports were changed for sensing, so their earlier values are put back.
    chip.set(SENSE_CONTROL, control);
  }
  if (low) info.flags |= FPT_LOW_TERMINATED;
  if (high) info.flags |= FPT_HIGH_TERMINATED;
}

void read_translation(FPT_CardInfo& info, const Chip& chip) {
  // The page bit is held until the function returns, which covers the read of 0xE4 too.
  const PageBit access(chip, SEQUENCER_ACCESS);
  for (uint32_t i = 0; i < std::size(info.translation); ++i)
    info.translation[i] = chip.get(0xE0 + i);
  info.relative_number = static_cast<uint8_t>(chip.get(0xE4) - 1);
}

void set_bit(const Chip& chip, uint32_t port, uint8_t bit, bool on) {
  on ? chip.raise(port, bit) : chip.lower(port, bit);
}
constexpr uint8_t LOW_BIT = 0x01, HIGH_BIT = 0x40;  // of LOW_TERMINATION and EEPROM

/// The one that has this base, or a free one. Null when there is none.
FPT_Card* find_card(uint32_t base) {
  // The whole table is searched before a free entry is offered, because the card's own entry may
  // come after a gap.
  FPT_Card* free = nullptr;
  for (FPT_Card& card : FPT_BL_Card) {
    if (card.chip.base == base) return &card;
    if (card.chip.base == 0 && !free) free = &card;
  }
  return free;
}

void FPT_SccbMgrTableInitCard(FPT_Card& card) {
  for (int target = 0; target < MAX_TARGETS; ++target) {
    card.targets[target].status = card.targets[target].eeprom = 0;
    // Must come before the slots are cleared, since it releases the commands that are still in
    // them.
    FPT_SccbMgrTableInitTarget(card, target);
  }
  for (Ccb*& slot : card.slots) slot = nullptr;
  card.current = nullptr;
  card.scan_target = card.flags = 0;
  card.commands = 0;
  // Slot 0 is not used, so numbering starts at 1.
  card.next_slot = 1;
}

void set_up_chip(FPT_Card& card) {
  Chip& chip = card.chip;
  chip.set(SYSTEM_CONTROL, 0x02);
  chip.set(SYSTEM_CONTROL, 0);
  chip.set(0x13, 0x06);
  chip.set(LOW_TERMINATION, 0x61);
  chip.set(EEPROM, 0x40);
  chip.get(HOST_STATUS);
  chip.set(INTERRUPT_MASK, WANTED_INTERRUPTS);
  chip.lower(PAGE_CONTROL, LIST_TRANSFER);
  // Also sets chip.enables. It needs card.nvram in place, because the SCAM setting is read through
  // it.
  FPT_XbowInit(chip, scam_configuration(card));
  const PageBit access(chip, SEQUENCER_ACCESS);
  // The program is writable while access exists; each word takes two ports, so word 3 goes to
  // SEQUENCER + 6.
  for (uint32_t i = 0; i < std::size(PROGRAM); ++i) chip.program(SEQUENCER + 2 * i, PROGRAM[i]);
}

void set_flags(FPT_Card& card) {
  const uint16_t configuration = card.nvram ? 0 : FPT_utilEERead(card.chip, 8);
  const auto scsi = card.nvram ? card.nvram->scsi : static_cast<uint8_t>(configuration >> 8);
  const bool saves_power = card.nvram ? card.nvram->system & 0x10 : configuration & 0x1000;
  // Assigned rather than added, so flags from before the reset are dropped here.
  card.flags = REPORTS_UNDERRUNS;
  if (saves_power) card.flags |= SAVES_POWER;
  if (scsi & RENEGOTIATION) card.flags |= RENEGOTIATES;
  if (scsi & LUN_QUEUES) card.flags |= QUEUES_PER_LUN;
}

void set_targets(FPT_Card& card) {
  const FPT_CardInfo& info = *card.info;
  for (int i = 0; i < MAX_TARGETS; ++i) {
    FPT_TargetInfo& target = card.targets[i];
    const auto settings =
        static_cast<uint8_t>(synchronous_word(card.chip, card.nvram, i / 2) >> 8 * (i % 2));
    // The permissions come from the card's info, not straight from the stored settings, so a
    // change made to them between probe and reset takes effect here.
    const auto is_permitted = [&](uint16_t targets) { return (targets >> i & 1) != 0; };
    target.status = is_permitted(info.disconnect_permitted) ? DISCONNECTS : 0;
    target.eeprom = settings & RATE;
    // The rate stored just above is from the settings; a target without permission is refused it
    // afterwards.
    if (!is_permitted(info.synchronous_permitted)) refuse_rate(target);
    if (is_permitted(info.wide_permitted)) {
      target.eeprom |= WIDE;
    } else {
      refuse_width(target);
    }
  }
}

}  // namespace

bool is_there(const Chip& chip) {
  // The vendor 0x104B and the device 0x8130 with their low bytes first.
  constexpr uint8_t IDENTITY_BYTES[] = {0x4B, 0x10, 0x30, 0x81};
  for (uint32_t i = 0; i < std::size(IDENTITY_BYTES); ++i) {
    if (chip.get(IDENTITY + i) != IDENTITY_BYTES[i]) return false;
  }
  return true;
}

// Lets the chip's own timer run and polls for its end. A SCAM selection or a bus reset ends the
// wait early, and wait_until gives up after half a second if nothing happens. The caller isn't
// told which it was and must look at the chip itself.
void FPT_Wait(const Chip& chip, uint8_t timer) {
  const uint8_t old_timer = chip.get(TIMER), old_clock = chip.get(CLOCK);
  chip.set(CLOCK, CLOCK_RUNNING);
  chip.set(TIMER, timer);
  // An old time-out would end the wait at once, so it is cleared before the timer starts.
  chip.acknowledge(TIMED_OUT);
  // While the time-out is polled for, it must not raise an interrupt; the wanted ones are restored
  // below.
  chip.set16(ENABLES, chip.enables & static_cast<uint16_t>(~TIMED_OUT));
  chip.raise(PORT_CONTROL, 0x01);
  wait_until([&] {
    kern::delay_microseconds(100);
    return chip.interrupted(TIMED_OUT | SCAM_SELECTED) ||
           (chip.get(SCSI_CONTROL) & BUS_RESET_ASSERTED);
  });
  chip.lower(PORT_CONTROL, 0x01);
  chip.acknowledge(TIMED_OUT);
  chip.set16(ENABLES, chip.enables);
  chip.set(CLOCK, old_clock);
  chip.set(TIMER, old_timer);
}

void FPT_Wait1Second(const Chip& chip) {
  for (int i = 0; i < 4; ++i) {
    FPT_Wait(chip, QUARTER_SECOND);
    // FPT_Wait returns early for these two but doesn't acknowledge the selection, so it can still
    // be seen here and by the caller.
    if ((chip.get(SCSI_CONTROL) & BUS_RESET_ASSERTED) || chip.interrupted(SCAM_SELECTED)) return;
  }
}

// Brings the SCSI side to a known state, with interrupts held back by PAGE_CONTROL until its old
// value is restored at the end.
void FPT_XbowInit(Chip& chip, uint8_t scam_configuration) {
  const uint8_t page = chip.get(PAGE_CONTROL);
  chip.set(PAGE_CONTROL, page | INTERRUPTS_HELD);
  chip.set(FIFO_CONTROL, 0);
  chip.set(PARITY_CONTROL, 0x01);
  chip.set(FIFO_CONTROL, 0x0F);
  chip.set(FIFO_CONTROL, 0x40);
  chip.set(CLOCK, CLOCK_RUNNING);
  chip.set(SIGNALS, 0);
  chip.set(SCSI_CONTROL, 0x01);
  // Drops whatever events are pending before interrupts are enabled below.
  chip.acknowledge(0xFFFF);
  // Level 2 counts only if SCAM itself is on: 0x0C gives enables of 0xDFC7, while 0x08 alone
  // leaves 0xDFC3.
  const bool level_2 = (scam_configuration & SCAM_ON) && (scam_configuration & SCAM_LEVEL_2_ON);
  chip.enables = level_2 ? DEFAULT_ENABLES | SCAM_SELECTED : DEFAULT_ENABLES;
  chip.set16(ENABLES, chip.enables);
  chip.set(TIMER, NORMAL_TIMER);
  if (page & NARROW_CARD) chip.set(BUS_MODE, 0x08);
  chip.set(PAGE_CONTROL, page);
}

void forget_outstanding(FPT_Card& card, int index) {
  FPT_TargetInfo& target = card.targets[index];
  target.contingent_allegiance = false;
  target.tagged_count = 0;
  for (int lun = 0; lun < MAX_LUNS; ++lun) {
    target.busy[lun] = false;
    target.slots[lun] = 0;
  }
  // Commands already sent to the target lose their slots; those still waiting in its queue are
  // untouched.
  for (Ccb* sccb : card.slots) {
    if (sccb && sccb->head.target == index) release_slot(card, *sccb);
  }
}

void FPT_SccbMgrTableInitTarget(FPT_Card& card, int index) {
  forget_outstanding(card, index);
  // The queue's ends are cleared without a walk through it, so commands that wait there are
  // neither completed nor freed.
  card.targets[index].first = card.targets[index].last = nullptr;
}

void set_own_id(FPT_Card& card, uint8_t id) {
  // Needs card.info, which FPT_ResetCard sets earlier.
  card.own_id = card.info->scsi_id = id;
  card.chip.set(OWN_ID_LOW, id < 8 ? static_cast<uint8_t>(1 << id) : 0);
  card.chip.set(OWN_ID_HIGH, 0);
  card.chip.set(ARBITRATION_ID, id);
}

uint8_t system_configuration(const FPT_Card& card) { return system_of(card.chip, card.nvram); }
uint8_t scam_configuration(const FPT_Card& card) { return scam_of(card.chip, card.nvram); }

// Needs info.base. The entry found is not claimed, so the table still shows it as free until
// FPT_ResetCard. Every refusal leaves info.present false.
bool FPT_ProbeCard(FPT_CardInfo& info) {
  Chip chip = {info.base, DEFAULT_ENABLES};
  info.present = false;
  if (!is_there(chip)) return false;
  if (chip.get(REVISION) != 0x0F && (chip.get(0x06) & 0x0F) != 0) return false;

  // For a chip that has identified itself but can't be used: its interrupts go off first.
  const auto refuse = [&] {
    chip.switch_interrupts_off();
    return false;
  };
  if (!find_card(info.base)) return refuse();
  const FPT_NvRamInfo* nvram = nullptr;
  // A zero here means that no settings are stored in the chip, and the EEPROM is used as it is.
  // FPT_ReleaseCard writes that zero for cards without saved settings.
  if (FPT_RdStack(chip, 0) != 0) {
    if (is_initialized(chip)) {
      if (nvram_count == std::size(FPT_nvRamInfo)) return refuse();
      read_nvram(chip, FPT_nvRamInfo[nvram_count]);
      // The entry is counted only after it has been filled, and it stays for as long as the driver
      // runs.
      nvram = &FPT_nvRamInfo[nvram_count++];
    } else {
      // Stored settings that don't fit the chip's state are dropped; the chip is set up anew and
      // the EEPROM checked before it is read.
      chip.set(SEMAPHORE, 0);
      FPT_XbowInit(chip, 0);
      check_eeprom(chip);
    }
  }
  chip.power_up();

  info.scsi_id = nvram ? nvram->scsi_id : static_cast<uint8_t>(FPT_utilEERead(chip, 12));
  info.lun = 0;
  info.firmware_revision = FIRMWARE_REVISION;
  read_targets(info, chip, nvram);
  const uint8_t system = system_of(chip, nvram), scam = scam_of(chip, nvram);
  // Starts from zero, as everything below adds bits, sense_termination included.
  info.flags = 0;
  if (system & HAS_PARITY) info.flags |= FPT_PARITY;
  if (!(system & RESETS_BUS)) info.flags |= FPT_SOFT_RESET;
  if (system & TRANSLATES) info.flags |= FPT_EXTENDED_TRANSLATION;
  if (scam & SCAM_ON) info.flags |= FPT_SCAM;
  if (scam & SCAM_LEVEL_2_ON) info.flags |= FPT_SCAM_LEVEL_2;
  if (!chip.is_narrow()) info.flags |= FPT_WIDE;
  set_bit(chip, LOW_TERMINATION, LOW_BIT, system & TERMINATES_LOW);
  set_bit(chip, EEPROM, HIGH_BIT, system & TERMINATES_HIGH);
  info.family = 2;
  info.bus_type = 3;
  read_model(info, chip, nvram);
  sense_termination(info, chip);
  read_translation(info, chip);
  info.present = true;
  return true;
}

FPT_CardHandle FPT_ResetCard(FPT_CardInfo& info, bool soft) {
  FPT_Card* const card = find_card(info.base);  // there is one since the probe
  // Targets that still work for us would come back with tags that mean other commands by then.
  const bool resets_bus = !soft || card->commands > 0, is_new = card->chip.base == 0;
  // A new entry is freed again, while one that was in use keeps its base, so that its owner can
  // still release it.
  const auto fail = [&] {
    if (is_new) {
      card->chip.switch_interrupts_off();
      card->chip.base = 0;
    }
    return FPT_BAD_CARD;
  };
  info.flags |= FPT_REPORTS_UNDERRUNS;
  card->chip = {info.base, DEFAULT_ENABLES};
  if (!is_there(card->chip)) return fail();
  card->info = &info;
  // Must precede set_up_chip, set_flags and set_targets, which choose between the saved settings
  // and the EEPROM by it.
  card->nvram = find_nvram(info.base);
  FPT_SccbMgrTableInitCard(*card);
  set_up_chip(*card);
  set_own_id(*card, info.scsi_id);
  card->chip.set(PARITY_CONTROL, 0x09);
  set_bit(card->chip, LOW_TERMINATION, LOW_BIT, info.flags & FPT_LOW_TERMINATED);
  set_bit(card->chip, EEPROM, HIGH_BIT, info.flags & FPT_HIGH_TERMINATED);
  // After a bus reset, IDs are given out again by SCAM.
  if (resets_bus) {
    if (!FPT_sresb(*card)) return fail();
    FPT_scini(*card);
  } else if (is_new) {  // nothing is agreed with the targets
    for (int target = 0; target < MAX_TARGETS; ++target)
      FPT_sssyncv(*card, target, NARROW_TRANSFERS);
  }
  // These come last because FPT_SccbMgrTableInitCard has cleared the flags and each target's
  // status.
  set_flags(*card);
  set_targets(*card);
  card->chip.raise(SEMAPHORE, 0x08);
  // The handle is the entry's index in FPT_BL_Card.
  return static_cast<FPT_CardHandle>(card - FPT_BL_Card);
}

// For an owner whose record changes its address. The handle isn't checked, so it must not be
// FPT_BAD_CARD.
void FPT_MoveCardInfo(FPT_CardHandle card, FPT_CardInfo& info) { FPT_BL_Card[card].info = &info; }

void FPT_ReleaseCard(FPT_CardHandle handle) {
  // A reset that failed for a new card has no entry to release.
  if (handle == FPT_BAD_CARD) return;
  FPT_Card& card = FPT_BL_Card[handle];
  if (card.nvram) {
    // Puts the BIOS's settings back, so that a later FPT_ProbeCard can find them in the chip.
    write_nvram(card.chip, *card.nvram);
  } else {
    FPT_WrStack(card.chip, 0, 0);
  }
  card.chip.switch_interrupts_off();
  // Comes last, since the port writes above need the base; from here on find_card may give the
  // entry to another card.
  card.chip.base = 0;
}

}  // namespace buslogic
