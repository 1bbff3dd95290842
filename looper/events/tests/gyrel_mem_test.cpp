/*
 * Checks pools of preallocated objects in both modes: no object is held twice, each comes as new,
 * and callers get a defined answer when memory runs out. RTNew answers null when it finds nothing,
 * RTNewWithWait may wait, and deleting an object gives it back. Note counts its living instances
 * and refuses to be built beyond a limit, which plays the part of exhausted memory. These counters
 * are global, so a test that lowers the limit must raise it again.
 */
#include "looper/events/gyrel_mem.h"

#include <gtest/gtest.h>

#include <chrono>
#include <set>
#include <thread>
#include <vector>

#include "looper/events/tests/audio_period_watch.h"
#include "support/wait_for.h"

namespace {

std::atomic<int> alive = 0, most = 1 << 30, refused = 0;

struct Note : Preallocated {
  Note() {
    // Thrown before "alive" goes up: no destructor runs for an object whose constructor throws, so
    // the count stays balanced.
    if (alive >= most) {
      ++refused;
      throw std::bad_alloc();
    }
    ++alive;
  }
  ~Note() override { --alive; }
  // Has to restore what a new object has, since a recycled one isn't built again. Resetting
  // "inner" gives a second object back while this one is on its way.
  void Recycle() override {
    key = 60;
    inner.reset();
  }

  int key = 60;
  std::unique_ptr<Note> inner;
};

class PoolTest : public testing::TestWithParam<PoolMode> {
 protected:
  // Runs after the test's own pool and manager are gone, so instances left in a pool count here as
  // well.
  ~PoolTest() override { EXPECT_EQ(alive, 0); }
};

TEST_P(PoolTest, HandsOutEachObjectOnceAndAsNew) {
  MemoryManager mmgr;
  Pool<Note> pool(mmgr, 10, GetParam());
  std::vector<std::unique_ptr<Note>> held;
  std::set<Note*> different;
  for (int round = 0; round < 3; ++round) {
    for (int i = 0; i < 100; ++i) {
      held.push_back(pool.RTNewWithWait());
      EXPECT_TRUE(held.back()->IsPooled());
      // Checks and marks at once: an object that was marked 5 in one round must show 60 in the
      // next.
      EXPECT_EQ(std::exchange(held.back()->key, i), 60);
      different.insert(held.back().get());
    }
    EXPECT_EQ(different.size(), 100);
    held.clear();
    different.clear();
  }
  // An object that owns another one of its pool.
  pool.RTNewWithWait()->inner = pool.RTNewWithWait();
}

TEST_P(PoolTest, TellsWhenItIsEmptyAndIsFilledAgain) {
  testing::internal::CaptureStdout();
  {
    // Pool and manager end with this block, before the output is read, so nothing of theirs is
    // printed too late.
    MemoryManager mmgr;
    Pool<Note> pool(mmgr, 10, GetParam());
    std::vector<std::unique_ptr<Note>> held;
    while (auto note = pool.RTNew()) held.push_back(std::move(note));
    EXPECT_GE(held.size(), 10);
    mmgr.Drain();
    EXPECT_TRUE(pool.RTNew());
  }
  const std::string output = testing::internal::GetCapturedStdout();
  EXPECT_NE(output.find("No instances available."), output.npos) << output;
}

TEST_P(PoolTest, NobodyWaitsForMemoryThatThereIsNot) {
  MemoryManager mmgr;
  Pool<Note> pool(mmgr, 10, GetParam());
  most = 25;
  std::vector<std::unique_ptr<Note>> held;
  // With kUseOnce, RTNewWithWait gives up with null, yet RTNew still finds an instance afterwards.
  // With kRecycle it waits until an object comes back, so the loop uses RTNew there; it would hang
  // otherwise.
  const bool once = GetParam() == PoolMode::kUseOnce;
  while (auto note = once ? pool.RTNewWithWait() : pool.RTNew()) {
    held.push_back(std::move(note));
    mmgr.Drain();
  }
  if (once) {
    EXPECT_TRUE(pool.RTNew());
  } else {
    std::jthread owner([&] { held.pop_back(); });
    EXPECT_TRUE(pool.RTNewWithWait());
  }
  held.clear();
  most = 1 << 30;
  mmgr.Drain();
  EXPECT_TRUE(pool.RTNewWithWait());
}

// Real-time threads wait here, too. Each could keep a processor from the audio thread.
TEST(PoolThatRecyclesTest, WhoeverWaitsForMemorySleeps) {
  MemoryManager mmgr;
  Pool<Note> pool(mmgr, 10, PoolMode::kRecycle);
  most = 10;
  std::vector<std::unique_ptr<Note>> held;
  while (auto note = pool.RTNew()) held.push_back(std::move(note));
  mmgr.Drain();
  // Counts only refusals from here on. Each must cost a sleep of at least 5 ms, so five of them
  // take 25 ms or more.
  refused = 0;
  const auto start = std::chrono::steady_clock::now();
  std::jthread player([&] { EXPECT_TRUE(pool.RTNewWithWait()); });
  EXPECT_TRUE(house::WaitFor([] { return refused >= 5; }));
  held.pop_back();
  player.join();
  // A sleep can only take longer.
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(5 * refused));
  most = 1 << 30;
}

TEST_P(PoolTest, NeverDisturbsTheAudioThread) {
  MemoryManager mmgr;
  Pool<Note> pool(mmgr, 10, GetParam());
  for (int i = 0; i < 1000; ++i) {
    const AudioPeriod period;
    // Declared after the period and so destroyed before it ends: giving back is watched as well as
    // taking.
    const auto one = pool.RTNew(), two = pool.RTNew();
  }
  EXPECT_EQ(AudioPeriodFaults(), 0);
}

TEST_P(PoolTest, ServesManyThreads) {
  MemoryManager mmgr;
  Pool<Note> pool(mmgr, 10, GetParam());
  std::vector<std::jthread> threads;
  std::atomic<Note*> passed_on = nullptr;
  for (int id = 1; id <= 4; ++id) {
    threads.emplace_back([&, id] {
      for (int i = 0; i < 5000; ++i) {
        std::unique_ptr<Note> note = i % 4 ? pool.RTNew() : pool.RTNewWithWait();
        if (!note) continue;
        note->key = id;
        std::this_thread::yield();
        // Another thread holding the same object would have written its own id during the yield.
        ASSERT_EQ(note->key, id);
        // Swaps the note for the one that another turn left, so objects are often given back by a
        // thread that didn't take them.
        if (i % 3 == 0) note.reset(passed_on.exchange(note.release()));
      }
    });
  }
  threads.clear();
  // The last note passed on has no owner and must go back before the pool ends.
  delete passed_on.load();
}

INSTANTIATE_TEST_SUITE_P(, PoolTest, testing::Values(PoolMode::kUseOnce, PoolMode::kRecycle),
                         [](const auto& mode) {
                           return mode.param == PoolMode::kUseOnce ? "UseOnce" : "Recycle";
                         });

TEST(PreallocatedTest, AnObjectWithoutPoolIsDestroyed) {
  { const std::unique_ptr<Preallocated> note = std::make_unique<Note>(); }
  EXPECT_EQ(alive, 0);
}

TEST(PreallocatedTest, APoolThatRecyclesNeedsThreeInstances) {
  // The pool ends the whole process with status 1, which EXPECT_EXIT lets happen in a child
  // process.
  EXPECT_EXIT(
      {
        MemoryManager mmgr;
        Pool<Note>(mmgr, 2, PoolMode::kRecycle);
      },
      testing::ExitedWithCode(1), "");
}

}  // namespace
