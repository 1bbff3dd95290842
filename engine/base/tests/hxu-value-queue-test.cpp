/*
 * Tests the value queues between a producer and a consumer thread, and the timed wait from the
 * locks header. The main idea is that the realtime queue's consumer does not block on a held lock:
 * it gets a dummy pair and its removals are made up for later, until the bound is reached and it
 * does wait. To show this without chance, the tests hold the lock themselves and let a second
 * thread play the consumer.
 */
#include "base/hxu_value_queue.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <fstream>
#include <thread>

#include "base/hxu_locks.h"

namespace {

/// Lets a test hold the queue's lock as a busy producer does.
class TEST_QUEUE : public REALTIME_VALUE_QUEUE {
 public:
  using REALTIME_VALUE_QUEUE::lock_;
  using REALTIME_VALUE_QUEUE::REALTIME_VALUE_QUEUE;
};

// Linux gives the thread's state right after its name in parentheses, and S means sleeping. The
// file is opened anew each round, as the state is taken when it is read. There is no time limit.
void WaitUntilAsleep(pid_t thread) {
  std::string stat;
  do {
    std::this_thread::yield();
    std::getline(std::ifstream("/proc/self/task/" + std::to_string(thread) + "/stat"), stat);
  } while (stat.find(") S ") == stat.npos);
}

}  // namespace

TEST(RealtimeValueQueue, Bound) {
  EXPECT_EQ(REALTIME_VALUE_QUEUE().bound(), 1024u);
  EXPECT_EQ(REALTIME_VALUE_QUEUE(16).bound(), 16u);
}

TEST(RealtimeValueQueue, ConsumerNeverWaitsForABusyProducer) {
  TEST_QUEUE queue;
  for (int i = 1; i <= 4; i++) queue.push_back(i, 0.5);
  {
    SCOPED_MUTEX_LOCK producer(&queue.lock_);
    std::thread([&] {
      // Four pairs are in the queue, but with the lock held the consumer sees none of them.
      EXPECT_TRUE(queue.is_empty());
      EXPECT_TRUE(queue.is_dummy(queue.front()));
      queue.pop_front();
      queue.pop_front();
      EXPECT_FALSE(queue.is_empty());
    }).join();
  }
  // The two removals made under the lock took 1 and 2, so 3 is next.
  EXPECT_EQ(queue.front().first, 3) << "the removals were not caught up on";
  queue.pop_front();
  {
    SCOPED_MUTEX_LOCK producer(&queue.lock_);
    std::thread([&] {
      // Only the 4 is left, so four of these five removals have nothing to take. They must not be
      // held against the 5 pushed afterwards.
      for (int i = 0; i < 5; i++) queue.pop_front();
    }).join();
  }
  EXPECT_TRUE(queue.is_empty());
  queue.push_back(5, 0);
  EXPECT_EQ(queue.front().first, 5) << "more was removed than there was";
}

TEST(RealtimeValueQueue, ConsumerWaitsWhenTheBoundIsReached) {
  TEST_QUEUE queue(2);
  queue.push_back(7, 0.5);
  queue.push_back(8, 0.5);
  std::atomic<pid_t> consumer = 0;
  // Needs no atomic, because it is read only after join().
  int command = 0;
  pthread_mutex_lock(&queue.lock_);
  std::thread thread([&] {
    consumer = gettid();
    command = queue.front().first;
  });
  while (consumer == 0) std::this_thread::yield();
  // The lock is released only once the consumer sleeps; otherwise front() might find it free and
  // the test would pass without any wait.
  WaitUntilAsleep(consumer);
  pthread_mutex_unlock(&queue.lock_);
  thread.join();
  EXPECT_EQ(command, 7);
}

TEST(RealtimeValueQueue, DeliversEverythingInOrderWhileBothSidesRun) {
  constexpr int kCommands = 20000;
  REALTIME_VALUE_QUEUE queue;
  std::thread producer([&] {
    for (int i = 0; i < kCommands; i++) queue.push_back(i, i * 0.5);
  });
  int received = 0;
  while (received < kCommands) {
    while (!queue.is_empty()) {
      const COMMAND_PAIR& command = queue.front();
      // The producer may take the lock between is_empty() and front(), so a dummy can still turn
      // up and must not be counted or popped.
      if (queue.is_dummy(command)) break;
      // The second value follows from the first, so halves of two different pairs would show.
      ASSERT_EQ(command, COMMAND_PAIR(received, received * 0.5));
      received++;
      queue.pop_front();
    }
    std::this_thread::yield();
  }
  producer.join();
  EXPECT_TRUE(queue.is_empty());
}

template <typename Queue>
class Waiting : public testing::Test {};
using Queues = testing::Types<VALUE_QUEUE, REALTIME_VALUE_QUEUE>;
TYPED_TEST_SUITE(Waiting, Queues);

TYPED_TEST(Waiting, EndsWithAPairOrInTime) {
  TypeParam queue;
  queue.wait_until_not_empty(0, 1000);
  EXPECT_TRUE(queue.is_empty());
  std::thread producer([&] { queue.push_back(3, 1.5); });
  // The push may come before or during this wait; either way the pair has to end it.
  queue.wait_until_not_empty(600, 0);
  EXPECT_EQ(queue.front(), COMMAND_PAIR(3, 1.5));
  producer.join();
}

TEST(ValueQueue, WarnsWhenAnEmptyOneIsPopped) {
  VALUE_QUEUE queue;
  testing::internal::CaptureStderr();
  queue.pop_front();
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              testing::StartsWith("Warning: DBC_REQUIRE failed - \"is_empty() == false\", "));
}

TEST(TimedWait, AsksBeforeItWaits) {
  pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;
  pthread_cond_t condition = PTHREAD_COND_INITIALIZER;
  // Signalled before anybody waits.
  EXPECT_EQ(hxu_pthread_timed_wait(&mutex, &condition, 600, [] { return true; }), 0);
  EXPECT_EQ(hxu_pthread_timed_wait(&mutex, &condition, 0, [] { return false; }), ETIMEDOUT);
  EXPECT_EQ(hxu_pthread_timed_wait(&mutex, &condition, 0), ETIMEDOUT);
  // Taking the mutex succeeds only if the waits above released it; it is then held and has to be
  // unlocked.
  EXPECT_EQ(hxu_pthread_mutex_spinlock(&mutex, 3), 0) << "a wait left the mutex locked";
  pthread_mutex_unlock(&mutex);
}

TEST(TimedWait, ResultText) {
  EXPECT_EQ(hxu_timed_wait_result_text(0, "wait_for_stop"), "wait_for_stop ok");
  EXPECT_EQ(hxu_timed_wait_result_text(ETIMEDOUT, "wait_for_stop"),
            "wait_for_stop failed; timeout");
  // Only a timeout is named in the text; other errors just read as failed.
  EXPECT_EQ(hxu_timed_wait_result_text(EINVAL, "wait_for_stop"), "wait_for_stop failed");
}
