/*
 * Builds driver files in memory, writes each to a scratch folder, runs `Blobreap` there through
 * the shell and compares what it prints and leaves behind. `Record` makes the pieces, and `Driver`
 * puts them at the offsets that a test chooses and adds the checksum last. Damaged drivers are
 * either a good one with bytes overwritten or cut off, or bad records under a valid checksum.
 */
#include <gtest/gtest.h>

#include <cstdint>
#include <cstring>

#include "support/command.h"
#include "support/scratch_folder.h"

namespace {

// The lowest `bytes` bytes, at most 4, in the order of the machine: on a little-endian one, 0x1234
// in 2 bytes is 34 12.
std::string Number(uint32_t value, int bytes) {
  return {reinterpret_cast<const char*>(&value), static_cast<size_t>(bytes)};
}

// Always 22 bytes: 2 + 2 + 1 + 16 + 1. `length` is written as given, whatever `data` holds, so a
// test can claim 17 bytes.
std::string Record(int length, int address, int type, std::string data) {
  data.resize(16);
  return Number(length, 2) + Number(address, 2) + Number(type, 1) + data + '?';
}
const std::string END = Record(0, 0, 1, "");

/// A driver with these records at these places, and the sum that a Windows linker writes.
std::string Driver(std::initializer_list<std::pair<size_t, std::string>> sequences,
                   size_t size = 14001) {
  std::string file(size, '\x7F');
  file.replace(0, 2, "MZ");
  file.replace(60, 4, Number(184, 4));
  file.replace(184, 4, Number('P' | 'E' << 8, 4));
  // Records must end within `size`; beyond it they would lengthen the file, and the sum below
  // would miss them.
  for (const auto& [offset, records] : sequences) file.replace(offset, records.size(), records);
  file.replace(272, 4, 4, '\0');
  uint64_t sum = 0;
  // Adds up little-endian 16-bit words: bytes at odd offsets count 256 times. With the odd default
  // size, the last byte is a low one without a partner.
  for (size_t i = 0; i < size; ++i) sum += uint64_t{static_cast<uint8_t>(file[i])} << i % 2 * 8;
  while (sum > 0xFFFF) sum = (sum & 0xFFFF) + (sum >> 16);
  file.replace(272, 4, Number(static_cast<uint32_t>(sum + size), 4));
  return file;
}

const std::string LOADER = Record(1, 0, 0, "L") + END;
const std::string FIRMWARE = Record(3, 0x1234, 0, "\1\2\3") + Record(16, 0xFFF0, 0, "") + END;
// The last byte of a line brings its sum to a multiple of 256: 03+12+34+00+01+02+03 is 4F, hence
// B1.
const std::string FIRMWARE_TEXT =
    ":03123400010203B1\n:10FFF0000000000000000000000000000000000001\n:00000001FF\n";

}  // namespace

TEST(Blobreap, TakesFirmwareOut) {
  // The last two rows differ only in where the firmware lies, so the name of the result must
  // depend on that.
  const struct {
    const char* driver;
    size_t loader, firmware;
    const char* result;
  } cases[] = {{"USB22LDR.SYS", 3552, 6616, "MidiSport2x2.ihx"},
               {"usb88ldr.sys", 3648, 6712, "MidiSport8x8-2.10.ihx"},
               {"usb88ldr.sys", 3648, 13272, "MidiSport8x8-2.21.ihx"}};
  for (const auto& [driver, loader, firmware, result] : cases) {
    const house::ScratchFolder scratch;
    scratch.write(driver, Driver({{loader, LOADER}, {firmware, FIRMWARE}}));
    const auto outcome = house::Run("cd " + scratch.path() + " && Blobreap");
    EXPECT_EQ(outcome.status, 0);
    EXPECT_EQ(outcome.output, "processing " + std::string(driver) +
                                  " ...\nwriting MidiSportLoader.ihx\nwriting " + result + "\n");
    EXPECT_EQ(scratch.read(result), FIRMWARE_TEXT);
    EXPECT_EQ(scratch.read("MidiSportLoader.ihx"), ":010000004CB3\n:00000001FF\n");
  }
}

TEST(Blobreap, WritesNothingOfADamagedDriver) {
  const std::string good = Driver({{3552, LOADER}, {6616, FIRMWARE}});
  const auto with = [&](size_t offset, const char* bytes) {
    std::string file = good;
    return file.replace(offset, std::strlen(bytes), bytes);
  };
  // Overwritten rows keep the old sum, so a message about a signature shows that it is checked
  // before the sum. In the last row, 24 bytes remain from 6616 on: one record fits, and the next
  // has only 2.
  const struct {
    std::string file, message;
  } cases[] = {
      {good.substr(0, 1233), "file too small\n"},
      {with(0, "ZM"), "MZ signature not found\n"},
      {with(60, "x"), "invalid PE header offset\n"},
      {with(184, "NE"), "PE signature not found\n"},
      {with(5000, "x"), "invalid checksum (wrong file version?)\n"},
      {Driver({{3552, LOADER}, {6616, Record(1, 0, 0, "") + Record(17, 0, 0, "") + END}}),
       "invalid record length 0x11\n"},
      {Driver({{3552, LOADER}, {6616, Record(1, 0, 0, "") + Record(1, 0, 2, "")}}),
       "invalid record type 0x2\n"},
      {Driver({{3552, LOADER}, {6616, Record(1, 0, 0, "")}}, 6640),
       "records run past the end of the file\n"},
  };
  for (const auto& [file, message] : cases) {
    const house::ScratchFolder scratch;
    scratch.write("usb11ldr.sys", file);
    // The status and the folder's listing join the output, so one comparison also proves that not
    // even the intact loader was written.
    const auto outcome = house::Run("cd " + scratch.path() + " && { Blobreap; echo $?; ls; }");
    EXPECT_EQ(outcome.output, "processing usb11ldr.sys ...\n" + message + "1\nusb11ldr.sys\n");
  }
  const house::ScratchFolder empty;
  EXPECT_EQ(house::Run("cd " + empty.path() + " && Blobreap").output,
            "Windows driver file(s) (usb??ldr.sys) not found!\n"
            "Please copy them into this directory first.\n");
}
