#pragma once

#include <cstdint>
#include <vector>

#include "base/hxu_locks.h"
#include "base/samplebuffer.h"
#include "basics/relaxed.h"

/// A ring of sample buffers between the engine's thread and the disk thread. One of them fills
/// slots, the other empties them; neither waits, locks or allocates. With N slots up to N - 1 are
/// full.
class AUDIO_IO_DB_BUFFER {
 public:
  AUDIO_IO_DB_BUFFER(int count, int buffersize, int channels);
  /// What a slot holds without growing.
  int buffersize() const { return buffersize_rep; }
  int channels() const { return channels_; }

  /// Empties the ring. Both threads must be elsewhere.
  void reset();

  /// Full slots, for the thread that empties them.
  int read_space() const;
  /// Free slots, for the thread that fills them.
  int write_space() const;

  SAMPLE_BUFFER& read_slot() { return slots_[readptr_.get()].samples; }
  SAMPLE_BUFFER& write_slot() { return slots_[writeptr_.get()].samples; }
  void advance_read_pointer() { readptr_.set(next(readptr_.get())); }
  void advance_write_pointer();
  int read_pointer() const { return readptr_.get(); }

  /// Instead of a slot, when none is free: so many samples are missing before the next one. Answers
  /// whether the gap begins here.
  bool skip(int samples);
  /// What is missing before the slot to read; behind the last slot, only while nobody fills any.
  /// Nothing is missing after this.
  int64_t take_gap();

  /// For the engine's thread, which must not report anything itself.
  void count_xrun() { xruns_ += 1; }
  int xruns() const { return xruns_; }

  /// The disk thread moves no more slots: the object is at its end or has failed. Set after the
  /// last slot was filled, so whoever reads it first and finds the ring empty then has read
  /// everything.
  bool finished() const { return finished_.get() == 1; }
  void set_finished() { finished_.set(1); }

 private:
  struct SLOT {
    SAMPLE_BUFFER samples;
    int64_t gap;  ///< before it
  };

  int next(int slot) const { return slot + 1 == static_cast<int>(slots_.size()) ? 0 : slot + 1; }

  const int buffersize_rep, channels_;
  std::vector<SLOT> slots_;
  int64_t gap_ = 0;  ///< behind the last slot
  Relaxed<int> xruns_ = 0;
  // Each on a cache line of its own, as each thread writes one of them.
  alignas(64) ATOMIC_INTEGER readptr_;
  alignas(64) ATOMIC_INTEGER writeptr_;
  ATOMIC_INTEGER finished_;
};
