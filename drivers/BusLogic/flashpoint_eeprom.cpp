// Where FlashPoint cards keep their settings: an EEPROM behind a port, bit by bit, and memory that
// the BIOS has filled.

#include "drivers/BusLogic/flashpoint_card.h"

namespace buslogic {
namespace {

constexpr uint8_t KEPT = 0xC0, ACCESS = 0x20, CHIP_SELECT = 0x08, EEPROM_CLOCK = 0x04,
                  DATA_TO = 0x02, DATA_FROM = 0x01;
constexpr uint8_t SELECTED = ACCESS | CHIP_SELECT;
enum Command : uint8_t { ENABLE_WRITING = 4, WRITE = 5, READ = 6 };
constexpr uint16_t SIGNATURE = 0x4641;

struct Default {
  uint16_t word, value;
};
constexpr Default DEFAULTS[] = {{1, SIGNATURE},
                                {2, 0x3920},
                                {3, 0x3033},
                                {4, 0x2020},
                                {8, 0x70D3},
                                {9, 0x0010},
                                {10, 0x0003},
                                {12, 0x0007},
                                {19, 0x4242},
                                {20, 0x4242},
                                {21, 0x4242},
                                {22, 0x4242},
                                {23, 0x4242},
                                {24, 0x4242},
                                {25, 0x4242},
                                {26, 0x4242},
                                {32, 0x6C46},
                                {33, 0x7361},
                                {34, 0x5068},
                                {35, 0x696F},
                                {36, 0x746E},
                                {37, 0x4C20},
                                {38, 0x2054},
                                {39, 0x2020},
                                // The adapter's SCAM identification.
                                {240, 0x0763},
                                {241, 0x5542},
                                {242, 0x4C53},
                                {243, 0x474F},
                                {244, 0x4943},
                                {245, 0x5442},
                                {246, 0x202D},
                                {247, 0x3339},
                                {248, 0x2030},
                                {249, 0x4353},
                                {250, 0x4953},
                                {251, 0x4120},
                                {252, 0x4144},
                                {253, 0x5450},
                                {254, 0x5245},
                                {255, 0x2020}};

/// Each level stands for two accesses.
void put(const Chip& chip, uint8_t bits) {
  const auto value = static_cast<uint8_t>((chip.get(EEPROM) & KEPT) | bits);
  chip.set(EEPROM, value);
  chip.set(EEPROM, value);
}

void send_bits(const Chip& chip, unsigned value, int count) {
  while (count-- > 0) {
    const uint8_t data = SELECTED | (value >> count & 1 ? DATA_TO : 0);
    put(chip, data);
    put(chip, data | EEPROM_CLOCK);
    put(chip, data);
  }
}

void FPT_utilEESendCmdAddr(const Chip& chip, Command command, uint16_t word) {
  put(chip, ACCESS);
  put(chip, SELECTED);
  send_bits(chip, command, 3);
  send_bits(chip, word, chip.is_narrow() ? 8 : 10);
}

uint16_t FPT_utilEEReadOrg(const Chip& chip, uint16_t word) {
  FPT_utilEESendCmdAddr(chip, READ, word);
  unsigned value = 0;
  for (int i = 0; i < 16; ++i) {
    put(chip, SELECTED | EEPROM_CLOCK);
    put(chip, SELECTED);
    value = value << 1 | (chip.get(EEPROM) & DATA_FROM);
  }
  put(chip, ACCESS);
  put(chip, 0);
  return static_cast<uint16_t>(value);
}

int eeprom_size(const Chip& chip) { return chip.is_narrow() ? 256 : 512; }

}  // namespace

uint16_t FPT_utilEERead(const Chip& chip, uint16_t word) {
  uint16_t value = FPT_utilEEReadOrg(chip, word);
  for (int i = 0; i < 4; ++i) {
    const uint16_t again = FPT_utilEEReadOrg(chip, word);
    if (again == value) break;
    value = again;
  }
  return value;
}

void FPT_utilEEWrite(const Chip& chip, uint16_t value, uint16_t word) {
  constexpr uint8_t TIME_TO_WRITE = 7;
  FPT_utilEESendCmdAddr(chip, WRITE, word);
  send_bits(chip, value, 16);
  put(chip, ACCESS);
  FPT_Wait(chip, TIME_TO_WRITE);
  put(chip, SELECTED);
  put(chip, ACCESS);
  put(chip, 0);
}

void FPT_utilEEWriteOnOff(const Chip& chip, bool on) {
  FPT_utilEESendCmdAddr(chip, ENABLE_WRITING, on ? 0x3C0 : 0);
  put(chip, ACCESS);
  put(chip, 0);
}

uint16_t eeprom_sum(const Chip& chip) {
  uint16_t sum = 0;
  for (int word = 1; word < eeprom_size(chip); ++word)
    sum += FPT_utilEERead(chip, static_cast<uint16_t>(word));
  return sum;
}

void check_eeprom(const Chip& chip) {
  const uint16_t present = eeprom_sum(chip);
  if (FPT_utilEERead(chip, 1) == SIGNATURE && FPT_utilEERead(chip, 0) == present) return;

  FPT_utilEEWriteOnOff(chip, true);
  for (int word = 0; word < eeprom_size(chip); ++word)
    FPT_utilEEWrite(chip, 0, static_cast<uint16_t>(word));
  uint16_t sum = 0;
  for (const Default& entry : DEFAULTS) {
    FPT_utilEEWrite(chip, entry.value, entry.word);
    sum += entry.value;
  }
  FPT_utilEEWrite(chip, sum, 0);
  FPT_utilEEWriteOnOff(chip, false);
}

uint8_t FPT_RdStack(const Chip& chip, uint8_t index) {
  chip.set(STACK_ADDRESS, index);
  return chip.get(STACK_DATA);
}

void FPT_WrStack(const Chip& chip, uint8_t index, uint8_t value) {
  chip.set(STACK_ADDRESS, index);
  chip.set(STACK_DATA, value);
}

}  // namespace buslogic
