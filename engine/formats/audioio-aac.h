/*
 * Declares the audio object for AAC, which leaves the work to the forked coder base and supplies a
 * description of the coder, the format and the failure message.
 */
#pragma once

#include <string>

#include "formats/audioio-forked-coder.h"

/// AAC streams and MP4 files.
class AAC_FORKED_INTERFACE : public FORKED_CODER_OBJECT<AAC_FORKED_INTERFACE> {
 public:
  explicit AAC_FORKED_INTERFACE(const std::string& file_name = "")
      : FORKED_CODER_OBJECT(kKind, file_name) {}

  // Static like the strings they set, so one call affects all objects of this class.
  static void set_aac_input_cmd(const std::string& command) { input_cmd_ = command; }
  static void set_aac_output_cmd(const std::string& command) { output_cmd_ = command; }

  std::string name() const override { return "AAC stream"; }
  std::string description() const override {
    return "Interface to FAAC/FAAD encoder and decoder using UNIX pipe i/o.";
  }

 protected:
  void adapt_format() override;
  void report_write_failure() override;

 private:
  static const KIND kKind;
  static std::string input_cmd_, output_cmd_;
};
