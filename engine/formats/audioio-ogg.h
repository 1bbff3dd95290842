#pragma once

#include <string>

#include "formats/audioio-forked-coder.h"

/// Ogg Vorbis files.
class OGG_VORBIS_INTERFACE : public FORKED_CODER_OBJECT<OGG_VORBIS_INTERFACE> {
 public:
  /// The second is the bitrate of a new file, in bits per second.
  static constexpr const char* parameter_list = "label,bitrate";

  explicit OGG_VORBIS_INTERFACE(const std::string& file_name = "")
      : FORKED_CODER_OBJECT(kKind, file_name) {}

  /// "%B" of the encoder are kbit/s.
  static void set_ogg_input_cmd(const std::string& command) { input_cmd_ = command; }
  static void set_ogg_output_cmd(const std::string& command) { output_cmd_ = command; }

  std::string name() const override { return "Ogg Vorbis stream"; }
  std::string description() const override {
    return "Interface for Ogg Vorbis decoders and encoders using UNIX pipe i/o.";
  }
  std::string get_parameter(int param) const override;

 protected:
  void adapt_format() override;
  void fill_fields(AUDIO_IO_FORKED_STREAM& stream) override;
  std::string decoder_description() const override { return stream_.fork_command(); }

 private:
  static const KIND kKind;
  static std::string input_cmd_, output_cmd_;
};
