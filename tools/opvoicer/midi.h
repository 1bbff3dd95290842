// What the synthesizer is told, and the port of the ALSA sequencer through which it hears it.
#pragma once

#include <alsa/asoundlib.h>

#include <span>

#include "tools/opvoicer/console.h"
#include "tools/opvoicer/voice.h"

/// Sends system-exclusive messages to everybody who is connected to the port. Bytes of 128 and
/// more, which would end a message, go without their highest bit. What fails later than `MidiInit`
/// is said on the console's message line.
class MidiPort {
 public:
  explicit MidiPort(Console& console) : console_(console) {}
  ~MidiPort();
  MidiPort(const MidiPort&) = delete;
  MidiPort& operator=(const MidiPort&) = delete;

  /// Opens the port; false when that fails, which it has said on standard error.
  bool MidiInit();

  int client() const { return snd_seq_client_id(sequencer_); }
  int port() const { return port_; }

  /// One voice, for the synthesizer's edit buffer. It also switches all operators on.
  void PutUnpacked(const UnpackedVoice& voice);
  /// A whole bank.
  static constexpr int BANK = 32;
  void PutBank(std::span<const PackedVoice, BANK> voices);
  /// One parameter of the voice in the synthesizer's edit buffer.
  void PutParm(int number, int value);

 private:
  void PutMidiMsg(std::span<uint8_t> message);

  Console& console_;
  snd_seq_t* sequencer_ = nullptr;
  int port_ = -1;
};
