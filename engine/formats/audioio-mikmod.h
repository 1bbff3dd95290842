#pragma once

#include <string>

#include "formats/audioio-forked-coder.h"

/// Tracker modules, played by an outside program at the chain setup's rate.
class MIKMOD_INTERFACE : public FORKED_CODER_OBJECT<MIKMOD_INTERFACE> {
 public:
  /// The second is the file's name when the first is "mikmod".
  static constexpr const char* parameter_list = "filename,opt_filename";

  explicit MIKMOD_INTERFACE(const std::string& file_name = "uninitialized")
      : FORKED_CODER_OBJECT(kKind, file_name) {}

  static void set_mikmod_cmd(const std::string& command) { cmd_ = command; }

  std::string name() const override { return "MikMod tracker module"; }
  std::string description() const override {
    return "Interface to module players that support UNIX pipe i/o.";
  }
  int supported_io_modes() const override { return io_read; }
  bool locked_audio_format() const override { return false; }
  void write_samples(const unsigned char*, int) override {}
  std::string file_name() const override;

 private:
  static const KIND kKind;
  static std::string cmd_;
};
