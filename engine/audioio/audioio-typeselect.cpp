#include "audioio/audioio-typeselect.h"

#include "base/vmr-logger.h"

namespace {
constexpr char kUnit[] = "audioio-typeselect";
constexpr MODULE_LOG Log(kUnit);
}  // namespace

AUDIO_IO_TYPESELECT::AUDIO_IO_TYPESELECT(AUDIO_OBJECT_FACTORY factory)
    : AUDIO_OBJECT(factory,
                   KIND{MODULE_LOG(kUnit, "(audioio-typeselect) "), "typeselect,format", 2, 2}) {}

void AUDIO_IO_TYPESELECT::open() {
  kind_.log(VMR_LOGGER::OBJECTS, "open ", label(), ".");
  if (!make_child()) {
    const std::string problem =
        "AUDIOIO-TYPESELECT: Unknown object type \"" + get_parameter(2) + "\".";
    // A null object would take a recording and lose it.
    if (io_mode() != io_read) throw SETUP_ERROR(SETUP_ERROR::object_type, problem);
    Log(VMR_LOGGER::INFO, "WARNING: ", problem);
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
