/*
 * Checks BlockChain, which keeps sound and its picture in blocks from a pool, against plain
 * vectors that go through the same appends, overdubs and fades. Read() fetches a whole chain
 * through an AudioBlockIterator, and ExpectPicture() works out the peaks and averages anew from
 * the samples. Code that plays the audio thread runs under an AudioPeriod, and AudioPeriodFaults()
 * must then still be 0. The last tests let other threads read during the writing, and use up the
 * memory.
 */
#include "looper/core/gyrel_block.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <fstream>
#include <optional>
#include <random>
#include <thread>
#include <utility>
#include <vector>

#include "looper/events/tests/audio_period_watch.h"
#include "looper/events/tests/busy_memory_manager.h"

namespace {

using Samples = std::vector<sample_t>;

class BlockTest : public testing::Test {
 protected:
  Samples Noise(nframes_t n) {
    Samples samples(n);
    for (sample_t& sample : samples) sample = std::uniform_real_distribution<float>(-1, 1)(random_);
    return samples;
  }

  /// The whole chain by an iterator that reads `n` frames at a time.
  static Samples Read(BlockChain& chain, nframes_t n, bool right = false) {
    Samples samples;
    AudioBlockIterator place(chain, n);
    while (samples.size() < chain.GetTotalLen()) {
      EXPECT_EQ(place.GetPos(), samples.size());
      // The last read is cut to what is left, so that the iterator ends exactly at the loop's end
      // and is back at 0. Of 100500 frames, read 30000 at a time, the fourth read takes 10500.
      const nframes_t count = std::min<nframes_t>(n, chain.GetTotalLen() - samples.size());
      const auto fragment = place.GetFragment(count);
      const sample_t* const from = right ? fragment.right : fragment.left;
      samples.insert(samples.end(), from, from + count);
      place.NextFragment(count);
    }
    EXPECT_EQ(place.GetPos(), 0);
    return samples;
  }

  // Expects one peak and one average for each full chunk; 19999 frames in chunks of 500 have 39.
  // Both sides go into one value, so a mono chain is compared with the same samples twice. `chunk`
  // must not be 0.
  static void ExpectPicture(const BlockChain& chain, nframes_t chunk, const Samples& left,
                            const Samples& right) {
    std::vector<float> peaks, avgs;
    chain.GetPeaksAvgs(peaks, avgs);
    ASSERT_EQ(peaks.size(), left.size() / chunk);
    ASSERT_EQ(avgs.size(), peaks.size());
    for (size_t i = 0; i < peaks.size(); ++i) {
      // Maximum and minimum start at 0, so a chunk that is 1 throughout has a peak of 1 and not of
      // 0.
      float max = 0, min = 0, sum = 0;
      for (const Samples* side : {&left, &right}) {
        for (nframes_t n = i * chunk; n < (i + 1) * chunk; ++n) {
          max = std::max(max, (*side)[n]);
          min = std::min(min, (*side)[n]);
          sum += std::abs((*side)[n]);
        }
      }
      ASSERT_EQ(peaks[i], max - min) << i;
      // Peaks are picked from the samples and must be equal; the average is a sum of floats, whose
      // rounding depends on the order of adding.
      ASSERT_NEAR(avgs[i], sum / 2 / chunk, 1e-4) << i;
    }
  }

  // Starts from the default seed in each test, so a failure comes back with the same noise.
  std::minstd_rand random_;
  MemoryManager mmgr_;
  Pool<AudioBlock> pool_{mmgr_, 40, PoolMode::kUseOnce};
};

TEST_F(BlockTest, GivesBackWhatWasAppended) {
  for (const nframes_t len : {1u, 64u, 19999u, 20000u, 20001u, 100500u}) {
    const Samples left = Noise(len), right = Noise(len);
    BlockChain mono(pool_, false, 500), stereo(pool_, true, 500);
    mono.AppendWithWait(left.data(), nullptr, len);
    for (nframes_t done = 0; done < len;) {
      // Pieces of 777 frames end in the middle of chunks of 500, and must give the same as one
      // long append.
      const nframes_t n = std::min(len - done, 777u);
      stereo.AppendWithWait(&left[done], &right[done], n);
      done += n;
    }
    EXPECT_EQ(mono.GetTotalLen(), len);
    for (const nframes_t fragment : {64u, 1000u, 30000u}) {
      EXPECT_EQ(Read(mono, fragment), left);
      // A mono chain hands out its one side for the right as well.
      EXPECT_EQ(Read(mono, fragment, true), left);
      EXPECT_EQ(Read(stereo, fragment), left);
      EXPECT_EQ(Read(stereo, fragment, true), right);
    }
    ExpectPicture(mono, 500, left, left);
    ExpectPicture(stereo, 500, left, right);
  }
}

TEST_F(BlockTest, GoesRoundAndRound) {
  const Samples sound = Noise(50000);
  BlockChain chain(pool_, false, 0), brief(pool_, false, 0);
  chain.AppendWithWait(sound.data(), nullptr, sound.size());
  brief.AppendWithWait(sound.data(), nullptr, 10);
  AudioBlockIterator place(chain, 1024);
  // A jump beyond the end goes round: 50005 leads to 5.
  for (const nframes_t to : {49999u, 0u, 20000u, 50005u, 39999u}) {
    place.Jump(to);
    EXPECT_EQ(place.GetPos(), to % 50000);
    // 100 steps of 1024 frames are 102400, which is more than two rounds, so fragments cross the
    // loop's end.
    for (int i = 0; i < 100; ++i) {
      const auto fragment = place.GetFragment(1024);
      Samples copy(1024);
      place.CopyFragment(copy.data(), nullptr, 1024);
      for (nframes_t n = 0; n < 1024; ++n) {
        ASSERT_EQ(fragment.left[n], sound[(place.GetPos() + n) % 50000]);
        ASSERT_EQ(copy[n], fragment.left[n]);
      }
      place.NextFragment(1024);
    }
  }
  AudioBlockIterator many(brief, 64);
  many.Jump(7);
  // The loop is much shorter than the fragment, which has to repeat it: frames 7, 8, 9, then 0 to
  // 9 again and again.
  for (nframes_t n = 0; n < 64; ++n) EXPECT_EQ(many.GetFragment(64).left[n], sound[(7 + n) % 10]);
}

TEST_F(BlockTest, OverdubsChangeSoundAndPicture) {
  // Chunks that lie across blocks, and some that are longer than a block.
  for (const nframes_t chunk : {499u, 30000u}) {
    Samples left = Noise(70000), right = Noise(70000);
    BlockChain chain(pool_, true, chunk);
    chain.AppendWithWait(left.data(), right.data(), left.size());
    AudioBlockIterator place(chain, 1000);
    // Rounds down to the beginning of a chunk: 60 * 499 = 29940 for the small ones, 30000 for the
    // large ones. The 70 overdubs of 1000 frames then replace the 70000 frames exactly once,
    // across the loop's end.
    place.Jump(30000 / chunk * chunk);
    for (int i = 0; i < 70; ++i) {
      const Samples over[2] = {Noise(1000), Noise(1000)};
      for (nframes_t n = 0; n < 1000; ++n) {
        left[(place.GetPos() + n) % 70000] = over[0][n];
        right[(place.GetPos() + n) % 70000] = over[1][n];
      }
      place.PutFragment(over[0].data(), over[1].data(), 1000);
      place.NextFragment(1000);
    }
    EXPECT_EQ(Read(chain, 256), left);
    EXPECT_EQ(Read(chain, 256, true), right);
    ExpectPicture(chain, chunk, left, right);
  }
}

TEST_F(BlockTest, SmoothFadesTheEndIntoTheBeginning) {
  for (const nframes_t len : {1u, 127u, 128u, 20010u, 45000u}) {
    // The fade is half the loop at most: 0 frames for a length of 1, 63 for 127, and 64 from 128
    // on.
    const nframes_t fade = std::min(len / 2, 64u);
    Samples sound = Noise(len);
    BlockChain chain(pool_, true, 100);
    chain.AppendWithWait(sound.data(), sound.data(), len);
    chain.Smooth();
    for (nframes_t i = 0; i < fade; ++i) {
      const float mix = i / static_cast<float>(fade);
      // The end turns into the beginning step by step. With 64 frames the last one is 63/64 of
      // frame 63, and after it the loop goes on with frame 64, as the first 64 are taken off.
      sample_t& end = sound[len - fade + i];
      end = mix * sound[i] + (1 - mix) * end;
    }
    // Compared before the beginning is taken off: the picture still covers the full length, with
    // the mixed end in it. For 20010 frames that is 200 chunks, though 19946 frames remain.
    ExpectPicture(chain, 100, sound, sound);
    sound.erase(sound.begin(), sound.begin() + fade);
    EXPECT_EQ(chain.GetTotalLen(), sound.size());
    EXPECT_EQ(Read(chain, 100), sound);
    EXPECT_EQ(Read(chain, 100, true), sound);
  }
}

TEST_F(BlockTest, SmoothCanKeepTheBeginning) {
  Samples sound = Noise(20010);
  BlockChain chain(pool_, false, 0);
  chain.AppendWithWait(sound.data(), nullptr, sound.size());
  chain.Smooth(true);
  for (nframes_t i = 0; i < 64; ++i) {
    const float mix = i / 64.0f;
    sample_t& end = sound[sound.size() - 64 + i];
    // Here the end goes towards the very first sample, and the length stays.
    end = mix * sound[0] + (1 - mix) * end;
  }
  EXPECT_EQ(Read(chain, 100), sound);
}

TEST_F(BlockTest, RecordsInTheAudioThreadWhileThereAreBlocks) {
  // Keeps the memory manager busy, so that no new blocks arrive and the pool's 40 have to do.
  std::optional<BusyMemoryManager> busy(mmgr_);
  BlockChain chain(pool_, true, 500);
  const Samples period = Noise(1024);
  Samples sound;
  const auto record = [&] {
    const AudioPeriod here;
    return chain.Append(period.data(), period.data(), period.size());
  };
  while (record()) sound.insert(sound.end(), period.begin(), period.end());
  busy.reset();
  // Of the last period there is what had room.
  sound.insert(sound.end(), period.begin(), period.end());
  sound.resize(chain.GetTotalLen());
  // Two blocks hold the picture.
  EXPECT_EQ(chain.GetTotalLen(), 19 * AudioBlock::kFrames);

  // Lets the manager provide new blocks. Recording must then go on where it broke off, without a
  // gap.
  mmgr_.Drain();
  EXPECT_TRUE(record());
  EXPECT_EQ(AudioPeriodFaults(), 0);
  sound.insert(sound.end(), period.begin(), period.end());
  EXPECT_EQ(Read(chain, 1024, true), sound);
  ExpectPicture(chain, 500, sound, sound);
}

TEST_F(BlockTest, OthersReadWhileTheAudioThreadWrites) {
  BlockChain chain(pool_, true, 500);
  std::atomic<bool> stop = false;
  std::jthread display([&] {
    std::vector<float> peaks, avgs;
    while (!stop) {
      chain.GetPeaksAvgs(peaks, avgs);
      // A chunk of ones has a peak of 1, and one with a two in it has 2. Another value would come
      // from a half-made picture.
      for (const float peak : peaks) ASSERT_TRUE(peak == 1 || peak == 2);
    }
  });
  const Samples ones(1024, 1), twos(1024, 2);
  for (int i = 0; i < 200; ++i) chain.AppendWithWait(ones.data(), ones.data(), 1024);
  std::jthread saver([&] {
    AudioBlockIterator place(chain, 1024);
    Samples left(1024), right(1024);
    while (!stop) {
      place.CopyFragment(left.data(), right.data(), 1024);
      for (const float sample : left) ASSERT_TRUE(sample == 1 || sample == 2);
      place.NextFragment(1024);
    }
  });
  AudioBlockIterator place(chain, 1024);
  // 200 fragments of 1024 frames are exactly the loop's length, so the twos go round once while
  // both threads read.
  for (int i = 0; i < 200; ++i) {
    const AudioPeriod here;
    place.PutFragment(twos.data(), twos.data(), 1024);
    place.NextFragment(1024);
  }
  // The threads are joined by their destructors, which come before that of the chain and would
  // wait forever without this.
  stop = true;
  EXPECT_EQ(AudioPeriodFaults(), 0);
}

/// What the process may use, in bytes.
class MemoryLimit {
 public:
  // Allows `more` bytes of address space beyond what is in use now; the first number in statm is
  // that size in pages. The hard limit stays as it is, since an ordinary process couldn't raise it
  // again.
  explicit MemoryLimit(size_t more) {
    size_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    getrlimit(RLIMIT_AS, &before_);
    const rlimit limit = {pages * sysconf(_SC_PAGESIZE) + more, before_.rlim_max};
    setrlimit(RLIMIT_AS, &limit);
  }
  ~MemoryLimit() { setrlimit(RLIMIT_AS, &before_); }
  MemoryLimit(const MemoryLimit&) = delete;
  MemoryLimit& operator=(const MemoryLimit&) = delete;

 private:
  rlimit before_;
};

TEST_F(BlockTest, SoundLeavesSomeMemoryForTheRest) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "The sanitizer has reserved its memory before.";
#endif
  const Samples second = Noise(50000);
  { const BusyMemoryManager its_thread(mmgr_); }  // has reserved its own heap before we count
  const MemoryLimit limit(200'000'000);
  for (int song = 0; song < 3; ++song) {  // what is erased makes room for the next one
    BlockChain chain(pool_, false, 0);
    // Goes on until the chain gets no more memory. The assertion ends the loop if the limit
    // doesn't work.
    while (chain.AppendWithWait(second.data(), nullptr, second.size()))
      ASSERT_LT(chain.GetTotalLen(), 200'000'000 / sizeof(sample_t));
    EXPECT_GT(chain.GetTotalLen(), 50'000'000 / sizeof(sample_t));
    // When the sound has taken what it gets, an ordinary allocation of 20 MB must still succeed.
    EXPECT_NO_THROW(std::vector<char>(20'000'000));
  }
}

}  // namespace
