/*
 * Carries events between threads under a single mutex, in the order of their arrival. push folds a
 * control value into one that still waits, and pop hands out one event at a time, with the notice
 * of a loss ahead of the rest.
 */
#include "synthclient/gui/event_queue.hh"

#include <iostream>
#include <ranges>
#include <utility>

namespace PeloGtk {

void EventQueue::push(Event event) {
  std::lock_guard lock(mutex_);
  if (const auto* change = std::get_if<ControlChangeEvent>(&event)) {
    for (Event& waiting : events_ | std::views::reverse) {
      auto* older = std::get_if<ControlChangeEvent>(&waiting);
      // With A=1, B=2 waiting, a new A=5 leaves A=5, B=2. Any other kind of event ends the search,
      // so a value can't overtake, say, the creation of its port.
      if (!older) break;
      if (older->control.port_path != change->control.port_path) continue;
      older->control.value = change->control.value;
      return;
    }
  }
  if (events_.size() < limit_) {
    events_.push_back(std::move(event));
  } else {
    std::cerr << "[Queue] Queue overflow!  Element lost." << std::endl;
    has_lost_ = true;
  }
}

std::optional<Event> EventQueue::pop() {
  std::lock_guard lock(mutex_);
  if (has_lost_ && !std::exchange(has_told_, true)) {
    return ErrorEvent{
        "The engine says more than can be shown. Some of it is lost, and will be missing in "
        "patches that are saved."};
  }
  if (events_.empty()) return {};
  Event event = std::move(events_.front());
  events_.pop_front();
  return event;
}

size_t EventQueue::size() const {
  std::lock_guard lock(mutex_);
  return events_.size();
}

}  // namespace PeloGtk
