#pragma once

#include <cstddef>
#include <deque>
#include <mutex>
#include <optional>

#include "synthclient/gui/events.hh"

namespace PeloGtk {

/// What the engine has said and the windows haven't taken in yet. Any thread puts in, one takes.
class EventQueue {
 public:
  /// Nothing may get lost: later saves would lack it. The limit is for an engine that has gone mad.
  explicit EventQueue(size_t limit = 1'000'000) : limit_(limit) {}

  /// A control's value takes the place of the one that waits, unless that would change the order of
  /// other events: somebody who moves a knob doesn't delay everything else.
  void push(Event event);
  /// The oldest one, if there is any. That some were lost is told before, once.
  std::optional<Event> pop();

  /// How many wait.
  size_t size() const;

 private:
  const size_t limit_;
  mutable std::mutex mutex_;  ///< guards what follows
  std::deque<Event> events_;
  bool has_lost_ = false, has_told_ = false;
};

}  // namespace PeloGtk
