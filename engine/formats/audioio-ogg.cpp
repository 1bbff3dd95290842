#include "formats/audioio-ogg.h"

#include <algorithm>

#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

std::string OGG_VORBIS_INTERFACE::input_cmd_;
std::string OGG_VORBIS_INTERFACE::output_cmd_;

const AUDIO_IO_FORKED_CODER::KIND OGG_VORBIS_INTERFACE::kKind = {
    MODULE_LOG("audioio-ogg", "(audioio-ogg) "),
    "AUDIOIO-OGG: ",
    "Cleaning child process.",
    VMR_LOGGER::INFO,
    input_cmd_,
    output_cmd_,
    "vorbize"};

OGG_VORBIS_INTERFACE::OGG_VORBIS_INTERFACE(const std::string& file_name)
    : FORKED_CODER_OBJECT(kKind) {
  set_label(file_name);
  set_parameter(2, "");
}

void OGG_VORBIS_INTERFACE::set_parameter(int param, std::string value) {
  if (param == 2) value = valid_bitrate(value);
  FORKED_CODER_OBJECT::set_parameter(param, std::move(value));
}

void OGG_VORBIS_INTERFACE::adapt_format() {
  if (io_mode() != io_read)
    set_integer_format(std::min(bits(), 24), se_little);
  else if (bits() > 16)
    set_integer_format(32, sample_endianness());
}

void OGG_VORBIS_INTERFACE::fill_fields(AUDIO_IO_FORKED_STREAM& stream) {
  stream.set_fork_field("%B", hxu_number_to_string(hxu_string_to_int(get_parameter(2)) / 1000));
}
