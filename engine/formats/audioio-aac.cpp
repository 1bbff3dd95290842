/*
 * Fixes the sample format exchanged with the AAC coder: 16-bit big-endian stereo for reading,
 * big-endian integers for writing.
 */
#include "formats/audioio-aac.h"

#include <algorithm>

#include "base/vmr-logger.h"

std::string AAC_FORKED_INTERFACE::input_cmd_;
std::string AAC_FORKED_INTERFACE::output_cmd_;

const AUDIO_IO_FORKED_CODER::KIND AAC_FORKED_INTERFACE::kKind = {
    MODULE_LOG("audioio-aac", "(audioio-aac) "),
    "AUDIOIO-AAC: ",
    "Cleaning child process.",
    VMR_LOGGER::INFO,
    input_cmd_,
    output_cmd_};

void AAC_FORKED_INTERFACE::adapt_format() {
  if (io_mode() == io_read) {
    set_channels(2);
    set_sample_format(sfmt_s16_be);
  } else {
    // Widths below 16 bits are raised: 8 becomes 16, while 24 stays 24.
    set_integer_format(std::max(bits(), 16), se_big);
  }
}

void AAC_FORKED_INTERFACE::report_write_failure() {
  log_start_failure(kind_.output_command, "FAAC v1.24 or newer is required. ");
}
