// The files of the recorders and players: a RIFF header of 44 bytes, then the sound.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>

struct WavParams {
  uint32_t rate = 8000;
  uint16_t channels = 1;
  uint16_t depth = 8;  ///< bits in a sample: 8 or 16
  uint32_t bytes_per_second = 0;
  uint16_t block_align = 0;  ///< bytes in a frame
  uint32_t length = 0;       ///< bytes that are still to be recorded or played
  uint32_t total = 0;        ///< bytes recorded
  int file = -1;
  std::string name = "untitled.wav";
  std::array<char, 44> head;
};

/// The sound that a file can hold: its header counts it with 32 bits.
constexpr uint32_t LONGEST_SOUND = UINT32_MAX - 36;

/// Reckons `bytes_per_second` and `block_align`.
void measure_frames(WavParams& params);

/// Whether the file has more than a header: until `empty_wav`, an old take.
bool has_sound(const WavParams& params);

// These answer -1 on failure.

/// Makes the file and writes a header. An old one stays as it is until `empty_wav`.
int open_wav_rec(WavParams& params);
/// Leaves nothing but a header, for the first sound.
int empty_wav(WavParams& params);
/// Builds the header from `total` and the format.
void init_head(WavParams& params);
/// Makes the file's header true again; the place in the file stays.
int rewrite_head(WavParams& params);
/// Opens a file with 8-bit or 16-bit PCM samples, at the beginning of its sound.
int init_wav_read(const std::string& name, WavParams& params);

/// Reads until the span is full or the file ends; answers how much, or -1.
ssize_t read_all(int file, std::span<char> data);
bool write_all(int file, std::span<const char> data);
