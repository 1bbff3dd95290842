/*
 * Ties module playing to one command string, which fills both command slots, and lets a parameter
 * supply the file's name.
 */
#include "formats/audioio-mikmod.h"

#include "base/vmr-logger.h"

std::string MIKMOD_INTERFACE::cmd_;

const AUDIO_IO_FORKED_CODER::KIND MIKMOD_INTERFACE::kKind = {
    MODULE_LOG("audioio-mikmod", "(audioio-mikmod) "),
    "AUDIOIO-MIKMOD: ",
    "Cleaning mikmod-child with pid ",
    VMR_LOGGER::INFO,
    cmd_,
    cmd_};

std::string MIKMOD_INTERFACE::file_name() const {
  return label() == "mikmod" ? get_parameter(2) : label();
}
