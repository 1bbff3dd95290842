/*
 * Runs recorders, players and overdubs inside a rig and compares what is heard with what the input
 * formula predicts. Session feeds Melody(frame) to the first input, so the expected output at
 * frame t follows from where a loop began, how long it is and which layers were added. A recording
 * goes through Add(), PlayRecorded() and Finish(): the loop takes over the chain while the
 * recorder is still at work, and the recorder is removed after it has reported its end. Frames
 * within a fade are often left out of the exact comparison, and ExpectNoClick() looks at them
 * instead.
 */
#include "looper/core/gyrel_loopprocessors.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "looper/core/tests/looper_rig.h"
#include "looper/events/tests/audio_period_watch.h"
#include "looper/events/tests/busy_memory_manager.h"

namespace {

/// Never the same twice, so that a wrong frame is noticed.
float Melody(uint64_t frame) {
  // The sines change by at most 0.2 * 2620 + 0.1 * 1735.5, about 698 a second, which is less than
  // 0.016 from one frame to the next. Layers that are halved each round add up to at most twice
  // that, so the 0.05 in ExpectNoClick() leaves room for them.
  const double t = frame / 44100.0;
  return static_cast<float>(0.2 * std::sin(2500 * t + 40 * std::sin(3 * t)) +
                            0.1 * std::sin(1700 * t + 5 * std::sin(7.1 * t)));
}

/// A musician with one loop, who plays the melody all the time.
class Session {
 public:
  explicit Session(nframes_t period, std::vector<bool> stereo = {false, false})
      : rig(period, std::move(stereo)), app(rig.app), n(period) {
    rig.input = [](uint64_t frame, int which, int) { return which == 0 ? Melody(frame) : 0; };
    AudioPeriodFaults();
  }
  ~Session() { EXPECT_EQ(AudioPeriodFaults(), 0); }

  uint64_t now() const { return app.rp->samplecnt; }

  Pulse* AddPulse(nframes_t len) {
    return app.rp->AddChild(std::make_unique<Pulse>(app, len), ProcessorKind::kPulse);
  }
  template <typename Child, typename... Args>
  Child* Add(Args&&... args) {
    return app.rp->AddChild(std::make_unique<Child>(app, std::forward<Args>(args)...),
                            ProcessorKind::kLoop);
  }
  template <typename Next, typename... Args>
  Next* Replace(LoopProcessor* child, Args&&... args) {
    auto next = std::make_unique<Next>(app, std::forward<Args>(args)...);
    Next* const borrowed = next.get();
    app.rp->ReplaceChild(child, std::move(next));
    return borrowed;
  }

  /// Ends the recording, and has the loop played as soon as it comes round.
  template <typename Player = PlayProcessor, typename... Args>
  Player* PlayRecorded(RecordProcessor* recorder, Args&&... args) {
    // The chain changes hands before End(): the loop owns it while the recorder goes on adding
    // what the seam still needs. So the recorder has to stay a child until Finish() has seen its
    // report.
    loop = std::make_unique<Loop>(app, recorder->TakeChain(), 1.0f);
    loop->pulse = recorder->GetPulse();
    auto* const player = Add<Player>(*loop, std::forward<Args>(args)...);
    // Set before End(), so that the recorder knows whom to start when the loop comes round.
    recorder->SetNext(player);
    recorder->End();
    return player;
  }
  /// The recorder's part is over, some time later.
  void Finish(RecordProcessor* recorder) {
    rig.RunUntil([&] { return rig.HasEnded(*recorder).has_value(); });
    rig.Run(2);
    app.rp->DelChild(recorder);
  }

  /// Records a loop of two beats of 10000 frames. Answers where it began.
  uint64_t RecordBeats() {
    auto* const recorder = Add<RecordProcessor>(AddPulse(10000));
    rig.RunUntil([&] { return recorder->GetNBeats() == 2; });
    // The newest downbeat is the loop's end, so its beginning lies two beats back: for a downbeat
    // at 20000 it is 0.
    const uint64_t begin = recorder->GetPulse()->GetDownbeat() - 2 * 10000;
    PlayProcessor* const player = PlayRecorded(recorder, 1);
    Finish(recorder);
    app.rp->DelChild(player);
    rig.Run();
    return begin;
  }

  /// No neighbours are further apart than melodies and fades make them.
  void ExpectNoClick() const {
    for (const std::vector<float>* const side : {&rig.left, &rig.right}) {
      for (size_t t = 1; t < side->size(); ++t) {
        ASSERT_LT(std::abs((*side)[t] - (*side)[t - 1]), 0.05f) << t;
      }
    }
  }

  LooperRig rig;
  Gyrel& app;
  const nframes_t n;
  std::unique_ptr<Loop> loop;
};

class LoopProcessorsTest : public testing::TestWithParam<nframes_t> {};

// Beats of 10000 frames are whole periods at 16 and 100, but not at 64, 256 and 4096, so downbeats
// fall both on the edge of a period and inside one.
INSTANTIATE_TEST_SUITE_P(Periods, LoopProcessorsTest, testing::Values(16, 64, 100, 256, 4096));

TEST_P(LoopProcessorsTest, FreeLoopComesBackExactly) {
  Session session(GetParam());
  LooperRig& rig = session.rig;
  rig.Run(3);
  auto* const recorder = session.Add<RecordProcessor>(nullptr);
  const uint64_t begin = session.now();
  rig.Run(21000 / session.n + 1);
  const uint64_t end = session.now();

  // It plays at once, is overdubbed for a while, and plays on for a long time.
  auto* player = session.PlayRecorded(recorder, 0.5f);
  session.Finish(recorder);
  const nframes_t len = session.loop->blocks->GetTotalLen();
  // The first kFadeFrames are not a part of the loop; they are blended into its end to make the
  // seam. With periods of 256, 83 of them give 21248 frames less the fade.
  ASSERT_EQ(len, end - begin - kFadeFrames);
  rig.Run(2 * len / session.n);
  const UserVariable feedback(0.75f);
  auto* const overdub = session.Replace<OverdubProcessor>(player, *session.loop, 0.5f, &feedback);
  const uint64_t from = session.now();
  rig.Run(3 * len / 2 / session.n);
  overdub->End();
  const uint64_t to = session.now();
  rig.RunUntil([&] { return rig.HasEnded(*overdub).has_value(); });
  player = session.Replace<PlayProcessor>(overdub, *session.loop, 0.5f);
  rig.input = nullptr;
  rig.Run(200 * len / session.n);
  const uint64_t stop = session.now();
  session.app.rp->DelChild(player);
  rig.Run(2);

  std::vector<float> sound(len);
  for (nframes_t i = 0; i < len; ++i) sound[i] = Melody(begin + kFadeFrames + i);
  for (nframes_t i = 0; i < kFadeFrames; ++i) {
    const float mix = static_cast<float>(i) / kFadeFrames;
    // Towards the end, the loop's own sound gives way to what was played just before its first
    // frame, so that going from the last frame back to the first is an ordinary step of the
    // melody.
    float& seam = sound[len - kFadeFrames + i];
    seam = mix * Melody(begin + i) + (1 - mix) * seam;
  }
  // A ramp from 0 at since to 1 a fade later. The difference of two such ramps is an envelope that
  // opens at the first time and closes at the second.
  const auto faded = [&](uint64_t t, uint64_t since) {
    return t < since ? 0 : std::min(1.0f, static_cast<float>(t - since) / kFadeFrames);
  };
  for (uint64_t t = end; t < rig.left.size(); ++t) {
    float& old = sound[(t - end) % len];
    ASSERT_NEAR(rig.left[t], 0.5f * (faded(t, end) - faded(t, stop)) * old, 5e-4) << t;
    const float input = faded(t, from) - faded(t, to);
    // Replaced after the comparison, because a new layer is first heard one round later. Halfway
    // into the fade input is 0.5, so half of the melody joins 0.875 of the old sound; after the
    // fade it is the whole melody and 0.75.
    if (input > 0) old = input * Melody(t) + (1 - input * (1 - 0.75f)) * old;
  }
}

/// The sound of a loop that is in step with its pulse, with the fade where it comes round.
float InStep(uint64_t t, uint64_t begin, uint64_t len) {
  // With a pulse the fade lies at the loop's start. At pos 0 the sound is Melody(begin + len),
  // which follows on from the last frame; a fade later it is the loop's own. The difference is
  // unsigned, so t must not be before begin.
  const uint64_t pos = (t - begin) % len;
  const float mix = std::min(1.0f, static_cast<float>(pos) / kFadeFrames);
  return mix * Melody(begin + pos) + (1 - mix) * Melody(begin + len + pos);
}

TEST_P(LoopProcessorsTest, SynchronisedLoopIsInTimeToTheFrame) {
  // Both keys count for the nearest downbeat: 1.3 and 3.7 become 1 and 4, hence 3 beats, while
  // 0.95 and 1.2 both become 1, and the minimum of one beat applies. A start that is rounded back
  // needs sound from before the key was pressed.
  const struct {
    double record, end;  // when the keys are pressed, in cycles of the pulse
    int begin, beats;    // of the loop
  } kCases[] = {
      {1.3, 3.7, 1, 3},   // late start, early end
      {1.7, 3.3, 2, 1},   // early start, late end
      {1.3, 3.02, 1, 2},  // so soon after the downbeat that the fade has to be recorded yet
      {0.95, 1.2, 1, 1},  // at least one beat
      {1.3, 1.4, 1, 1},
  };
  for (const auto& [record, end, begin, beats] : kCases) {
    SCOPED_TRACE(record);
    Session session(GetParam());
    LooperRig& rig = session.rig;
    Pulse* const pulse = session.AddPulse(30000);
    const uint64_t cycle = 30000;
    rig.RunUntil([&] { return session.now() >= record * cycle; });
    // The moment of construction has to count. With periods of 4096, the key at 1.3 is seen at
    // frame 40960, but the recorder is added at 45056, which is past the middle of the cycle and
    // would be rounded to 2.
    auto recorder = std::make_unique<RecordProcessor>(session.app, pulse);
    rig.Run();  // a command takes its time
    auto* const recording = session.app.rp->AddChild(std::move(recorder), ProcessorKind::kLoop);
    rig.RunUntil([&] { return session.now() >= end * cycle; });
    // It is heard from the loop's end on, or from the moment when a late key is pressed.
    const uint64_t start = std::max(session.now(), (begin + beats) * cycle);
    session.PlayRecorded(recording, 1);
    session.Finish(recording);
    EXPECT_EQ(session.loop->nbeats, beats);
    rig.Run(5 * cycle / session.n);
    for (uint64_t t = start + kFadeFrames; t < session.now(); ++t) {
      ASSERT_NEAR(rig.left[t], InStep(t, begin * cycle, beats * cycle), 1e-3) << t;
    }
  }
}

TEST_P(LoopProcessorsTest, PlayersBeginInStep) {
  Session session(GetParam());
  LooperRig& rig = session.rig;
  const uint64_t begin = session.RecordBeats(), cycle = 10000;
  for (const double phase : {0.3, 0.7}) {
    rig.RunUntil([&] { return (session.now() - begin) % cycle == 0; });
    const uint64_t downbeat = session.now();
    rig.RunUntil([&] { return session.now() >= downbeat + phase * cycle; });
    const uint64_t pressed = session.now();
    auto* const player = session.Add<PlayProcessor>(*session.loop, 1);
    rig.Run(5 * cycle / session.n);
    // In the first half of a beat the player joins at once, at the place the loop would have
    // reached since the downbeat. In the second half it waits for the next downbeat and starts
    // there from the top.
    const uint64_t start = phase < 0.5 ? pressed : downbeat + cycle;
    const uint64_t first = phase < 0.5 ? downbeat : downbeat + cycle;
    for (uint64_t t = pressed; t < session.now(); ++t) {
      if (t >= start && t < start + kFadeFrames) continue;
      const float want = t < start ? 0 : InStep(t - first + begin, begin, 2 * cycle);
      ASSERT_NEAR(rig.left[t], want, 1e-3) << t;
    }
    session.app.rp->DelChild(player);
    rig.Run();
  }
  session.ExpectNoClick();
}

TEST_P(LoopProcessorsTest, OverdubStaysInStep) {
  Session session(GetParam());
  LooperRig& rig = session.rig;
  const uint64_t begin = session.RecordBeats(), len = 2 * 10000;
  rig.RunUntil([&] { return (session.now() - begin) % len == 0; });
  const uint64_t from = session.now();
  auto* const overdub = session.Add<OverdubProcessor>(*session.loop, 1, nullptr);
  rig.Run(7 * len / 2 / session.n);
  overdub->End();
  const uint64_t to = session.now();
  rig.Run(3 * len / session.n);
  EXPECT_EQ(rig.HasEnded(*overdub), true);

  std::vector<float> sound(len);
  for (uint64_t i = 0; i < len; ++i) sound[i] = Melody(begin + i);
  for (uint64_t t = from; t < session.now(); ++t) {
    const uint64_t pos = (t - begin) % len;
    // The seam and the place where the overdub faded away are compared with themselves, which
    // leaves them to ExpectNoClick(). The subtraction is unsigned, so positions before that place
    // become huge and don't match.
    const bool fades = pos < kFadeFrames || pos - (to - begin) % len < kFadeFrames;
    ASSERT_NEAR(rig.left[t], fades ? rig.left[t] : sound[pos], 2e-3) << t;
    // Updated after the comparison, since a layer is heard in the next round. Without a feedback
    // variable the old sound is halved.
    if (t < to) sound[pos] = Melody(t) + 0.5f * sound[pos];
  }
  session.ExpectNoClick();
}

/// Each round ends at the same frame, and later a slower tempo lets the loop play what lies behind.
TEST_P(LoopProcessorsTest, ManyLayersLeaveNoEdgeWhereTheyEnd) {
  Session session(GetParam(), {true, false});
  LooperRig& rig = session.rig;
  Pulse* const pulse = session.AddPulse(5000);
  auto* const recorder = session.Add<RecordProcessor>(pulse);
  rig.RunUntil([&] { return recorder->GetNBeats() == 1; });
  auto* const overdub = session.PlayRecorded<OverdubProcessor>(recorder, 1, nullptr);
  session.Finish(recorder);
  rig.Run(150 * 5000 / session.n);
  overdub->End();
  // Two taps more than 8000 frames apart replace the beat of 5000, so the loop now plays on past
  // the frame where all those layers ended.
  pulse->Tap(true);
  rig.Run(8000 / session.n + 1);
  pulse->Tap(true);
  rig.Run(5 * 8000 / session.n);
  session.ExpectNoClick();
}

/// A musician who plays on into the second layer loses nothing of it.
TEST_P(LoopProcessorsTest, OverdubFollowsTheRecordingWithoutAGap) {
  for (const bool has_pulse : {false, true}) {
    SCOPED_TRACE(has_pulse);
    Session session(GetParam());
    LooperRig& rig = session.rig;
    auto* const recorder =
        session.Add<RecordProcessor>(has_pulse ? session.AddPulse(10000) : nullptr);
    const uint64_t begin = has_pulse ? 0 : kFadeFrames;
    rig.RunUntil([&] { return session.now() >= begin + 15500; });
    // Frame 15500 is past the middle of the second beat, so with a pulse the loop is rounded up to
    // 20000 frames. Without one it ends where the key was pressed.
    const uint64_t end = has_pulse ? 2 * 10000 : session.now(), len = end - begin;
    auto* const overdub = session.PlayRecorded<OverdubProcessor>(recorder, 1, nullptr);
    session.Finish(recorder);
    EXPECT_EQ(session.loop->nbeats, has_pulse ? 2 : 0);
    rig.RunUntil([&] { return session.now() >= end + 2 * len; });
    overdub->End();
    for (uint64_t t = end + kFadeFrames; t < end + 2 * len; ++t) {
      const uint64_t pos = (t - end) % len;
      // The seam is at the start with a pulse and at the end without one; both places are skipped.
      if (pos < kFadeFrames || pos >= len - kFadeFrames) continue;
      const float first = Melody(begin + pos);
      ASSERT_NEAR(rig.left[t], t < end + len ? first : 0.5f * first + Melody(end + pos), 2e-3) << t;
    }
    session.ExpectNoClick();
  }
}

/// Its length isn't a whole number of beats, nor a beat a whole number of periods.
TEST_P(LoopProcessorsTest, PlayingLoopGetsAPulseAndKeepsItsRound) {
  Session session(GetParam());
  LooperRig& rig = session.rig;
  auto* const recorder = session.Add<RecordProcessor>(nullptr);
  rig.Run(30000 / session.n + 1);
  const uint64_t end = session.now();
  auto* const player = session.PlayRecorded(recorder, 1);
  rig.Run(17000 / session.n);
  // The division drops the remainder, so five beats are up to four frames shorter than the
  // recording. The assertion makes sure that there is a remainder, as the test would prove nothing
  // without it.
  const nframes_t len = session.loop->blocks->GetTotalLen(), round = len / 5 * 5;
  ASSERT_NE(round, len);
  player->SyncUp(session.AddPulse(len / 5), 5);
  rig.Run(20 * len / session.n);
  for (uint64_t t = end; t < session.now(); ++t) {
    const uint64_t pos = (t - end) % round;
    if (pos < kFadeFrames || pos >= len - kFadeFrames) continue;
    ASSERT_NEAR(rig.left[t], Melody(end - len + pos), 1e-3) << t;
  }
  // It falls into step with another one.
  player->Follow(session.AddPulse(len / 4), 4, false);
  rig.Run(2 * len / session.n);
  session.ExpectNoClick();
}

/// Its beats aren't a whole number of frames, so rounds differ a little.
TEST_P(LoopProcessorsTest, OverdubFollowsATransportWithoutAClick) {
  Session session(GetParam());
  LooperRig& rig = session.rig;
  session.app.sync_type = 1;
  auto* recorder = session.Add<RecordProcessor>(nullptr);
  rig.Run(45200 / session.n + 1);
  auto* const overdub = session.PlayRecorded<OverdubProcessor>(recorder, 1, nullptr);
  session.Finish(recorder);
  // At 44100 frames a second a beat lasts about 22557.5 frames, so a round of two beats has 45115
  // frames and now and then one more.
  rig.StartTransport(117.3, 0);
  overdub->SyncUp(session.AddPulse(22000), 2);
  rig.Run(20 * 45000 / session.n);
  session.ExpectNoClick();
}

TEST(PlayProcessorTest, PlaysStereoAndMonoLoopsOnBothSidesUpToTheLargestVolume) {
  for (const bool stereo : {true, false}) {
    Session session(256, {true, false});
    LooperRig& rig = session.rig;
    (*session.app.iset)[stereo].selected = 0;
    const int delay = stereo ? 1000 : 0;
    // In stereo the right side runs 1000 frames ahead, so swapped or mixed sides would be noticed.
    // The input is so small that five times as much is still at most 0.075.
    rig.input = [=](uint64_t frame, int, int side) { return 0.05f * Melody(frame + side * delay); };
    auto* const recorder = session.Add<RecordProcessor>(nullptr);
    rig.Run(100);
    const uint64_t end = session.now();
    auto* const player = session.PlayRecorded(recorder, 1);
    EXPECT_EQ(session.loop->blocks->IsStereo(), stereo);
    rig.Run();
    player->SetPlayVol(100);
    const uint64_t loud = session.now();
    rig.Run(50);
    for (uint64_t t = loud + kFadeFrames; t < session.now(); ++t) {
      const uint64_t frame = t - end + kFadeFrames;
      ASSERT_NEAR(rig.left[t], 5 * 0.05f * Melody(frame), 1e-3) << t;
      ASSERT_NEAR(rig.right[t], 5 * 0.05f * Melody(frame + delay), 1e-3) << t;
    }
    session.ExpectNoClick();
  }
}

TEST(RecordProcessorTest, TellsWhenThereIsNothingToKeep) {
  Session session(256);
  Pulse* const pulse = session.AddPulse(10000);
  // 30 periods are 7680 frames, nearer to the downbeat at 10000 than to the one at 0, and two more
  // periods still end before it.
  session.rig.Run(30);
  for (Pulse* const sync : {pulse, static_cast<Pulse*>(nullptr)}) {
    auto* const recorder = session.Add<RecordProcessor>(sync);
    if (sync) session.rig.Run(2);  // it waits for the downbeat
    recorder->End();
    session.rig.Run();
    // false stands for a recording that ended with nothing in it; an empty answer would mean that
    // it hasn't ended yet.
    EXPECT_EQ(session.rig.HasEnded(*recorder), false);
  }
}

TEST(RecordProcessorTest, KeepsWhatItHasWhenMemoryRunsOut) {
  Session session(4096);
  LooperRig& rig = session.rig;
  auto* const recorder = session.Add<RecordProcessor>(nullptr);
  rig.Run();
  std::optional<BusyMemoryManager> busy(*session.app.mmg);
  // Keeps what was taken until the test is over, so that the supplies stay empty.
  std::vector<std::unique_ptr<Preallocated>> taken;
  while (auto block = session.app.pre_audioblock->RTNew()) taken.push_back(std::move(block));
  while (auto event = NewEvent<EndRecordEvent>()) taken.push_back(std::move(event));
  rig.Run(10);
  EXPECT_EQ(rig.HasEnded(*recorder), std::nullopt);  // it has ended, but can't say so yet
  busy.reset();
  rig.RunUntil([&] { return rig.HasEnded(*recorder).has_value(); });
  EXPECT_EQ(rig.HasEnded(*recorder), true);

  const nframes_t len = AudioBlock::kFrames - kFadeFrames;  // without the seam
  ASSERT_EQ(recorder->chain().GetTotalLen(), len);
  const std::unique_ptr<BlockChain> chain = recorder->TakeChain();
  const sample_t* const sound = AudioBlockIterator(*chain, len).GetFragment(len).left;
  for (nframes_t i = 0; i < len - kFadeFrames; ++i)
    ASSERT_NEAR(sound[i], Melody(kFadeFrames + i), 1e-3) << i;
  session.app.rp->DelChild(recorder);
  rig.Run(2);
}

TEST(RecordProcessorTest, FollowsNoPulseWhoseDownbeatIsForgotten) {
  Session session(4096);
  Pulse* const pulse = session.AddPulse(30 * session.app.srate);
  // 11 of 30 seconds is before the middle, so the downbeat in question is the one 11 seconds back.
  // As its sound is gone, the recorder drops the pulse and records freely from its first period
  // on.
  session.rig.Run(11 * session.app.srate / session.n);
  auto* const recorder = session.Add<RecordProcessor>(pulse);
  EXPECT_EQ(recorder->GetPulse(), nullptr);
  session.rig.Run(3);
  EXPECT_EQ(recorder->GetPos(), 3 * session.n);
}

TEST(AudioMemoryTest, KeepsTheLastSeconds) {
  Session session(4096, {true, false});
  session.rig.input = [](uint64_t frame, int which, int side) {
    return which == 0 ? Melody(frame + side * 1000) : 0;
  };
  session.rig.Run(130);
  const uint64_t end = session.app.amrec->GetRecorded();
  ASSERT_EQ(end, session.now());
  const nframes_t len = AudioMemory::kSeconds * session.app.srate;
  BlockChain chain(*session.app.pre_audioblock, true, 0);
  // Asks for the memory's whole length up to the newest frame, so being a frame short at either
  // end would show.
  ASSERT_TRUE(session.app.amrec->CopyTo(chain, end - len, end));
  ASSERT_EQ(chain.GetTotalLen(), len);
  AudioBlockIterator place(chain, len);
  const auto sound = place.GetFragment(len);
  for (nframes_t i = 0; i < len; ++i) {
    ASSERT_NEAR(sound.left[i], Melody(end - len + i), 1e-3) << i;
    ASSERT_NEAR(sound.right[i], Melody(end - len + i + 1000), 1e-3) << i;
  }
}

}  // namespace
