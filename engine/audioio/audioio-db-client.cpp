/*
 * Stands between the engine and an audio object whose data a server moves on another thread.
 * open() registers the child with the server and gets a ring of slots; read_buffer() and
 * write_buffer() copy from or to that ring and then signal the server. With a paced server they
 * don't wait: missing input becomes silence, and output that finds no free slot becomes a gap
 * noted in the ring. Seeking and flushing go through the server as well, and close() gives the
 * ring back.
 */
#include "audioio/audioio-db-client.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "audioio/audioio-db-server.h"
#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

namespace {

constexpr char kUnit[] = "audioio-db-client";
constexpr MODULE_LOG Log(kUnit);

}  // namespace

AUDIO_IO_DB_CLIENT::AUDIO_IO_DB_CLIENT(AUDIO_IO_DB_SERVER* server, AUDIO_IO* child)
    : server_(server) {
  borrow_child(child);
  init();
}

AUDIO_IO_DB_CLIENT::AUDIO_IO_DB_CLIENT(AUDIO_IO_DB_SERVER* server, std::unique_ptr<AUDIO_IO> child)
    : server_(server) {
  set_child(std::move(child));
  init();
}

void AUDIO_IO_DB_CLIENT::init() {
  Log(VMR_LOGGER::OBJECTS, "DB-client created for ", child()->label(), ".");
  assign_audio_format(child()->get_audio_format());
  set_position_in_samples(child()->position_in_samples());
  set_length_in_samples(child()->length_in_samples());
  AUDIO_IO_PROXY::set_buffersize(child()->buffersize());
  set_io_mode(child()->io_mode());
  set_label(child()->label());
  toggle_nonblocking_mode(child()->nonblocking_mode());
}

AUDIO_IO_DB_CLIENT::~AUDIO_IO_DB_CLIENT() {
  Log(VMR_LOGGER::OBJECTS, "destructor ", label(), ".");
  if (is_open()) AUDIO_IO_DB_CLIENT::close();
  if (xruns_ > 0) std::fprintf(stderr, "(audioio-db-client) There were total %d xruns.\n", xruns_);
}

AUDIO_IO_DB_CLIENT* AUDIO_IO_DB_CLIENT::clone() const {
  std::fputs("audioio-db-client.h: Not implemented!\n", stderr);
  return nullptr;
}

void AUDIO_IO_DB_CLIENT::set_buffersize(int samples) {
  // With a ring, the child is in the hands of the disk thread, so only the client's own size
  // changes. read_buffer() cuts longer slots down to it.
  if (ring_)
    buffersize_rep = samples;
  else
    AUDIO_IO_PROXY::set_buffersize(samples);
}

void AUDIO_IO_DB_CLIENT::open() {
  Log(VMR_LOGGER::OBJECTS, "open ", label(), ".");
  if (!child()->is_open()) child()->open();
  // Taken again after init(), because opening the child may have settled its format and length.
  assign_audio_format(child()->get_audio_format());
  set_length_in_samples(child()->length_in_samples());

  lost_ = 0;
  renew_ring();
  AUDIO_IO::open();
}

void AUDIO_IO_DB_CLIENT::renew_ring() {
  // The old registration goes first, so that a child isn't registered twice when its ring is
  // renewed.
  if (ring_) server_->unregister_client(child());
  server_->register_client(child());
  ring_ = server_->get_client_buffer(child());
}

void AUDIO_IO_DB_CLIENT::close() {
  Log(VMR_LOGGER::OBJECTS, "close ", label(), ".");
  if (ring_) server_->unregister_client(child());
  ring_ = nullptr;
  AUDIO_IO_PROXY::close();
}

std::string AUDIO_IO_DB_CLIENT::error() const {
  const std::string other = AUDIO_IO_PROXY::error();
  // Lateness only shows when there is no other error to tell. At 48000 Hz, 24000 lost samples read
  // as 0.5 s.
  return other.empty() ? lateness() : other;
}

std::string AUDIO_IO_DB_CLIENT::lateness() const {
  if (lost_ == 0) return "";
  return (STRING_BUILDER() << "The disk was too slow for \"" << child()->label() << "\": "
                           << static_cast<double>(lost_) / samples_per_second() << " s are silent.")
      .text();
}

void AUDIO_IO_DB_CLIENT::flush(bool ended) { server_->flush_client(child(), ended); }

void AUDIO_IO_DB_CLIENT::lose(int samples, bool is_new) {
  lost_ += samples;
  // Every lost sample adds up, but a break counts as one xrun however many periods it lasts.
  if (!is_new) return;
  ++xruns_;
  ring_->count_xrun();
}

void AUDIO_IO_DB_CLIENT::read_buffer(SAMPLE_BUFFER* buffer) {
  DBC_CHECK(ring_ != nullptr, "pbuffer_repp != 0");
  buffer->set_length_in_samples(0);
  if (!ring_) return;
  if (!server_->is_paced()) server_->wait_for_slot(*ring_, true);
  // Asked before the ring is looked at. The disk thread may fill its last slot and finish in
  // between, and asking afterwards could end the object with that slot unread.
  const bool ended = ring_->finished();
  // Silence has already been played in place of these slots. Two missed periods of 1024 frames
  // make late_ 2048, so the next two slots are dropped and the third is on time again.
  for (; late_ > 0 && ring_->read_space() > 0; ring_->advance_read_pointer())
    late_ = std::max(late_ - ring_->read_slot().length_in_samples(), 0);

  if (ring_->read_space() > 0) {
    const SAMPLE_BUFFER& slot = ring_->read_slot();
    buffer->set_number_of_channels(slot.number_of_channels());
    buffer->copy_matching_channels(slot);
    if (buffer->length_in_samples() > buffersize()) buffer->set_length_in_samples(buffersize());
    ring_->advance_read_pointer();
  } else if (ended) {
    finished_ = true;
    return;
  } else {
    buffer->set_number_of_channels(channels());
    buffer->set_length_in_samples(buffersize());
    buffer->silence();
    // Only the first silent period of a break finds late_ at 0, so this must come before late_
    // grows.
    lose(buffersize(), late_ == 0);
    late_ += buffersize();
  }
  server_->signal_client_activity();
  move_position_in_samples(buffer->length_in_samples());
}

void AUDIO_IO_DB_CLIENT::write_buffer(SAMPLE_BUFFER* buffer) {
  DBC_CHECK(ring_ != nullptr, "pbuffer_repp != 0");
  if (!ring_) return;
  if (ring_->finished()) {
    finished_ = true;
    return;
  }
  // Chains may make a period longer, or give it more channels than the file has.
  const int length = buffer->length_in_samples();
  // Goes in parts that a slot holds without growing: with slots of 1024 frames, 2500 become 1024,
  // 1024 and 452.
  for (int start = 0; start < length; start += ring_->buffersize()) {
    const int end = std::min(start + ring_->buffersize(), length);
    if (!server_->is_paced()) server_->wait_for_slot(*ring_, false);
    if (ring_->write_space() == 0) {
      // skip() is true only for the first missing part behind a filled slot, so a gap over several
      // periods is one xrun.
      lose(end - start, ring_->skip(end - start));
      continue;
    }
    SAMPLE_BUFFER& slot = ring_->write_slot();
    // Limited to the ring's channels during the copy, so that the slot needn't grow; afterwards it
    // gets the ring's full count, also when the buffer had fewer.
    slot.set_number_of_channels(std::min(buffer->number_of_channels(), ring_->channels()));
    slot.set_length_in_samples(end - start);
    slot.copy_range(*buffer, start, end, 0);
    slot.set_number_of_channels(ring_->channels());
    ring_->advance_write_pointer();
  }
  server_->signal_client_activity();
  // Lost parts count too, so the client keeps in step with the engine while the ring remembers the
  // gap.
  move_position_in_samples(buffer->length_in_samples());
  if (position_in_samples() > length_in_samples()) set_length_in_samples(position_in_samples());
}

void AUDIO_IO_DB_CLIENT::seek_position() {
  Log(VMR_LOGGER::OBJECTS, "seek ", label(), " to pos ",
      hxu_number_to_string(position_in_seconds(), 2), ".");
  finished_ = false;
  // The silence belongs to the old position. Kept, it would make read_buffer() drop the first
  // slots of the new one.
  late_ = 0;
  if (!ring_) {
    child()->set_position_in_samples(position_in_samples());
    return;
  }
  server_->seek_client(child(), position_in_samples());
  server_->wait_for_input();
}
