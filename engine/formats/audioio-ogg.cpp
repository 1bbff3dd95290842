/*
 * Reads and writes Ogg Vorbis by way of outside commands, settling only the bitrate, the sample
 * format and the commands' fields.
 */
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

std::string OGG_VORBIS_INTERFACE::get_parameter(int param) const {
  const std::string value = FORKED_CODER_OBJECT::get_parameter(param);
  return param == 2 ? valid_bitrate(value) : value;
}

void OGG_VORBIS_INTERFACE::adapt_format() {
  // An encoder gets little-endian integers: 32 bits become 24, and 16 stay 16.
  if (io_mode() != io_read)
    set_integer_format(std::min(bits(), 24), se_little);
  else if (bits() > 16)
    set_integer_format(32, sample_endianness());
}

void OGG_VORBIS_INTERFACE::fill_fields(AUDIO_IO_FORKED_STREAM& stream) {
  // The parameter is in bits per second: 128000 becomes "128".
  stream.set_fork_field("%B", hxu_number_to_string(hxu_string_to_int(get_parameter(2)) / 1000));
}
