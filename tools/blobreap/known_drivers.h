// The Windows drivers whose firmware we know to find.
#pragma once

#include <cstddef>
#include <cstdint>

struct KnownDriver {
  const char* file;
  /// The CheckSum field of the version that has its records at these places. 0: not known; then a
  /// file with a right checksum of its own and whole records there is taken for that version.
  uint32_t checksum;
  size_t loader_offset, firmware_offset;
  const char* firmware_file;
};

/// Of two versions of one driver, the first that fits is taken.
constexpr KnownDriver KNOWN_DRIVERS[] = {
    {"uks11ldr.sys", 0, 3552, 6616, "MidiSportKS.ihx"},
    {"usb11ldr.sys", 0, 3552, 6616, "MidiSport1x1.ihx"},
    {"usb22ldr.sys", 0, 3552, 6616, "MidiSport2x2.ihx"},
    {"usb44ldr.sys", 0, 3552, 6616, "MidiSport4x4.ihx"},
    {"usb88ldr.sys", 0, 3648, 13272, "MidiSport8x8-2.21.ihx"},
    {"usb88ldr.sys", 0, 3648, 6712, "MidiSport8x8-2.10.ihx"},
};
constexpr const char* LOADER_FILE = "MidiSportLoader.ihx";
