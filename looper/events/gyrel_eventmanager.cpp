/*
 * Keeps a linked list of subscriptions for an event type and walks it to hand an event to its
 * listeners, in the sender's thread or, by way of a queue, in the dispatch thread. Walks take no
 * lock but count themselves in walking_, while the lists are changed under subscribing_. So a
 * removed subscription is unlinked first, then waited for, and freed in a later call. Drain waits
 * on pending_, the count of queued events.
 */
#include "looper/events/gyrel_eventmanager.h"

#include <cstdio>
#include <cstdlib>
#include <utility>

struct EventManager::Subscription {
  bool Wants(const EventProducer* source) const {
    return !source || (eventsfrom ? eventsfrom == source : blocked != source);
  }

  EventListener* const callwhom;
  EventProducer* const eventsfrom;
  EventProducer* const blocked;  ///< the subscriber, when it doesn't want its own events

  std::atomic<Subscription*> next = nullptr;
  std::atomic<bool> removed = false;
  std::atomic<int> inside = 0;  ///< deliveries that run
};

namespace {

/// The deliveries that this thread is inside of, the innermost first.
struct Delivery {
  explicit Delivery(const void* subscription) : to(subscription), outer(innermost) {
    innermost = this;
  }
  ~Delivery() { innermost = outer; }

  static int Count(const void* subscription) {
    int count = 0;
    for (const Delivery* here = innermost; here; here = here->outer)
      count += here->to == subscription;
    return count;
  }

  const void* const to;
  const Delivery* const outer;
  static inline thread_local const Delivery* innermost = nullptr;
};

}  // namespace

EventManager::EventManager() {
  std::puts("Start event manager.");
  if (!dispatch_.Start("EVENT", 0x20000, [this] { DeliverQueue(); })) {
    std::puts("(eventmanager) pthread_create failed, exiting");
    std::exit(1);
  }
}

EventManager::~EventManager() {
  // The thread ends first, since it takes from the queue and walks the lists that are deleted
  // below.
  dispatch_.Stop();
  std::puts("Event Manager: end dispatch thread");
  for (Event* ev = queue_.TakeAll(); ev;) delete std::exchange(ev, ev->next_);
  for (Subscription* item : listeners_) {
    while (item) delete std::exchange(item, item->next);
  }
  Event::TakedownEventTypeTable();
  std::puts("EVENT: manager end.");
}

void EventManager::ListenEvent(EventListener* callme, EventProducer* from, EventType type,
                               bool block_self_calls) {
  EventProducer* const blocked = block_self_calls ? dynamic_cast<EventProducer*>(callme) : nullptr;
  auto* const item = new Subscription{callme, from, blocked};
  const std::lock_guard lock(subscribing_);
  std::atomic<Subscription*>* link = &listeners_[type];
  while (Subscription* const other = *link) link = &other->next;
  *link = item;
  FreeRemoved();
}

void EventManager::UnlistenEvent(EventListener* callme, EventProducer* from, EventType type) {
  Subscription* item;
  {
    const std::lock_guard lock(subscribing_);
    std::atomic<Subscription*>* link = &listeners_[type];
    while ((item = *link) && (item->callwhom != callme || item->eventsfrom != from)) {
      link = &item->next;
    }
    if (!item) return;
    // Set before inside is read below, while Deliver raises inside before it reads removed: either
    // Deliver skips the call, or the wait sees the delivery. The item keeps its next, so a walk
    // that stands on it finds the rest of the list.
    item->removed = true;
    *link = item->next.load();
  }
  // A listener may unsubscribe from within its own delivery. Then own is 1, and if another thread
  // is inside too, the wait ends when inside falls from 2 to 1; 0 would never come.
  const int own = Delivery::Count(item);
  while (const int inside = item->inside) {
    if (inside == own) break;
    item->inside.wait(inside);
  }
  const std::lock_guard lock(subscribing_);
  removed_[turn_].emplace_back(item);
  FreeRemoved();
}

// A broadcast may still stand on a removed subscription. Each counts itself in on one of two
// counters. They take turns, so that both get to zero however many follow; what was removed before
// is then free.
void EventManager::FreeRemoved() {
  // With turn_ 0, what is parked in removed_[1] is freed once walking_[1] is 0, and new walks then
  // count there. An item parked just now stays in removed_[0] for a later call.
  const int before = 1 - turn_;
  if (walking_[before] != 0) return;
  removed_[before].clear();
  turn_ = before;
}

void EventManager::Deliver(Event& ev, EventProducer* source) {
  // Held as a reference because turn_ may change during the walk, and the count must go down where
  // it went up.
  std::atomic<int>& walking = walking_[turn_];
  ++walking;
  for (Subscription* item = listeners_[ev.GetType()]; item; item = item->next) {
    if (!item->Wants(source)) continue;
    ++item->inside;
    if (!item->removed) {
      const Delivery here(item);
      item->callwhom->ReceiveEvent(ev, source);
    }
    --item->inside;
    if (item->removed) item->inside.notify_all();
  }
  --walking;
}

void EventManager::BroadcastEventNow(std::unique_ptr<Event> ev, EventProducer* source) {
  const EventType type = ev->GetType();
  if (Event::IsSlow(type) || (type > T_EV_ToggleVariable && AudioPeriod::Here())) {
    BroadcastEvent(std::move(ev), source);
  } else {
    Deliver(*ev, source);
  }
}

void EventManager::BroadcastEvent(std::unique_ptr<Event> ev, EventProducer* source) {
  ev->from_ = source;
  // Counted before the push, or the dispatch thread could deliver the event and count it down
  // first.
  ++pending_;
  queue_.Push(ev.release());
  dispatch_.WakeUp();
}

void EventManager::DeliverQueue() {
  while (Event* ev = queue_.TakeAll()) {
    while (ev) {
      std::unique_ptr<Event> owned(std::exchange(ev, ev->next_));
      if (!owned->IsPooled()) std::puts("EVENT: WARNING: Broadcast from RT nonRT event!!");
      Deliver(*owned, owned->from_);
      // Given back before pending_ falls, so that this is done too when Drain returns.
      owned.reset();
      if (--pending_ == 0) pending_.notify_all();
    }
  }
}

void EventManager::Drain() {
  while (const int pending = pending_) pending_.wait(pending);
}
