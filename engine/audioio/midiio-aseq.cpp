/*
 * Turns events of the ALSA sequencer into a stream of MIDI bytes, and messages back into events.
 * On the way in, read_bytes() takes from received_, which receive() refills one event at a time;
 * on the way out, write_bytes() makes one event and sends it to the port's subscribers. Both ways
 * share parser_, which like sequencer_ is usable only between a successful open() and close(), so
 * reading, writing and waiting need an open device. A read error or a message that can't be
 * encoded sets failed_, which stays until the next open().
 */
#include "audioio/midiio-aseq.h"

#include <alsa/asoundlib.h>
#include <poll.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>

#include "base/vmr-logger.h"

namespace {

constexpr size_t kParserBytes = 16;  // any message but a system-exclusive one

constexpr MODULE_LOG Log("midiio-aseq");

bool IsWanted(const snd_seq_event_t& event) {
  constexpr std::array<int, 5> kTypes = {SND_SEQ_EVENT_CONTROLLER, SND_SEQ_EVENT_CONTROL14,
                                         SND_SEQ_EVENT_NONREGPARAM, SND_SEQ_EVENT_REGPARAM,
                                         SND_SEQ_EVENT_SYSEX};
  return std::find(kTypes.begin(), kTypes.end(), event.type) != kTypes.end();
}

}  // namespace

MIDI_IO_ASEQ::~MIDI_IO_ASEQ() {
  if (is_open()) MIDI_IO_ASEQ::close();
}

void MIDI_IO_ASEQ::open() {
  const bool reads = io_mode() != io_write, writes = io_mode() != io_read;
  Log(VMR_LOGGER::SYSTEM, "Opening ALSA sequencer");
  const int direction = (reads ? SND_SEQ_OPEN_INPUT : 0) | (writes ? SND_SEQ_OPEN_OUTPUT : 0);
  // Without blocking, an empty input queue gives -EAGAIN, which receive() turns into 0. A failure
  // here or below returns before set_open(), so the destructor has nothing to close.
  if (snd_seq_open(&sequencer_, "default", direction, SND_SEQ_NONBLOCK) < 0) return;
  snd_seq_set_client_name(sequencer_, "volmira");
  // What others may do with the port.
  const unsigned capabilities = (reads ? SND_SEQ_PORT_CAP_WRITE | SND_SEQ_PORT_CAP_SUBS_WRITE : 0) |
                                (writes ? SND_SEQ_PORT_CAP_READ | SND_SEQ_PORT_CAP_SUBS_READ : 0);
  port_ = snd_seq_create_simple_port(sequencer_, "volmira", capabilities,
                                     SND_SEQ_PORT_TYPE_MIDI_GENERIC);
  if (port_ < 0 || snd_midi_event_new(kParserBytes, &parser_) < 0) {
    snd_seq_close(sequencer_);
    return;
  }
  snd_midi_event_no_status(parser_, 1);  // each message whole, without running status
  snd_seq_addr_t peer;
  // No address, or one that can't be resolved, isn't a failure: the port opens unconnected.
  if (!device_name().empty() &&
      snd_seq_parse_address(sequencer_, &peer, device_name().c_str()) == 0) {
    if (reads) snd_seq_connect_from(sequencer_, port_, peer.client, peer.port);
    if (writes) snd_seq_connect_to(sequencer_, port_, peer.client, peer.port);
  }
  received_.clear();
  failed_ = false;
  set_open(true);
}

void MIDI_IO_ASEQ::close() {
  snd_midi_event_free(parser_);
  snd_seq_delete_simple_port(sequencer_, port_);
  snd_seq_close(sequencer_);
  set_open(false);
}

int MIDI_IO_ASEQ::poll_descriptor() const {
  pollfd entry{-1, 0, 0};
  if (is_open()) snd_seq_poll_descriptors(sequencer_, &entry, 1, POLLIN | POLLOUT);
  return entry.fd;
}

bool MIDI_IO_ASEQ::wait_for_input(int milliseconds) {
  pollfd entry{-1, 0, 0};
  snd_seq_poll_descriptors(sequencer_, &entry, 1, POLLIN);
  return poll(&entry, 1, milliseconds) > 0;
}

// Asked for 1 byte when a 3-byte controller message arrives, it gives the first and keeps 2 in
// received_ for later calls. Unwanted events add no bytes, so the loop goes on past them until
// there is enough or the queue is empty.
long MIDI_IO_ASEQ::read_bytes(void* target, long bytes) {
  while (static_cast<long>(received_.size()) < bytes) {
    const int result = receive();
    if (result < 0) {
      failed_ = true;
      Log(VMR_LOGGER::SYSTEM, "error while reading from ALSA sequencer: ", snd_strerror(result));
      return result;
    }
    if (result == 0) break;
  }
  const long count = std::min<long>(bytes, received_.size());
  std::memcpy(target, received_.data(), count);
  received_.erase(received_.begin(), received_.begin() + count);
  return count;
}

int MIDI_IO_ASEQ::receive() {
  snd_seq_event_t* event = nullptr;
  const int result = snd_seq_event_input(sequencer_, &event);
  if (result == -EAGAIN) return 0;
  if (result == -ENOSPC) {  // more came than was read in time; it goes on with the next event
    Log(VMR_LOGGER::SYSTEM, "The ALSA sequencer has lost events.");
    return 1;
  }
  if (result < 0 || !event) return result;
  if (!IsWanted(*event)) return 1;
  const size_t before = received_.size();
  // Decoding writes straight into received_, so it grows by the most that the event can take and
  // is then cut to what came out; a negative result leaves it as it was.
  const size_t most = event->type == SND_SEQ_EVENT_SYSEX ? event->data.ext.len : kParserBytes;
  received_.resize(before + most);
  const long decoded = snd_midi_event_decode(parser_, received_.data() + before, most, event);
  received_.resize(before + std::max(decoded, 0L));
  return 1;
}

long MIDI_IO_ASEQ::write_bytes(const void* source, long bytes) {
  // A long system-exclusive message must fit into one event, since fewer bytes encoded than given
  // count as a failure.
  snd_midi_event_resize_buffer(parser_, std::max<size_t>(bytes, kParserBytes));
  snd_seq_event_t event;
  snd_seq_ev_clear(&event);
  const long encoded =
      snd_midi_event_encode(parser_, static_cast<const unsigned char*>(source), bytes, &event);
  if (encoded != bytes || event.type == SND_SEQ_EVENT_NONE) {
    failed_ = true;
    return encoded;
  }
  snd_seq_ev_set_source(&event, port_);
  snd_seq_ev_set_subs(&event);
  snd_seq_ev_set_direct(&event);
  snd_seq_event_output(sequencer_, &event);
  // The library buffers output; without this the message could stay there.
  snd_seq_drain_output(sequencer_);
  return encoded;
}
