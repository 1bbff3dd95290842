// The looper's one switchboard for events.
#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "looper/events/gyrel_event.h"

/// Gives an object an identity as a sender.
class EventProducer {
 public:
  virtual ~EventProducer() = default;
};

class EventListener {
 public:
  virtual ~EventListener() = default;

  /// `ev` is only lent for this call. It comes in the sender's thread or the dispatch thread; in
  /// the audio thread only for types up to T_EV_ToggleVariable, so that other commands may lock and
  /// allocate.
  virtual void ReceiveEvent(Event& ev, EventProducer* from) = 0;
};

/// Delivers events in the order of subscriptions. Threads that broadcast neither allocate nor wait.
class EventManager {
 public:
  /// Starts the dispatch thread.
  EventManager();
  /// Ends it, then takes the event type table down. What is still queued isn't delivered.
  ~EventManager();
  EventManager(const EventManager&) = delete;
  EventManager& operator=(const EventManager&) = delete;

  /// Subscribes to a type; twice gives two deliveries. `from` filters by sender, null lets all
  /// pass. `block_self_calls` keeps the subscriber's own events away when there is no filter. Not
  /// in the audio thread.
  void ListenEvent(EventListener* callme, EventProducer* from, EventType type,
                   bool block_self_calls = false);
  /// Removes the oldest such subscription. When this returns, no other thread is inside that
  /// delivery, and none will come: the subscriber may be destroyed. It can wait for a delivery that
  /// runs, so no lock may be held that a subscriber takes.
  void UnlistenEvent(EventListener* callme, EventProducer* from, EventType type);

  /// Delivers at once in this thread, which must hold no lock. Slow types are queued instead, and
  /// so are commands behind T_EV_ToggleVariable that the audio thread sends. An event without
  /// sender reaches every subscriber.
  void BroadcastEventNow(std::unique_ptr<Event> ev, EventProducer* source);
  /// Always queues for the dispatch thread, which delivers in this order. Allowed with locks held.
  void BroadcastEvent(std::unique_ptr<Event> ev, EventProducer* source);

  /// Returns when nothing is queued and the dispatch thread is idle. Not for subscribers.
  void Drain();

 private:
  struct Subscription;

  void Deliver(Event& ev, EventProducer* source);
  void DeliverQueue();
  void FreeRemoved();

  std::mutex subscribing_;  ///< held while the lists below are changed
  std::array<std::atomic<Subscription*>, T_EV_Last> listeners_{};
  std::array<std::vector<std::unique_ptr<Subscription>>, 2> removed_;

  std::array<std::atomic<int>, 2> walking_{};  ///< broadcasts that read the lists
  std::atomic<int> turn_ = 0;                  ///< the counter for new ones

  Inbox<Event, &Event::next_> queue_;
  std::atomic<int> pending_ = 0;  ///< queued, or being delivered from there
  Worker dispatch_;
};
