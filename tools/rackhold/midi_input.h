#pragma once

#include <alsa/asoundlib.h>

#include <map>
#include <memory>
#include <thread>
#include <tuple>
#include <vector>

#include "basics/held_notes.h"
#include "tools/rackhold/event_queue.h"

/// Reads MIDI from a port of its own in the ALSA sequencer, in a thread of its own. While the audio
/// thread is late, new notes may be refused; the end of a note and a controller's last position
/// aren't lost.
class MidiInput {
 public:
  /// The program ends when there is no sequencer.
  MidiInput(const char* name, EventQueue& events);

 private:
  void run(const std::stop_token& stop);
  void midi_callback();
  void pass_on(snd_seq_event_t event);
  void end_notes(const std::vector<HeldNotes::Note>& notes);
  /// Passes on what waits, as far as there is room.
  void catch_up();

  /// What an event is about: its type, its channel, and the note or controller.
  using Subject = std::tuple<int, int, unsigned>;
  static Subject subject(const snd_seq_event_t& event);

  struct Closer {
    void operator()(snd_seq_t* sequencer) const { snd_seq_close(sequencer); }
  };
  std::unique_ptr<snd_seq_t, Closer> sequencer_;
  EventQueue& events_;
  std::map<Subject, snd_seq_event_t> waiting_;  ///< found the queue full; the last of each subject
  HeldNotes held_notes_;
  std::jthread thread_;
};
