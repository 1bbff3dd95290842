/*
 * Works out where in an MP3 file a decoder can begin. examine_input() stores what the header tells
 * in info_; from it frames_to_skip() gives the number for the command, and decoder_start() gives
 * the matching sample, from which the base drops sound up to the wanted position. When encoding,
 * mono is doubled to stereo on its way to the program.
 */
#include "formats/audioio-mp3.h"

#include <algorithm>

#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

std::string MP3FILE::input_cmd_;
std::string MP3FILE::output_cmd_;

const AUDIO_IO_FORKED_CODER::KIND MP3FILE::kKind = {MODULE_LOG("audioio-mp3"),
                                                    "AUDIOIO-MP3: ",
                                                    "Cleaning child process.",
                                                    VMR_LOGGER::ERROR,
                                                    input_cmd_,
                                                    output_cmd_,
                                                    "lame"};

std::string MP3FILE::get_parameter(int param) const {
  const std::string value = FORKED_CODER_OBJECT::get_parameter(param);
  return param == 2 ? valid_bitrate(value) : value;
}

void MP3FILE::examine_input() {
  const std::optional<MP3_STREAM_INFO> info = scan_mp3_header(label());
  // Replaced even when no header was found, so that nothing stays from an earlier file.
  info_ = info.value_or(MP3_STREAM_INFO{});
  if (info) {
    set_samples_per_second(info_.rate);
    set_length_in_samples(info_.length);
  } else if (!is_url()) {
    throw SETUP_ERROR(SETUP_ERROR::io_mode,
                      std::string(kind_.error_prefix) + "Can't open " + label() + " for reading.");
  }
}

void MP3FILE::adapt_format() {
  if (io_mode() == io_read || channels() != 1) set_channels(2);
  set_sample_format(sfmt_s16_le);
}

/// What the encoder has put before the first sample is cut by the decoder when it skips nothing,
/// and counts as skipped when it does.
int64_t MP3FILE::frames_to_skip() const {
  // A frame may keep a part of its data in so many frames before it, at the lowest bit rates.
  constexpr int kReservoir = 30;
  // With a delay of 1000, 1152 samples per frame and position 100000, this is 101000 / 1152 = 87,
  // so 57 frames are skipped. decoder_start() then gives 57 * 1152 - 1000 = 64664.
  const int64_t frames = (position_in_samples() + info_.delay) / info_.samples_per_frame;
  return std::max<int64_t>(frames - kReservoir, 0);
}

int64_t MP3FILE::decoder_start() const {
  return std::max<int64_t>(frames_to_skip() * info_.samples_per_frame - info_.delay, 0);
}

void MP3FILE::fill_fields(AUDIO_IO_FORKED_STREAM& stream) {
  stream.set_fork_field("%o", hxu_number_to_string(frames_to_skip()));
  // From bits to thousands of bits per second: 128000 becomes 128.
  stream.set_fork_field("%B", hxu_number_to_string(hxu_string_to_int(get_parameter(2)) / 1000));
}

bool MP3FILE::encode(const unsigned char* source, int frames) {
  if (channels() != 1) return FORKED_CODER_OBJECT::encode(source, frames);
  const auto* samples = reinterpret_cast<const int16_t*>(source);
  both_sides_.resize(2 * static_cast<size_t>(frames));
  // Each sample goes to both sides: 5, 7 becomes 5, 5, 7, 7.
  for (size_t i = 0; i < both_sides_.size(); ++i) both_sides_[i] = samples[i / 2];
  return stream_.write_bytes(both_sides_.data(), both_sides_.size() * sizeof(int16_t));
}

void MP3FILE::report_write_failure() {
  // After the first samples the program has evidently started, so the hint would mislead.
  if (position_in_samples() == 0) log_start_failure(kind_.output_command);
}
