// What keeps handlers and processes apart. The kernel has one processor: a lock that is taken twice
// can never come free, which ends the run with both places.
#pragma once

#include "drivers/kern/place.h"

namespace kern {

/// Interrupt handlers and timers run only while the flag is set. Answers its old value.
bool disable_interrupts();
void restore_interrupts(bool enabled);

/// While it is held nobody may sleep. One that an interrupt handler takes too is taken elsewhere
/// with interrupts off (`InterruptsOff`, or `lock_irq`).
class SpinLock {
 public:
  constexpr SpinLock() = default;
  SpinLock(const SpinLock&) = delete;
  SpinLock& operator=(const SpinLock&) = delete;

  void lock(Place place = Place::current());
  void unlock(Place place = Place::current());
  /// With interrupts off; `unlock_irq` turns them on, whatever they were.
  void lock_irq(Place place = Place::current());
  void unlock_irq(Place place = Place::current());
  bool is_locked() const { return held_; }

 private:
  bool held_ = false;
  Place holder_ = {};
};

/// Interrupts off for a block, then as they were.
class InterruptsOff {
 public:
  InterruptsOff() : enabled_(disable_interrupts()) {}
  ~InterruptsOff() { restore_interrupts(enabled_); }
  InterruptsOff(const InterruptsOff&) = delete;
  InterruptsOff& operator=(const InterruptsOff&) = delete;

 private:
  const bool enabled_;
};

/// A spin lock or mutex held for a block, interrupts as they are.
template <typename Lock>
class Locked {
 public:
  explicit Locked(Lock& lock, Place place = Place::current()) : lock_(lock) { lock.lock(place); }
  ~Locked() { lock_.unlock(); }
  Locked(const Locked&) = delete;
  Locked& operator=(const Locked&) = delete;

 private:
  Lock& lock_;
};

/// A lock held for a block with interrupts off, then as they were.
class LockedIrq {
 public:
  explicit LockedIrq(SpinLock& lock, Place place = Place::current()) : locked_(lock, place) {}

 private:
  InterruptsOff interrupts_off_;  // before the lock is taken, until it is free
  Locked<SpinLock> locked_;
};

/// The inverse inside a locked block: free, with interrupts on, for as long as it lives.
class UnlockedIrq {
 public:
  explicit UnlockedIrq(SpinLock& lock, Place place = Place::current()) : lock_(lock) {
    lock.unlock_irq(place);
  }
  ~UnlockedIrq() { lock_.lock_irq(); }
  UnlockedIrq(const UnlockedIrq&) = delete;
  UnlockedIrq& operator=(const UnlockedIrq&) = delete;

 private:
  SpinLock& lock_;
};

/// For processes only: who waits for it sleeps.
class Mutex {
 public:
  constexpr Mutex() = default;
  Mutex(const Mutex&) = delete;
  Mutex& operator=(const Mutex&) = delete;
  void lock(Place place = Place::current());
  /// False, and no wait, when somebody else holds it.
  bool try_lock(Place place = Place::current());
  void unlock(Place place = Place::current());

 private:
  bool held_ = false;
  Place holder_ = {};
};

/// An event that one process waits for and anybody signals, interrupt handlers too.
class Completion {
 public:
  constexpr Completion() = default;
  /// Each signal ends one wait.
  void signal() { ++signals_; }
  /// Sleeps.
  void wait(Place place = Place::current());
  /// The same for at most so many milliseconds; false when they are over.
  bool wait_for(unsigned milliseconds, Place place = Place::current());
  void clear() { signals_ = 0; }

 private:
  unsigned signals_ = 0;
};

}  // namespace kern
