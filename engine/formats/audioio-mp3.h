#pragma once

#include <string>
#include <vector>

#include "formats/audioio-forked-coder.h"
#include "formats/mp3-header.h"

/// MPEG audio, layers I to III. The file's first headers tell its rate and length; a decoder starts
/// at any frame. The encoder always gets two channels: the same ones when there is only one.
class MP3FILE : public FORKED_CODER_OBJECT<MP3FILE> {
 public:
  /// The second is the bitrate of a new file, in bits per second.
  static constexpr const char* parameter_list = "label,birate";

  explicit MP3FILE(const std::string& file_name = "") : FORKED_CODER_OBJECT(kKind, file_name) {}

  /// "%o" of the decoder is the number of frames to skip, "%B" of the encoder are kbit/s.
  static void set_mp3_input_cmd(const std::string& command) { input_cmd_ = command; }
  static void set_mp3_output_cmd(const std::string& command) { output_cmd_ = command; }

  std::string name() const override { return "Mp3 stream"; }
  std::string description() const override {
    return "Interface for mp3 decoders and encoders that support input/output using standard "
           "streams.";
  }
  std::string get_parameter(int param) const override;

 protected:
  void examine_input() override;
  void adapt_format() override;
  void fill_fields(AUDIO_IO_FORKED_STREAM& stream) override;
  int64_t decoder_start() const override;
  bool encode(const unsigned char* source, int frames) override;
  void report_write_failure() override;

 private:
  static const KIND kKind;
  static std::string input_cmd_, output_cmd_;

  /// The decoder skips so many frames to get near the present position.
  int64_t frames_to_skip() const;

  MP3_STREAM_INFO info_;
  std::vector<int16_t> both_sides_;
};
