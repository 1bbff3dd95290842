/*
 * Checks with counting jobs that BlockManager calls Manage() again and again until DelJob(), also
 * when a job takes itself out from within its own step, and that RefDeleted() reaches the other
 * jobs. Latches tell the test how far the manager's thread has come.
 */
#include "looper/core/gyrel_blockmanager.h"

#include <gtest/gtest.h>

#include <functional>
#include <latch>

#include "looper/core/gyrel_block.h"

namespace {

struct TestJob : Job {
  void Manage() override {
    // Counted first, so that `step` sees the number of the step it is in.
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
  TestJob lasting, once;
  std::latch both(2);
  lasting.step = [&] {
    if (lasting.steps == 3) both.count_down();
  };
  once.step = [&] {
    bmg.RefDeleted(chain);
    bmg.DelJob(once);
    both.count_down();
  };
  bmg.AddJob(lasting);  // first, since the other one begins at once and tells those that are there
  bmg.AddJob(once);
  both.wait();
  EXPECT_EQ(once.steps, 1);
  EXPECT_EQ(lasting.forgotten, &chain);
  bmg.DelJob(lasting);
  // DelJob() has returned, so this number must be final. Two steps of `later` show that the
  // manager has gone on working meanwhile.
  const int steps = lasting.steps;
  TestJob later;
  std::latch again(1);
  later.step = [&] {
    if (later.steps == 2) again.count_down();
  };
  bmg.AddJob(later);
  again.wait();
  EXPECT_EQ(lasting.steps, steps);
  bmg.DelJob(later);
}

}  // namespace
