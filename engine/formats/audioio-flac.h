/*
 * Adds to the forked coder a format of its own and two command strings that all objects of the
 * class share, so setting one isn't limited to a single file.
 */
#pragma once

#include <string>

#include "formats/audioio-forked-coder.h"

/// FLAC files.
class FLAC_FORKED_INTERFACE : public FORKED_CODER_OBJECT<FLAC_FORKED_INTERFACE> {
 public:
  explicit FLAC_FORKED_INTERFACE(const std::string& file_name = "")
      : FORKED_CODER_OBJECT(kKind, file_name) {}

  static void set_flac_input_cmd(const std::string& command) { input_cmd_ = command; }
  static void set_flac_output_cmd(const std::string& command) { output_cmd_ = command; }

  std::string name() const override { return "FLAC stream"; }
  std::string description() const override {
    return "Interface to FLAC decoders and encoders using UNIX pipe i/o.";
  }

 protected:
  void adapt_format() override;

 private:
  // The base keeps a reference to it, so it has to outlive the objects.
  static const KIND kKind;
  static std::string input_cmd_, output_cmd_;
};
