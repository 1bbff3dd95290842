/*
 * Implements locks for a kernel with one processor, where waiting for a held spin lock or mutex
 * could never end, so that is fatal and names both places. Spin locks are also counted in
 * `processor`. Turning interrupts on and freeing a spin lock both lead to `checkpoint`, after the
 * state has changed.
 */
#include "drivers/kern/lock.h"

#include <utility>

#include "drivers/kern/internal.h"

namespace kern {

bool disable_interrupts() { return std::exchange(processor.interrupts_on, false); }

void restore_interrupts(bool enabled) {
  processor.interrupts_on = enabled;
  if (enabled) checkpoint();
}

void SpinLock::lock(Place place) {
  if (held_) {
    fatal_finding("the lock that %s wants is held since %s", text_of(place).c_str(),
                  text_of(holder_).c_str());
  }
  held_ = true;
  holder_ = place;
  ++processor.spin_locks;
}

void SpinLock::unlock(Place place) {
  if (!held_) fatal_finding("%s frees a lock that nobody holds", text_of(place).c_str());
  held_ = false;
  --processor.spin_locks;
  checkpoint();
}

void SpinLock::lock_irq(Place place) {
  // Interrupts go off first; otherwise a handler that wants the same lock could come in while it
  // is held.
  disable_interrupts();
  lock(place);
}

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
  // Signals are counted, so one that came before the wait isn't lost: the condition already holds,
  // and one signal is used up.
  sleep_until([this] { return signals_ > 0; }, FOR_EVER, "a completion", place);
  --signals_;
}

bool Completion::wait_for(unsigned milliseconds, Place place) {
  const uint64_t time = uint64_t{milliseconds} * 1000;
  if (!sleep_until([this] { return signals_ > 0; }, time, "a completion", place)) return false;
  --signals_;
  return true;
}

}  // namespace kern
