#pragma once

#include <audiofile.h>

#include <string>

#include "audioio/audio-object.h"
#include "audioio/audioio-buffered.h"

/// AIFF and Sun/NeXT files through libaudiofile: "audiofile,take.aif".
class AUDIOFILE_INTERFACE : public AUDIO_OBJECT<AUDIOFILE_INTERFACE, AUDIO_IO_BUFFERED> {
 public:
  /// The second is the file's name when the first is "audiofile".
  static constexpr const char* parameter_list = "filename,opt_filename";

  explicit AUDIOFILE_INTERFACE(const std::string& file_name = "") { set_label(file_name); }
  ~AUDIOFILE_INTERFACE() override;

  std::string name() const override { return "SGI libaudiofile object"; }
  std::string description() const override {
    return "SGI libaudiofile object. Supports AIFF (.aiff, .aifc, .aif) and Sun/NeXT audio files "
           "(.au, .snd).";
  }
  int supported_io_modes() const override { return io_read | io_write; }
  bool locked_audio_format() const override { return true; }

  int read_samples(unsigned char* target, int frames) override;
  void write_samples(const unsigned char* source, int frames) override;
  void open() override;
  void close() override;
  bool finished() const override { return finished_; }
  void seek_position() override;

 private:
  void open_for_reading(const std::string& name);
  void open_for_writing(const std::string& name);

  AFfilehandle file_ = nullptr;
  int file_format_ = sfmt_none;
  bool finished_ = false;
};
