/*
 * Cuts each block at the loop point and passes the parts to the child one by one. place_ is where
 * the child stands in the file, while the object's own position runs on, so both differ after the
 * first pass. seek_position() derives place_ from the position, and next_part() takes it back to
 * the start.
 */
#include "audioio/audioio-repeat.h"

#include <algorithm>

AUDIO_IO_REPEAT::AUDIO_IO_REPEAT(AUDIO_IO* child) {
  borrow_child(child);
  set_label(child->label());
  set_io_mode(child->io_mode());
  // The base class's version, because the proxy's would write the format back into the child.
  AUDIO_IO::assign_audio_format(child->get_audio_format());
  set_position_in_samples(child->position_in_samples());
  set_length_in_samples(child->length_in_samples());
  buffersize_rep = child->buffersize();
}

AUDIO_IO_REPEAT::~AUDIO_IO_REPEAT() {
  if (is_open()) AUDIO_IO_PROXY::close();
}

void AUDIO_IO_REPEAT::set_loop(int64_t start, int64_t length) {
  start_ = start;
  length_ = length;
  seek_position();
}

void AUDIO_IO_REPEAT::open() {
  AUDIO_IO_PROXY::open();
  part_ = SAMPLE_BUFFER(buffersize(), channels());
}

void AUDIO_IO_REPEAT::seek_position() {
  place_ = position_in_samples();
  // Folds positions behind the start into the loop: with start 1000 and length 400, position 1900
  // becomes 1000 + 900 % 400 = 1100. Positions before the start stay, so the lead-in plays once.
  if (length_ > 0 && place_ > start_) place_ = start_ + (place_ - start_) % length_;
  child()->seek_position_in_samples(place_);
}

// No part reaches beyond the loop point, so place_ meets it exactly. With a loop from 0 to 1000
// and place_ at 900, 256 wanted samples become 100 and then 156 from the start.
int AUDIO_IO_REPEAT::next_part(int wanted) {
  const int64_t loop_point = start_ + length_;
  if (place_ == loop_point) {
    place_ = start_;
    if (io_mode() == io_read || supports_seeking()) child()->seek_position_in_samples(place_);
  }
  return static_cast<int>(std::min<int64_t>(wanted, loop_point - place_));
}

void AUDIO_IO_REPEAT::read_buffer(SAMPLE_BUFFER* buffer) {
  if (length_ == 0) {
    child()->read_buffer(buffer);
    move_position_in_samples(buffer->length_in_samples());
    return;
  }
  buffer->set_number_of_channels(channels());
  buffer->set_length_in_samples(buffersize());
  buffer->silence();
  for (int filled = 0; filled < buffersize();) {
    int count = next_part(buffersize() - filled);
    if (!child()->finished()) {
      // Otherwise the child would read a whole block, past the loop point.
      child()->set_buffersize(count);
      child()->read_buffer(&part_);
      buffer->copy_range(part_, 0, part_.length_in_samples(), filled);
      // A child may give less than asked, and then place_ must follow what really came. With
      // nothing read, the part stays silent and is skipped in full, so the loop can't hang.
      if (part_.length_in_samples() > 0) count = part_.length_in_samples();
    }
    filled += count;
    place_ += count;
  }
  move_position_in_samples(buffersize());
}

void AUDIO_IO_REPEAT::write_buffer(SAMPLE_BUFFER* buffer) {
  const int length = buffer->length_in_samples();
  part_.set_number_of_channels(std::min(buffer->number_of_channels(), channels()));
  for (int written = 0; written < length && !child()->finished();) {
    const int count = length_ > 0 ? next_part(length - written) : length;
    part_.set_length_in_samples(count);
    part_.copy_range(*buffer, written, written + count, 0);
    child()->write_buffer(&part_);
    written += count;
    place_ += count;
  }
  move_position_in_samples(length);
  set_length_in_samples(child()->length_in_samples());
}
