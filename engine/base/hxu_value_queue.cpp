/*
 * Passes command pairs between threads through a deque under a mutex, with a condition variable
 * that wakes those who wait for a pair. VALUE_QUEUE takes the lock in each operation and waits for
 * it. In REALTIME_VALUE_QUEUE the consumer only tries the lock while few pairs are stored: if it
 * is busy, `front` hands out the dummy and `pop_front` notes a removal that a later `front`
 * carries out.
 */
#include "base/hxu_value_queue.h"

#include "base/dbc.h"
#include "base/hxu_locks.h"

namespace {

constexpr char kUnit[] = "hxu_value_queue";

void WaitForPair(pthread_mutex_t* lock, pthread_cond_t* filled,
                 const std::deque<COMMAND_PAIR>& pairs, long seconds, long microseconds) {
  // Fixed once, so that waking up early doesn't prolong the wait. It must be a time of the
  // monotonic clock, which the wait below uses.
  const timespec deadline = hxu_deadline(seconds, microseconds);
  SCOPED_MUTEX_LOCK guard(lock);
  int result = 0;
  // A wait can end without a pair, or another thread may have taken it, so the queue is looked at
  // again. A timeout gives a result other than 0 and ends the loop.
  while (pairs.empty() && result == 0)
    result = pthread_cond_clockwait(filled, lock, CLOCK_MONOTONIC, &deadline);
}

}  // namespace

VALUE_QUEUE::~VALUE_QUEUE() {
  pthread_cond_destroy(&filled_);
  pthread_mutex_destroy(&lock_);
}

void VALUE_QUEUE::push_back(int command, double value) {
  SCOPED_MUTEX_LOCK lock(&lock_);
  pairs_.emplace_back(command, value);
  pthread_cond_broadcast(&filled_);
}

bool VALUE_QUEUE::is_empty() const {
  SCOPED_MUTEX_LOCK lock(&lock_);
  return pairs_.empty();
}

const COMMAND_PAIR& VALUE_QUEUE::front() const {
  // `is_empty` takes the lock itself, so this must stand before the guard: a thread can't lock
  // this mutex twice.
  DBC_REQUIRE(!is_empty(), "is_empty() == false");
  static const COMMAND_PAIR kNone{0, 0.0};
  SCOPED_MUTEX_LOCK lock(&lock_);
  return pairs_.empty() ? kNone : pairs_.front();
}

void VALUE_QUEUE::pop_front() {
  DBC_REQUIRE(!is_empty(), "is_empty() == false");
  SCOPED_MUTEX_LOCK lock(&lock_);
  if (!pairs_.empty()) pairs_.pop_front();
}

void VALUE_QUEUE::wait_until_not_empty(long seconds, long microseconds) {
  WaitForPair(&lock_, &filled_, pairs_, seconds, microseconds);
}

REALTIME_VALUE_QUEUE::REALTIME_VALUE_QUEUE(int bound) : bound_(bound == -1 ? 1024 : bound) {
  hxu_init_realtime_mutex(&lock_);
}

REALTIME_VALUE_QUEUE::~REALTIME_VALUE_QUEUE() {
  pthread_cond_destroy(&filled_);
  pthread_mutex_destroy(&lock_);
}

void REALTIME_VALUE_QUEUE::push_back(int command, double value) {
  SCOPED_MUTEX_LOCK lock(&lock_);
  pairs_.emplace_back(command, value);
  // Set under the lock, but read without it by the consumer when the lock is busy.
  stored_ = pairs_.size();
  pthread_cond_broadcast(&filled_);
}

void REALTIME_VALUE_QUEUE::wait_until_not_empty(long seconds, long microseconds) {
  WaitForPair(&lock_, &filled_, pairs_, seconds, microseconds);
}

bool REALTIME_VALUE_QUEUE::lock_unless_busy() {
  if (pthread_mutex_trylock(&lock_) == 0) return true;
  // At the bound the consumer waits after all, so that its backlog gets drained. After true the
  // caller must unlock.
  return stored_ >= bound_ && pthread_mutex_lock(&lock_) == 0;
}

void REALTIME_VALUE_QUEUE::pop_stored() {
  if (pairs_.empty()) return;
  pairs_.pop_front();
  stored_ = pairs_.size();
}

bool REALTIME_VALUE_QUEUE::is_empty() {
  // When the queue can't be read, "not empty" sends the consumer on to `front` and its dummy.
  if (!lock_unless_busy()) return pending_pops_ == 0;
  // Pairs whose removal is pending are still stored: with 3 stored and 3 pending, nothing is left
  // to take.
  const bool empty = pairs_.size() == pending_pops_;
  pthread_mutex_unlock(&lock_);
  return empty;
}

const COMMAND_PAIR& REALTIME_VALUE_QUEUE::front() {
  if (!lock_unless_busy()) return dummy_;
  DBC_CHECK(pairs_.size() > pending_pops_, "cmds_rep.size() - pending_pops_rep > 0");
  // Pending removals come first, or a command would be taken twice: with 3 stored and 2 pending,
  // the third is returned.
  for (; pending_pops_ > 0; pending_pops_--) pop_stored();
  const COMMAND_PAIR& first = pairs_.empty() ? dummy_ : pairs_.front();
  pthread_mutex_unlock(&lock_);
  return first;
}

void REALTIME_VALUE_QUEUE::pop_front() {
  if (pthread_mutex_trylock(&lock_) == 0) {
    pop_stored();
    pthread_mutex_unlock(&lock_);
  } else if (stored_ != pending_pops_) {
    // Noted only if a stored pair is left that no earlier pending removal accounts for.
    pending_pops_++;
  }
}
