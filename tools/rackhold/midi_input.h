#pragma once

#include <alsa/asoundlib.h>

#include <memory>
#include <thread>

#include "tools/rackhold/event_queue.h"

/// Reads MIDI from a port of its own in the ALSA sequencer, in a thread of its own.
class MidiInput {
 public:
  /// The program ends when there is no sequencer.
  MidiInput(const char* name, EventQueue& events);

 private:
  void run(const std::stop_token& stop);
  void midi_callback();

  struct Closer {
    void operator()(snd_seq_t* sequencer) const { snd_seq_close(sequencer); }
  };
  std::unique_ptr<snd_seq_t, Closer> sequencer_;
  EventQueue& events_;
  std::jthread thread_;
};
