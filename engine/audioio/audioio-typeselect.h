#pragma once

#include <string>

#include "audioio/audio-object.h"
#include "audioio/audioio-parameter-proxy.h"

/// Lets the user name the type of an object that its file name doesn't tell:
/// typeselect,.raw,take1.dat
class AUDIO_IO_TYPESELECT : public AUDIO_OBJECT<AUDIO_IO_TYPESELECT, AUDIO_IO_PARAMETER_PROXY> {
 public:
  explicit AUDIO_IO_TYPESELECT(AUDIO_OBJECT_FACTORY factory);

  std::string name() const override { return "Typeselect => " + child()->name(); }
  void open() override;
  void read_buffer(SAMPLE_BUFFER* buffer) override;
  void write_buffer(SAMPLE_BUFFER* buffer) override;
  void seek_position() override { seek_child(position_in_samples()); }

 private:
  void follow_child();
};
