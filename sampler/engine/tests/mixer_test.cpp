/*
 * Checks that the mixer plays events at the right frame and in order, keeps what matters when its
 * queue is full, and obeys flush and volume. An event carries the time of its call and sounds one
 * period later, so a check often mixes once to let it in and looks at the period after that.
 * Engine and mixer are shared by all tests, which is why each one begins by setting the volume and
 * flushing.
 */
#include "sampler/engine/mixer.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "engine_fixture.h"

namespace {

using testing::Each;
using testing::FloatNear;

constexpr int kFrames = 4410;

class MixerTest : public EngineTest {
 protected:
  MixerTest() {
    mixer_set_volume(1);
    mixer_flush();
    // Plays out a glide from the volume of an earlier test, as a change is spread over a period.
    Mix();
  }

  /// The left side of a period that begins so many frames after the present.
  static std::vector<float> Mix(int later = 0) {
    std::vector<float> buffer(2 * kFrames), values(kFrames);
    mixer_mixdown(buffer.data(), kFrames, ticks_get_ticks() + later);
    for (int i = 0; i < kFrames; ++i) values[i] = buffer[2 * i];
    return values;
  }
};

TEST_F(MixerTest, AnEventSoundsOnePeriodLaterToTheFrame) {
  SteadyPatch();
  const uint32_t before = ticks_get_ticks();
  mixer_note_on(0, 60, 1);
  const uint32_t after = ticks_get_ticks();
  std::vector<float> buffer(2 * kFrames);

  mixer_mixdown(buffer.data(), kFrames, before - 1);
  EXPECT_THAT(buffer, Each(0));
  mixer_mixdown(buffer.data(), kFrames, after + 1000);
  const auto start = std::find(buffer.begin(), buffer.end(), 1) - buffer.begin();
  // An event 1000 ticks old starts at frame 4410 - 1000 = 3410. The lower bound allows for the
  // ticks that passed during the call.
  EXPECT_GE(start / 2, kFrames - 1000 - ticks_between(before, after));
  EXPECT_LE(start / 2, kFrames - 1000);
}

void WaitForNextTick() {
  for (const uint32_t now = ticks_get_ticks(); ticks_get_ticks() == now;) {
  }
}

TEST_F(MixerTest, EventsOfBothThreadsAreMerged) {
  const int id = SteadyPatch();
  for (int i = 0; i < 3; ++i) {
    mixer_direct_note_on(id, 60 + i, 1);
    // Stamps a tick apart fix the order. If an end were taken before its start, that note would go
    // on and add to the sum.
    WaitForNextTick();
    mixer_note_off(0, 60 + i);
    WaitForNextTick();
  }
  mixer_note_on(0, 70, 1);
  mixer_control(0, PATCH_VOLUME, 0.7f);
  Mix(kFrames);
  EXPECT_THAT(Mix(), Each(FloatNear(0.302956f, 1e-6)));
}

TEST_F(MixerTest, AFlushSilencesAllThatWasBefore) {
  const int id = SteadyPatch();
  mixer_direct_note_on(id, 60, 1);
  Mix();
  EXPECT_THAT(Mix(), Each(1));
  mixer_note_on(0, 60, 1);
  mixer_preview_sample(Sound(3 * kFrames, [](int) { return 1; }));
  mixer_flush();
  EXPECT_THAT(Mix(), Each(0));
  EXPECT_FALSE(mixer_preview_release());
  mixer_note_on(0, 60, 1);
  Mix();
  EXPECT_THAT(Mix(), Each(1));
}

TEST_F(MixerTest, AFullQueueLosesOnlyNewNotes) {
  const int id = SteadyPatch();
  const auto flood = [] {
    for (int i = 0; i < 2000; ++i) mixer_control(0, PATCH_PANNING, -1);
  };
  const auto sounding = [id] {
    std::vector<int> notes;
    for (const Voice& voice : patches[id].voices) {
      if (voice.active) notes.push_back(voice.note);
    }
    return notes;
  };
  for (const int note : {60, 61, 62}) mixer_note_on(0, note, 1);
  mixer_direct_note_on(id, 63, 1);
  Mix();
  flood();
  mixer_control(0, PATCH_PANNING, 0);
  mixer_note_on(0, 64, 1);
  // Unlike the new note 64, these ends and the panning before them must get through the full
  // queue, or 60 would hang.
  mixer_note_off(0, 60);
  mixer_note_off(0, 61);
  Mix();
  mixer_note_on(0, 61, 1);  // once more, after its end
  for (int i = 0; i < 3; ++i) Mix();
  EXPECT_THAT(sounding(), testing::UnorderedElementsAre(61, 62, 63));
  EXPECT_EQ(patch_get_panning(id), 0);

  flood();
  mixer_note_off(0, -1);
  Mix();
  mixer_catch_up();
  for (int i = 0; i < 3; ++i) Mix();
  // The end for note -1 stops what the channel started, but not 63, which was started directly on
  // the patch.
  EXPECT_THAT(sounding(), testing::ElementsAre(63));

  // What waits is gone with the rest.
  flood();
  mixer_flush();
  Mix();
  patch_set_panning(id, 0.5f);
  // A control that had outlived the flush would move the panning back to -1 here.
  mixer_catch_up();
  Mix();
  EXPECT_EQ(patch_get_panning(id), 0.5f);
}

TEST_F(MixerTest, APreviewIsHeardOnce) {
  mixer_preview_sample(Sound(kFrames + 100, [](int) { return 1; }));
  // True means that the preview still plays; asking does not cut it short.
  EXPECT_TRUE(mixer_preview_release());
  EXPECT_THAT(Mix(), Each(1));
  const std::vector<float> end = Mix();
  EXPECT_EQ(std::count(end.begin(), end.end(), 1), 100);
  EXPECT_FALSE(mixer_preview_release());
  EXPECT_THAT(Mix(), Each(0));
  mixer_preview_sample(folder_.path("missing.wav"));
  EXPECT_FALSE(mixer_preview_release());
}

TEST_F(MixerTest, VolumeHoldsForAll) {
  SteadyPatch();
  mixer_note_on(0, 60, 1);
  EXPECT_EQ(mixer_set_volume(0.7f), 0);
  EXPECT_EQ(mixer_set_volume(1.5f), -1);
  EXPECT_EQ(mixer_get_volume(), 0.7f);
  Mix();
  EXPECT_THAT(Mix(), Each(FloatNear(0.302956f, 1e-6)));
  mixer_set_volume(0);
  // The volume glides down from its old value, so the first frame is still close to it.
  EXPECT_NEAR(Mix().front(), 0.302956f, 0.01) << "it clicks";
  EXPECT_THAT(Mix(), Each(0));
}

}  // namespace
