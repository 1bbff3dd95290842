/*
 * Hands out objects made in advance: a thread takes one by lowering free_ and then emptying a
 * place on a shelf. Making and destroying is left to Serve, which runs under the manager's lock in
 * the worker, in a thread that calls Drain, or in a pool's destructor. Requests travel as the flag
 * asked_, and `delete` leads a pooled object back to RTDelete.
 */
#include "looper/events/gyrel_mem.h"

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <thread>
#include <utility>

void Preallocated::operator delete(Preallocated* object, std::destroying_delete_t) {
  if (object->prealloc_mgr_) return object->prealloc_mgr_->RTDelete(object);
  // The address of the whole object has to be found while it is alive, since the destructor ends
  // its dynamic type.
  void* const memory = dynamic_cast<void*>(object);
  object->~Preallocated();
  ::operator delete(memory);
}

PreallocatedType::PreallocatedType(MemoryManager& mmgr, Preallocated* (*make)(), int instances,
                                   PoolMode mode)
    : mmgr_(mmgr), make_(make), instances_(instances), mode_(mode) {
  // A block of 1 would have a half of 0, which free_ always reaches, and Serve would then never
  // add a shelf.
  if (mode == PoolMode::kRecycle && instances < 3) {
    std::puts("MEM: ERROR- Block mode must have at least 3 instances.");
    std::exit(1);
  }
  const std::lock_guard lock(mmgr_.lock_);
  AddShelf();
  mmgr_.pools_.push_back(this);
}

PreallocatedType::~PreallocatedType() {
  const std::lock_guard lock(mmgr_.lock_);
  Serve();
  if (asked_) {
    std::puts("MEM: ERROR: Deleted type found in active list!");
    std::exit(1);
  }
  std::erase(mmgr_.pools_, this);
  for (const auto& shelf : shelves_) {
    for (Preallocated* const object : shelf->places) {
      if (object) Destroy(object);
    }
  }
}

Preallocated* PreallocatedType::Take() {
  int free = free_;
  do {
    if (free == 0) return nullptr;
  } while (!free_.compare_exchange_weak(free, free - 1));
  // With instances_ 10, the take that finds 5 free leaves 4 and wakes the manager; 4 is below the
  // half, so Serve adds a shelf.
  if (mode_ == PoolMode::kUseOnce || free <= instances_ / 2) mmgr_.WakeUp(*this);

  // What is counted lies on a shelf, and one is ours now. So this ends, though others may be
  // quicker to the first that we see.
  for (Shelf* shelf = recent_;; shelf = shelf->next) {
    for (auto& place : shelf->places) {
      if (!place.load(std::memory_order_relaxed)) continue;
      if (Preallocated* const object = place.exchange(nullptr, std::memory_order_acquire)) {
        recent_.store(shelf, std::memory_order_relaxed);
        return object;
      }
    }
  }
}

Preallocated* PreallocatedType::RTNew() {
  Preallocated* const object = Take();
  if (!object) {
    starved_ = true;
    mmgr_.WakeUp(*this);
  }
  return object;
}

Preallocated* PreallocatedType::RTNewWithWait() {
  while (true) {
    const bool spares = exhausted_ && mode_ == PoolMode::kUseOnce;
    if (Preallocated* const object = spares ? nullptr : Take()) return object;
    asked_ = true;
    mmgr_.Drain();
    if (spares && exhausted_) return nullptr;
    // Until one comes back, a real-time thread must leave its processor to others.
    if (mode_ == PoolMode::kRecycle && free_ == 0)
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
}

void PreallocatedType::RTDelete(Preallocated* object) {
  if (mode_ == PoolMode::kRecycle) {
    // Reset before it is stored, since another thread may take it as soon as it lies there. It is
    // counted last, because Take searches on until it finds what was counted.
    object->Recycle();
    object->prealloc_place_->store(object, std::memory_order_release);
    ++free_;
  } else {
    used_.Push(object);
    mmgr_.WakeUp(*this);
  }
}

void PreallocatedType::Serve() {
  // Cleared before the work, so a request that comes during it brings another round.
  while (asked_.exchange(false)) {
    if (starved_.exchange(false)) {
      std::puts(mode_ == PoolMode::kRecycle ? "\nMEM: RTNew (block)- No instances available."
                                            : "\nMEM: RTNew- No instances available.");
    }
    if (mode_ == PoolMode::kRecycle) {
      try {
        if (free_ >= instances_ / 2) continue;
        // Whoever waits for memory asks again and again, and one bare shelf is enough.
        if (Shelf& last = *shelves_.back(); last.bare) {
          Fill(last);
        } else {
          AddShelf();
        }
      } catch (const std::bad_alloc&) {
        // Those that there are have to do.
      }
      continue;
    }
    Fill(*shelves_[0]);
    while (Preallocated* object = used_.TakeAll()) {
      while (object) Destroy(std::exchange(object, object->prealloc_next_));
    }
    if (exhausted_) Fill(*shelves_[0]);  // there may be room now
  }
}

void PreallocatedType::AddShelf() {
  Shelf* const last = shelves_.empty() ? nullptr : shelves_.back().get();
  Shelf* const shelf = shelves_.emplace_back(std::make_unique<Shelf>(instances_)).get();
  // The ring is closed before the shelf is linked in, so a thread that walks it never meets null.
  // A first shelf is its own next.
  shelf->next = shelves_.front().get();
  (last ? last->next : recent_) = shelf;
  Fill(*shelf);  // now that what it has can be found
}

void PreallocatedType::Fill(Shelf& shelf) {
  for (auto& place : shelf.places) {
    // In a pool that recycles, an empty place may belong to an object that is out, so Serve fills
    // only a new shelf or a bare one there.
    if (place.load(std::memory_order_relaxed)) continue;
    Preallocated* const object = make_();
    exhausted_ = !object;
    if (!object) return;
    shelf.bare = false;
    object->prealloc_mgr_ = this;
    object->prealloc_place_ = &place;
    place.store(object, std::memory_order_release);
    ++free_;
  }
}

void PreallocatedType::Destroy(Preallocated* object) {
  // Without a pool, the delete below destroys; otherwise it would lead back to RTDelete.
  object->prealloc_mgr_ = nullptr;
  delete object;
}

MemoryManager::MemoryManager() {
  if (!worker_.Start("MEMMGR", 0x20000, [this] { Drain(); })) {
    std::puts("MEM: (memorymanager) pthread_create failed, exiting");
    std::exit(1);
  }
}

MemoryManager::~MemoryManager() {
  worker_.Stop();
  std::puts("MEM: End manager thread.");
}

void MemoryManager::Drain() {
  // Constructors and destructors of pooled objects run under this lock, so they must not call
  // Drain or make a pool themselves.
  const std::lock_guard lock(lock_);
  for (PreallocatedType* const pool : pools_) pool->Serve();
}

void MemoryManager::WakeUp(PreallocatedType& pool) {
  pool.asked_ = true;
  worker_.WakeUp();
}
