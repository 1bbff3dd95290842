/*
 * Checks the means by which one thread or process wakes another: fifos and semaphores found by
 * name, and a process sync that waits for a condition. Where a wake-up must come the time-out is a
 * minute, so a slow machine doesn't fail; where none may come it is very short.
 */
#include "common/synchro.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/epoll.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "support/process.h"

using house::Process;

namespace {

constexpr long kLong = 60000000;  // microseconds; only a failure waits that long

TEST(FifoTest, WakesAnotherProcess) {
  JackFifo fifo, answer;
  ASSERT_TRUE(fifo.Allocate("there", 0));
  ASSERT_TRUE(answer.Allocate("back", 0));
  Process other([] {
    JackFifo wait, reply;
    return wait.Connect("there") && reply.Connect("back") && wait.TimedWait(kLong) && reply.Signal()
               ? 0
               : 1;
  });
  // The child may not be waiting yet, or not even be connected. The signal has to stay in the fifo
  // until it is.
  EXPECT_TRUE(fifo.Signal());
  EXPECT_TRUE(answer.TimedWait(kLong));
  EXPECT_EQ(other.Wait(), 0);
  fifo.Destroy();
  answer.Destroy();
  EXPECT_FALSE(std::filesystem::exists("/dev/shm/jack_fifo.there"));
}

TEST(FifoTest, OldSignalsCountOnce) {
  JackFifo fifo;
  ASSERT_TRUE(fifo.Allocate("x", 0));
  fifo.Signal();
  fifo.Signal();
  // One Wait takes both signals, so the next one finds nothing and times out.
  EXPECT_TRUE(fifo.Wait());
  EXPECT_FALSE(fifo.TimedWait(1));
  fifo.Signal();
  fifo.Discard();
  EXPECT_FALSE(fifo.TimedWait(1));
  // From here on Signal reports success but leaves nothing to wake up by.
  fifo.SetFlush(true);
  EXPECT_TRUE(fifo.Signal());
  EXPECT_FALSE(fifo.TimedWait(1));
  fifo.Destroy();
}

// Nor does it hide the signals from who plays in its place.
TEST(FifoTest, StoppedClientDoesNotBlockItsWaker) {
  JackFifo fifo;
  ASSERT_TRUE(fifo.Allocate("stopped", 0));
  const int watch = epoll_create1(0);
  // EPOLLET reports new arrivals only. Each signal must give an event, although nobody reads the
  // fifo.
  epoll_event event = {.events = EPOLLIN | EPOLLET, .data = {}};
  ASSERT_EQ(epoll_ctl(watch, EPOLL_CTL_ADD, fifo.GetFd(), &event), 0);
  // A pipe on Linux holds 65536 bytes by default, so with a byte for each signal it would be full
  // before 70000.
  for (int i = 0; i < 70000; ++i) {
    ASSERT_TRUE(fifo.Signal());
    ASSERT_EQ(epoll_wait(watch, &event, 1, 0), 1) << i;
  }
  close(watch);
  EXPECT_TRUE(fifo.Wait());
  EXPECT_FALSE(fifo.TimedWait(1));
  fifo.Destroy();
}

TEST(FifoTest, SignalHandlerIsNoTimeOut) {
  JackFifo fifo;
  ASSERT_TRUE(fifo.Allocate("x", 0));
  struct sigaction action = {};
  // Static, because a handler is a plain function and its lambda can't capture a local variable.
  static std::atomic<int> handled;
  handled = 0;
  action.sa_handler = [](int) { ++handled; };
  sigaction(SIGUSR1, &action, nullptr);
  bool woken = false;
  std::thread waiter([&] { woken = fifo.TimedWait(kLong); });
  for (int i = 1; i <= 5; ++i) {
    // Signals of one kind that are still pending merge into one, so it is sent again until the
    // handler has run i times. The wait must go on after all five.
    while (handled < i) {
      pthread_kill(waiter.native_handle(), SIGUSR1);
      std::this_thread::yield();
    }
  }
  fifo.Signal();
  waiter.join();
  EXPECT_TRUE(woken);
  fifo.Destroy();
}

// A client of a server that died still waits under its old name when the next one comes.
TEST(FifoTest, NewFifoIsNotSharedWithOldReaders) {
  JackFifo old, fifo;
  ASSERT_TRUE(old.Allocate("x", 0));
  // The same name again must give a new fifo. If both shared one, the old reader could take the
  // signal away from the new one.
  ASSERT_TRUE(fifo.Allocate("x", 0));
  EXPECT_TRUE(fifo.Signal());
  EXPECT_FALSE(old.TimedWait(1));
  EXPECT_TRUE(fifo.TimedWait(kLong));
  fifo.Destroy();
}

TEST(FifoTest, LeavesOtherFilesAlone) {
  std::ofstream("/dev/shm/jack_fifo.taken") << "text";
  JackFifo fifo;
  EXPECT_FALSE(fifo.Allocate("taken", 0));
  EXPECT_FALSE(fifo.Connect("missing"));
  // True only if the file is still there, so the failed Allocate has not removed it.
  EXPECT_TRUE(std::filesystem::remove("/dev/shm/jack_fifo.taken"));
}

TEST(SemaphoreTest, WakesAndForgets) {
  JackPosixSemaphore semaphore, other;
  ASSERT_TRUE(semaphore.Allocate("a/b", 0));
  ASSERT_TRUE(other.Connect("a/b"));
  // The signal may come before the Wait; the semaphore's count keeps it.
  std::thread waker([&] { other.Signal(); });
  EXPECT_TRUE(semaphore.Wait());
  waker.join();
  other.Disconnect();
  semaphore.Destroy();
  EXPECT_FALSE(other.Connect("a/b"));
}

// One signal for each change, and the waiter never needs a second one.
TEST(ProcessSyncTest, NoSignalIsMissed) {
  JackProcessSync there, back;
  std::atomic<int> asked = 0, answered = 0;
  constexpr int kRounds = 5000;
  std::thread other([&] {
    for (int i = 1; i <= kRounds; ++i) {
      // If asked has reached i before the wait begins, the signal may have gone by with nobody
      // waiting. The condition must then end the wait at once, or the round would last a minute.
      there.TimedWait(kLong, [&] { return asked >= i; });
      answered = i;
      back.SignalAll();
    }
  });
  for (int i = 1; i <= kRounds; ++i) {
    asked = i;
    there.SignalAll();
    ASSERT_TRUE(back.TimedWait(kLong, [&] { return answered >= i; }));
  }
  other.join();
  // Nobody signals any more: the plain wait times out, and so does the one whose condition never
  // holds.
  EXPECT_FALSE(back.TimedWait(1000));
  EXPECT_FALSE(back.TimedWait(1000, [] { return false; }));
}

}  // namespace
