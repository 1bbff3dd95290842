/*
 * Makes a MIDI file a source of sound that can only be read, with an outside converter doing the
 * work. The command is shared by the objects of the class.
 */
#pragma once

#include <string>

#include "formats/audioio-forked-coder.h"

/// MIDI files, turned into sound by an outside program at the chain setup's rate.
class TIMIDITY_INTERFACE : public FORKED_CODER_OBJECT<TIMIDITY_INTERFACE> {
 public:
  explicit TIMIDITY_INTERFACE(const std::string& file_name = "uninitialized")
      : FORKED_CODER_OBJECT(kKind, file_name) {}

  static void set_timidity_cmd(const std::string& command) { cmd_ = command; }

  std::string name() const override { return "MIDI-to-audio stream"; }
  std::string description() const override {
    return "Interface to MIDI-to-audio converters that support UNIX pipe i/o.";
  }
  // As there is no mode that writes, write_samples() has nothing to do.
  int supported_io_modes() const override { return io_read; }
  bool locked_audio_format() const override { return false; }
  void write_samples(const unsigned char*, int) override {}

 private:
  static const KIND kKind;
  static std::string cmd_;
};
