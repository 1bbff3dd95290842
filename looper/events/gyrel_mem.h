// Objects that real-time threads take and give back without touching the heap or waiting.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <new>
#include <vector>

#include "looper/events/gyrel_thread.h"

class MemoryManager;
class PreallocatedType;

/// Marks the thread that is running an audio period for as long as this lives. That thread owns
/// the processor tree; it must not allocate, lock, wait or print.
class AudioPeriod {
 public:
  AudioPeriod() : outer_(here_) { here_ = true; }
  ~AudioPeriod() { here_ = outer_; }
  AudioPeriod(const AudioPeriod&) = delete;
  AudioPeriod& operator=(const AudioPeriod&) = delete;

  static bool Here() { return here_; }

 private:
  static inline thread_local bool here_ = false;
  const bool outer_;
};

/// The base of every pooled object. A std::unique_ptr owns it like any other: `delete` gives it
/// back to its pool, in any thread and without waiting, and destroys only an object that has none.
class Preallocated {
 public:
  Preallocated() = default;
  virtual ~Preallocated() = default;
  /// Where an object comes from is never copied.
  Preallocated(const Preallocated&) {}
  Preallocated& operator=(const Preallocated&) { return *this; }

  static void operator delete(Preallocated* object, std::destroying_delete_t);

  /// Back to the state of a new object; called when a pool that recycles takes it back.
  virtual void Recycle() {}

  bool IsPooled() const { return prealloc_mgr_ != nullptr; }

 private:
  friend class PreallocatedType;

  PreallocatedType* prealloc_mgr_ = nullptr;
  std::atomic<Preallocated*>* prealloc_place_ = nullptr;  ///< where it waits, if it is recycled
  Preallocated* prealloc_next_ = nullptr;
};

enum class PoolMode {
  kUseOnce,  ///< what comes back is destroyed by the manager's thread, and a new one made
  kRecycle   ///< what comes back is handed out again, after Recycle
};

/// A pool without the type of its objects: see Pool.
class PreallocatedType {
 public:
  /// `make` is called in threads that may use the heap. Null: there is no memory.
  PreallocatedType(MemoryManager& mmgr, Preallocated* (*make)(), int instances, PoolMode mode);
  /// All objects have come back.
  ~PreallocatedType();
  PreallocatedType(const PreallocatedType&) = delete;
  PreallocatedType& operator=(const PreallocatedType&) = delete;

  /// Any thread, never waits. Null when none is free; the manager then makes more.
  Preallocated* RTNew();
  /// Makes more itself when none is free: not for the audio thread. Without memory, it waits for an
  /// object to come back; when they are used once it answers null, and leaves the last ones to
  /// RTNew.
  Preallocated* RTNewWithWait();

 private:
  friend class Preallocated;
  friend class MemoryManager;

  /// Places where free objects wait.
  struct Shelf {
    explicit Shelf(int instances) : places(instances) {}

    std::vector<std::atomic<Preallocated*>> places;
    bool bare = true;                    ///< there was no memory for its first object yet
    std::atomic<Shelf*> next = nullptr;  ///< the last one's is the first
  };

  Preallocated* Take();
  void RTDelete(Preallocated* object);

  // The heap's work, under the manager's lock.
  void Serve();
  void AddShelf();
  void Fill(Shelf& shelf);
  static void Destroy(Preallocated* object);

  MemoryManager& mmgr_;
  Preallocated* (*const make_)();
  const int instances_;
  const PoolMode mode_;

  std::vector<std::unique_ptr<Shelf>> shelves_;
  std::atomic<Shelf*> recent_ = nullptr;  ///< the last one that had something
  std::atomic<int> free_ = 0;             ///< objects on the shelves
  std::atomic<bool> starved_ = false;     ///< there was none
  std::atomic<bool> asked_ = false;       ///< for the heap's work
  std::atomic<bool> exhausted_ = false;   ///< there was no memory for more
  Inbox<Preallocated, &Preallocated::prealloc_next_> used_;
};

/// Objects of one class, made in advance. It must outlive them.
template <typename T>
class Pool {
 public:
  /// May allocate and wait. kUseOnce keeps `instances` ready; kRecycle has blocks of so many, at
  /// least 3.
  Pool(MemoryManager& mmgr, int instances, PoolMode mode) : pool_(mmgr, Make, instances, mode) {}

  /// Any thread, never waits. Null when none is free; the manager then makes more.
  std::unique_ptr<T> RTNew() { return std::unique_ptr<T>(static_cast<T*>(pool_.RTNew())); }
  /// See PreallocatedType.
  std::unique_ptr<T> RTNewWithWait() {
    return std::unique_ptr<T>(static_cast<T*>(pool_.RTNewWithWait()));
  }

 private:
  static Preallocated* Make() {
    try {
      return new T;
    } catch (const std::bad_alloc&) {
      return nullptr;
    }
  }

  PreallocatedType pool_;
};

/// The thread that does the heap's work for all pools. It is made before them and destroyed after.
class MemoryManager {
 public:
  MemoryManager();
  ~MemoryManager();
  MemoryManager(const MemoryManager&) = delete;
  MemoryManager& operator=(const MemoryManager&) = delete;

  /// Returns when everything that pools asked for before this call is done. Not for the audio
  /// thread.
  void Drain();

 private:
  friend class PreallocatedType;

  /// Any thread, never waits and is never missed.
  void WakeUp(PreallocatedType& pool);

  std::mutex lock_;  ///< held while the heap's work is done
  std::vector<PreallocatedType*> pools_;
  Worker worker_;
};
