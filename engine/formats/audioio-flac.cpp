/*
 * Adapts the sample width for the forked FLAC coder, whose commands are shared by all objects.
 */
#include "formats/audioio-flac.h"

#include "base/vmr-logger.h"

std::string FLAC_FORKED_INTERFACE::input_cmd_;
std::string FLAC_FORKED_INTERFACE::output_cmd_;

const AUDIO_IO_FORKED_CODER::KIND FLAC_FORKED_INTERFACE::kKind = {
    MODULE_LOG("audioio-flac", "(audioio-flac) "),
    "AUDIOIO-FLAC: ",
    "Cleaning child process.",
    VMR_LOGGER::INFO,
    input_cmd_,
    output_cmd_};

/// The encoder takes at most 24 bits.
void FLAC_FORKED_INTERFACE::adapt_format() {
  // Up to 16 bits nothing changes; 24 bits are read as 32 and written as 24.
  if (bits() > 16) set_integer_format(io_mode() == io_read ? 32 : 24, sample_endianness());
}
