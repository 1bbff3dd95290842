#pragma once

#include <jack/types.h>

#include <array>
#include <deque>
#include <string>
#include <vector>

#include "basics/signal_guard.h"
#include "tools/rackhold/event_queue.h"
#include "tools/rackhold/instance.h"

constexpr size_t MOST_INSTANCES = 16;  // one for each MIDI channel

/// Plug-ins at work side by side.
class Rack {
 public:
  /// `channels`: which plug-in plays on MIDI channel 0, 1, 2, ...
  Rack(const std::vector<const host_plugin_t*>& channels, float sample_rate,
       const std::string& projectDirectory);

  /// For the audio thread, once a period: hands out the events and runs all plug-ins. Both lists
  /// have the period's buffer of each audio port, in the order of `instances` and of their ports.
  void run(jack_nframes_t nframes, const float* const* inputs, float* const* outputs);

  /// Those of the same plug-in are neighbours. They stay where they are.
  std::deque<host_instance_t> instances;

  EventQueue sequencer_events;  ///< written by the sequencer's thread
  EventQueue osc_events;        ///< written by the main thread

 private:
  using Iterator = std::deque<host_instance_t>::iterator;

  void hand_out(EventQueue& queue, Clock::time_point now, jack_nframes_t nframes);
  /// Null when the event is for nobody.
  host_instance_t* receiver(const snd_seq_event_t& event) const;
  /// Some plug-ins run all their instances at once, others one by one.
  Iterator group_end(Iterator first);
  void run_group(const host_instance_t& first, size_t count, jack_nframes_t nframes);
  /// False when they can't compute this period. Who computes for ever isn't asked again.
  bool try_group(host_instance_t& first, size_t count, jack_nframes_t nframes);

  const float sample_rate_;
  const SignalGuard<SIGFPE> guard_;
  std::array<host_instance_t*, MOST_INSTANCES> channel2instance_ = {};

  // What DSSI plug-ins that run all their instances at once want to have in one piece.
  std::vector<LADSPA_Handle> instanceHandles_;
  std::vector<std::vector<snd_seq_event_t>> event_lists_;  // room for all events of both queues
  std::vector<snd_seq_event_t*> instanceEventBuffers_;
  std::vector<unsigned long> instanceEventCounts_;
};
