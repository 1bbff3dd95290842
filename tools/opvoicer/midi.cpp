/*
 * Builds system-exclusive messages and hands them to the ALSA sequencer. Voices and banks are
 * wrapped by one helper in a head, a checksum and an end, while a single parameter makes a short
 * message without a checksum. They all leave through PutMidiMsg, which needs the sequencer and the
 * port that a successful MidiInit has opened.
 */
#include "tools/opvoicer/midi.h"

#include <algorithm>
#include <cstdio>
#include <numeric>

namespace {

constexpr uint8_t DevChannel = 0;
constexpr uint8_t BEGIN = 0xF0, MAKER = 0x43, END = 0xF7;

uint8_t SevenBits(int value) { return value & 0x7F; }

/// `dump`: room for the head, the data, their checksum and the end.
void FillDump(std::span<uint8_t> dump, std::array<uint8_t, 3> kind, const uint8_t* data) {
  const std::array<uint8_t, 6> head = {BEGIN, MAKER, DevChannel, kind[0], kind[1], kind[2]};
  std::copy(head.begin(), head.end(), dump.begin());
  const std::span<uint8_t> body = dump.subspan(head.size(), dump.size() - head.size() - 2);
  std::transform(data, data + body.size(), body.begin(), SevenBits);
  // The data and the checksum add up to a multiple of 128: for a sum of 200 it is 56, as 200 + 56
  // = 256.
  dump[dump.size() - 2] = SevenBits(-std::accumulate(body.begin(), body.end(), 0));
  dump.back() = END;
}

}  // namespace

MidiPort::~MidiPort() {
  // Null when the sequencer was not opened; the port can be missing although the sequencer is
  // open.
  if (!sequencer_) return;
  snd_seq_drain_output(sequencer_);
  if (port_ >= 0) snd_seq_delete_simple_port(sequencer_, port_);
  snd_seq_close(sequencer_);
}

bool MidiPort::MidiInit() {
  const int error = snd_seq_open(&sequencer_, "hw", SND_SEQ_OPEN_OUTPUT, 0);
  if (error < 0) {
    std::fprintf(stderr, "MidiInit: could not open sequencer: %s\n", snd_strerror(error));
    return false;
  }
  snd_seq_set_client_name(sequencer_, "Opvoicer");
  port_ = snd_seq_create_simple_port(sequencer_, "Opvoicer",
                                     SND_SEQ_PORT_CAP_READ | SND_SEQ_PORT_CAP_SUBS_READ,
                                     SND_SEQ_PORT_TYPE_MIDI_GENERIC);
  if (port_ < 0) {
    std::fprintf(stderr, "MidiInit: error creating port: %s\n", snd_strerror(port_));
  }
  return port_ >= 0;
}

void MidiPort::PutUnpacked(const UnpackedVoice& voice) {
  std::array<uint8_t, 6 + sizeof voice + 2> SingleDump;
  FillDump(SingleDump, {0x00, 0x01, 0x1B}, voice.data());
  PutMidiMsg(SingleDump);
}

void MidiPort::PutBank(std::span<const PackedVoice, BANK> voices) {
  std::array<uint8_t, 6 + BANK * sizeof(PackedVoice) + 2> BulkDump;
  // Reads the whole bank through a pointer to its first byte, as the voices lie in the span
  // without gaps.
  FillDump(BulkDump, {0x09, 0x10, 0x00}, voices.data()->data());
  PutMidiMsg(BulkDump);
}

void MidiPort::PutParm(int number, int value) {
  // The number takes two bytes of seven bits: 155 becomes 1 and 27.
  std::array<uint8_t, 7> message = {
      BEGIN, MAKER, 0x10 | DevChannel, SevenBits(number / 128), SevenBits(number), SevenBits(value),
      END};
  PutMidiMsg(message);
}

void MidiPort::PutMidiMsg(std::span<uint8_t> message) {
  snd_seq_event_t event;
  snd_seq_ev_clear(&event);
  snd_seq_ev_set_source(&event, port_);
  snd_seq_ev_set_subs(&event);
  snd_seq_ev_set_direct(&event);
  // The event only points at the bytes, so the message must live until it is put out.
  snd_seq_ev_set_sysex(&event, message.size(), message.data());
  int error = snd_seq_event_output(sequencer_, &event);
  if (error < 0) {
    console_.Message("PutMidiMsg: could not write output: %s", snd_strerror(error));
    return;
  }
  // Until here the event may wait in the output buffer; draining sends it.
  error = snd_seq_drain_output(sequencer_);
  if (error < 0) {
    console_.Message("PutMidiMsg: error draining output: %s", snd_strerror(error));
    snd_seq_drop_output_buffer(sequencer_);  // or it would come with the next message
  }
}
