#pragma once

#include <string>

#include "audioio/audio-object.h"
#include "formats/audioio-sample-file.h"

/// RIFF WAVE files with integer or float samples. A file that is read or updated decides the
/// format. The sizes in the header grow with it.
class WAVEFILE : public AUDIO_OBJECT<WAVEFILE, AUDIO_IO_SAMPLE_FILE> {
 public:
  /// With "1" as the second, a file that is read is mapped into memory.
  static constexpr const char* parameter_list = "filename,toggle_mmap";

  explicit WAVEFILE(const std::string& file_name = "");
  ~WAVEFILE() override;

  std::string name() const override { return "RIFF wave file"; }
  bool locked_audio_format() const override { return true; }
  void open() override;
  void close() override;
  void flush(bool ended) override;
  void write_samples(const unsigned char* source, int frames) override;

 private:
  struct CHUNK {
    std::string id;
    int64_t start;  ///< of what it holds
    int64_t size;

    int64_t end() const { return start + size; }
  };

  std::string read_text(int64_t position, int64_t size);
  CHUNK read_chunk(int64_t position);
  CHUNK find_chunk(const std::string& id);
  int64_t position_after(const CHUNK& chunk);
  void read_file();
  void read_format();
  void find_samples();
  void write_header() override;
  void update_header();

  /// The chunks behind the samples of a file that is updated: they move when the samples grow.
  std::string tail_;
  int64_t old_data_end_ = 0;
};
