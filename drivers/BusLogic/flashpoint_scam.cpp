// SCAM: devices say who they are, and one of them gives all others their SCSI IDs. The lines of the
// bus are moved by hand.

#include <algorithm>
#include <iterator>

#include "drivers/BusLogic/flashpoint_card.h"

namespace buslogic {
namespace {

constexpr int ID_LENGTH = 32;
enum IdState : uint8_t { ID_FREE = 16, ID_RESERVED, ID_ASSIGNED, ID_LEGACY };

struct ScamEntry {
  uint8_t id[ID_LENGTH];
  IdState state;
};
ScamEntry FPT_scamInfo[MAX_TARGETS];
uint8_t FPT_scamHAString[ID_LENGTH] = {0x63, 0x07, 'B', 'U', 'S', 'L', 'O', 'G', 'I', 'C', ' ',
                                       'B',  'T',  '-', '9', '3', '0', ' ', ' ', ' ', ' ', ' ',
                                       ' ',  ' ',  ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' '};

// Functions, as they are sent.
constexpr uint8_t SYNCHRONISATION = 0x1F, DOMINANT_MASTER = 0x0F, ASSIGN_ID = 0x00,
                  SET_PRIORITY_FLAG = 0x01, CONFIGURATION_COMPLETE = 0x03, LOW_IDS = 0x18,
                  HIGH_IDS = 0x11, CLEAR_PRIORITY_FLAG = 0x14;
constexpr uint8_t DB5 = 0x20, DB6 = 0x40, DB7 = 0x80;
constexpr uint8_t PRIORITY = 0x80;  // in the first byte of an identification
constexpr uint8_t ASSIGNED_BY_MASTER = 0xA3;
constexpr uint8_t LEGACY_MARK[] = {0xFF, 0xFA};

int id_count(const Chip& chip) { return chip.is_narrow() ? 8 : 16; }

// Lines.

/// A line counts as released when it has been so for a while.
bool is_released(const Chip& chip, uint32_t port, uint8_t lines) {
  for (int i = 0; i < 16; ++i) {
    if (chip.get(port) & lines) return false;
  }
  return true;
}
void FPT_scwirod(const Chip& chip, uint8_t lines) {
  wait_until([&] { return is_released(chip, SCSI_DATA, lines); });
}
void FPT_scwiros(const Chip& chip, uint8_t lines) {
  wait_until([&] { return is_released(chip, SIGNALS, lines); });
}

/// Takes the bus when nobody else wants it.
bool take_bus(const Chip& chip) {
  if (chip.signals(SELECT | BUSY) || chip.get(SCSI_DATA) != 0) return false;
  chip.raise(SIGNALS, BUSY);
  if (chip.signals(SELECT)) {
    chip.lower(SIGNALS, BUSY);
    return false;
  }
  chip.raise(SIGNALS, SELECT);
  if (chip.get(SCSI_DATA) != 0) {
    chip.lower(SIGNALS, BUSY | SELECT);
    return false;
  }
  return true;
}

/// The second half of an arbitration, once the bus is ours or a master has selected us.
void FPT_scarb(const Chip& chip) {
  chip.lower(CLOCK, 0x10);
  chip.set(FIFO_CONTROL, 0x20);
  chip.set(SCSI_DATA, 0);
  chip.set(SCSI_DATA_HIGH, 0);
  chip.set(PORT_CONTROL, 0x02);
  chip.raise(SIGNALS, NEUTRAL_PHASE);
  chip.lower(SIGNALS, BUSY);
  FPT_Wait(chip, QUARTER_SECOND);
}

void FPT_scsel(const Chip& chip) {
  chip.set(SIGNALS, SELECT);
  FPT_scwiros(chip, NEUTRAL_PHASE);
  chip.set(SIGNALS, SELECT | BUSY);
  chip.set(SIGNALS, SELECT | BUSY | 0x05);
  chip.raise(SCSI_DATA, DB6 | DB7);
  chip.set(SIGNALS, BUSY | 0x05);
  FPT_scwiros(chip, SELECT);
  chip.lower(SCSI_DATA, DB6);
  FPT_scwirod(chip, DB6);
  chip.set(SIGNALS, SELECT | BUSY | 0x05);
}

/// With all SCAM devices listening. False when the bus can't be had.
bool begin(const Chip& chip) {
  if (!wait_until([&] { return take_bus(chip); })) return false;
  FPT_scarb(chip);
  FPT_scsel(chip);
  return true;
}

/// All devices put their values on the bus; answers what is there then.
uint8_t FPT_scxferc(const Chip& chip, uint8_t value) {
  chip.set(SCSI_DATA, value | DB7 | DB5);
  chip.set(SCSI_DATA, static_cast<uint8_t>((value & 0x7F) | DB5));
  FPT_scwirod(chip, DB7);
  wait_until([&] { return (chip.get(SCSI_DATA) & DB5) != 0; });
  const uint8_t answer = chip.get(SCSI_DATA) & 0x1F;
  chip.set(SCSI_DATA, static_cast<uint8_t>((value & 0x7F) | DB5 | DB6));
  chip.set(SCSI_DATA, static_cast<uint8_t>((value & 0x1F) | DB6));
  FPT_scwirod(chip, DB5);
  chip.set(SCSI_DATA, DB7 | DB6);
  chip.set(SCSI_DATA, DB7);
  FPT_scwirod(chip, DB6);
  return answer;
}

void FPT_scbusf(const Chip& chip) {
  const PageBit held(chip, INTERRUPTS_HELD);
  chip.set(SCSI_DATA, 0);
  chip.lower(PORT_CONTROL, 0x02);
  chip.set(SIGNALS, 0);
  chip.lower(FIFO_CONTROL, 0x20);
  chip.raise(CLOCK, 0x10);
  chip.acknowledge(0x9F04);
}

// Who is there.

enum class Isolation { WON, LOST, RETRY };

/// Says who we are; among several that do so at once, one wins.
Isolation FPT_scsendi(const Chip& chip, const uint8_t (&id)[ID_LENGTH]) {
  bool lost = false;
  for (const uint8_t byte : id) {
    for (int bit = 7; bit >= 0; --bit) {
      const bool is_one = byte >> bit & 1;
      const uint8_t answer = FPT_scxferc(chip, lost || is_one ? 2 : 1);
      if (!lost && !is_one && (answer & 2)) lost = true;
      if ((answer & 0x1C) == 0x10) return Isolation::WON;
      if (answer & 0x1C) return Isolation::RETRY;
      if (lost && (answer & 0x1F) == 0) return Isolation::LOST;
    }
  }
  return lost ? Isolation::LOST : Isolation::WON;
}

/// Reads the identification of the device that wins. False when there is none, or it went wrong.
bool receive(const Chip& chip, uint8_t (&id)[ID_LENGTH]) {
  std::fill(std::begin(id), std::end(id), uint8_t{0});
  FPT_scxferc(chip, SYNCHRONISATION);
  FPT_scxferc(chip, ASSIGN_ID);
  for (int byte = 0; byte < ID_LENGTH; ++byte) {
    for (int bit = 7; bit >= 0; --bit) {
      const uint8_t answer = FPT_scxferc(chip, 0);
      if (answer & 0x1C) return false;
      if (answer == 0) return byte > 0;
      if (answer & 2) id[byte] |= static_cast<uint8_t>(1 << bit);
    }
  }
  return true;
}

/// The BIOS's memory has room for four bytes of each.
void shorten(uint8_t (&id)[ID_LENGTH]) {
  uint8_t sum = 0;
  uint16_t crc = 0;
  for (const uint8_t byte : id) {
    sum ^= byte;
    crc ^= byte;
    for (int bit = 0; bit < 8; ++bit)
      crc = static_cast<uint16_t>(crc & 1 ? crc >> 1 ^ 0xA001 : crc >> 1);
  }
  id[1] = sum;
  id[2] = static_cast<uint8_t>(crc);
  id[3] = static_cast<uint8_t>(crc >> 8);
  std::fill(id + 4, std::end(id), uint8_t{0});
}

/// Downward from the ID that the device prefers. -1 when none is in that state.
int find_id(const uint8_t (&id)[ID_LENGTH], int ids, IdState wanted) {
  const int range = std::min(id[0] & 0x20 ? 8 : 16, ids);
  const int kind = id[0] >> 1 & 3;
  const int preferred = kind == 1 || kind == 2 ? id[1] & 0x1F : 7;
  for (int i = 0; i < range; ++i) {
    const int at = ((preferred - i) % range + range) % range;
    if (FPT_scamInfo[at].state == wanted) return at;
  }
  return -1;
}

/// -1 when the device can't have one; `again` tells whether others may.
int choose_id(FPT_Card& card, uint8_t (&id)[ID_LENGTH], bool& again) {
  const int ids = id_count(card.chip);
  again = true;
  for (int i = 0; i < ids; ++i) {
    if (std::equal(std::begin(id), std::end(id), FPT_scamInfo[i].id)) return i;
  }
  int chosen = find_id(id, ids, ID_FREE);
  if (chosen < 0) {
    if (id[0] & PRIORITY) {
      FPT_scxferc(card.chip, CLEAR_PRIORITY_FLAG);
      FPT_scxferc(card.chip, LOW_IDS);
      return -1;
    }
    chosen = find_id(id, ids, ID_RESERVED);
    if (chosen < 0) {
      again = false;
      return -1;
    }
    id[0] |= PRIORITY;
  }
  std::copy(std::begin(id), std::end(id), FPT_scamInfo[chosen].id);
  if (!card.nvram) card.flags |= EEPROM_CHANGED;
  return chosen;
}

/// The last three bits, with the number of zeros among them.
uint8_t id_code(int id) {
  uint8_t code = static_cast<uint8_t>(id & 7);
  for (int bit = 0; bit < 3; ++bit) {
    if (!(id >> bit & 1)) code += 8;
  }
  return code;
}

void FPT_scasid(FPT_Card& card) {
  const Chip& chip = card.chip;
  uint8_t id[ID_LENGTH];
  for (bool again = true; again && receive(chip, id);) {
    if (card.nvram) shorten(id);
    const int chosen = choose_id(card, id, again);
    if (chosen < 0) continue;
    FPT_scamInfo[chosen].state = ID_ASSIGNED;
    FPT_scxferc(chip, chosen < 8 ? LOW_IDS : HIGH_IDS);
    FPT_scxferc(chip, id_code(chosen));
  }
  FPT_scxferc(chip, SYNCHRONISATION);
  FPT_scxferc(chip, CONFIGURATION_COMPLETE);
}

// The table of all IDs.

void FPT_inisci(const FPT_Card& card) {
  for (int i = 0; i < id_count(card.chip); ++i) {
    ScamEntry& entry = FPT_scamInfo[i];
    std::fill(std::begin(entry.id), std::end(entry.id), uint8_t{0});
    if (card.nvram) {
      for (int byte = 0; byte < 4; ++byte)
        entry.id[byte] = static_cast<uint8_t>(card.nvram->scam_table[i] >> 8 * byte);
    } else {
      for (int word = 0; word < ID_LENGTH / 2; ++word) {
        const uint16_t value =
            FPT_utilEERead(card.chip, static_cast<uint16_t>(128 + 16 * i + word));
        entry.id[2 * word] = static_cast<uint8_t>(value);
        entry.id[2 * word + 1] = static_cast<uint8_t>(value >> 8);
      }
    }
    const bool is_empty = entry.id[0] == 0 || (!card.nvram && entry.id[0] == 0xFF);
    entry.state = is_empty ? ID_FREE : ID_RESERVED;
  }
  std::copy(std::begin(FPT_scamHAString), std::end(FPT_scamHAString), FPT_scamInfo[card.own_id].id);
}

void save_table(FPT_Card& card) {
  const Chip& chip = card.chip;
  FPT_utilEEWriteOnOff(chip, true);
  for (int i = 0; i < id_count(chip); ++i) {
    for (int word = 0; word < ID_LENGTH / 2; ++word) {
      const uint8_t* const bytes = &FPT_scamInfo[i].id[2 * word];
      FPT_utilEEWrite(chip, static_cast<uint16_t>(bytes[0] | bytes[1] << 8),
                      static_cast<uint16_t>(128 + 16 * i + word));
    }
  }
  FPT_utilEEWrite(chip, eeprom_sum(chip), 0);
  FPT_utilEEWriteOnOff(chip, false);
  card.flags &= static_cast<uint8_t>(~EEPROM_CHANGED);
}

/// Whether a device that knows nothing of SCAM has this ID: it answers a TEST UNIT READY.
bool answers(const Chip& chip, int id) {
  const PageBit held(chip, INTERRUPTS_HELD);
  constexpr uint8_t SCAM_MODE = 0x80;  // BUS_MODE
  {
    const PageBit access(chip, SEQUENCER_ACCESS);
    chip.raise(BUS_MODE, SCAM_MODE);
    chip.set(TIMER, 0x67);
    for (uint32_t i = 0; i < 6; ++i) chip.program(SEQUENCER + 8 + 2 * i, SEND_COMMAND);
    chip.program(SEQUENCER + 20, END_OF_PROGRAM);
    chip.acknowledge(0x9F89);
    chip.set(SELECTION_ID, static_cast<uint8_t>(id));
    chip.set(PORT_CONTROL, 0x80);
    chip.set(START, 0x42);
    chip.set(SCSI_CONTROL, 0x44);
    wait_until([&] { return chip.interrupted(0x1FC1); });
    if (chip.interrupted(BUS_RESET)) FPT_Wait(chip, QUARTER_SECOND);
    chip.clear_fifo();
    chip.lower(BUS_MODE, SCAM_MODE);
    chip.set(TIMER, NORMAL_TIMER);
  }
  if (chip.interrupted(TIMED_OUT | BUS_RESET)) {
    chip.acknowledge(0xA089);
    return false;
  }
  wait_until([&] {
    if (chip.interrupted(BUS_FREE)) return true;
    if (chip.signals(REQUEST)) {
      chip.raise(SIGNALS, ACKNOWLEDGE);
      accept(chip);
    }
    return false;
  });
  chip.acknowledge(0xFF00);
  return true;
}

void find_legacy_devices(FPT_Card& card) {
  for (int i = 0; i < id_count(card.chip); ++i) {
    ScamEntry& entry = FPT_scamInfo[i];
    if (entry.state == ID_ASSIGNED || !answers(card.chip, i)) continue;
    entry.state = ID_LEGACY;
    if (std::equal(std::begin(LEGACY_MARK), std::end(LEGACY_MARK), entry.id)) continue;
    std::copy(std::begin(LEGACY_MARK), std::end(LEGACY_MARK), entry.id);
    if (!card.nvram) card.flags |= EEPROM_CHANGED;
  }
}

// Another adapter is the master.

/// Whether a cycle has carried a part of an ID.
bool FPT_scvalq(uint8_t value) { return (value & 0x18) == 0; }

/// Follows the master until we have an ID.
void receive_own_id(FPT_Card& card) {
  const Chip& chip = card.chip;
  FPT_scamHAString[0] = ASSIGNED_BY_MASTER;
  wait_until([&] { return chip.interrupted(SCAM_SELECTED); });
  wait_until([&] {
    if (FPT_scxferc(chip, 0) != SYNCHRONISATION) return false;
    const uint8_t function = FPT_scxferc(chip, 0);
    if (function != SET_PRIORITY_FLAG && function != ASSIGN_ID) return false;
    if (FPT_scsendi(chip, FPT_scamHAString) != Isolation::WON) return false;
    if (function == SET_PRIORITY_FLAG) {
      FPT_scamHAString[0] |= PRIORITY;
      return false;
    }
    const uint8_t high = FPT_scxferc(chip, 0), low = FPT_scxferc(chip, 0);
    if (!FPT_scvalq(high) || !FPT_scvalq(low)) return false;
    set_own_id(card, static_cast<uint8_t>((high << 3 & 0x3F) | (low & 0x07)) % MAX_TARGETS);
    return true;
  });
  FPT_inisci(card);
  FPT_scamInfo[card.own_id].state = ID_ASSIGNED;
  FPT_scamInfo[card.own_id].id[0] = ASSIGNED_BY_MASTER;
  wait_until([&] { return FPT_scxferc(chip, 0) == CONFIGURATION_COMPLETE; });
}

/// Whether we are the one that gives out the IDs.
bool becomes_master(const Chip& chip) {
  if (!begin(chip)) return true;
  Isolation result = Isolation::RETRY;
  wait_until([&] {
    FPT_scxferc(chip, SYNCHRONISATION);
    FPT_scxferc(chip, DOMINANT_MASTER);
    result = FPT_scsendi(chip, FPT_scamHAString);
    return result != Isolation::RETRY;
  });
  FPT_scbusf(chip);
  return result != Isolation::LOST;
}

}  // namespace

void FPT_scini(FPT_Card& card) {
  const Chip& chip = card.chip;
  if (!(system_configuration(card) & RESETS_BUS)) return;
  const uint8_t scam = scam_configuration(card);
  FPT_inisci(card);
  FPT_Wait1Second(chip);
  if ((scam & SCAM_ON) && (scam & SCAM_LEVEL_2_ON) && !becomes_master(chip)) {
    receive_own_id(card);
  } else {
    FPT_scamInfo[card.own_id].state = ID_ASSIGNED;
    if (!(scam & SCAM_ON)) return;
    find_legacy_devices(card);
    FPT_sresb(card);
    FPT_Wait1Second(chip);
    if (begin(chip)) FPT_scasid(card);
  }
  FPT_scbusf(chip);
  if (card.flags & EEPROM_CHANGED) save_table(card);
}

void answer_scam_selection(FPT_Card& card) {
  FPT_scarb(card.chip);
  FPT_scsel(card.chip);
  FPT_scasid(card);
  FPT_scbusf(card.chip);
  card.chip.acknowledge(SCAM_SELECTED);
}

}  // namespace buslogic
