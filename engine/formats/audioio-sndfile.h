#pragma once

#include <sndfile.h>

#include <memory>
#include <string>
#include <vector>

#include "audioio/audio-object.h"
#include "audioio/audioio-buffered.h"

/// Sound files through libsndfile. The name's ending chooses the kind of a new file. open() refuses
/// to update a file whose sound wouldn't stay as it is.
class SNDFILE_INTERFACE : public AUDIO_OBJECT<SNDFILE_INTERFACE, AUDIO_IO_BUFFERED> {
 public:
  /// The second is the file's name when the first is "sndfile"; an ending in the third, such as
  /// ".voc", wins over that of the name.
  static constexpr const char* parameter_list = "filename,opt_filename,format";

  explicit SNDFILE_INTERFACE(const std::string& file_name = "") { set_label(file_name); }
  ~SNDFILE_INTERFACE() override;

  std::string name() const override { return "Libsndfile object"; }
  std::string description() const override {
    return "Libsndfile object. Supports all commona audio formats.";
  }
  bool locked_audio_format() const override { return true; }

  int read_samples(unsigned char* target, int frames) override;
  void write_samples(const unsigned char* source, int frames) override;

  void open() override;
  void close() override;
  void flush(bool ended) override;
  bool finished() const override { return finished_; }
  std::string file_name() const override {
    return label() == "sndfile" ? get_parameter(2) : label();
  }
  void seek_position() override;

 protected:
  int transfer_format() const override { return transfer_format_; }

 private:
  struct CLOSER {
    void operator()(SNDFILE* file) const { sf_close(file); }
  };

  void open_file();
  /// Describes a new file.
  SF_INFO info_for(const std::string& ending) const;
  void take_format(const SF_INFO& info);

  std::unique_ptr<SNDFILE, CLOSER> file_;
  std::vector<short> shorts_;
  int transfer_format_ = sfmt_f32_le;
  int64_t most_bytes_ = 0;
  bool keeps_old_ = false;     ///< `file_` is a trial in memory until the first sample
  bool is_updatable_ = false;  ///< its header can be written again
  bool finished_ = false;
};
