/*
 * Checks that AudioQueue makes posted changes in the audio thread's periods and in their order,
 * and that what the audio thread used is destroyed outside of a period. Between Start() and Stop()
 * a change waits for RunPosted(); before and after that it is made at once. RunPeriod() plays the
 * audio thread in the calling thread, and just the last test has a real one. The voices are
 * counted in `alive`, which the tests share and have to leave at 0.
 */
#include "looper/core/gyrel_audioqueue.h"

#include <gtest/gtest.h>

#include <chrono>
#include <string>
#include <thread>
#include <vector>

#include "looper/events/tests/audio_period_watch.h"

namespace {

std::atomic<int> alive = 0;

/// Something that the audio thread owns.
struct Voice : Disposable {
  Voice() { ++alive; }
  ~Voice() override {
    // Whoever destroys a voice must not be within a period at that moment.
    EXPECT_FALSE(AudioPeriod::Here());
    --alive;
  }

  int changes = 0;
};

void RunPeriod(AudioQueue& queue) {
  const AudioPeriod period;
  queue.RunPosted();
}

TEST(AudioQueueTest, MakesChangesInTheirOrderBeforeThePeriod) {
  AudioQueue queue;
  std::string made;
  const auto post = [&](char change) { queue.Post([&made, change] { made += change; }); };
  post('a');
  EXPECT_EQ(made, "a");
  queue.Start();
  post('b');
  // A change that is posted by another one while that is made comes at once, before 'd': the
  // result is "abcd", not "abdc".
  queue.Post([&] { post('c'); });
  post('d');
  EXPECT_EQ(made, "a");
  RunPeriod(queue);
  EXPECT_EQ(made, "abcd");
  post('e');
  // No period has fetched 'e', so Stop() has to see to it before 'f' is made directly.
  queue.Stop();
  post('f');
  EXPECT_EQ(made, "abcdef");
}

TEST(AudioQueueTest, MakesTogetherWhatBelongsTogether) {
  AudioQueue queue;
  std::string made;
  queue.Start();
  {
    const AudioQueue::Together together(queue);
    queue.Post([&] { made += 'a'; });
    // A period that falls between the two must not make the first change alone.
    RunPeriod(queue);
    queue.Post([&] { made += 'b'; });
    RunPeriod(queue);
    EXPECT_EQ(made, "");
  }
  RunPeriod(queue);
  EXPECT_EQ(made, "ab");
}

TEST(AudioQueueTest, DisposesOfWhatNoChangeNeeds) {
  {
    AudioQueue queue;
    queue.Start();
    auto* const voice = new Voice;
    // This change still uses the voice, so the voice has to outlive it, and not just the period in
    // which it is disposed of.
    queue.Post([voice] { ++voice->changes; });
    {
      const AudioPeriod period;  // one that began before the change was posted
      queue.Dispose(std::unique_ptr<Disposable>(voice));
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(20));  // time enough for a mistake
    EXPECT_EQ(alive, 1);
    RunPeriod(queue);
    // No period follows this one, so the queue's destructor has to destroy the voice.
    queue.Dispose(std::make_unique<Voice>());
  }
  EXPECT_EQ(alive, 0);
}

TEST(AudioQueueTest, ServesManyThreads) {
  constexpr int kPosters = 3, kVoices = 500, kChanges = 20;
  // Needs no atomic: changes are made in the audio thread, and what is left over is for Stop(),
  // after the join.
  int made = 0;  // the audio thread's
  {
    AudioQueue queue;
    std::atomic<bool> stop = false;
    queue.Start();
    std::thread audio([&] {
      while (!stop) {
        const AudioPeriod period;
        queue.RunPosted();
      }
      EXPECT_EQ(AudioPeriodFaults(), 0);
    });
    std::vector<std::jthread> posters;
    for (int i = 0; i < kPosters; ++i) {
      posters.emplace_back([&] {
        for (int n = 0; n < kVoices; ++n) {
          const AudioQueue::Together together(queue);
          auto voice = std::make_unique<Voice>();
          for (int change = 0; change < kChanges; ++change) {
            queue.Post([voice = voice.get(), &made] {
              ++voice->changes;
              ++made;
            });
          }
          // Half of the voices are disposed of here, the others by a change and thus from within a
          // period.
          if (n % 2) {
            queue.Dispose(std::move(voice));
          } else {
            queue.Post([&queue, voice = voice.release()] {
              queue.Dispose(std::unique_ptr<Disposable>(voice));
            });
          }
        }
      });
    }
    // Joins the posters, so that nothing is posted once `stop` is set.
    posters.clear();
    stop = true;
    audio.join();
    queue.Stop();
  }
  EXPECT_EQ(made, kPosters * kVoices * kChanges);
  EXPECT_EQ(alive, 0);
}

}  // namespace
