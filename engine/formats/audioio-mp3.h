#pragma once

#include <string>

#include "formats/audioio-forked-coder.h"

/// MPEG audio, layers I to III. The file's first headers tell its rate and length; a decoder starts
/// at any frame.
class MP3FILE : public FORKED_CODER_OBJECT<MP3FILE> {
 public:
  /// The second is the bitrate of a new file, in bits per second.
  static constexpr const char* parameter_list = "label,birate";

  explicit MP3FILE(const std::string& file_name = "");

  /// "%o" of the decoder is the number of frames to skip, "%B" of the encoder are kbit/s.
  static void set_mp3_input_cmd(const std::string& command) { input_cmd_ = command; }
  static void set_mp3_output_cmd(const std::string& command) { output_cmd_ = command; }

  std::string name() const override { return "Mp3 stream"; }
  std::string description() const override {
    return "Interface for mp3 decoders and encoders that support input/output using standard "
           "streams.";
  }
  void set_parameter(int param, std::string value) override;
  bool supports_seeking() const override { return true; }

 protected:
  void examine_input() override;
  void adapt_format() override;
  void fill_fields(AUDIO_IO_FORKED_STREAM& stream) override;
  void report_write_failure() override;

 private:
  static const KIND kKind;
  static std::string input_cmd_, output_cmd_;

  int pcm_per_frame_ = 1;  ///< samples in one MP3 frame
};
