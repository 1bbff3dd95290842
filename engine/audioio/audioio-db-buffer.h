#pragma once

#include <vector>

#include "base/hxu_locks.h"
#include "base/samplebuffer.h"

/// A ring of sample buffers between the engine's thread and the disk thread. One of them fills
/// slots, the other empties them; neither waits, locks or allocates. With N slots up to N - 1 are
/// full.
class AUDIO_IO_DB_BUFFER {
 public:
  AUDIO_IO_DB_BUFFER(int count, int buffersize, int channels);

  /// Empties the ring. Both threads must be elsewhere.
  void reset();

  /// Full slots, for the thread that empties them.
  int read_space() const;
  /// Free slots, for the thread that fills them.
  int write_space() const;

  SAMPLE_BUFFER& read_slot() { return sbufs_[readptr_.get()]; }
  SAMPLE_BUFFER& write_slot() { return sbufs_[writeptr_.get()]; }
  void advance_read_pointer() { readptr_.set(next(readptr_.get())); }
  void advance_write_pointer() { writeptr_.set(next(writeptr_.get())); }
  int read_pointer() const { return readptr_.get(); }

  /// The disk thread moves no more slots: the object is at its end or has failed. Set after the
  /// last slot was filled, so whoever reads it first and finds the ring empty then has read
  /// everything.
  bool finished() const { return finished_.get() == 1; }
  void set_finished() { finished_.set(1); }

 private:
  int next(int slot) const { return slot + 1 == static_cast<int>(sbufs_.size()) ? 0 : slot + 1; }

  std::vector<SAMPLE_BUFFER> sbufs_;
  // Each on a cache line of its own, as each thread writes one of them.
  alignas(64) ATOMIC_INTEGER readptr_;
  alignas(64) ATOMIC_INTEGER writeptr_;
  ATOMIC_INTEGER finished_;
};
