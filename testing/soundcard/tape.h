#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <string>
#include <vector>

/// What the stand-ins for sound cards play and record: WAVE files named by environment variables.
namespace soundcard {

/// The file that a card plays into (SOUNDCARD_PLAYBACK). Without the variable nothing is kept.
class Recorder {
 public:
  ~Recorder() { Close(); }
  /// `format_tag` is 1 for integers, 3 for floats.
  void Open(unsigned format_tag, unsigned bits, unsigned channels, unsigned rate);
  void Write(const void* bytes, size_t size);
  /// Completes the file's header.
  void Close();

 private:
  void WriteHeader();

  std::FILE* file_ = nullptr;
  unsigned tag_ = 1, bits_ = 16, channels_ = 2, rate_ = 0;
  uint32_t size_ = 0;
};

/// The sound that comes in through a card (SOUNDCARD_CAPTURE, a 16-bit WAVE file), then silence.
class Source {
 public:
  void Open();
  /// From the start of the file.
  void Seek(size_t frame) { frame_ = frame; }
  /// The next sample for a card of so many channels, as 16 bits.
  int16_t Next(unsigned channel, unsigned channels);

 private:
  std::vector<int16_t> samples_;
  unsigned channels_ = 1;
  size_t frame_ = 0;
};

/// Whether a card stands while the program is late (SOUNDCARD_PATIENT), for tests of what a program
/// does with its sound. Others play and record on, as real ones do.
bool WaitsForProgram();

/// The card's rate: the nominal one, off by SOUNDCARD_PPM parts per million.
double TrueRate(unsigned rate);

}  // namespace soundcard
