// Time, interrupts and sleep. There is one thread: what a device or another process does happens
// inside the calls of the one that runs.

#include <algorithm>
#include <array>
#include <cerrno>
#include <deque>
#include <utility>

#include "drivers/kern/internal.h"
#include "drivers/kern/irq.h"
#include "drivers/kern/lock.h"
#include "drivers/kern/machine.h"
#include "drivers/kern/time.h"

namespace kern {

struct Clock {
  /// Runs the timers whose tick has come.
  static void RunTimers();
  static void Call(Timer& timer) {
    // Cleared before the call, so that the function can start its own timer again; start() would
    // otherwise only change the tick and not put it back in the list.
    timer.running_ = false;
    timer.function_(timer.context_);
  }
  static bool IsDue(const Timer& timer) { return !is_after(timer.tick_, ticks()); }
  /// When it will be due.
  static uint64_t Microseconds(const Timer& timer);
};

namespace {

struct Action {
  InterruptHandler handler;
  void* context;
  bool shared;
};

struct Line {
  std::vector<Action> actions;
  std::vector<const Model*> devices;  ///< that hold it
  bool active = false;                ///< held, where that counts
  bool risen = false;                 ///< and not served yet
  // Calls of disable_irq() nest; the line is served again when this is back at 0.
  int disabled = 0;
  bool running = false;
  // Rounds in a row that no handler claimed while the line stayed active. request_irq() starts the
  // count anew.
  int unserved = 0;
};

/// What a device does at some time.
struct Event {
  const Model* device;
  std::function<void()> function;
};

std::array<Line, IRQ_COUNT> lines;
// By absolute time in microseconds; events for the same moment run in the order they were added.
std::multimap<uint64_t, Event> events;
// The device whose code runs now. after() marks new events with it, so that those of a silent
// device can be dropped.
const Model* at_work = nullptr;
// Not owned: a running timer must be stopped before its memory goes.
std::vector<Timer*> timers;
std::deque<std::function<void()>> processes;
uint64_t time_now = 0;
bool interrupts_on = true;
int spin_locks = 0;
bool serving = false;   ///< an interrupt or a timer
bool in_model = false;  ///< a device does something
int postponed = 0;
bool any_waits = false;  ///< false: no line is active or has risen
bool probing = false;
std::vector<int> probed;

constexpr int MOST_UNSERVED = 1000, MOST_POSTPONED = 64;

// The multiplication leaves room for the line number, so one context on two lines has two notes.
uint64_t KeyOf(int irq, const void* context) { return key_of(context) * IRQ_COUNT + irq; }

void Serve(int irq, Line& line) {
  // Copied, since a handler can make its device let go of the line. If it did so and still denies
  // the interrupt, its answer is wrong, unless a silent device was involved.
  const std::vector<const Model*> devices = line.devices;
  const bool was_active = line.active;
  // Cleared before the handlers run, so that an edge that comes meanwhile is kept for another
  // round.
  line.risen = false;
  serving = line.running = true;
  bool handled = false;
  const std::vector<Action> actions = line.actions;  // a handler may free itself
  for (const Action& action : actions) handled |= action.handler(irq, action.context);
  serving = line.running = false;
  interrupts_on = true;
  if (handled) {
    line.unserved = 0;
  } else if (was_active && !line.active && std::ranges::none_of(devices, [](const Model* device) {
               return is_silent(*device);
             })) {
    finding("interrupt %d was served, but its handler says that it wasn't its own", irq);
  } else if (line.active && ++line.unserved == MOST_UNSERVED) {
    // From now on RunInterrupts() passes over the line; a level that nobody clears would otherwise
    // keep its loop going for ever.
    finding("nobody serves interrupt %d; it is switched off", irq);
  }
}

/// All that waits, if interrupts may come now.
void RunInterrupts() {
  // Handlers and timers don't nest, and none starts in the middle of a device's own work.
  if (!interrupts_on || serving || in_model) return;
  postponed = 0;
  // Passes repeat until one serves nothing, because a handler may raise another line. A line that
  // waits but can't be served leaves any_waits set, so the next call looks again.
  for (bool again = any_waits; again;) {
    again = any_waits = false;
    for (int irq = 0; irq < IRQ_COUNT; ++irq) {
      Line& line = lines[irq];
      if (!line.active && !line.risen) continue;
      any_waits = true;
      if (line.actions.empty()) {
        if (probing && std::find(probed.begin(), probed.end(), irq) == probed.end())
          probed.push_back(irq);
        continue;
      }
      // The line keeps its state, so what came while it was disabled is served after enable_irq().
      if (line.disabled > 0 || line.unserved >= MOST_UNSERVED) continue;
      Serve(irq, line);
      again = true;
    }
  }
  Clock::RunTimers();
}

/// Those that are due already run with the next interrupts.
uint64_t NextTimer() {
  uint64_t next = FOR_EVER;
  for (const Timer* timer : timers) {
    if (!Clock::IsDue(*timer)) next = std::min(next, Clock::Microseconds(*timer));
  }
  return next;
}

uint64_t NextEvent() { return events.empty() ? FOR_EVER : events.begin()->first; }

}  // namespace

uint64_t Clock::Microseconds(const Timer& timer) {
  // The 32-bit difference stays right when ticks wrap around. At 2500 microseconds, tick 5 gives
  // (2 + 3) * 1000 = 5000.
  return (time_now / 1000 + static_cast<uint32_t>(timer.tick_ - ticks())) * 1000;
}

void Clock::RunTimers() {
  for (;;) {
    // Searched from the start each time, since a timer's function may start or stop others and so
    // change the list.
    const auto due =
        std::find_if(timers.begin(), timers.end(), [](Timer* timer) { return IsDue(*timer); });
    if (due == timers.end() || !interrupts_on || serving || in_model) return;
    Timer& timer = **due;
    timers.erase(due);
    drop_note("timer", key_of(&timer));
    serving = true;
    Call(timer);
    serving = false;
    interrupts_on = true;
  }
}

uint64_t now() { return time_now; }
uint32_t ticks() { return static_cast<uint32_t>(time_now / 1000); }

void after(uint64_t microseconds, std::function<void()> function) {
  events.emplace(time_now + microseconds, Event{at_work, std::move(function)});
}

// Moves time from one event or timer to the next up to the target, which is included. Handlers
// that run on the way may themselves take time.
void advance(uint64_t microseconds) {
  const uint64_t target = time_now + microseconds;
  for (;;) {
    const uint64_t next = std::min(NextEvent(), NextTimer());
    if (next > target) break;
    if (!settings.late_interrupts) RunInterrupts();
    // Handlers may already have gone past that moment, and time never runs backwards.
    const uint64_t before = time_now = std::max(time_now, next);
    RunInterrupts();  // the last moment before the device does something else
    // A handler took time, perhaps with events of its own, so what comes next must be looked up
    // again.
    if (time_now != before) continue;
    if (NextEvent() > time_now) continue;  // it was a timer
    // Taken out before it runs, because the function may add events or advance time itself.
    const Event event = std::move(events.extract(events.begin()).mapped());
    // The event of a silent device is used up without effect.
    if (event.device && is_silent(*event.device)) continue;
    {
      const AtWork working(event.device);
      // Keeps interrupts and timers out while the device works. The old value comes back
      // afterwards, as such calls can nest.
      const bool outer = std::exchange(in_model, true);
      event.function();
      in_model = outer;
    }
    if (!settings.late_interrupts) RunInterrupts();
  }
  time_now = std::max(time_now, target);
}

void checkpoint() {
  // With late interrupts, checkpoints serve nothing while events are still to come. Once there are
  // none, 64 calls are let pass and the 65th serves what waits.
  if (!settings.late_interrupts || (events.empty() && ++postponed > MOST_POSTPONED))
    RunInterrupts();
}

void check_sleep(const char* what, Place place) {
  if (spin_locks > 0)
    finding("%s at %s may sleep, with a spin lock held", what, text_of(place).c_str());
  if (serving) finding("%s at %s may sleep, in an interrupt", what, text_of(place).c_str());
}

// Runs other processes, interrupts, timers and device events until the condition holds, which
// gives true, or the time is over, which gives false. The condition is tested first, so one that
// comes true just at the deadline still counts.
bool sleep_until(const std::function<bool()>& condition, uint64_t microseconds, const char* what,
                 Place place) {
  check_sleep(what, place);
  if (serving) fatal_finding("nobody can wake an interrupt handler");
  if (!interrupts_on) finding("%s at %s sleeps with interrupts off", what, text_of(place).c_str());
  // With interrupts off, no handler could make the condition true.
  interrupts_on = true;
  // FOR_EVER is kept as it is; adding the time to it would overflow.
  const uint64_t deadline = microseconds == FOR_EVER ? FOR_EVER : time_now + microseconds;
  for (;;) {
    if (condition()) return true;
    if (time_now >= deadline) return false;
    if (!processes.empty()) {
      // Taken off the queue before it runs, because the work may sleep too and come to this same
      // loop. Otherwise it runs to its end before the sleeper goes on.
      const std::function<void()> work = std::move(processes.front());
      processes.pop_front();
      work();
      continue;
    }
    const uint64_t before = time_now;
    // With late interrupts and events ahead, only timers run here; advance() serves the lines at
    // the last moment before the next event.
    if (!settings.late_interrupts || NextEvent() == FOR_EVER) {
      RunInterrupts();
    } else {
      Clock::RunTimers();
    }
    // Something has happened, so the condition, the deadline and the processes are looked at again
    // before time moves.
    if (time_now != before || condition()) continue;
    const uint64_t next = std::min({NextEvent(), NextTimer(), deadline});
    // No event, timer or deadline is left, so the loop would never end.
    if (next == FOR_EVER)
      fatal_finding("%s at %s waits for what can't come any more", what, text_of(place).c_str());
    // The difference is unsigned, so a moment already past must count as 0. advance(0) still runs
    // an event that is due now.
    advance(std::max(next, time_now) - time_now);
  }
}

// Remembers the device that was at work before, so that nested work gives it back at the end.
AtWork::AtWork(const Model* device) : before_(std::exchange(at_work, device)) {}
AtWork::~AtWork() { at_work = before_; }

void start_process(std::function<void()> work) { processes.push_back(std::move(work)); }

// Waits.

void delay_microseconds(uint32_t microseconds) {
  advance(microseconds);
  // With no events left, late interrupts have nothing more to wait for.
  if (events.empty()) RunInterrupts();
  checkpoint();
}

void delay_milliseconds(uint32_t milliseconds) {
  // One step for each millisecond, so that every step has its own checkpoint.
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
  // A timer that runs already only gets the new tick; a second entry in the list would make it run
  // twice.
  if (running_) return;
  running_ = true;
  timers.push_back(this);
  take_note("timer", key_of(this), "running", place);
}

// True only if the timer was still waiting. While its own function runs, this gives false, unless
// the function has started it again.
bool Timer::stop() {
  if (!running_) return false;
  running_ = false;
  std::erase(timers, this);
  drop_note("timer", key_of(this));
  return true;
}

// Locks.

bool disable_interrupts() { return std::exchange(interrupts_on, false); }

void restore_interrupts(bool enabled) {
  interrupts_on = enabled;
  if (enabled) checkpoint();
}

void SpinLock::lock(Place place) {
  // With one thread, nobody else could ever free the lock, so waiting for it is an error at once.
  if (held_) {
    fatal_finding("the lock that %s wants is held since %s", text_of(place).c_str(),
                  text_of(holder_).c_str());
  }
  held_ = true;
  holder_ = place;
  ++spin_locks;
}

void SpinLock::unlock(Place place) {
  if (!held_) fatal_finding("%s frees a lock that nobody holds", text_of(place).c_str());
  held_ = false;
  --spin_locks;
  checkpoint();
}

void SpinLock::lock_irq(Place place) {
  disable_interrupts();
  lock(place);
}

// Interrupts are still off when unlock() comes to its checkpoint; those that waited can run only
// after the lock is free and they are on again.
void SpinLock::unlock_irq(Place place) {
  unlock(place);
  restore_interrupts(true);
}

void Mutex::lock(Place place) {
  check_sleep("a mutex", place);
  if (held_) {
    fatal_finding("the mutex that %s wants is held since %s", text_of(place).c_str(),
                  text_of(holder_).c_str());
  }
  held_ = true;
  holder_ = place;
}

// The check for sleeping comes with lock(), so only when the mutex is free.
bool Mutex::try_lock(Place place) {
  if (held_) return false;
  lock(place);
  return true;
}

void Mutex::unlock(Place place) {
  if (!held_) fatal_finding("%s frees a mutex that nobody holds", text_of(place).c_str());
  held_ = false;
}

void Completion::wait(Place place) {
  sleep_until([this] { return signals_ > 0; }, FOR_EVER, "a completion", place);
  // Each wait uses up one signal. One that came earlier is kept, so the wait then returns at once.
  --signals_;
}

bool Completion::wait_for(unsigned milliseconds, Place place) {
  const uint64_t time = uint64_t{milliseconds} * 1000;
  if (!sleep_until([this] { return signals_ > 0; }, time, "a completion", place)) return false;
  --signals_;
  return true;
}

// Interrupt lines.

void set_interrupt(const Model& device, int irq, bool active, Trigger trigger) {
  Line& line = lines.at(irq);
  const bool was_held = !line.devices.empty();
  // Taken out first, so that a device that raises its line twice is in the list once.
  std::erase(line.devices, &device);
  if (active) line.devices.push_back(&device);
  const bool is_held = !line.devices.empty();
  // A level follows whether any device holds the line. An edge needs a line that was free: if a
  // second device joins the first, nothing rises until both have let go.
  if (trigger == Trigger::LEVEL) {
    line.active = is_held;
  } else if (is_held && !was_held) {
    line.risen = true;
  }
  any_waits |= line.active || line.risen;
}

// An edge that has already risen stays to be served.
void release_pins(const Model& device) {
  for (Line& line : lines) {
    std::erase(line.devices, &device);
    if (line.devices.empty()) line.active = false;
  }
}

void stray_interrupt(int irq) { lines.at(irq).risen = any_waits = true; }

int request_irq(int irq, InterruptHandler handler, bool shared, const char* owner, void* context,
                Place place) {
  if (irq < 0 || irq >= IRQ_COUNT) return -EINVAL;
  Line& line = lines[irq];
  if (acquisition_fails()) return -EBUSY;
  // All must agree to share. The first action can speak for the rest, as a line with an unshared
  // one takes no second.
  if (!line.actions.empty() && !(shared && line.actions.front().shared)) return -EBUSY;
  line.actions.push_back({handler, context, shared});
  line.unserved = 0;
  take_note("irq", KeyOf(irq, context), std::to_string(irq) + " of " + owner, place);
  // An interrupt that waits may call the new handler here, before the caller has its answer, so
  // whatever the handler uses must be ready.
  checkpoint();
  return 0;
}

void free_irq(int irq, void* context) {
  if (!drop_note("irq", KeyOf(irq, context))) return;
  std::erase_if(lines[irq].actions,
                [&](const Action& action) { return action.context == context; });
}

void disable_irq_without_waiting(int irq) { ++lines.at(irq).disabled; }

void disable_irq(int irq) {
  // It would have to wait for the running handler to end, which is the caller itself.
  if (lines.at(irq).running) fatal_finding("the handler of interrupt %d waits for itself", irq);
  disable_irq_without_waiting(irq);
}

void enable_irq(int irq) {
  if (--lines.at(irq).disabled < 0) {
    finding("interrupt %d is enabled more often than disabled", irq);
    lines[irq].disabled = 0;
  }
  checkpoint();
}

void start_irq_probe() {
  // Old edges on lines without a handler would look like answers to the probe.
  forget_pending_irqs();
  probed.clear();
  probing = true;
}

int end_irq_probe() {
  RunInterrupts();
  probing = false;
  // Several candidates give the first one negated: 5 and 7 give -5. No candidate gives 0.
  if (probed.size() > 1) return -probed.front();
  return probed.empty() ? 0 : probed.front();
}

void forget_pending_irqs() {
  for (Line& line : lines) {
    if (line.actions.empty()) line.risen = false;
  }
}

}  // namespace kern
