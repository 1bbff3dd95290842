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

void Log(const std::string& text) {
  VMR_LOGGER::instance().log_message(VMR_LOGGER::OBJECTS, kUnit, text);
}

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
  Log("DB-client created for " + child()->label() + ".");
  assign_audio_format(child()->get_audio_format());
  set_position_in_samples(child()->position_in_samples());
  set_length_in_samples(child()->length_in_samples());
  AUDIO_IO_PROXY::set_buffersize(child()->buffersize());
  set_io_mode(child()->io_mode());
  set_label(child()->label());
  toggle_nonblocking_mode(child()->nonblocking_mode());
}

AUDIO_IO_DB_CLIENT::~AUDIO_IO_DB_CLIENT() {
  Log("destructor " + label() + ".");
  if (is_open()) AUDIO_IO_DB_CLIENT::close();
  if (xruns_ > 0) std::fprintf(stderr, "(audioio-db-client) There were total %d xruns.\n", xruns_);
}

AUDIO_IO_DB_CLIENT* AUDIO_IO_DB_CLIENT::clone() const {
  std::fputs("audioio-db-client.h: Not implemented!\n", stderr);
  return nullptr;
}

void AUDIO_IO_DB_CLIENT::set_buffersize(int samples) {
  if (ring_)
    buffersize_rep = samples;
  else
    AUDIO_IO_PROXY::set_buffersize(samples);
}

void AUDIO_IO_DB_CLIENT::open() {
  Log("open " + label() + ".");
  if (!child()->is_open()) child()->open();
  assign_audio_format(child()->get_audio_format());
  set_length_in_samples(child()->length_in_samples());

  xrun_text_ = std::string("(audioio-db-client) WARNING: ") +
               (io_mode() == io_read ? "Underrun in reading from \"" : "Overrun in writing to \"") +
               child()->label() + "\". Trying to recover.\n";
  renew_ring();
  AUDIO_IO::open();
}

void AUDIO_IO_DB_CLIENT::renew_ring() {
  if (ring_) server_->unregister_client(child());
  server_->register_client(child());
  ring_ = server_->get_client_buffer(child());
}

void AUDIO_IO_DB_CLIENT::close() {
  Log("close " + label() + ".");
  if (ring_) server_->unregister_client(child());
  ring_ = nullptr;
  close_child();
  AUDIO_IO::close();
}

void AUDIO_IO_DB_CLIENT::read_buffer(SAMPLE_BUFFER* buffer) {
  DBC_CHECK(ring_ != nullptr, "pbuffer_repp != 0");
  const bool ended = ring_ && ring_->finished();
  if (!ring_ || ring_->read_space() == 0) {
    buffer->set_length_in_samples(0);
    if (ended) {
      finished_ = true;
    } else if (ring_) {
      ++xruns_;
      std::fputs(xrun_text_.c_str(), stderr);
    }
    return;
  }
  const SAMPLE_BUFFER& slot = ring_->read_slot();
  buffer->set_number_of_channels(slot.number_of_channels());
  buffer->copy_matching_channels(slot);
  if (buffer->length_in_samples() > buffersize()) buffer->set_length_in_samples(buffersize());
  ring_->advance_read_pointer();
  server_->signal_client_activity();
  move_position_in_samples(buffer->length_in_samples());
}

void AUDIO_IO_DB_CLIENT::write_buffer(SAMPLE_BUFFER* buffer) {
  DBC_CHECK(ring_ != nullptr, "pbuffer_repp != 0");
  if (!ring_) return;
  if (!ring_->finished() && ring_->write_space() == 0) {
    ++xruns_;
    std::fputs(xrun_text_.c_str(), stderr);
    server_->wait_for_space(*ring_);
  }
  if (ring_->finished()) {
    finished_ = true;
    return;
  }
  if (ring_->write_space() == 0) {
    std::fputs("(audioio-db-client) Serious trouble with the disk-io subsystem! (output)\n",
               stderr);
    return;
  }
  SAMPLE_BUFFER& slot = ring_->write_slot();
  slot.set_number_of_channels(buffer->number_of_channels());
  slot.copy_matching_channels(*buffer);
  ring_->advance_write_pointer();
  server_->signal_client_activity();
  move_position_in_samples(buffer->length_in_samples());
  if (position_in_samples() > length_in_samples()) set_length_in_samples(position_in_samples());
}

void AUDIO_IO_DB_CLIENT::seek_position() {
  Log((STRING_BUILDER(2) << "seek " << label() << " to pos " << position_in_seconds() << ".")
          .text());
  finished_ = false;
  if (!ring_) {
    child()->set_position_in_samples(position_in_samples());
    return;
  }
  server_->seek_client(child(), position_in_samples());
  server_->wait_for_input();
}
