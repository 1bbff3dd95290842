#include "audioio/audioio-typeselect.h"

#include "base/vmr-logger.h"

namespace {
constexpr char kUnit[] = "audioio-typeselect";
}

AUDIO_IO_TYPESELECT::AUDIO_IO_TYPESELECT()
    : AUDIO_OBJECT(KIND{kUnit, "(audioio-typeselect) ", "typeselect,format", 2, 2}) {}

void AUDIO_IO_TYPESELECT::open() {
  log("open " + label() + ".");
  if (!make_child()) {
    const std::string problem =
        "AUDIOIO-TYPESELECT: Unknown object type \"" + get_parameter(2) + "\".";
    // A null object would take a recording and lose it.
    if (io_mode() != io_read) throw SETUP_ERROR(SETUP_ERROR::object_type, problem);
    VMR_LOGGER::instance().log_message(VMR_LOGGER::INFO, kUnit, "WARNING: " + problem);
  }
  pre_child_open();
  child()->open();
  post_child_open();
  set_label(child()->label());
  AUDIO_IO::open();
}

void AUDIO_IO_TYPESELECT::read_buffer(SAMPLE_BUFFER* buffer) {
  child()->read_buffer(buffer);
  follow_child();
}

void AUDIO_IO_TYPESELECT::write_buffer(SAMPLE_BUFFER* buffer) {
  child()->write_buffer(buffer);
  follow_child();
}

void AUDIO_IO_TYPESELECT::follow_child() {
  set_position_in_samples(child()->position_in_samples());
  set_length_in_samples(child()->length_in_samples());
}
