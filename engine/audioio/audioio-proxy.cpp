/*
 * Most changes are made twice, first in the proxy and then in the child, so that both agree on
 * format and buffer size. The child is reached through one plain pointer, whether the proxy owns
 * it or borrows it; the owning pointer is empty for a borrowed one. On opening, settings go down
 * to the child first, and its length and locked format come back up.
 */
#include "audioio/audioio-proxy.h"

#include <utility>

#include "audioio/audioio-null.h"

AUDIO_IO_PROXY::AUDIO_IO_PROXY()
    : AUDIO_IO("uninitialized", io_read),
      own_child_(std::make_unique<NULLFILE>("uninitialized")),
      child_(own_child_.get()) {}

void AUDIO_IO_PROXY::set_child(std::unique_ptr<AUDIO_IO> child) {
  own_child_ = std::move(child);
  child_ = own_child_.get();
}

// Destroys a child the proxy owned, so the new one must not belong to that.
void AUDIO_IO_PROXY::borrow_child(AUDIO_IO* child) {
  own_child_.reset();
  child_ = child;
}

void AUDIO_IO_PROXY::set_parameter(int param, std::string value) {
  AUDIO_IO::set_parameter(param, value);
  child_->set_parameter(param, std::move(value));
}

std::string AUDIO_IO_PROXY::error() const {
  const std::string own = AUDIO_IO::error();
  return own.empty() ? child_->error() : own;
}

// The child's error is taken only when the proxy has none. If both have one, it takes two calls to
// get them.
std::string AUDIO_IO_PROXY::take_error() {
  const std::string own = AUDIO_IO::take_error();
  return own.empty() ? child_->take_error() : own;
}

void AUDIO_IO_PROXY::open() {
  pre_child_open();
  child_->open();
  post_child_open();
  AUDIO_IO::open();
}

void AUDIO_IO_PROXY::close() {
  // The child may have closed itself already, as a device does after a failed transfer.
  if (child_->is_open()) child_->close();
  AUDIO_IO::close();
}

void AUDIO_IO_PROXY::set_buffersize(int samples) {
  buffersize_rep = samples;
  child_->set_buffersize(samples);
}

void AUDIO_IO_PROXY::set_samples_per_second(int rate) {
  AUDIO_IO::set_samples_per_second(rate);
  child_->set_samples_per_second(rate);
}

void AUDIO_IO_PROXY::assign_audio_format(const VMR_AUDIO_FORMAT& format) {
  AUDIO_IO::assign_audio_format(format);
  child_->assign_audio_format(format);
}

void AUDIO_IO_PROXY::set_channels(int channels) {
  VMR_AUDIO_FORMAT::set_channels(channels);
  child_->set_channels(channels);
}

void AUDIO_IO_PROXY::set_sample_format(int number) {
  VMR_AUDIO_FORMAT::set_sample_format(number);
  child_->set_sample_format(number);
}

void AUDIO_IO_PROXY::set_interleaved_channels(bool interleaved) {
  VMR_AUDIO_FORMAT::set_interleaved_channels(interleaved);
  child_->set_interleaved_channels(interleaved);
}

void AUDIO_IO_PROXY::pre_child_open() {
  child_->set_buffersize(buffersize());
  child_->set_io_mode(io_mode());
  child_->assign_audio_format(get_audio_format());
}

void AUDIO_IO_PROXY::post_child_open() {
  // What a child with a locked format settled on in open() replaces what it was given before.
  if (child_->locked_audio_format()) assign_audio_format(child_->get_audio_format());
  set_length_in_samples(child_->length_in_samples());
}
