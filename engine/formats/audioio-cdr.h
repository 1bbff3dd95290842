#pragma once

#include <string>

#include "audioio/audio-object.h"
#include "formats/audioio-sample-file.h"

/// Tracks of an audio CD: 16-bit big-endian stereo at 44100 Hz, in whole sectors.
class CDRFILE : public AUDIO_OBJECT<CDRFILE, AUDIO_IO_SAMPLE_FILE> {
 public:
  static constexpr int sectorsize = 2352;  ///< bytes

  explicit CDRFILE(const std::string& file_name = "") { set_label(file_name); }
  ~CDRFILE() override;

  std::string name() const override { return "CD-R audio file"; }
  std::string description() const override {
    return "CD-R/CDDA audio files. This format is used when mastering audio-CDs.";
  }
  bool locked_audio_format() const override { return true; }
  void open() override;
  void close() override;
};
