#pragma once

#include <string>

#include "audioio/audio-object.h"
#include "audioio/audioio-buffered.h"
#include "base/vmr-logger.h"
#include "formats/audioio-forked-stream.h"

/// Base of the files that an outside program decodes or encodes. The program starts with the first
/// transfer; before that, open() only tries whether the encoder takes the format. Behind a seek the
/// decoder's sound is dropped up to the new position, from the file's beginning when that lies
/// behind; URLs always begin anew. An encoder goes on where it is, with silence when it is sent
/// ahead. After an encoder has ended, nothing more is written until the object is opened again, or
/// is moved to the beginning of a file that is complete: a new encoder replaces what there is.
class AUDIO_IO_FORKED_CODER : public AUDIO_IO_BUFFERED {
 public:
  /// What differs between the kinds of coders.
  struct KIND {
    MODULE_LOG log;
    const char* error_prefix;    ///< "AUDIOIO-OGG: "
    const char* cleaning_child;  ///< is followed by its process id
    int start_failure_level;
    // The command templates of the class, read anew at each start. See AUDIO_IO_FORKED_STREAM for
    // their fields.
    const std::string& input_command;
    const std::string& output_command;
    const char* encoder = nullptr;  ///< the name that is logged when it starts, if any
  };

  AUDIO_IO_FORKED_CODER(const KIND& kind, const std::string& file_name) : kind_(kind) {
    set_label(file_name);
  }
  ~AUDIO_IO_FORKED_CODER() override;

  int supported_io_modes() const override { return io_read | io_write; }
  bool supports_seeking() const override { return false; }
  bool locked_audio_format() const override { return true; }

  void open() override;
  void close() override;
  void flush(bool ended) override;
  bool finished() const override { return finished_rep; }
  std::string file_name() const override { return label(); }
  void seek_position() override;
  int read_samples(unsigned char* target, int frames) override;
  void write_samples(const unsigned char* source, int frames) override;

 protected:
  /// Throws SETUP_ERROR unless there is something to read.
  virtual void examine_input();
  /// Sets the format that the programs understand: 16-bit stereo, unless a class knows better.
  virtual void adapt_format() {
    set_channels(2);
    set_sample_format(sfmt_s16);
  }
  /// Fills the fields of the command that only this kind has.
  virtual void fill_fields(AUDIO_IO_FORKED_STREAM&) {}
  /// Where a decoder begins that is started for the present position: there or before it.
  virtual int64_t decoder_start() const { return 0; }
  virtual std::string decoder_description() const { return kind_.input_command; }
  /// Hands samples to the encoder; false when it doesn't take them all.
  virtual bool encode(const unsigned char* source, int frames) {
    return stream_.write_bytes(source, static_cast<size_t>(frames) * frame_size());
  }
  virtual void report_write_failure() {}

  /// Integer samples of that size; those of 8 bits are unsigned.
  void set_integer_format(int bits, int endianness);
  /// In bits per second; 128000 for a text that isn't a positive number.
  static std::string valid_bitrate(const std::string& text);

  /// URLs are left to the program.
  bool is_url() const { return file_name().find("://") != std::string::npos; }
  void log_start_failure(const std::string& command, const std::string& hint = "") const;

  const KIND& kind_;
  AUDIO_IO_FORKED_STREAM stream_;

 private:
  void examine_output() const;
  void try_encoder();
  void start_coder(const std::string& file);
  void end_coder();
  void stop_coder();

  bool triggered_rep = false;    ///< a program was started for the present stream
  int64_t stream_position_ = 0;  ///< where its stream has got to, in samples
  bool finished_rep = false;
  bool complete_rep = false;  ///< the song that is written has ended
};

/// What the classes of coders have in common: see AUDIO_OBJECT. Copies also have the format.
template <typename Class>
class FORKED_CODER_OBJECT : public AUDIO_OBJECT<Class, AUDIO_IO_FORKED_CODER> {
 public:
  using AUDIO_OBJECT<Class, AUDIO_IO_FORKED_CODER>::AUDIO_OBJECT;

  AUDIO_IO_FORKED_CODER* clone() const override {
    AUDIO_IO_FORKED_CODER* copy = AUDIO_OBJECT<Class, AUDIO_IO_FORKED_CODER>::clone();
    copy->assign_audio_format(this->get_audio_format());
    return copy;
  }
  AUDIO_IO_FORKED_CODER* new_instance() const override { return clone(); }
};
