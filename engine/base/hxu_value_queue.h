// Queues of commands between threads.
#pragma once

#include <pthread.h>

#include <atomic>
#include <cstdint>
#include <deque>
#include <utility>

/// A command's number and its value.
using COMMAND_PAIR = std::pair<int32_t, double>;

/// A queue between threads that may all wait for one another.
class VALUE_QUEUE {
 public:
  VALUE_QUEUE() = default;
  ~VALUE_QUEUE();
  VALUE_QUEUE(const VALUE_QUEUE&) = delete;
  VALUE_QUEUE& operator=(const VALUE_QUEUE&) = delete;

  void push_back(int command, double value);
  bool is_empty() const;
  /// Both need a queue that isn't empty.
  const COMMAND_PAIR& front() const;
  void pop_front();
  /// Returns as soon as a pair is there, or when the time has passed.
  void wait_until_not_empty(long seconds, long microseconds);

 private:
  mutable pthread_mutex_t lock_ = PTHREAD_MUTEX_INITIALIZER;
  pthread_cond_t filled_ = PTHREAD_COND_INITIALIZER;
  std::deque<COMMAND_PAIR> pairs_;
};

/// A queue that a real-time thread drains. Any thread may add commands; one thread takes them, and
/// never waits for the others while fewer than `bound` commands are stored:
///
///   while (!queue.is_empty()) {
///     const COMMAND_PAIR& command = queue.front();
///     if (queue.is_dummy(command)) break;  // somebody is adding one: take it next time
///     ...
///     queue.pop_front();
///   }
class REALTIME_VALUE_QUEUE {
 public:
  /// A bound of -1 means 1024.
  explicit REALTIME_VALUE_QUEUE(int bound = -1);
  ~REALTIME_VALUE_QUEUE();
  REALTIME_VALUE_QUEUE(const REALTIME_VALUE_QUEUE&) = delete;
  REALTIME_VALUE_QUEUE& operator=(const REALTIME_VALUE_QUEUE&) = delete;

  uint32_t bound() const { return bound_; }

  /// These two may block.
  void push_back(int command, double value);
  /// Returns as soon as a pair is there, or when the time has passed.
  void wait_until_not_empty(long seconds, long microseconds);

  /// The real-time side.
  bool is_empty();
  /// The first pair, valid until it is popped, or the dummy when the queue can't be read now.
  const COMMAND_PAIR& front();
  void pop_front();
  bool is_dummy(const COMMAND_PAIR& pair) const { return &pair == &dummy_; }

 protected:
  /// Takes the lock if that needs no waiting, or if the bound is reached.
  bool lock_unless_busy();
  void pop_stored();

  pthread_mutex_t lock_;
  pthread_cond_t filled_ = PTHREAD_COND_INITIALIZER;
  /// Guarded by the lock. A deque: adding pairs leaves references to the others valid.
  std::deque<COMMAND_PAIR> pairs_;
  /// The length of `pairs_`, for a reader without the lock.
  std::atomic<uint32_t> stored_ = 0;
  /// Removals that the consumer asked for while the queue was locked; only the consumer's.
  uint32_t pending_pops_ = 0;
  const uint32_t bound_;
  const COMMAND_PAIR dummy_{0, 0.0};
};
