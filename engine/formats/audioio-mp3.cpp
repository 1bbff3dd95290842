#include "formats/audioio-mp3.h"

#include "base/hxu_utils.h"
#include "base/vmr-logger.h"
#include "formats/mp3-header.h"

std::string MP3FILE::input_cmd_ = "mpg123 --stereo -b 0 -q -s -k %o %f";
std::string MP3FILE::output_cmd_ = "lame -b %B -s %S -x -S - %f";

const AUDIO_IO_FORKED_CODER::KIND MP3FILE::kKind = {
    MODULE_LOG("audioio-mp3"), "AUDIOIO-MP3: ", "Cleaning child process.",
    VMR_LOGGER::ERROR,         input_cmd_,      output_cmd_};

MP3FILE::MP3FILE(const std::string& file_name) : FORKED_CODER_OBJECT(kKind) {
  set_label(file_name);
  set_parameter(2, "");
}

void MP3FILE::set_parameter(int param, std::string value) {
  if (param == 2) value = valid_bitrate(value);
  FORKED_CODER_OBJECT::set_parameter(param, std::move(value));
}

void MP3FILE::examine_input() {
  pcm_per_frame_ = 1;
  const std::optional<MP3_STREAM_INFO> info = scan_mp3_header(label());
  if (info) {
    pcm_per_frame_ = info->samples_per_frame;
    set_samples_per_second(info->rate);
    set_length_in_samples(info->frames * info->samples_per_frame);
  } else if (!is_url()) {
    throw SETUP_ERROR(SETUP_ERROR::io_mode,
                      std::string(kind_.error_prefix) + "Can't open " + label() + " for reading.");
  }
}

void MP3FILE::adapt_format() {
  set_channels(2);
  set_sample_format(sfmt_s16_le);
}

void MP3FILE::fill_fields(AUDIO_IO_FORKED_STREAM& stream) {
  stream.set_fork_field("%o", hxu_number_to_string(position_in_samples() / pcm_per_frame_));
  stream.set_fork_field("%B", hxu_number_to_string(hxu_string_to_int(get_parameter(2)) / 1000));
  if (io_mode() != io_read)
    kind_.log(VMR_LOGGER::INFO, "Starting to encode ", label(), " with lame.");
}

void MP3FILE::report_write_failure() {
  if (position_in_samples() == 0) log_start_failure(kind_.output_command);
}
