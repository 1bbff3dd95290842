/*
 * Checks how EventManager hands events to its subscribers: which senders a subscription lets
 * through, in which order and on which thread listeners are called, and what holds when a
 * subscription ends during a delivery. BroadcastEventNow may deliver before it returns;
 * BroadcastEvent queues the event for another thread. Listener notes what it gets in plain members
 * without a lock, so a test calls Drain after a delivery on another thread, before it reads them.
 */
#include "looper/events/gyrel_eventmanager.h"

#include <gtest/gtest.h>

#include <functional>
#include <latch>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "looper/events/tests/audio_period_watch.h"

namespace {

/// Notes the pulse numbers of the events that it gets.
struct Listener : EventListener, EventProducer {
  // The note is made before "then" runs, so an event that "then" sends in turn is noted after the
  // one that caused it.
  void ReceiveEvent(Event& ev, EventProducer* from) override {
    if (ev.GetType() == T_EV_TapPulse) got += std::to_string(static_cast<TapPulseEvent&>(ev).pulse);
    if (ev.GetType() == T_EV_EraseLoop) got += "e";
    if (ev.GetType() == T_EV_PulseSync) got += "s";
    if (then) then(ev, from);
  }

  std::string got;
  std::function<void(Event&, EventProducer*)> then;
};

class EventManagerTest : public testing::Test {
 protected:
  EventManagerTest() { Event::SetupEventTypeTable(mmgr_); }

  void Tap(int pulse, EventProducer* from) {
    auto tap = NewEvent<TapPulseEvent>(true);
    tap->pulse = pulse;
    emg_.BroadcastEventNow(std::move(tap), from);
  }

  // Declared before emg_ and so destroyed after it: the event table was set up with this manager.
  MemoryManager mmgr_;
  EventManager emg_;
};

TEST_F(EventManagerTest, FiltersBySender) {
  Listener all, others, only_a, only_itself, a, b;
  emg_.ListenEvent(&all, nullptr, T_EV_TapPulse);
  emg_.ListenEvent(&others, nullptr, T_EV_TapPulse, true);
  // Events without a sender pass this filter, too: only_a gets 1 from nobody and 2 from a, but not
  // 3, 4 or 5.
  emg_.ListenEvent(&only_a, &a, T_EV_TapPulse);
  // The last argument keeps a listener's own events from it, which is why "others" misses 4.
  // Naming the listener itself as the sender outweighs that: only_itself still gets 5.
  emg_.ListenEvent(&only_itself, &only_itself, T_EV_TapPulse, true);
  Tap(1, nullptr);
  Tap(2, &a);
  Tap(3, &b);
  Tap(4, &others);
  Tap(5, &only_itself);
  EXPECT_EQ(all.got, "12345");
  EXPECT_EQ(others.got, "1235");
  EXPECT_EQ(only_a.got, "12");
  EXPECT_EQ(only_itself.got, "15");
}

TEST_F(EventManagerTest, KeepsTheOrderOfSubscriptions) {
  std::string order;
  Listener first, second;
  first.then = [&](Event&, EventProducer*) { order += "1"; };
  second.then = [&](Event&, EventProducer*) { order += "2"; };
  emg_.ListenEvent(&first, nullptr, T_EV_TapPulse);
  emg_.ListenEvent(&second, nullptr, T_EV_TapPulse);
  emg_.ListenEvent(&first, nullptr, T_EV_TapPulse);
  Tap(0, nullptr);
  emg_.UnlistenEvent(&first, &second, T_EV_TapPulse);  // there is no such subscription
  // Ends one subscription, the oldest that matches: 1, 2, 1 becomes 2, 1, and the next such call
  // leaves 2.
  emg_.UnlistenEvent(&first, nullptr, T_EV_TapPulse);
  Tap(0, nullptr);
  emg_.UnlistenEvent(&first, nullptr, T_EV_TapPulse);
  Tap(0, nullptr);
  EXPECT_EQ(order,
            "121"
            "21"
            "2");
}

TEST_F(EventManagerTest, ChoosesTheThread) {
  const auto here = std::this_thread::get_id();
  Listener listener;
  bool same_thread = false;
  listener.then = [&](Event&, EventProducer*) { same_thread = std::this_thread::get_id() == here; };
  for (const EventType type : {T_EV_TapPulse, T_EV_EraseLoop, T_EV_PulseSync}) {
    emg_.ListenEvent(&listener, nullptr, type);
  }
  const auto is_delivered_here = [&](EventType type, bool audio_thread) {
    std::optional<AudioPeriod> period;
    if (audio_thread) period.emplace();
    emg_.BroadcastEventNow(Event::GetEventByType(type), nullptr);
    // The audio period ends before Drain, which has to wait for the other thread. After Drain,
    // same_thread is settled and can be read.
    period.reset();
    emg_.Drain();
    return same_thread;
  };
  EXPECT_TRUE(is_delivered_here(T_EV_TapPulse, false));
  EXPECT_FALSE(is_delivered_here(T_EV_EraseLoop, false));
  EXPECT_TRUE(is_delivered_here(T_EV_PulseSync, true));
  // The first tap was delivered on the spot; inside an audio period the same type goes to another
  // thread.
  EXPECT_FALSE(is_delivered_here(T_EV_TapPulse, true));
  EXPECT_EQ(AudioPeriodFaults(), 0);
  emg_.BroadcastEvent(NewEvent<TapPulseEvent>(), nullptr);
  emg_.Drain();
  EXPECT_FALSE(same_thread);
  EXPECT_EQ(listener.got, "0es00");
}

TEST_F(EventManagerTest, DeliversTheQueueInItsOrder) {
  Listener listener, sender;
  EventProducer* from = nullptr;
  listener.then = [&](Event& ev, EventProducer* producer) {
    from = producer;
    // Queued from inside the erase's delivery, before the test queues a tap, so "s" comes ahead of
    // the digits.
    if (ev.GetType() == T_EV_EraseLoop) emg_.BroadcastEvent(NewEvent<PulseSyncEvent>(), nullptr);
  };
  for (const EventType type : {T_EV_TapPulse, T_EV_EraseLoop, T_EV_PulseSync}) {
    emg_.ListenEvent(&listener, nullptr, type);
  }
  emg_.BroadcastEvent(std::make_unique<EraseLoopEvent>(), nullptr);  // it belongs to no pool
  emg_.Drain();
  for (int pulse = 0; pulse < 10; ++pulse) {
    auto tap = NewEvent<TapPulseEvent>(true);
    tap->pulse = pulse;
    emg_.BroadcastEvent(std::move(tap), &sender);
  }
  emg_.Drain();
  EXPECT_EQ(listener.got, "es0123456789");
  EXPECT_EQ(from, &sender);
}

TEST_F(EventManagerTest, SubscriptionsEndInsideTheirOwnDelivery) {
  Listener once, other;
  once.then = [&](Event&, EventProducer*) {
    // Has to return although this very delivery is still running; waiting for its end would never
    // finish.
    emg_.UnlistenEvent(&once, nullptr, T_EV_TapPulse);
    // Delivered whole before the outer tap goes on to "other", which therefore notes 2 before 1.
    // "once" is no longer subscribed, so it doesn't call itself again.
    Tap(2, nullptr);
  };
  emg_.ListenEvent(&once, nullptr, T_EV_TapPulse);
  emg_.ListenEvent(&other, nullptr, T_EV_TapPulse);
  Tap(1, nullptr);
  EXPECT_EQ(once.got, "1");
  EXPECT_EQ(other.got, "21");
}

TEST_F(EventManagerTest, UnlistenWaitsForADeliveryElsewhere) {
  Listener listener;
  std::latch inside(1);
  std::atomic<bool> left = false;
  listener.then = [&](Event&, EventProducer*) {
    inside.count_down();
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    left = true;
  };
  emg_.ListenEvent(&listener, nullptr, T_EV_EraseLoop);
  emg_.BroadcastEventNow(NewEvent<EraseLoopEvent>(), nullptr);
  // Without this, the subscription could end before the delivery begins, and "left" would stay
  // false.
  inside.wait();
  // May return only when the running ReceiveEvent has. An early return would fall into its sleep
  // of 20 ms and find "left" still false.
  emg_.UnlistenEvent(&listener, nullptr, T_EV_EraseLoop);
  EXPECT_TRUE(left);
}

TEST_F(EventManagerTest, ManyThreadsSendAndSubscribe) {
  struct Counter : EventListener {
    ~Counter() override { gone = true; }
    void ReceiveEvent(Event&, EventProducer*) override {
      EXPECT_FALSE(gone);
      ++count;
    }

    std::atomic<bool> gone = false;
    std::atomic<int> count = 0;
  };
  constexpr int kTurns = 2000;
  Counter lasting;
  emg_.ListenEvent(&lasting, nullptr, T_EV_PulseSync);

  std::vector<std::jthread> threads;
  for (int i = 0; i < 2; ++i) {
    threads.emplace_back([&] {
      for (int n = 0; n < kTurns; ++n) {
        emg_.BroadcastEventNow(NewEvent<PulseSyncEvent>(true), nullptr);
        emg_.BroadcastEvent(NewEvent<PulseSyncEvent>(true), nullptr);
      }
    });
    threads.emplace_back([&] {
      for (int n = 0; n < kTurns; ++n) {
        // Lives for one turn only, so once UnlistenEvent returns, no sender may still call it;
        // ReceiveEvent checks "gone" for that.
        Counter brief;
        emg_.ListenEvent(&brief, nullptr, T_EV_PulseSync);
        std::this_thread::yield();
        emg_.UnlistenEvent(&brief, nullptr, T_EV_PulseSync);
      }
    });
  }
  threads.clear();
  emg_.Drain();
  // Two senders with 2000 turns of two events each make 8000. They are joined before Drain, so
  // that everything they queued is counted.
  EXPECT_EQ(lasting.count, 2 * 2 * kTurns);
  emg_.UnlistenEvent(&lasting, nullptr, T_EV_PulseSync);
}

}  // namespace
