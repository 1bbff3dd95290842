/*
 * Turns sample buffers into raw bytes and back, around the read_samples() and write_samples() of a
 * derived class. Both directions share one byte buffer, whose size follows from buffersize,
 * channels and sample format, so a change of any of these ends in set_buffersize(). After a
 * transfer the position moves by the length of the sample buffer. The remaining methods give
 * derived classes their checks, size limits and error texts.
 */
#include "audioio/audioio-buffered.h"

#include <algorithm>
#include <filesystem>

#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

namespace {
constexpr char kUnit[] = "audioio-buffered";
constexpr MODULE_LOG Log(kUnit);
}  // namespace

void AUDIO_IO_BUFFERED::reserve_buffer_space(size_t bytes) {
  // The larger buffer replaces the old one: its bytes aren't kept, and pointers into it become
  // invalid.
  if (iobuf_.size() < bytes) iobuf_ = std::vector<unsigned char>(bytes);
}

void AUDIO_IO_BUFFERED::set_buffersize(int samples) {
  buffersize_rep = std::max(samples, 0);
  // transfer_format() may be wider than the object's own format, so 1024 frames of 16-bit stereo
  // get 8192 bytes and not 4096.
  constexpr int kMostTransferred = 4;  // bytes of a sample that a library converts
  reserve_buffer_space(static_cast<size_t>(buffersize_rep) * channels() *
                       std::max(bytes_per_sample(), kMostTransferred));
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

void AUDIO_IO_BUFFERED::check_format(const std::string& section, const VMR_AUDIO_FORMAT& format) {
  constexpr int kMaxChannels = 1024;
  if (format.channels() < 1 || format.channels() > kMaxChannels || format.bytes_per_sample() == 0 ||
      format.samples_per_second() < 1)
    throw SETUP_ERROR(SETUP_ERROR::unexpected,
                      section + "Invalid number of channels, sample format or sample rate.");
}

bool AUDIO_IO_BUFFERED::has_old_file() const {
  std::error_code error;
  return io_mode() != io_read && std::filesystem::is_regular_file(file_name(), error) &&
         std::filesystem::file_size(file_name(), error) > 0;
}

void AUDIO_IO_BUFFERED::follow_position(int64_t end) {
  // Taken before the position goes back to the real end, where the silence has to begin. At 48000
  // Hz up to 2880000 frames are filled; after a longer gap or a move backwards the position simply
  // stays at `end`.
  const int64_t gap = position_in_samples() - end;
  set_position_in_samples(end);
  if (gap > 0 && gap <= int64_t{60} * samples_per_second())
    write_silence(gap);
  else if (gap != 0)
    Log(VMR_LOGGER::INFO, "Can't move to another position while \"", label(), "\" is written.");
}

void AUDIO_IO_BUFFERED::report_transfer_error(const std::string& reason) {
  // Cuts the reason's own full stop, as one is added below. When it holds nothing but dots and
  // spaces, npos + 1 wraps to 0 and leaves it empty.
  const size_t length = reason.find_last_not_of(" .") + 1;
  report_error(std::string("Unable to ") + (io_mode() == io_read ? "read" : "write") +
               " all of \"" + file_name() + "\": " + reason.substr(0, length) + ".");
}

std::string AUDIO_IO_BUFFERED::format_refusal() const {
  return (STRING_BUILDER() << " The reason is the sample format: it can't hold " << format_string()
                           << "/" << channels() << "ch/" << samples_per_second() << "Hz.")
      .text();
}

bool AUDIO_IO_BUFFERED::check_size(int frames, int64_t most_bytes) {
  // Ending exactly at the limit is allowed: 150 frames of 4 bytes fit into 600.
  if ((position_in_samples() + frames) * frame_size() <= most_bytes) return true;
  report_transfer_error("files of this kind can't be longer");
  return false;
}

void AUDIO_IO_BUFFERED::read_buffer(SAMPLE_BUFFER* buffer) {
  check_buffer();
  // A negative answer from the derived class counts as no frames.
  const int frames = std::max(read_samples(iobuf_.data(), buffersize_rep), 0);
  if (interleaved_channels())
    buffer->copy_from_interleaved_bytes(iobuf_.data(), frames, transfer_format(), channels());
  else
    buffer->copy_from_noninterleaved_bytes(iobuf_.data(), frames, transfer_format(), channels());
  move_position_in_samples(buffer->length_in_samples());
}

void AUDIO_IO_BUFFERED::write_buffer(SAMPLE_BUFFER* buffer) {
  check_buffer();
  // This buffer may be longer than the one before, and the byte buffer must hold all of it before
  // the conversion writes there.
  set_buffersize(buffer->length_in_samples());
  if (interleaved_channels())
    buffer->copy_to_interleaved_bytes(iobuf_.data(), transfer_format(), channels());
  else
    buffer->copy_to_noninterleaved_bytes(iobuf_.data(), transfer_format(), channels());
  write_samples(iobuf_.data(), buffer->length_in_samples());
  move_position_in_samples(buffer->length_in_samples());
  if (position_in_samples() > length_in_samples()) set_length_in_samples(position_in_samples());

  // The flush depends on writing: when no further buffer comes, none happens here.
  const auto now = std::chrono::steady_clock::now();
  if (now < next_flush_) return;
  next_flush_ = now + std::chrono::seconds(1);
  flush(false);
}
