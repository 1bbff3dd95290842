#pragma once

#include <sound/asequencer.h>

#include <cstdint>
#include <list>
#include <optional>
#include <vector>

namespace sequencer {

using Nanoseconds = int64_t;

/// The clock that all queues run on.
Nanoseconds Now();

/// One event with the data that follows it when its length is variable.
struct Event {
  snd_seq_event head;
  std::vector<char> tail;
  int owner = 0;  ///< the client whose output pool it fills
};

/// A timing queue: a clock that can be started, stopped and set, and the events that wait for it.
/// All times that come in are that clock's.
class Queue {
 public:
  explicit Queue(int number);

  snd_seq_queue_info info{};

  void Start(Nanoseconds now);
  void Continue(Nanoseconds now);
  void Stop(Nanoseconds now);
  void SetTick(uint32_t tick, Nanoseconds now);
  void SetTime(snd_seq_real_time time, Nanoseconds now);
  void SetTempo(const snd_seq_queue_tempo& tempo, Nanoseconds now);
  const snd_seq_queue_tempo& tempo() const { return tempo_; }

  bool running() const { return running_; }
  uint32_t Tick(Nanoseconds now) const;
  snd_seq_real_time Time(Nanoseconds now) const;

  /// Takes an event; a relative time stamp becomes an absolute one.
  void Add(Event event, Nanoseconds now);
  /// The next event whose time has come, or nothing.
  std::optional<Event> TakeDue(Nanoseconds now);
  /// When the next event is due, or nothing while none waits or the clock stands.
  std::optional<Nanoseconds> NextDue() const;
  size_t size() const { return events_.size(); }
  /// How many of the waiting events belong to a client.
  int CountOf(int owner) const;

  /// Removes the events for which `match` answers true.
  template <typename Match>
  void Remove(Match match) {
    events_.remove_if(match);
  }

 private:
  Nanoseconds Position(Nanoseconds now) const;
  double TickPosition(Nanoseconds now) const;
  Nanoseconds DueAt(const Event& event) const;
  void Rebase(Nanoseconds now);

  // The clock stood at base_position_ and base_tick_ at the moment base_.
  Nanoseconds base_ = 0, base_position_ = 0;
  double base_tick_ = 0;
  snd_seq_queue_tempo tempo_{};
  bool running_ = false;
  std::list<Event> events_;  // those with equal times in order of arrival
};

}  // namespace sequencer
