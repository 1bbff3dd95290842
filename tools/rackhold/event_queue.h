#pragma once

#include <alsa/seq_event.h>

#include <array>
#include <atomic>
#include <chrono>
#include <cstddef>

using Clock = std::chrono::steady_clock;

struct MidiEvent {
  snd_seq_event_t event;
  Clock::time_point arrival = {};  ///< the clock's beginning: as early as can be
};

/// MIDI on its way from one thread to the audio thread, without locks.
class EventQueue {
 public:
  static constexpr size_t CAPACITY = 1023;

  /// False when it is full.
  bool add(const MidiEvent& event) {
    const size_t write = write_, next = (write + 1) % events_.size();
    if (next == read_) return false;
    events_[write] = event;
    write_ = next;
    return true;
  }

  /// Hands over the events that are in it now, until `take` answers false and leaves one.
  template <class Take>
  void take_each(const Take& take) {
    const size_t end = write_;
    size_t read = read_;
    while (read != end && take(events_[read])) read_ = read = (read + 1) % events_.size();
  }

 private:
  std::array<MidiEvent, CAPACITY + 1> events_;
  std::atomic<size_t> read_ = 0, write_ = 0;
};
