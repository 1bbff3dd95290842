#pragma once

#include <string>
#include <utility>

#include "audioio/audio-object.h"
#include "audioio/audioio-proxy.h"
#include "base/resource-file.h"
#include "base/vmr-audio-time.h"

/// A text file that names another audio object, the child, and says where its audio lies on this
/// one's timeline:
///
///   source = take.wav
///   offset = 2.5            seconds of silence before it
///   start-position = 1.0    where in the child to begin
///   length = 4.0            how much of the child to use; without it, up to the child's end
///   looping = true
class VWFFILE : public AUDIO_IO_PROXY {
 public:
  explicit VWFFILE(AUDIO_OBJECT_FACTORY factory, const std::string& file_name = "")
      : factory_(factory) {
    set_label(file_name);
  }
  ~VWFFILE() override;

  VWFFILE* clone() const override { return new VWFFILE(factory_, label()); }
  VWFFILE* new_instance() const override { return new VWFFILE(factory_); }

  std::string name() const override { return "Volmira wave file"; }
  std::string description() const override {
    return "Special format acts as a wrapper for other file formats. It can used for looping, "
           "audio data relocation and other special tasks.";
  }
  // The parameter is this object's own: a setup that is saved must not name the child instead.
  std::string parameter_names() const override { return "label"; }
  void set_parameter(int param, std::string value) override {
    if (param == 1) set_label(std::move(value));
  }
  std::string get_parameter(int param) const override { return param == 1 ? label() : ""; }
  bool supports_seeking() const override { return true; }
  bool finite_length_stream() const override { return !looping_; }
  bool locked_audio_format() const override { return true; }
  std::string file_name() const override;

  void read_buffer(SAMPLE_BUFFER* buffer) override;
  void write_buffer(SAMPLE_BUFFER* buffer) override;
  void open() override;
  void close() override;
  bool finished() const override;
  void seek_position() override;

 private:
  std::string source_in(const RESOURCE_FILE& file) const;
  VMR_AUDIO_TIME read_time(const std::string& key) const;
  void write_vwf_data();
  void read_around_loop(SAMPLE_BUFFER* buffer);
  /// Where the child is when this object is at its present position.
  int64_t child_position() const;

  const AUDIO_OBJECT_FACTORY factory_;
  VMR_AUDIO_TIME offset_, start_, length_;
  std::string source_;
  bool looping_ = false;
  bool child_active_ = false;  ///< its audio is being read or written
  bool write_failed_ = false;
  SAMPLE_BUFFER part_;  ///< what goes to one side of a loop's end
  RESOURCE_FILE vwf_file_;
};
