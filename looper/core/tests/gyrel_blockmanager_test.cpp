#include "looper/core/gyrel_blockmanager.h"

#include <gtest/gtest.h>

#include <functional>
#include <latch>

#include "looper/core/gyrel_block.h"

namespace {

struct Job : ManagedChain {
  void Manage() override {
    ++steps;
    if (step) step();
  }
  void RefDeleted(const BlockChain& chain) override { forgotten = &chain; }
  const char* GetType() const override { return "test"; }

  std::function<void()> step;
  std::atomic<int> steps = 0;
  const BlockChain* forgotten = nullptr;
};

TEST(BlockManagerTest, WorksInStepsUntilAJobIsTakenOut) {
  MemoryManager mmgr;
  Pool<AudioBlock> pool(mmgr, 3, PoolMode::kUseOnce);
  const BlockChain chain(pool, false, 0);
  BlockManager bmg;
  Job lasting, once;
  std::latch both(2);
  lasting.step = [&] {
    if (lasting.steps == 3) both.count_down();
  };
  once.step = [&] {
    bmg.RefDeleted(chain);
    bmg.DelManager(once);
    both.count_down();
  };
  bmg.AddManager(once);
  bmg.AddManager(lasting);
  both.wait();
  EXPECT_EQ(once.steps, 1);
  EXPECT_EQ(lasting.forgotten, &chain);
  bmg.DelManager(lasting);
  const int steps = lasting.steps;
  Job later;
  std::latch again(1);
  later.step = [&] {
    if (later.steps == 2) again.count_down();
  };
  bmg.AddManager(later);
  again.wait();
  EXPECT_EQ(lasting.steps, steps);
  bmg.DelManager(later);
}

}  // namespace
