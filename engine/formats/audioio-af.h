#pragma once

#include <audiofile.h>

#include <memory>
#include <string>
#include <type_traits>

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
  void flush(bool ended) override;
  bool finished() const override { return finished_; }
  std::string file_name() const override {
    return label() == "audiofile" ? get_parameter(2) : label();
  }
  void seek_position() override;

 protected:
  int transfer_format() const override { return transfer_format_; }

 private:
  void open_for_reading(const std::string& name);
  void open_for_writing(const std::string& name);
  void set_transfer_format();
  /// Reports an error unless all was written.
  void check(bool is_written);

  struct CLOSER {
    void operator()(AFfilehandle file) const { afCloseFile(file); }
  };

  std::unique_ptr<std::remove_pointer_t<AFfilehandle>, CLOSER> file_;
  int transfer_format_ = sfmt_none;
  int64_t written_ = 0;     ///< position behind what was written; 0 before that
  bool keeps_old_ = false;  ///< `file_` is a trial in memory until the first sample
  bool finished_ = false;
};
