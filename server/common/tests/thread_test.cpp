/*
 * Runs JackPosixThread on a body whose steps each test sets, and checks the results of the calls
 * and how often Execute began. Gates tell when the thread has reached a certain point. A table of
 * paths and sizes checks which libraries the memory lock spares.
 */
#include "common/thread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>

#include "common/memory_lock.h"
#include "support/process.h"

using house::Gate;

namespace {

// count goes up before execute() is called, so a call that hangs is counted too. WakeUp opens the
// gate on which a body may wait.
struct Body : JackRunnableInterface {
  bool Init() override { return init; }
  bool Execute() override {
    ++count;
    return execute();
  }
  void WakeUp() override { gate.Open(); }

  bool init = true;
  std::atomic<int> count = 0;
  std::function<bool()> execute = [] { return true; };
  Gate gate;
};

TEST(ThreadTest, EndsABodyThatWaits) {
  for (const auto end : {&JackPosixThread::Stop, &JackPosixThread::Kill}) {
    Body body;
    Gate started;
    body.execute = [&] {
      started.Open();
      body.gate.Wait();
      // The body asks to go on, so a count of 1 proves that the thread was told to end before it
      // was woken.
      return true;
    };
    JackPosixThread thread(&body);
    EXPECT_EQ((thread.*end)(), -1);
    ASSERT_EQ(thread.Start(), 0);
    started.Wait();
    EXPECT_EQ((thread.*end)(), 0);
    EXPECT_EQ(body.count, 1);
    EXPECT_EQ((thread.*end)(), -1);
  }
}

TEST(ThreadTest, FailedInitRunsNothing) {
  Body body;
  body.init = false;
  JackPosixThread thread(&body);
  ASSERT_EQ(thread.Start(), 0);
  // The thread has ended by itself or soon will, but it still has to be joined; hence 0 and not
  // -1.
  EXPECT_EQ(thread.Stop(), 0);
  EXPECT_EQ(body.count, 0);
}

// As when an application closes its client in one of the client's own callbacks.
TEST(ThreadTest, ThreadMayStopOrDeleteItself) {
  Body body;
  Gate done;
  auto thread = std::make_unique<JackPosixThread>(&body);
  body.execute = [&] {
    // A thread can't join itself. Kill only tells it to end, and the Stop from outside joins it.
    EXPECT_EQ(thread->Kill(), 0);
    done.Open();
    return true;
  };
  ASSERT_EQ(thread->Start(), 0);
  done.Wait();
  EXPECT_EQ(thread->Stop(), 0);
  EXPECT_EQ(body.count, 1);

  body.execute = [&] {
    // The destructor runs on the thread it would have to join. It detaches it instead, and Execute
    // isn't called again.
    thread.reset();
    done.Open();
    return true;
  };
  ASSERT_EQ(thread->Start(), 0);
  done.Wait();
  EXPECT_EQ(body.count, 2);
}

TEST(ThreadTest, KillEndsACallbackThatNeverReturns) {
  Body body;
  std::atomic<bool> hangs = false;
  body.execute = [&] {
    // The loop passes no cancellation point, so a cancellation must work at any instruction.
    for (;;) {
      hangs = true;
    }
    return true;
  };
  JackPosixThread thread(&body);
  ASSERT_EQ(thread.Start(), 0);
  while (!hangs) {
  }
  EXPECT_EQ(thread.Kill(), 0);
}

TEST(MemoryLockTest, SparesLargeAndGraphicalLibraries) {
  // 2 << 20 is 2 MiB and 1 << 20 is 1 MiB: the limit lies between them. Toolkits are spared at any
  // size, while libc, libstdc++, Qt6Core and files outside the system's directories are not, even
  // when large.
  const struct {
    const char* path;
    size_t size;
    bool spared;
  } cases[] = {{"/usr/lib/libbig.so", 2 << 20, true},
               {"/usr/lib/libsmall.so", 1 << 20, false},
               {"/usr/lib/libgtk-3.so", 4096, true},
               {"/usr/lib/x86_64-linux-gnu/libc.so.6", 2 << 20, false},
               {"/usr/lib/x86_64-linux-gnu/libstdc++.so.6.0.30", 2 << 20, false},
               {"/usr/lib/x86_64-linux-gnu/libQt6Core.so.6.4.2", 2 << 20, false},
               {"/home/me/big.so", 2 << 20, false},
               {"/usr/lib/qt/plugins/styles/a.so", 1, true}};
  for (const auto& [path, size, spared] : cases) {
    EXPECT_EQ(JackLinuxMemoryLock::IsSpared(path, size), spared) << path;
  }
}

}  // namespace
