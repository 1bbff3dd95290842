/*
 * Turns the child's sound round block by block: a read takes the last samples not yet played from
 * the child and copies them in reverse order into the caller's buffer. The position counts from
 * the child's end, so it grows while the child is read ever nearer to its beginning. open()
 * therefore demands a child that has an end and can seek.
 */
#include "audioio/audioio-reverse.h"

#include <algorithm>

#include "base/dbc.h"
#include "base/hxu_utils.h"

namespace {
constexpr char kUnit[] = "audioio-reverse";
}

AUDIO_IO_REVERSE::AUDIO_IO_REVERSE(AUDIO_OBJECT_FACTORY factory)
    : AUDIO_OBJECT(factory, KIND{MODULE_LOG(kUnit), "reverse", 1, 2}) {}

void AUDIO_IO_REVERSE::open() {
  kind_.log(VMR_LOGGER::OBJECTS, "open ", label(), ".");
  if (io_mode() != io_read)
    throw SETUP_ERROR(SETUP_ERROR::io_mode, "AUDIOIO-REVERSE: Reversed writing not supported!");
  check_child("AUDIOIO-REVERSE: ");
  if (!child()->finite_length_stream())
    throw SETUP_ERROR(SETUP_ERROR::object_type,
                      "AUDIOIO-REVERSE: Unable to reverse an infinite length audio object " +
                          child()->label() + ".");
  if (!child()->supports_seeking())
    throw SETUP_ERROR(SETUP_ERROR::object_type,
                      "AUDIOIO-REVERSE: Unable to reverse audio object types that don't support "
                      "seek (" +
                          child()->label() + ").");
  AUDIO_IO_PROXY::open();
}

// Only the end mark needs resetting, since read_buffer() seeks the child itself from the current
// position.
void AUDIO_IO_REVERSE::seek_position() {
  finished_ = false;
  kind_.log(VMR_LOGGER::OBJECTS, "seek_position ", position_in_samples(), ".");
}

void AUDIO_IO_REVERSE::read_buffer(SAMPLE_BUFFER* buffer) {
  block_.set_number_of_channels(buffer->number_of_channels());
  // Samples still to play. With 10000 in the child, blocks of 1024 and position 0, the child is
  // read from 8976; at position 9216 the 784 left are its first ones.
  const int64_t left = std::max<int64_t>(child()->length_in_samples() - position_in_samples(), 0);
  if (left > buffersize()) {
    child()->seek_position_in_samples(left - buffersize());
    child()->read_buffer(&block_);
    DBC_CHECK(buffersize() == block_.length_in_samples(),
              "buffersize() == tempbuf_repp->length_in_samples()");
  } else if (left == 0) {
    block_.set_length_in_samples(0);
    finished_ = true;
  } else {
    child()->seek_position_in_samples(0);
    // With its whole buffer size the child would read on into samples already played.
    const int whole = child()->buffersize();
    child()->set_buffersize(static_cast<int>(left));
    child()->read_buffer(&block_);
    child()->set_buffersize(whole);
    finished_ = true;
  }

  const int length = block_.length_in_samples();
  set_position_in_samples(position_in_samples() + length);
  buffer->set_number_of_channels(block_.number_of_channels());
  buffer->set_length_in_samples(length);
  for (int c = 0; c < buffer->number_of_channels(); ++c)
    std::reverse_copy(&block_.buffer[c][0], &block_.buffer[c][length], &buffer->buffer[c][0]);
}
