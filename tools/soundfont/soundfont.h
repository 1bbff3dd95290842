// What a SoundFont 2 file holds: presets made of instruments made of samples.
#pragma once

#include <array>
#include <cstdint>
#include <cstdio>
#include <span>
#include <string>
#include <vector>

struct Generator {
  uint16_t operation, amount;
};
using Layer = std::span<const Generator>;

/// As stored; it ends at the first zero, or has all 20 bytes.
using StoredName = std::array<char, 20>;

struct Instrument {
  StoredName name;
  uint16_t bag;
  std::vector<Layer> layers;
};

struct Preset {
  StoredName name;
  uint16_t bag;
  std::vector<Layer> layers;
  uint16_t preset, bank;
};

struct Sample {
  StoredName name;
  uint32_t start, end, loop_start, loop_end, rate;
  uint8_t root_key;
  int8_t pitch_correction;
  uint16_t link, type;
};

/// The last preset and instrument of a file only end their lists.
struct SoundFont {
  bool is_cut_off = false;  ///< the file ended before its lists did
  std::string name;
  uint16_t major = 0, minor = 0;
  off_t sample_position = 0, info_position = 0;
  uint32_t sample_size = 0, info_size = 0;
  std::vector<Preset> presets;
  std::vector<Sample> samples;
  std::vector<Instrument> instruments;
  std::vector<Generator> preset_generators, instrument_generators;  ///< layers are parts of these

  SoundFont() = default;
  SoundFont(const SoundFont&) = delete;
  SoundFont& operator=(const SoundFont&) = delete;
};

/// False when it is no SoundFont. Damaged parts are reported on standard error and left out. The
/// program ends when there isn't enough memory.
bool LoadSoundFont(SoundFont& font, std::FILE* stream, bool seekable);
