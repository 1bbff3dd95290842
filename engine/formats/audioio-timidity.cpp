#include "formats/audioio-timidity.h"

#include "base/vmr-logger.h"

std::string TIMIDITY_INTERFACE::cmd_;

const AUDIO_IO_FORKED_CODER::KIND TIMIDITY_INTERFACE::kKind = {
    MODULE_LOG("audioio-timidity", "(audioio-timidity) "),
    "AUDIOIO-TIMIDITY: ",
    "Cleaning Timidity++-child with pid ",
    VMR_LOGGER::INFO,
    cmd_,
    cmd_};

TIMIDITY_INTERFACE::TIMIDITY_INTERFACE(const std::string& file_name) : FORKED_CODER_OBJECT(kKind) {
  set_label(file_name);
}

void TIMIDITY_INTERFACE::adapt_format() {
  set_channels(2);
  set_sample_format(sfmt_s16);
}
