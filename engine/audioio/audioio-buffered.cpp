#include "audioio/audioio-buffered.h"

#include <algorithm>

#include "base/dbc.h"

namespace {
constexpr char kUnit[] = "audioio-buffered";
}

void AUDIO_IO_BUFFERED::reserve_buffer_space(size_t bytes) {
  if (iobuf_.size() < bytes) iobuf_ = std::vector<unsigned char>(bytes);
}

void AUDIO_IO_BUFFERED::set_buffersize(int samples) {
  buffersize_rep = std::max(samples, 0);
  reserve_buffer_space(static_cast<size_t>(buffersize_rep) * frame_size());
}

void AUDIO_IO_BUFFERED::set_channels(int channels) {
  VMR_AUDIO_FORMAT::set_channels(channels);
  set_buffersize(buffersize_rep);
}

void AUDIO_IO_BUFFERED::set_sample_format(int number) {
  VMR_AUDIO_FORMAT::set_sample_format(number);
  set_buffersize(buffersize_rep);
}

void AUDIO_IO_BUFFERED::check_buffer() const {
  DBC_CHECK(!iobuf_.empty(), "iobuf_uchar_repp != 0");
  DBC_CHECK(iobuf_.size() >= static_cast<size_t>(buffersize_rep) * frame_size(),
            "static_cast<long int>(iobuf_size_rep) >= buffersize_rep * frame_size()");
}

void AUDIO_IO_BUFFERED::read_buffer(SAMPLE_BUFFER* buffer) {
  check_buffer();
  const int frames = std::max(read_samples(iobuf_.data(), buffersize_rep), 0);
  if (interleaved_channels())
    buffer->copy_from_interleaved_bytes(iobuf_.data(), frames, sample_format(), channels());
  else
    buffer->copy_from_noninterleaved_bytes(iobuf_.data(), frames, sample_format(), channels());
  move_position_in_samples(buffer->length_in_samples());
}

void AUDIO_IO_BUFFERED::write_buffer(SAMPLE_BUFFER* buffer) {
  check_buffer();
  set_buffersize(buffer->length_in_samples());
  if (interleaved_channels())
    buffer->copy_to_interleaved_bytes(iobuf_.data(), sample_format(), channels());
  else
    buffer->copy_to_noninterleaved_bytes(iobuf_.data(), sample_format(), channels());
  write_samples(iobuf_.data(), buffer->length_in_samples());
  move_position_in_samples(buffer->length_in_samples());
  if (position_in_samples() > length_in_samples()) set_length_in_samples(position_in_samples());
}
