/*
 * Passes reads and writes straight to the child and then copies its position and length, so that
 * both objects agree.
 */
#include "audioio/audioio-typeselect.h"

AUDIO_IO_TYPESELECT::AUDIO_IO_TYPESELECT(AUDIO_OBJECT_FACTORY factory)
    : AUDIO_OBJECT(factory, KIND{MODULE_LOG("audioio-typeselect", "(audioio-typeselect) "),
                                 "typeselect,format", 2, 2}) {}

void AUDIO_IO_TYPESELECT::open() {
  kind_.log(VMR_LOGGER::OBJECTS, "open ", label(), ".");
  check_child("AUDIOIO-TYPESELECT: ");
  AUDIO_IO_PROXY::open();
  // From here on label() answers with the child's label, no longer with the one set before.
  set_label(child()->label());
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
