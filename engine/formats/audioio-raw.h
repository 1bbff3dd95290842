#pragma once

#include <cstdio>
#include <string>

#include "audioio/audio-object.h"
#include "formats/audioio-sample-file.h"

/// Samples without any header, in the format that the object is given. The names "stdin" and
/// "stdout", or one that begins with a hyphen, mean the standard streams.
class RAWFILE : public AUDIO_OBJECT<RAWFILE, AUDIO_IO_SAMPLE_FILE> {
 public:
  /// With "1" as the second, a file that is read is mapped into memory.
  static constexpr const char* parameter_list = "label,toggle_mmap";

  explicit RAWFILE(const std::string& file_name = "");
  ~RAWFILE() override;

  std::string name() const override { return "Raw audio file"; }
  std::string file_name() const override { return standard_stream() ? "" : label(); }
  void open() override;

 private:
  std::FILE* standard_stream() const;
  void open_standard_stream(std::FILE* standard);
};
