// For tests of what happens when a pool has nothing left.
#pragma once

#include <latch>

#include "looper/events/gyrel_mem.h"

/// While it lives, the manager's thread makes no new objects.
class BusyMemoryManager {
 public:
  explicit BusyMemoryManager(MemoryManager& mmgr) : obstacles_(mmgr, 1, PoolMode::kUseOnce) {
    obstacles_.RTNewWithWait()->owner = this;
    reached_.wait();
  }
  ~BusyMemoryManager() { passed_.count_down(); }

 private:
  struct Obstacle : Preallocated {
    ~Obstacle() override {
      if (!owner) return;
      owner->reached_.count_down();
      owner->passed_.wait();
    }

    BusyMemoryManager* owner = nullptr;
  };

  std::latch reached_{1}, passed_{1};
  Pool<Obstacle> obstacles_;
};
