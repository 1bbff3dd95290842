// Takes the firmware of USB MIDI interfaces out of their Windows drivers. The drivers lie in the
// current folder, and the firmware files, in Intel HEX form, are put beside them.

#include <dirent.h>
#include <strings.h>

#include <array>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <stdexcept>
#include <string>

#include "basics/safe_file.h"
#include "tools/blobreap/known_drivers.h"
#include "tools/common/program.h"

namespace {

// The checksum's place follows from that of the header: 184 + 4 bytes of signature + 20 of file
// header + 64 into the optional header = 272. The smallest size lies well beyond it, so the header
// can be read without further checks.
constexpr size_t PE_HEADER = 184, CHECKSUM = 272, SMALLEST_FILE = 1234;

/// A sequence of records, as Intel HEX text.
struct Firmware {
  std::string text;
  std::string error;  ///< why the sequence is none; then the text is of no use
};

// Prints the reason in errno, so it must directly follow the call that failed.
[[noreturn]] void fail_with_reason(const std::string& what) {
  std::perror(what.c_str());
  std::exit(1);
}

// Copies the bytes because a number may lie at any address, also an odd one. The caller makes sure
// that offset and size lie within the file. The bytes are taken in the computer's own order.
template <typename Number>
Number ReadAt(const std::string& file, size_t offset) {
  Number number;
  std::memcpy(&number, file.data() + offset, sizeof number);
  return number;
}

std::string ReadFile(const char* name) {
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(name, "rb"), std::fclose);
  if (!file) fail_with_reason(name);
  if (std::fseek(file.get(), 0, SEEK_END) != 0) fail_with_reason("cannot seek");
  const long size = std::ftell(file.get());
  // Also catches the -1 with which ftell fails.
  if (size < static_cast<long>(SMALLEST_FILE)) fail("file too small\n");
  std::rewind(file.get());
  std::string content;
  try {
    content.resize(size);
  } catch (const std::exception&) {
    fail("out of memory\n");
  }
  // Asks for one piece of the whole size, so a partial read counts as a failure.
  if (std::fread(content.data(), size, 1, file.get()) != 1) fail_with_reason("cannot read");
  return content;
}

/// The checksum that the header of such a Windows file should have.
uint32_t ComputeChecksum(const std::string& file) {
  uint32_t sum = 0;
  for (size_t i = 0; i < file.size(); i += 2) {
    // The field can't be part of the sum that it holds, so its two words are left out.
    if (i == CHECKSUM || i == CHECKSUM + 2) continue;
    // Without the casts, bytes from 0x80 up would count as negative where char is signed.
    sum += static_cast<uint8_t>(file[i]);
    if (i + 1 < file.size()) sum += static_cast<uint8_t>(file[i + 1]) << 8;
    // Adds the carry back in: 0xFFFF + 2 = 0x10001 becomes 0x0001 + 1 = 2. The sum thus stays
    // within 16 bits before the file's size is added.
    sum = (sum & 0xFFFF) + (sum >> 16);
  }
  return sum + static_cast<uint32_t>(file.size());
}

Firmware ReadFirmware(const std::string& file, size_t offset) {
  // Two bytes of length, two of address, one of type, up to 16 of data, and a last one that isn't
  // read. As each record is checked against the file's end first, all reads below stay inside.
  constexpr size_t RECORD = 22;
  Firmware firmware;
  std::array<char, 48> text;
  for (;; offset += RECORD) {
    if (offset + RECORD > file.size()) {
      firmware.error = "records run past the end of the file\n";
      return firmware;
    }
    const unsigned length = ReadAt<uint16_t>(file, offset);
    const unsigned address = ReadAt<uint16_t>(file, offset + 2);
    const unsigned type = ReadAt<uint8_t>(file, offset + 4);
    // Type 1 ends the sequence. Any other type but 0 ends it as well, but with an error.
    if (type != 0) {
      if (type != 1) {
        std::snprintf(text.data(), text.size(), "invalid record type %#x\n", type);
        firmware.error = text.data();
      }
      firmware.text += ":00000001FF\n";
      return firmware;
    }
    if (length < 1 || length > 16) {
      std::snprintf(text.data(), text.size(), "invalid record length %#x\n", length);
      firmware.error = text.data();
      return firmware;
    }
    std::snprintf(text.data(), text.size(), ":%02X%04X00", length, address);
    firmware.text += text.data();
    // The last byte of a line brings the sum of all its bytes to 0 modulo 256. For length 2,
    // address 0x0100 and data 0A 0B, the low byte of the sum is 0x18, so E8 ends the line
    // ":020100000A0BE8". The address may be added whole, as only its low byte counts in the end.
    unsigned sum = length + (address >> 8) + address;
    for (size_t i = 0; i < length; ++i) {
      const unsigned byte = ReadAt<uint8_t>(file, offset + 5 + i);
      sum += byte;
      std::snprintf(text.data(), text.size(), "%02X", byte);
      firmware.text += text.data();
    }
    std::snprintf(text.data(), text.size(), "%02X\n", -sum & 0xFF);
    firmware.text += text.data();
  }
}

void Write(const char* name, const Firmware& firmware) {
  std::printf("writing %s\n", name);
  if (const std::error_code error = ReplaceFile(name, firmware.text)) {
    // ReplaceFile returns its error, while perror looks in errno.
    errno = error.value();
    fail_with_reason(name);
  }
}

/// Nothing is written before all is known to be whole.
void Extract(const char* name, bool with_loader) {
  std::printf("processing %s ...\n", name);
  const std::string file = ReadFile(name);
  if (std::memcmp(file.data(), "MZ", 2) != 0) fail("MZ signature not found\n");
  // CHECKSUM only holds for a header at this place, so no other is accepted.
  if (ReadAt<uint32_t>(file, 60) != PE_HEADER) fail("invalid PE header offset\n");
  if (std::memcmp(file.data() + PE_HEADER, "PE\0\0", 4) != 0) fail("PE signature not found\n");

  const uint32_t checksum = ReadAt<uint32_t>(file, CHECKSUM);
  const bool whole = checksum == ComputeChecksum(file);
  std::string error;
  // usb88ldr.sys has two entries with different firmware offsets. When the records at the first
  // don't hold together, the next is tried, and `error` keeps the reason of the last try.
  for (const KnownDriver& driver : KNOWN_DRIVERS) {
    if (strcasecmp(driver.file, name) != 0) continue;
    if (driver.checksum ? checksum != driver.checksum : !whole) continue;
    const Firmware loader = ReadFirmware(file, driver.loader_offset);
    const Firmware firmware = ReadFirmware(file, driver.firmware_offset);
    error = loader.error.empty() ? firmware.error : loader.error;
    if (!error.empty()) continue;
    if (with_loader) Write(LOADER_FILE, loader);
    Write(driver.firmware_file, firmware);
    return;
  }
  // `error` is empty only when the checksum ruled out every entry of this name.
  fail("%s", error.empty() ? "invalid checksum (wrong file version?)\n" : error.c_str());
}

// Ignores case, as Windows does with file names.
bool IsKnown(const char* name) {
  for (const KnownDriver& driver : KNOWN_DRIVERS) {
    if (strcasecmp(driver.file, name) == 0) return true;
  }
  return false;
}

}  // namespace

int main() {
  std::setvbuf(stdout, nullptr, _IOLBF, 0);  // in order with the messages
  const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir("."), closedir);
  if (!folder) fail_with_reason("opendir(\".\")");
  bool found = false;
  while (const dirent* entry = readdir(folder.get())) {
    if (!IsKnown(entry->d_name)) continue;
    // The loader is the same file for every driver, so it is written only with the first. The new
    // .ihx files may turn up in this very loop, but IsKnown passes over them.
    Extract(entry->d_name, !found);
    found = true;
  }
  if (!found) {
    fail(
        "Windows driver file(s) (usb??ldr.sys) not found!\n"
        "Please copy them into this directory first.\n");
  }
}
