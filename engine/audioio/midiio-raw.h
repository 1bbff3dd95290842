#pragma once

#include <string>
#include <utility>

#include "audioio/midiio.h"
#include "basics/relaxed.h"

/// A MIDI device file, or anything else that gives or takes bytes; parameter 2 is its name.
class MIDI_IO_RAW : public MIDI_IO {
 public:
  explicit MIDI_IO_RAW(std::string device_name = "") : MIDI_IO("rawmidi", std::move(device_name)) {}
  ~MIDI_IO_RAW() override;

  std::string name() const override { return "Raw MIDI"; }
  MIDI_IO_RAW* new_instance() const override { return new MIDI_IO_RAW(); }

  bool supports_nonblocking_mode() const override { return true; }
  void open() override;
  void close() override;
  /// One byte at most.
  long read_bytes(void* target, long bytes) override;
  long write_bytes(const void* source, long bytes) override;
  int poll_descriptor() const override { return descriptor_; }
  bool finished() const override { return finished_; }

 private:
  int descriptor_ = -1;
  Relaxed<bool> finished_ = false;
};
