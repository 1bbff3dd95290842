#include "looper/core/gyrel_pulse.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <string>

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

TEST_F(PulseTest, CyclesTakeWholePeriods) {
  Pulse* const pulse = Add(1000);
  EXPECT_EQ(Run(9), "....D....D.");
  EXPECT_EQ(pulse->GetPos(), kFrames);
  EXPECT_EQ(pulse->GetDownbeat(), 8 * kFrames);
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
  pulse->Tap(false);
  EXPECT_EQ(Run(11), "..........D.");
  Run(6);
  pulse->Tap(false);
  EXPECT_EQ(Run(1), "D.");
  EXPECT_EQ(pulse->GetLength(), 10 * kFrames);
  pulse->Tap(true);
  EXPECT_EQ(pulse->GetLength(), 10 * kFrames);
  Run(1);
  EXPECT_EQ(pulse->GetLength(), 31 * kFrames);

  // After a long pause the old length stays.
  Run(5 * 31);
  pulse->Tap(true);
  Run(1);
  EXPECT_EQ(pulse->GetLength(), 31 * kFrames);
}

TEST_F(PulseTest, ClicksOnDownbeats) {
  Pulse* const pulse = Add(2000);
  const auto peak = [&](int periods) {
    const size_t begin = rig_.left.size();
    Run(periods);
    EXPECT_EQ(rig_.left, rig_.right);
    return *std::max_element(rig_.left.begin() + begin, rig_.left.end());
  };
  EXPECT_EQ(peak(13), 0);
  pulse->SwitchMetronome(true);
  EXPECT_EQ(peak(3), 0);
  EXPECT_NEAR(peak(1), 0.05f, 0.01f);
  EXPECT_GT(peak(3), 0);
  EXPECT_EQ(peak(4), 0);
  EXPECT_NEAR(peak(1), 0.05f, 0.01f);
  pulse->SwitchMetronome(false);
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
  EXPECT_EQ(cycle.substr(0, 11), "(cD..c..c..");
  EXPECT_EQ(std::ranges::count(cycle, 'c'), 24);
  EXPECT_EQ(Run(3), "cD..c.");
  pulse->SetMIDIClock(false);
  EXPECT_EQ(Run(3), ")...");
}

TEST_F(PulseTest, FollowsTheTransport) {
  Pulse* const pulse = Add(1000);
  Transport& transport = rig_.app.transport;
  transport = {.rolling = true,
               .has_tempo = true,
               .bar = 1,
               .beat = 1,
               .beats_per_bar = 4,
               .beats_per_minute = 120};
  EXPECT_EQ(Run(400), "D" + std::string(400, '.'));  // only the transport's bars count
  EXPECT_EQ(pulse->GetLength(), 88200);
  transport.bar = 2;
  EXPECT_EQ(Run(2), "D..");
  rig_.app.sync_type = 1;
  rig_.app.sync_speed = 2;
  Run(1);
  EXPECT_EQ(pulse->GetLength(), 44100);
  transport.beat = 2;
  EXPECT_EQ(Run(2), "D..");
  transport.beat = 3;
  EXPECT_EQ(Run(2), "..");
  transport.rolling = false;
  EXPECT_EQ(Run(172), std::string(169, '.') + "D...");
}

}  // namespace
