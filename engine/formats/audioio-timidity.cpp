/*
 * Sets up the forked coder for MIDI converters, with one command in both command places.
 */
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
