#pragma once

#include <string>
#include <utility>
#include <vector>

#include "audioio/midiio.h"
#include "basics/relaxed.h"

/// A port of the ALSA sequencer. Parameter 2 is the address of the port that it is connected to,
/// such as "64:0" or "Keyboard"; others can be connected from outside.
class MIDI_IO_ASEQ : public MIDI_IO {
 public:
  explicit MIDI_IO_ASEQ(std::string device_name = "")
      : MIDI_IO("alsaseq", std::move(device_name)) {}
  ~MIDI_IO_ASEQ() override;

  std::string name() const override { return "ALSA Sequencer MIDI"; }
  MIDI_IO_ASEQ* new_instance() const override { return new MIDI_IO_ASEQ(); }

  bool supports_nonblocking_mode() const override { return true; }
  void open() override;
  void close() override;
  /// Controllers and system-exclusive messages; what doesn't fit comes with the next call.
  long read_bytes(void* target, long bytes) override;
  /// One message.
  long write_bytes(const void* source, long bytes) override;
  int poll_descriptor() const override;
  bool finished() const override { return failed_; }
  /// False when nothing has come before the time-out.
  bool wait_for_input(int milliseconds);

 private:
  /// Adds the next event's bytes to the received ones. Answers 0 when there is none now, below 0
  /// after an error.
  int receive();

  struct _snd_seq* sequencer_ = nullptr;
  struct snd_midi_event* parser_ = nullptr;
  int port_ = -1;
  std::vector<unsigned char> received_;
  Relaxed<bool> failed_ = false;
};
