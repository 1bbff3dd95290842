// There is one thread: what a device or another process does happens inside the calls of the one
// that runs.
#include "drivers/kern/time.h"

#include <algorithm>
#include <deque>
#include <utility>

#include "drivers/kern/internal.h"
#include "drivers/kern/machine.h"

namespace kern {

struct Clock {
  /// Runs the timers whose tick has come.
  static void RunTimers();
  // The flag is cleared first, so that the function may start its own timer again.
  static void Call(Timer& timer) {
    timer.running_ = false;
    timer.function_(timer.context_);
  }
  static bool IsDue(const Timer& timer) { return !is_after(timer.tick_, ticks()); }
  /// When it will be due.
  static uint64_t Microseconds(const Timer& timer);
};

namespace {

/// What a device does at some time.
struct Event {
  // The model at work when the event was scheduled, or null. Once it is silent, its events are
  // dropped.
  const Model* device;
  std::function<void()> function;
};

// By time in microseconds; events of the same time run in the order they were added.
std::multimap<uint64_t, Event> events;
const Model* at_work = nullptr;
std::vector<Timer*> timers;
std::deque<std::function<void()>> processes;
uint64_t time_now = 0;
int postponed = 0;

constexpr int MOST_POSTPONED = 64;

/// Those that are due already run with the next interrupts.
uint64_t NextTimer() {
  uint64_t next = FOR_EVER;
  for (const Timer* timer : timers) {
    // Were due timers counted, `advance` would loop for ever while the processor isn't free to run
    // them.
    if (!Clock::IsDue(*timer)) next = std::min(next, Clock::Microseconds(*timer));
  }
  return next;
}

uint64_t NextEvent() { return events.empty() ? FOR_EVER : events.begin()->first; }

}  // namespace

Processor processor;

uint64_t Clock::Microseconds(const Timer& timer) {
  // The difference is taken in 32 bits, so it holds across the wrap. At 2500 microseconds, tick 5
  // gives (2 + 3) * 1000 = 5000.
  return (time_now / 1000 + static_cast<uint32_t>(timer.tick_ - ticks())) * 1000;
}

void Clock::RunTimers() {
  for (;;) {
    // Searched anew each time, since a timer's function may start or stop others and so change the
    // list.
    const auto due =
        std::find_if(timers.begin(), timers.end(), [](Timer* timer) { return IsDue(*timer); });
    if (due == timers.end() || !processor.is_free()) return;
    Timer& timer = **due;
    timers.erase(due);
    drop_note("timer", key_of(&timer));
    processor.serving = true;
    Call(timer);
    processor.serving = false;
    processor.interrupts_on = true;
  }
}

void run_interrupts() {
  if (!processor.is_free()) return;
  postponed = 0;
  serve_lines();
  Clock::RunTimers();
}

uint64_t now() { return time_now; }
uint32_t ticks() { return static_cast<uint32_t>(time_now / 1000); }

void after(uint64_t microseconds, std::function<void()> function) {
  events.emplace(time_now + microseconds, Event{at_work, std::move(function)});
}

// Goes from one event or timer to the next up to the target, which is included. Handlers and
// events may advance the time themselves, so it can end later than the target, but it never goes
// back.
void advance(uint64_t microseconds) {
  const uint64_t target = time_now + microseconds;
  for (;;) {
    const uint64_t next = std::min(NextEvent(), NextTimer());
    if (next > target) break;
    if (!settings.late_interrupts) run_interrupts();
    const uint64_t before = time_now = std::max(time_now, next);
    run_interrupts();  // the last moment before the device does something else
    // A handler has moved the time on, so what comes next must be worked out again.
    if (time_now != before) continue;
    if (NextEvent() > time_now) continue;  // it was a timer
    // Taken out before it is called, as the function may add events or advance the time itself.
    const Event event = std::move(events.extract(events.begin()).mapped());
    if (event.device && is_silent(*event.device)) continue;
    {
      const AtWork working(event.device);
      const bool outer = std::exchange(processor.in_model, true);
      event.function();
      processor.in_model = outer;
    }
    if (!settings.late_interrupts) run_interrupts();
  }
  time_now = std::max(time_now, target);
}

void checkpoint() {
  // With late interrupts this normally does nothing. When no event is left to wait for, the 65th
  // such checkpoint runs them, or a loop that polls for an interrupt's work would never end.
  if (!settings.late_interrupts || (events.empty() && ++postponed > MOST_POSTPONED))
    run_interrupts();
}

void check_sleep(const char* what, Place place) {
  if (processor.spin_locks > 0)
    finding("%s at %s may sleep, with a spin lock held", what, text_of(place).c_str());
  if (processor.serving)
    finding("%s at %s may sleep, in an interrupt", what, text_of(place).c_str());
}

// Answers true once the condition holds and false at the deadline. The condition is looked at
// first, so it wins when both are reached.
bool sleep_until(const std::function<bool()>& condition, uint64_t microseconds, const char* what,
                 Place place) {
  check_sleep(what, place);
  if (processor.serving) fatal_finding("nobody can wake an interrupt handler");
  if (!processor.interrupts_on)
    finding("%s at %s sleeps with interrupts off", what, text_of(place).c_str());
  processor.interrupts_on = true;
  const uint64_t deadline = microseconds == FOR_EVER ? FOR_EVER : time_now + microseconds;
  for (;;) {
    if (condition()) return true;
    if (time_now >= deadline) return false;
    if (!processes.empty()) {
      // Runs on the sleeper's stack until it is done. It leaves the queue first because it may
      // sleep too and come back to this loop.
      const std::function<void()> work = std::move(processes.front());
      processes.pop_front();
      work();
      continue;
    }
    const uint64_t before = time_now;
    if (!settings.late_interrupts || NextEvent() == FOR_EVER) {
      run_interrupts();
    } else {
      // An event is still ahead, so the device interrupts are held back until `advance` reaches
      // it.
      Clock::RunTimers();
    }
    if (time_now != before || condition()) continue;
    const uint64_t next = std::min({NextEvent(), NextTimer(), deadline});
    // No event, timer or deadline is left that could change the condition.
    if (next == FOR_EVER)
      fatal_finding("%s at %s waits for what can't come any more", what, text_of(place).c_str());
    // An event may already lie in the past; without the maximum the unsigned difference would
    // wrap.
    advance(std::max(next, time_now) - time_now);
  }
}

AtWork::AtWork(const Model* device) : before_(std::exchange(at_work, device)) {}
AtWork::~AtWork() { at_work = before_; }

void start_process(std::function<void()> work) { processes.push_back(std::move(work)); }

// Waits.

void delay_microseconds(uint32_t microseconds) {
  advance(microseconds);
  // With no event left there is nothing to put interrupts off for, even when they are to be late.
  if (events.empty()) run_interrupts();
  checkpoint();
}

void delay_milliseconds(uint32_t milliseconds) {
  for (; milliseconds > 0; --milliseconds) delay_microseconds(1000);
}

void sleep_milliseconds(uint32_t milliseconds, Place place) {
  sleep_until([] { return false; }, uint64_t{milliseconds} * 1000, "sleep", place);
}

void yield(Place place) {
  sleep_until([] { return false; }, 1, "yield", place);
}

void Timer::start(uint32_t tick, Place place) {
  tick_ = tick;
  // A running timer is in the list and has its note already; only its tick moves.
  if (running_) return;
  running_ = true;
  timers.push_back(this);
  take_note("timer", key_of(this), "running", place);
}

bool Timer::stop() {
  if (!running_) return false;
  running_ = false;
  std::erase(timers, this);
  drop_note("timer", key_of(this));
  return true;
}

}  // namespace kern
