/*
 * Runs an AudioIO against a JACK server while a second client plays the other program that lists
 * ports, changes the period and moves the transport. The fixture opens and activates the looper's
 * client before each test body and closes it afterwards. JACK and the looper work in threads of
 * their own, so the tests wait with house::WaitFor for a state to come instead of expecting it
 * right after a call.
 */
#include "looper/core/gyrel_audioio.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "looper/core/tests/looper_rig.h"
#include "support/wait_for.h"

namespace {

constexpr nframes_t kPeriod = 1024;  // of the test's audio server, which has 48000 frames a second

/// The looper in the audio server, and another program that looks at it.
class AudioIOTest : public testing::Test {
 protected:
  AudioIOTest() : rig(kPeriod, {true, false, false}), other(jack_client_new("other")) {
    rig.app.abufs = &*rig.ab;
    rig.app.audio = &audio;
    EXPECT_EQ(audio.open(), 0);
    // Both values must be the server's. A server with another period or rate fails here, before a
    // test relies on 1024 frames or on 48000 a second.
    EXPECT_EQ(rig.app.fragmentsize, kPeriod);
    EXPECT_EQ(rig.app.srate, 48000);
    EXPECT_EQ(audio.activate(), 0);
  }
  ~AudioIOTest() override {
    audio.close();
    jack_client_close(other);
  }

  jack_position_t GetPosition() const {
    jack_position_t pos;
    jack_transport_query(other, &pos);
    return pos;
  }

  LooperRig rig;
  // Declared after `rig`, whose app it is built from, so that it is also destroyed before it.
  AudioIO audio{rig.app};
  jack_client_t* const other;
};

TEST_F(AudioIOTest, HasAPortForEachSideOfEachInput) {
  // The client's name is the only filter: the type is null and the flags are 0. The array ends
  // with a null pointer and belongs to the caller.
  const char** const ports = jack_get_ports(other, "Gyrelle", nullptr, 0);
  ASSERT_NE(ports, nullptr);
  std::vector<std::string> names;
  for (int i = 0; ports[i]; ++i) names.push_back(ports[i]);
  std::free(ports);
  EXPECT_THAT(names, testing::UnorderedElementsAre("Gyrelle:in_1L", "Gyrelle:in_1R", "Gyrelle:in_2",
                                                   "Gyrelle:out_1L", "Gyrelle:out_1R"));
}

TEST_F(AudioIOTest, SaysWhenItRunsAlready) {
  AudioIO second(rig.app);
  testing::internal::CaptureStderr();
  // The fixture's AudioIO is still open, which makes this one answer 1 instead of 0.
  EXPECT_EQ(second.open(), 1);
  EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr("already!"));
}

TEST_F(AudioIOTest, NoticesAPeriodThatChangedBeforeTheStart) {
  // The fixture's client has to go first, or open() would answer 1 as in the test before.
  audio.close();
  AudioIO late(rig.app);
  ASSERT_EQ(late.open(), 0);
  // The period shrinks from 1024 to 512 frames between open() and activate(). The latter still
  // answers 0; it is IsLost() that tells.
  jack_set_buffer_size(other, kPeriod / 2);
  EXPECT_EQ(late.activate(), 0);
  EXPECT_TRUE(late.IsLost());
  // The server outlives the test, and the next fixture expects the old period.
  jack_set_buffer_size(other, kPeriod);
}

TEST_F(AudioIOTest, PulseSetsTheTempoOfTheTransport) {
  RootProcessor& root = *rig.app.rp;
  jack_transport_start(other);
  ASSERT_TRUE(house::WaitFor([&] { return GetPosition().frame > 0; }));
  EXPECT_EQ(GetPosition().valid & JackPositionBBT, 0);

  Pulse* const pulse =
      root.AddChild(std::make_unique<Pulse>(rig.app, 96000), ProcessorKind::kPulse);
  root.SetCurrentPulse(pulse);
  ASSERT_TRUE(house::WaitFor([&] { return audio.sync_active && audio.timebase_master; }));
  jack_position_t pos = GetPosition();
  // 96000 frames are two seconds. As four beats that makes 120 a minute; with sync_type 1 below,
  // the whole pulse is one beat, which makes 30.
  EXPECT_EQ(pos.beats_per_minute, 120);
  // A bar is the pulse: 4 beats of 1920 ticks in 96000 frames. Frame 30000 gives 2400 ticks, which
  // is bar 1, beat 2, tick 480, since bars and beats count from 1.
  const auto ticks = pos.frame * 4 * 1920 / 96000;
  EXPECT_EQ(((pos.bar - 1) * 4 + pos.beat - 1) * 1920 + pos.tick, ticks);

  rig.app.sync_type = 1;
  EXPECT_TRUE(house::WaitFor([&] { return GetPosition().beats_per_minute == 30; }));

  // Nobody moves the pulse: neither by a jump, nor by another start.
  const auto phase = pulse->GetDownbeat() % 96000;
  for (int i = 0; i < 5; ++i) {
    const uint64_t begin = rig.app.rp->samplecnt;
    jack_transport_stop(other);
    jack_transport_locate(other, 1'234'567 * (i + 1));
    jack_transport_start(other);
    ASSERT_TRUE(house::WaitFor([&] { return rig.app.rp->samplecnt > begin + 20 * kPeriod; }));
    // The downbeat may be some rounds later by now, so its remainder by the pulse's length is
    // compared.
    EXPECT_EQ(pulse->GetDownbeat() % 96000, phase);
  }

  // A tap sets it to the beat, also while it stands.
  jack_transport_stop(other);
  ASSERT_TRUE(
      house::WaitFor([&] { return jack_transport_query(other, nullptr) == JackTransportStopped; }));
  audio.RelocateTransport(0);
  EXPECT_TRUE(house::WaitFor([&] { return GetPosition().frame == 0; }));

  // Whoever moves the transport moves it to where the pulse is.
  jack_transport_locate(other, 5'000'000);
  // 5,000,000 lies far outside the first 96000 frames, so a position within them shows that the
  // looper has moved the transport back.
  const auto is_at_pulse = [&] { return GetPosition().frame > 0 && GetPosition().frame <= 96000; };
  ASSERT_TRUE(house::WaitFor(is_at_pulse));

  // Another program that takes it over there keeps its place.
  const jack_nframes_t place = GetPosition().frame;
  const auto leave = [](jack_transport_state_t, jack_nframes_t, jack_position_t*, int, void*) {};
  // The 0 makes the takeover unconditional, though the looper is the timebase master at this
  // moment.
  jack_set_timebase_callback(other, 0, leave, nullptr);
  jack_activate(other);
  audio.RelocateTransport(0);
  EXPECT_TRUE(house::WaitFor([&] { return !audio.timebase_master; }));
  // `place` is above 0, as is_at_pulse demanded, so it can be told from the 0 that was asked for.
  EXPECT_TRUE(house::WaitFor([&] { return GetPosition().frame == place; }));
}

}  // namespace
