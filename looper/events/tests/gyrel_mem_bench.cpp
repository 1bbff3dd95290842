// What it costs to take an event from its pool and to give it back, beside one atomic exchange for
// each: less can't pass an object between threads.

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <memory>

#include "looper/events/gyrel_event.h"

namespace {

constexpr int kTurns = 1000000;

/// Nanoseconds for a turn.
template <typename Work>
double Time(Work work) {
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < kTurns; ++i) work();
  const std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
  return time.count() / kTurns;
}

}  // namespace

int main() {
  MemoryManager mmgr;
  Event::SetupEventTypeTable(mmgr);
  std::atomic<TriggerLoopEvent*> place = new TriggerLoopEvent;
  double ours = 1e9, bare = 1e9;
  for (int turn = 0; turn < 10; ++turn) {
    ours = std::min(ours, Time([] { NewEvent<TriggerLoopEvent>()->vol = 0.5f; }));
    bare = std::min(bare, Time([&] {
                      TriggerLoopEvent* const event = place.exchange(nullptr);
                      event->vol = 0.5f;
                      *event = TriggerLoopEvent();
                      place.exchange(event);
                    }));
  }
  delete place.load();
  Event::TakedownEventTypeTable();
  std::printf("%-28s %9.1f ns an event   bare %9.1f   ratio %5.2f   goal <= 4.00\n",
              "looper, event from its pool", ours, bare, ours / bare);
}
