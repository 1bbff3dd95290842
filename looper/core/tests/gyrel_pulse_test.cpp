/*
 * Checks when a Pulse broadcasts downbeats and MIDI clocks, how taps and another program's
 * transport set its length, and when its metronome sounds. PulseTest writes each event as a letter
 * into heard_, and Run adds a dot after each period, so one string shows order and timing: "...D."
 * is a downbeat in the fourth period. TransportTest instead keeps the frame of each downbeat and a
 * count of clocks, and compares them with times computed from the tempo.
 */
#include "looper/core/gyrel_pulse.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <string>
#include <vector>

#include "looper/core/tests/looper_rig.h"
#include "looper/events/tests/audio_period_watch.h"

namespace {

constexpr nframes_t kFrames = 256;

class PulseTest : public testing::Test, EventListener {
 protected:
  PulseTest() {
    for (const EventType type : {T_EV_PulseSync, T_EV_Input_MIDIClock, T_EV_Input_MIDIStartStop}) {
      rig_.app.emg->ListenEvent(this, nullptr, type);
    }
    AudioPeriodFaults();
  }

  void ReceiveEvent(Event& ev, EventProducer*) override {
    EXPECT_TRUE(AudioPeriod::Here());
    switch (ev.GetType()) {
      case T_EV_PulseSync:
        heard_ += 'D';
        break;
      case T_EV_Input_MIDIClock:
        heard_ += 'c';
        break;
      default:
        heard_ += static_cast<MIDIStartStopInputEvent&>(ev).start ? '(' : ')';
    }
  }

  Pulse* Add(nframes_t len) {
    return rig_.app.rp->AddChild(std::make_unique<Pulse>(rig_.app, len), ProcessorKind::kPulse);
  }

  /// What is broadcast in the next periods, with a dot for each.
  std::string Run(int periods) {
    heard_.clear();
    // Events append to heard_ while a period runs, and the reserve keeps that from reallocating.
    // 125 periods with cycles of 1000 frames bring 768 clocks, 32 downbeats and 125 dots: 925
    // characters.
    heard_.reserve(1000);
    for (int i = 0; i < periods; ++i) {
      rig_.Run();
      heard_ += '.';
    }
    EXPECT_EQ(AudioPeriodFaults(), 0);
    return heard_;
  }

  LooperRig rig_{kFrames, {false, true}};
  std::string heard_;
};

TEST_F(PulseTest, CyclesBeginInsidePeriods) {
  Pulse* const pulse = Add(1000);
  EXPECT_EQ(Run(9), "...D....D..");
  EXPECT_EQ(pulse->GetPos(), 9 * kFrames - 2000);
  EXPECT_EQ(pulse->GetDownbeat(), 2000);
  // Lengths go to the nearest whole number of cycles, halves upward, and to at least one: 0 still
  // gives 1000.
  const nframes_t lengths[][2] = {{0, 1000}, {400, 1000}, {1499, 1000}, {1500, 2000}, {2490, 2000}};
  for (const auto& [length, quantized] : lengths) {
    EXPECT_EQ(pulse->QuantizeLength(length), quantized) << length;
  }
}

TEST_F(PulseTest, SecondTapSetsTheLengthAndLaterOnesAdjustIt) {
  Pulse* const pulse = Add(0);
  pulse->Tap(true);
  EXPECT_EQ(Run(10), "..........");
  EXPECT_EQ(pulse->GetLength(), 0);
  pulse->Tap(true);
  EXPECT_EQ(Run(11), "D..........D.");
  EXPECT_EQ(pulse->GetLength(), 10 * kFrames);

  // In the first half the last downbeat was meant, in the second half the next one.
  Run(2);
  // Three periods into a cycle of ten: the cycle restarts here without another downbeat, so the
  // next one comes ten periods later.
  pulse->Tap(false);
  EXPECT_EQ(Run(11), "..........D.");
  Run(6);
  pulse->Tap(false);
  EXPECT_EQ(Run(1), "D.");
  EXPECT_EQ(pulse->GetLength(), 10 * kFrames);
  // Taps with false moved the downbeat but didn't restart the measurement: 11 + 2 + 11 + 6 + 1 =
  // 31 periods have passed since the last tap with true. The new length shows once a period has
  // run.
  pulse->Tap(true);
  EXPECT_EQ(pulse->GetLength(), 10 * kFrames);
  Run(1);
  EXPECT_EQ(pulse->GetLength(), 31 * kFrames);

  // After a long pause the old length stays.
  Run(5 * 31);
  pulse->Tap(true);
  Run(1);
  EXPECT_EQ(pulse->GetLength(), 31 * kFrames);

  // One that is too short for a beat can be tapped again, but not by bars.
  Run(14);
  pulse->Tap(true);
  Run(200);
  pulse->Tap(true);
  Run(100);
  EXPECT_EQ(pulse->GetLength(), 15 * kFrames);
  // The tap 200 periods after its predecessor left the length at 15, but this one is still
  // measured from it, which gives 100.
  pulse->Tap(true);
  Run(1);
  EXPECT_EQ(pulse->GetLength(), 100 * kFrames);

  // Without loops there is none that bars could harm, and slow beats are as long.
  Pulse* const unused = Add(15 * kFrames);
  unused->Tap(true, false);
  Run(200);
  unused->Tap(true, false);
  Run(1);
  EXPECT_EQ(unused->GetLength(), 200 * kFrames);
}

TEST_F(PulseTest, ClicksOnDownbeats) {
  Pulse* const pulse = Add(8 * kFrames);
  const auto peak = [&](int periods) {
    // An index, since Run makes the vector grow, which can invalidate iterators.
    const size_t begin = rig_.left.size();
    Run(periods);
    EXPECT_EQ(rig_.left, rig_.right);
    return *std::max_element(rig_.left.begin() + begin, rig_.left.end());
  };
  EXPECT_EQ(peak(13), 0);
  pulse->SwitchMetronome(true);
  EXPECT_EQ(peak(3), 0);
  EXPECT_NEAR(peak(1), 0.05f, 0.01f);
  // The click rings on after its first period and is silent four periods after the downbeat.
  EXPECT_GT(peak(3), 0);
  EXPECT_EQ(peak(4), 0);
  EXPECT_NEAR(peak(1), 0.05f, 0.01f);
  Pulse* const next = Add(8 * kFrames);
  next->TakeOver(*pulse);
  rig_.app.rp->DelChild(pulse);
  Run(8);
  EXPECT_NEAR(peak(1), 0.05f, 0.01f);
  next->SwitchMetronome(false);
  Run(1);
  EXPECT_EQ(peak(8), 0);
}

TEST_F(PulseTest, SendsMidiClock) {
  Pulse* const pulse = Add(24 * 2 * kFrames);
  rig_.app.sync_type = 1;
  pulse->SetMIDIClock(true);
  EXPECT_EQ(Run(49).substr(48), "D.");  // it isn't wanted
  rig_.app.midisyncxmit = 1;
  pulse->SetMIDIClock(true);
  Run(47);
  const std::string cycle = Run(48);
  // Asked for one period into a cycle, the start message comes with the next downbeat, ahead of
  // the clock and the downbeat itself. From there a clock is due every second period.
  EXPECT_EQ(cycle.substr(0, 11), "(cD..c..c..");
  EXPECT_EQ(std::ranges::count(cycle, 'c'), 24);
  EXPECT_EQ(Run(3), "cD..c.");
  pulse->SetMIDIClock(false);
  EXPECT_EQ(Run(3), ")...");

  // However many are due in a period.
  Pulse* const quick = Add(1000);
  quick->SetMIDIClock(true);
  Run(125);
  // A clock is due every 41.7 frames, about six in a period. 32000 frames are 32 whole cycles, so
  // the count is exactly 768.
  EXPECT_EQ(std::ranges::count(Run(125), 'c'), 125 * kFrames * 24 / 1000);

  // A drum machine plays on when another pulse takes over.
  Pulse* const next = Add(2000);
  next->TakeOver(*quick);
  rig_.app.rp->DelChild(quick);
  const std::string heard = Run(125);
  EXPECT_EQ(std::ranges::count(heard, 'c'), 125 * kFrames * 24 / 2000);
  EXPECT_EQ(heard.find_first_of("()"), std::string::npos);

  // Where a clock was just sent, it doesn't come again.
  Run(8);
  const nframes_t pos = next->GetPos();
  Pulse* const last = Add(2000);
  last->SetPos(pos);
  last->TakeOver(*next);
  rig_.app.rp->DelChild(next);
  // 16 whole cycles hold 384 clocks from whatever position they start; one sent twice would make
  // 385.
  EXPECT_EQ(std::ranges::count(Run(125), 'c'), 125 * kFrames * 24 / 2000);
}

/// Another program's transport, and the downbeats of a pulse that follows it.
class TransportTest : public testing::TestWithParam<nframes_t>, EventListener {
 protected:
  TransportTest() {
    for (const EventType type : {T_EV_PulseSync, T_EV_Input_MIDIClock})
      rig_.app.emg->ListenEvent(this, nullptr, type);
  }

  void ReceiveEvent(Event& ev, EventProducer*) override {
    if (ev.GetType() == T_EV_PulseSync) {
      // Read during the event, samplecnt has to give the downbeat's own frame: the first frame of
      // a long period could be thousands off.
      downbeats_.push_back(rig_.app.rp->samplecnt);
    } else {
      ++clocks_;
    }
  }

  LooperRig rig_{GetParam()};
  std::vector<uint64_t> downbeats_;
  int clocks_ = 0;
};

INSTANTIATE_TEST_SUITE_P(Periods, TransportTest, testing::Values(16, 100, 1024, 8192));

TEST_P(TransportTest, SetsLengthAndDownbeats) {
  Pulse* const pulse =
      rig_.app.rp->AddChild(std::make_unique<Pulse>(rig_.app, 1000), ProcessorKind::kPulse);
  const double beat = 60 * rig_.app.srate / 117.3;
  const struct {
    int type, speed;
    double cycle;
  } kCases[] = {{0, 1, 4 * beat}, {1, 1, beat}, {1, 3, 3 * beat}, {0, 2, 8 * beat}};
  for (const auto& [type, speed, cycle] : kCases) {
    SCOPED_TRACE(cycle);
    rig_.app.sync_type = static_cast<char>(type);
    rig_.app.sync_speed = speed;
    for (const double from : {0.0, 1'234'567.0}) {
      downbeats_.clear();
      // The place of the transport's frame 0 in the root's count. It can be negative, hence the
      // double.
      const double start = static_cast<double>(rig_.app.rp->samplecnt) - from;
      rig_.StartTransport(117.3, static_cast<uint64_t>(from));
      rig_.Run(static_cast<int>(10 * cycle / GetParam()) + 1);
      EXPECT_EQ(pulse->GetLength(), static_cast<nframes_t>(cycle));
      ASSERT_GE(downbeats_.size(), 10);
      const double first = start + std::ceil(from / cycle) * cycle;
      for (size_t i = 0; i < downbeats_.size(); ++i) {
        const double error = downbeats_[i] - first - i * cycle;
        // The rig cuts the position down to whole ticks, 1920 a beat, so an error of one tick is
        // allowed, and two frames more.
        ASSERT_NEAR(error, 0, beat / 1920 + 2) << i;
        ASSERT_NEAR(i > 1 ? downbeats_[i] - downbeats_[i - 1] : cycle, cycle, 3) << i;
      }
      rig_.app.transport.rolling = false;
      rig_.Run();
    }
  }
}

/// A drum machine counts clocks: one too many puts it ahead for good.
TEST_P(TransportTest, ClocksKeepPace) {
  Pulse* const pulse =
      rig_.app.rp->AddChild(std::make_unique<Pulse>(rig_.app, 1000), ProcessorKind::kPulse);
  rig_.app.sync_type = 1;
  rig_.app.midisyncxmit = 1;
  pulse->SetMIDIClock(true);
  constexpr double kTempo = 399.9;  // its cycles are far from whole frames
  // At 44100 frames a second, a beat would be 6616.65 frames. Losing the fraction in each cycle
  // would add up to about 810 frames over 1000 periods of 8192: nearly three clocks, more than the
  // tolerance of 2.
  const double clock = 60 * rig_.app.srate / kTempo / 24;
  const struct {
    uint64_t from;
    int speed, periods;
  } kCases[] = {{0, 1, 1000}, {1'234'567, 1, 100}, {1'234'567, 3, 100}, {10'000, 3, 100}};
  for (const auto& [from, speed, periods] : kCases) {  // a jump brings neither burst nor pause
    SCOPED_TRACE(from + speed);
    rig_.app.sync_speed = speed;
    rig_.StartTransport(kTempo, from);
    clocks_ = 0;
    rig_.Run(periods);
    // Speed 3 makes the cycle three beats long, yet the clocks stay at 24 a beat.
    EXPECT_NEAR(clocks_, periods * GetParam() / clock, 2);
  }
}

}  // namespace
