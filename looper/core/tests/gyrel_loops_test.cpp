/*
 * Drives the loop manager as a player would: Trigger() and Send() broadcast command events, Run()
 * lets the audio side work for some periods of 64 frames, and the tests then look at slots, views
 * and counters. All three drain the event manager before they return, so that a test sees a
 * settled state. A recording without a pulse ends within a few periods, while one with a pulse
 * goes on to a downbeat, which is why several tests count periods against a beat of 50.
 */
#include "looper/core/gyrel_loops.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "looper/core/gyrel_audioio.h"
#include "looper/core/tests/looper_rig.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;

constexpr nframes_t kPeriod = 64;

/// A musician who plays a slowly rising tone, so that each frame can be told from its neighbours.
class LoopManagerTest : public testing::Test, EventListener {
 protected:
  LoopManagerTest() {
    app.audio = &audio;
    app.srate = 8000;  // a beat is a few periods
    rig.input = [](uint64_t frame, int which, int) { return which == 0 ? Tone(frame) : 0; };
    for (const EventType type : {T_EV_TriggerSet, T_EV_Input_MIDIStartStop})
      app.emg->ListenEvent(this, nullptr, type);
  }
  void TearDown() override {
    app.emg->Drain();
    for (const EventType type : {T_EV_TriggerSet, T_EV_Input_MIDIStartStop})
      app.emg->UnlistenEvent(this, nullptr, type);
  }

  // Neighbouring frames differ by at most 0.003, so the limits of 0.01 and 0.02 in the tests catch
  // a jump and let a fade pass.
  static float Tone(uint64_t frame) { return std::sin(frame * 0.01f) * 0.3f; }

  template <typename Command>
  void Send(const Command& command) {
    auto ev = NewEvent<Command>(true);
    // The event manager takes the event over, so a copy is sent, and a test can change its own
    // command and send it again.
    ev->CopyFrom(command);
    app.emg->BroadcastEventNow(std::move(ev), nullptr);
    app.emg->Drain();  // some commands are slow ones
  }
  // An engage of 0 stops a loop, 1 leaves a playing one playing, and -1 switches between the two.
  void Trigger(int index, int engage = -1, bool overdub = false) {
    TriggerLoopEvent ev;
    ev.index = index;
    ev.engage = engage;
    ev.od = overdub;
    Send(ev);
  }
  /// Runs periods, and lets the dispatch thread finish after each one.
  void Run(int periods = 1) {
    for (int i = 0; i < periods; ++i) {
      rig.Run();
      app.emg->Drain();
    }
  }
  /// A loop that doesn't play.
  void Record(int index, int periods = 20) {
    Trigger(index);
    Run(periods);
    Trigger(index, 0);
    // Enough for a recording without a pulse; one with a pulse would go on to its downbeat.
    Run(2);
  }
  void Erase(int index) {
    EraseLoopEvent ev;
    ev.index = index;
    Send(ev);
  }
  /// A beat has 50 periods from now on.
  void TapTempo() {
    TapPulseEvent tap;
    tap.newlen = 1;
    Send(tap);
    Run(50);
    // The first tap is no tempo yet. The second one, 50 * 64 = 3200 frames later, sets the length.
    Send(tap);
  }
  std::unique_ptr<Loop> MakeLoop() {
    auto chain = std::make_unique<BlockChain>(*app.pre_audioblock, false, 0);
    const std::vector<float> sound(1000, 0.1f);
    chain->AppendWithWait(sound.data(), nullptr, sound.size());
    return std::make_unique<Loop>(app, std::move(chain), 1.0f);
  }

  // The lock is given back on return, so the pointer is good until a command or a period may drop
  // the loop.
  const Loop* GetLoop(int index) { return mgr.LockLoops()->slots[index].loop.get(); }
  LoopStatus GetStatus(int index) { return mgr.LockLoops()->slots[index].status; }
  LoopView View(int index) {
    LoopView view;
    EXPECT_TRUE(mgr.GetLoopView(index, view));
    return view;
  }
  std::vector<int> GetPulses() {
    std::vector<PulseView> views;
    mgr.GetPulseViews(views);
    std::vector<int> numbers;
    for (const PulseView& view : views) numbers.push_back(view.index);
    return numbers;
  }

  LooperRig rig{kPeriod};
  Gyrel& app = rig.app;
  AudioIO audio{app};
  // Members are initialized in the order they stand here, so this assignment takes effect before
  // mgr is built, which then has 16 slots. The bool merely carries it.
  const bool is_small = (rig.cfg.num_triggers = 16);
  LoopManager mgr{app};
  std::vector<std::pair<int, uint64_t>> set_;  ///< what TriggerSetEvents said
  std::vector<int> clock_;                     ///< MIDI clocks that started or stopped

 private:
  void ReceiveEvent(Event& ev, EventProducer*) override {
    if (ev.GetType() == T_EV_TriggerSet) {
      set_.emplace_back(static_cast<TriggerSetEvent&>(ev).idx,
                        static_cast<TriggerSetEvent&>(ev).nw);
    } else {
      clock_.push_back(static_cast<MIDIStartStopInputEvent&>(ev).start);
    }
  }
};

TEST_F(LoopManagerTest, OneSwitchRecordsPlaysOverdubsAndStops) {
  Trigger(3);
  EXPECT_EQ(GetStatus(3), T_LS_Recording);
  EXPECT_EQ(mgr.numrecordingloops, 1);
  EXPECT_EQ(mgr.numloops, 0);
  Run(20);
  EXPECT_EQ(View(3).curcnt, 20 * kPeriod);
  Trigger(3);
  EXPECT_EQ(mgr.numloops, 1);  // at once
  EXPECT_EQ(View(3).curcnt, 20 * kPeriod);
  Run(2);
  EXPECT_EQ(GetStatus(3), T_LS_Playing);
  EXPECT_EQ(mgr.numrecordingloops, 0);
  Trigger(3, -1, true);
  EXPECT_EQ(GetStatus(3), T_LS_Overdubbing);
  EXPECT_EQ(mgr.numrecordingloops, 1);
  Run(5);
  Trigger(3, -1, true);
  Run(3);
  EXPECT_EQ(GetStatus(3), T_LS_Playing);
  Trigger(3, 1);
  EXPECT_EQ(GetStatus(3), T_LS_Playing);
  Trigger(3);
  EXPECT_EQ(GetStatus(3), T_LS_Off);
  EXPECT_EQ(mgr.numrecordingloops, 0);

  Record(5);
  std::vector<int> last(mgr.lastrecidx.begin(), mgr.lastrecidx.end());
  // Newest first, and places not used yet hold 0. So slot 0 has to be told from the filler: once
  // it is recorded below, it must come first.
  EXPECT_THAT(last, ElementsAre(5, 3, 0, 0, 0, 0, 0, 0));
  EXPECT_EQ(View(5).lastrecorded, 1);
  EXPECT_EQ(View(3).lastrecorded, 2);
  Record(0);
  EXPECT_EQ(View(0).lastrecorded, 1);
}

TEST_F(LoopManagerTest, CanOverdubOnlyWhatPlays) {
  const auto expect = [&](std::initializer_list<LoopStatus> statuses) {
    for (const LoopStatus then : statuses) {
      Trigger(0, 2, true);
      Run(2);
      EXPECT_EQ(GetStatus(0), then);
    }
  };
  expect({T_LS_Recording, T_LS_Playing, T_LS_Overdubbing, T_LS_Playing});
  // A loop that is off isn't overdubbed right away: the first press plays it and the second one
  // overdubs.
  Trigger(0);
  expect({T_LS_Playing, T_LS_Overdubbing});
}

/// A recording in step with a pulse goes on for a while after it was ended.
TEST_F(LoopManagerTest, LastWordCountsWhileARecordingEnds) {
  const struct {
    std::vector<int> engage;
    LoopStatus then;
  } kCases[] = {{{0}, T_LS_Off}, {{-1}, T_LS_Playing}, {{-1, 0}, T_LS_Off}, {{0, 1}, T_LS_Playing}};
  TapTempo();
  // A round takes 10 + 20 + 120 = 150 periods, which is three beats, so they all begin at the same
  // place in a beat. The recording starts at period 10 of 50 and is ended at 30, which is rounded
  // to exactly one beat.
  for (int i = 0; i < 4; ++i) {
    Run(10);
    Trigger(i);
    Run(20);
    for (const int engage : kCases[i].engage) Trigger(i, engage);
    EXPECT_EQ(GetStatus(i), T_LS_Recording);
    Run(120);
    EXPECT_EQ(GetStatus(i), kCases[i].then) << i;
    const nframes_t len = GetLoop(i)->blocks->GetTotalLen();
    EXPECT_GE(len, 50 * kPeriod);
    EXPECT_NE(GetLoop(i)->pulse, nullptr);
    EXPECT_EQ(GetLoop(i)->nbeats, 1);
  }
  // It was recorded a little longer than it is heard.
  SelectPulseEvent select;
  // There is no pulse 1 yet, so it is made from the newest loop. Its length must be the beat that
  // is heard, 3200 frames, and not that of the longer chain.
  select.pulse = 1;
  Send(select);
  EXPECT_EQ(GetLoop(3)->pulse->GetLength(), 50 * kPeriod);
}

/// The loop plays already, while its recorder still needs some sound for the seam.
TEST_F(LoopManagerTest, KeyIsPressedAgainWhileTheLoopComesRound) {
  TapTempo();
  const struct {
    bool overdub;
    int engage;
    LoopStatus then;
  } kCases[] = {{true, -1, T_LS_Playing}, {true, 0, T_LS_Off}, {false, -1, T_LS_Off}};
  for (int i = 0; i < 3; ++i) {
    Run(10);
    Trigger(i);
    Run(30);
    // This key comes 40 periods into the beat, so the loop comes round 10 periods later, and the
    // next press, after 15, finds it 5 periods into its first round. A pass of this test's loop
    // takes 100 periods, two beats, which keeps the timing the same for all three cases.
    Trigger(i, -1, kCases[i].overdub);
    EXPECT_EQ(GetStatus(i), T_LS_Recording);
    Run(15);
    EXPECT_EQ(GetLoop(i)->nbeats, 1);
    Trigger(i, kCases[i].engage);
    Run(45);
    EXPECT_EQ(GetStatus(i), kCases[i].then) << i;
    EXPECT_EQ(mgr.numrecordingloops, 0);
    // The recorder has to finish although a key was pressed meanwhile: the chain holds the beat
    // and the extra sound for the seam.
    EXPECT_GE(GetLoop(i)->blocks->GetTotalLen(), 50 * kPeriod + 1024);
  }
  // Loop 0 is the one case that still plays. With it stopped, nothing may be heard.
  Trigger(0);
  Run(2);
  rig.left.clear();
  Run();
  EXPECT_THAT(rig.left, testing::Each(0));
}

/// Its recorder still follows the old pulse, which may go at any time.
TEST_F(LoopManagerTest, LoopGetsNoOtherPulseWhileItComesRound) {
  TapTempo();
  Run(10);
  Trigger(0);
  Run(30);
  Trigger(0);
  Run(15);
  Trigger(0, 1);
  EXPECT_EQ(GetStatus(0), T_LS_Playing);
  SelectPulseEvent select;
  select.pulse = 1;
  Send(select);
  DeletePulseEvent del;
  del.pulse = 0;
  Send(del);
  Run(20);
  // Had the loop gone over to pulse 1, that pulse would be listed here and the loop would still be
  // there.
  EXPECT_THAT(GetPulses(), IsEmpty());
  EXPECT_FALSE(mgr.LockLoops()->slots[0].IsTaken());
}

/// The audio thread begins an overdub while a command replaces it.
TEST_F(LoopManagerTest, OverdubThatIsCalledOffLeavesNoEdge) {
  Trigger(0);
  Run(20);
  Trigger(0, -1, true);
  {
    // Holds back what the next trigger queues until the block ends, so that the period inside it
    // still runs the overdub.
    const AudioQueue::Together late(*app.queue);
    Trigger(0);
    rig.Run();
  }
  Run(50);
  EXPECT_EQ(GetStatus(0), T_LS_Playing);
  for (size_t i = 1; i < rig.left.size(); ++i)
    ASSERT_LT(std::abs(rig.left[i] - rig.left[i - 1]), 0.01f) << i;
}

/// A scene may still wait for the loop.
TEST_F(LoopManagerTest, OverdubThatIsErasedLeavesNoEdge) {
  Record(0, 40);
  Trigger(0, 1, true);
  Run(23);
  Erase(0);
  Run();
  ASSERT_EQ(mgr.LockLoops()->erased.size(), 1);
  // The loop's data is examined and not the output: an overdub cut off without a fade would leave
  // a step where the new layer stops.
  BlockChain& chain = *mgr.LockLoops()->erased[0]->blocks;
  std::vector<float> sound(chain.GetTotalLen());
  AudioBlockIterator(chain, 0).CopyFragment(sound.data(), nullptr, sound.size());
  for (size_t i = 1; i < sound.size(); ++i)
    ASSERT_LT(std::abs(sound[i] - sound[i - 1]), 0.02f) << i;
}

/// It waits for its downbeat, and a scene for it.
TEST_F(LoopManagerTest, RecordingThatIsErasedHasItsBeats) {
  TapTempo();
  Run(10);
  Trigger(0);
  Run(80);
  // 90 periods after the first downbeat is nearest to 100, so the loop counts two beats, although
  // 10 periods are still to come when it is erased.
  Trigger(0, 0);
  Erase(0);
  Run();
  ASSERT_EQ(mgr.LockLoops()->erased.size(), 1);
  EXPECT_EQ(mgr.LockLoops()->erased[0]->pulselen, 50 * kPeriod);
  EXPECT_EQ(mgr.LockLoops()->erased[0]->nbeats, 2);
}

TEST_F(LoopManagerTest, MovedLoopPlaysOnWithoutABreak) {
  Record(4);
  Record(2);
  ToggleSelectLoopEvent select;
  select.setid = 7;
  select.loopid = 2;
  Send(select);
  Trigger(2);
  Run(5);
  const LoopView before = View(2);
  set_.clear();
  const auto move = [&](int from, int to) {
    MoveLoopEvent ev;
    ev.oldloopid = from;
    ev.newloopid = to;
    Send(ev);
  };
  // A slot that is taken and the loop's own slot are both refused, and no TriggerSetEvent may come
  // of it.
  move(2, 4);
  move(2, 2);
  Trigger(9);  // its first recording takes the slot, and can't be moved itself
  move(2, 9);
  move(9, 10);
  Run();
  EXPECT_THAT(set_, IsEmpty());
  EXPECT_EQ(GetStatus(9), T_LS_Recording);

  move(2, 7);
  Run(5);
  // The new slot is announced first, with the loop's serial, and then the old one as empty, with
  // 0.
  EXPECT_THAT(set_, ElementsAre(Pair(7, before.serial), Pair(2, 0)));
  EXPECT_FALSE(mgr.LockLoops()->slots[2].IsTaken());
  const LoopView after = View(7);
  EXPECT_EQ(after.status, T_LS_Playing);
  // One period has passed since the refused moves and five since the real one, so the position has
  // gone on by six.
  EXPECT_EQ(after.curcnt, before.curcnt + 6 * kPeriod);
  EXPECT_EQ(after.lastrecorded, 2);
  EXPECT_TRUE(after.selected);
  const size_t end = rig.left.size();
  for (size_t i = end - 10 * kPeriod; i < end; ++i)
    ASSERT_LT(std::abs(rig.left[i] - rig.left[i - 1]), 0.01f) << i;
}

TEST_F(LoopManagerTest, ErasesInEveryState) {
  Record(1);
  Record(2);
  Trigger(2);
  Record(3);
  Trigger(3, -1, true);
  Trigger(4);
  Run();
  Trigger(5);
  Run(3);
  Trigger(5);  // and its end is still on its way
  // By now slot 1 is idle, slot 4 records, and slot 5 was told to end but has had no period since.
  for (int i = 1; i <= 5; ++i) Erase(i);
  Trigger(6);
  Trigger(6);  // there is nothing to keep
  Run(3);
  for (int i = 0; i < 16; ++i) EXPECT_FALSE(mgr.LockLoops()->slots[i].IsTaken()) << i;
  EXPECT_EQ(mgr.numloops, 0);
  EXPECT_EQ(mgr.numrecordingloops, 0);
  rig.left.clear();
  Run();
  EXPECT_THAT(rig.left, testing::Each(0));
}

TEST_F(LoopManagerTest, PulseTakesItsLoopsWithIt) {
  Record(1, 40);
  Record(2);  // didn't work out, so the tempo is that of the one before
  Erase(2);
  TapPulseEvent tap;  // once is no tempo
  tap.pulse = 3;
  tap.newlen = 1;
  Send(tap);
  SelectPulseEvent select;
  select.pulse = 3;
  // Has to be set before the event, as that makes the pulse from loop 1: 40 periods less the fade,
  // divided by 4.
  mgr.subdivide = 4;
  Send(select);
  Run();
  EXPECT_THAT(GetPulses(), ElementsAre(3));
  EXPECT_EQ(GetLoop(1)->nbeats, 4);
  EXPECT_EQ(GetLoop(1)->pulse->GetLength(), (40 * kPeriod - kFadeFrames) / 4);
  Trigger(2);  // follows it
  select.pulse = -1;
  Send(select);
  Trigger(5);  // doesn't
  Run();
  DeletePulseEvent del;
  del.pulse = 3;
  // Takes loop 1 and the recording in slot 2 along. Slot 5 was begun while no pulse was selected,
  // so it stays.
  Send(del);
  Run();
  EXPECT_THAT(GetPulses(), IsEmpty());
  EXPECT_FALSE(mgr.LockLoops()->slots[1].IsTaken());
  EXPECT_FALSE(mgr.LockLoops()->slots[2].IsTaken());
  EXPECT_EQ(GetStatus(5), T_LS_Recording);
}

/// Another tempo is chosen first and tapped then.
TEST_F(LoopManagerTest, PulseThatIsNotThereYetTakesNoLoopAlong) {
  Record(1, 40);
  SelectPulseEvent select;
  Send(select);
  const Pulse* const pulse = GetLoop(1)->pulse;
  EXPECT_NE(pulse, nullptr);
  // Now no pulse is made from a loop: there is none at 1, so that choice ends in -1, and 0 finds
  // the one made above.
  select.fromloop = 0;
  for (const int next : {1, 0}) {
    select.pulse = next;
    Send(select);
    EXPECT_EQ(mgr.curpulse, next == 0 ? 0 : -1);
    EXPECT_EQ(GetLoop(1)->pulse, pulse);
  }
}

TEST_F(LoopManagerTest, OnlyTheCurrentPulseSendsClock) {
  app.midisyncxmit = 1;
  Record(1, 40);
  SelectPulseEvent select;
  for (const int pulse : {0, 1, 0, -1}) {
    select.pulse = pulse;
    Send(select);
    Run(100);
  }
  // Choosing 0 starts the clock, going to 1 stops and restarts it, going back to 0 does so again,
  // and -1 stops it.
  EXPECT_THAT(clock_, ElementsAre(1, 0, 1, 0, 1, 0));
}

TEST_F(LoopManagerTest, LoadedLoopFindsAPlaceAndItsPulse) {
  Trigger(0);  // a first recording
  // A pulse length of 0 gives the loop no pulse. Slot 0 is being recorded, so the next free one in
  // the range is taken.
  EXPECT_EQ(mgr.PlaceLoop(MakeLoop(), 0, 0, {0, 2000}), 1);
  EXPECT_EQ(mgr.PlaceLoop(MakeLoop(), 700, 5, {0, 2000}), 5);
  // Slot 5 is taken by now. The range may begin below 0; in it slots 0 and 1 are taken, so the
  // answer is 2. Both loops have beats of 700 frames and share one pulse.
  EXPECT_EQ(mgr.PlaceLoop(MakeLoop(), 700, 5, {-3, 4}), 2);
  EXPECT_EQ(GetLoop(5)->pulse, GetLoop(2)->pulse);
  EXPECT_THAT(GetPulses(), ElementsAre(0));
  const uint64_t before = View(5).serial;
  EXPECT_EQ(mgr.PlaceLoop(MakeLoop(), 0, 5, {0, 2}), -1);  // nobody else has the one that is there
  EXPECT_EQ(View(5).serial, before);
  // Once it is saved, the loop in slot 5 may be replaced. Before that, with no free slot in the
  // range, the new loop was turned away.
  mgr.LockLoops()->slots[5].loop->savestatus = SAVE_DONE;
  EXPECT_EQ(mgr.PlaceLoop(MakeLoop(), 0, 5, {0, 2}), 5);
  EXPECT_NE(View(5).serial, before);
  EXPECT_EQ(mgr.PlaceLoop(MakeLoop(), 0, 0, {0, 2}), -1);  // never in place of a recording
  EXPECT_EQ(mgr.PlaceLoop(MakeLoop(), 0, 16, {0, 2000}), -1);
  EXPECT_EQ(mgr.numloops, 3);
}

/// Each step on it counts once, from its first hit on.
TEST_F(LoopManagerTest, PedalThatBouncesTapsTheTempo) {
  TapPulseEvent tap;
  tap.newlen = 1;
  // Hits come at periods 45, 50, 95, 100, 145 and 150. The second of each pair is 40 ms late and
  // is ignored, so the steps are 50 periods apart, and one period after the last hit the position
  // is 151 - 145 = 6.
  for (const int current : {-1, 0, 0}) {
    Run(45);
    Send(tap);
    Run(5);
    Send(tap);
    EXPECT_EQ(mgr.curpulse, current);
  }
  Run();
  EXPECT_EQ(app.rp->GetCurrentPulse()->GetLength(), 50 * kPeriod);
  EXPECT_EQ(app.rp->GetCurrentPulse()->GetPos(), 6 * kPeriod);
}

/// However many there are, and whatever was tapped before.
TEST_F(LoopManagerTest, LoadedLoopsKeepTheirTemposForThemselves) {
  const auto tap = [&] {
    TapPulseEvent ev;
    ev.pulse = 4;
    ev.newlen = 1;
    Send(ev);
    Run(30);
  };
  tap();
  EXPECT_EQ(mgr.curpulse, -1);  // it is no tempo yet
  tap();
  EXPECT_EQ(mgr.curpulse, 4);
  Send(EraseAllLoopsEvent());
  EXPECT_EQ(mgr.curpulse, -1);
  tap();
  tap();
  SelectPulseEvent select;
  select.pulse = -1;
  Send(select);
  for (int song = 0; song < 3; ++song) {
    for (int i = 0; i < 14; ++i) {
      // The 14 lengths are all different and outnumber the 10 pulses that are listed, yet each
      // loop must get a pulse of its own length.
      ASSERT_EQ(mgr.PlaceLoop(MakeLoop(), 100 * (song + 1) + i, i, {0, 0}), i);
      EXPECT_EQ(GetLoop(i)->pulse->GetLength(), 100 * (song + 1) + i);
    }
    EXPECT_EQ(GetPulses().size(), 10);
    EXPECT_EQ(mgr.curpulse, -1);
    for (int i = 0; i < 14; ++i) Erase(i);
  }
  // The taps above were 30 periods apart, so this length matches pulse 4.
  EXPECT_EQ(mgr.PlaceLoop(MakeLoop(), 30 * kPeriod, 0, {0, 0}), 0);
  select.pulse = 4;
  Send(select);
  EXPECT_EQ(mgr.curpulse, 4);
  DeletePulseEvent del;  // what was tapped is still there, and this loop has found it
  del.pulse = 4;
  Send(del);
  EXPECT_FALSE(GetLoop(0));
  EXPECT_EQ(mgr.curpulse, -1);
}

TEST_F(LoopManagerTest, SetsStartAndStopTogether) {
  for (int i = 1; i <= 3; ++i) Record(i);
  Trigger(2);
  // As it is sent here, it picks the loops that don't play, 1 and 3.
  SelectOnlyPlayingLoopsEvent idle;
  idle.setid = 4;
  Send(idle);
  TriggerSelectedLoopsEvent trigger;
  trigger.setid = 4;
  trigger.vol = 0.25f;
  Send(trigger);
  EXPECT_EQ(GetStatus(2), T_LS_Playing);
  Run(3);
  EXPECT_EQ(View(1).curcnt, 3 * kPeriod);
  EXPECT_EQ(View(3).curcnt, 3 * kPeriod);
  EXPECT_EQ(View(3).triggervol, 0.25f);
  InvertSelectionEvent invert;
  invert.setid = 4;
  // Now the set holds 2 instead of 1 and 3, so toggling it stops 2 and leaves 1 alone.
  Send(invert);
  trigger.toggleloops = 1;
  Send(trigger);
  EXPECT_EQ(GetStatus(1), T_LS_Playing);
  EXPECT_EQ(GetStatus(2), T_LS_Off);

  // A new loop is in no set yet.
  Trigger(8);
  Run(10);
  // Reaches loops that are still being recorded as well. The recording ends and is kept, but
  // doesn't play.
  trigger.recordings = 1;
  Send(trigger);
  Run(2);
  EXPECT_EQ(GetStatus(8), T_LS_Off);
  EXPECT_TRUE(GetLoop(8));
}

TEST_F(LoopManagerTest, NewLoopSoundsAsItDidWhenItWasPlayed) {
  // The loop's volume makes up for the master volume: 1 / 0.5 = 2. For a master volume of 0 there
  // is no such factor, and the loop gets 1.
  for (const auto& [master, vol] : {std::pair{0.5f, 2.0f}, {0.0f, 1.0f}}) {
    SetMasterOutVolumeEvent ev;
    ev.vol = master;
    Send(ev);
    Run();
    Record(1);
    EXPECT_EQ(View(1).vol, vol);
    Send(EraseAllLoopsEvent());
  }
}

TEST_F(LoopManagerTest, RefusesWhatDoesNotExist) {
  TriggerSelectedLoopsEvent set;
  set.setid = 10;
  SelectPulseEvent pulse;
  pulse.pulse = -2;
  SetInVolumeEvent input;
  testing::internal::CaptureStdout();
  Trigger(-1);
  Trigger(16);
  // The index was left as it is by default, which is invalid too, so GetMap complains a third
  // time.
  Send(EraseLoopEvent());
  Send(set);
  Send(pulse);
  Send(input);
  Send(SwitchMetronomeEvent());
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "GetMap: Invalid loop index!\n"
            "GetMap: Invalid loop index!\n"
            "GetMap: Invalid loop index!\n"
            "CORE: Invalid set id #10 when triggering selected loops\n"
            "CORE: Invalid pulse #-2, ignoring.\n"
            "CORE: InputSettings- input number 0 not in range.\n"
            "CORE: No pulse at #0, ignoring.\n");
  // Gives a command that got through the chance to take effect before the counters are read.
  Run();
  EXPECT_EQ(mgr.numloops + mgr.numrecordingloops, 0);
}

}  // namespace
