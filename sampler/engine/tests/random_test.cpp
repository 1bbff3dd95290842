// Random notes, edits, samples and rates while the sound goes on. To run it for longer:
// --gtest_filter=Random* --gtest_repeat=1000

#include <atomic>
#include <cmath>
#include <random>
#include <thread>

#include "engine_fixture.h"
#include "plain_patch.h"

namespace {

// Each thread needs its own, as the generator is not made for sharing. Without a seed every run
// differs; a fixed one repeats the same choices.
class Dice {
 public:
  explicit Dice(unsigned seed = std::random_device()()) : generator_(seed) {}

  int Number(int from, int to) { return std::uniform_int_distribution(from, to)(generator_); }
  float Value(float from, float to) { return std::uniform_real_distribution(from, to)(generator_); }

 private:
  std::mt19937 generator_;
};

struct FlagSetting {
  int (*set)(int id, int type, int value);
  int max;
};
constexpr FlagSetting kFlags[] = {{patch_set_env_on, 1},       {patch_set_lfo_on, 1},
                                  {patch_set_lfo_shape, 4},    {patch_set_lfo_sync, 1},
                                  {patch_set_lfo_positive, 1}, {patch_set_lfo_global, 1}};

struct ValueSetting {
  int (*set)(int id, int type, float value);
  float min, max;
};
// The release may last up to 1 second, which the pause at the end of PlaySeconds has to outlast.
constexpr ValueSetting kValues[] = {
    {patch_set_env_amt, -1, 1},    {patch_set_env_delay, 0, 0.1f}, {patch_set_env_attack, 0, 0.1f},
    {patch_set_env_hold, 0, 0.1f}, {patch_set_env_decay, 0, 0.1f}, {patch_set_env_sustain, 0, 1},
    {patch_set_env_release, 0, 1}, {patch_set_lfo_amt, -1, 1},     {patch_set_lfo_freq, 0, 50000},
    {patch_set_lfo_beats, 0, 1},   {patch_set_lfo_delay, 0, 0.1f}, {patch_set_lfo_attack, 0, 0.1f},
    {patch_set_vel_amount, 0, 1}};

struct PatchSetting {
  int (*set)(int id, int value);
  int min, max;
};
// The points may lie beyond the shorter files, and some of the play modes are invalid: setters
// have to cope with both.
constexpr PatchSetting kSettings[] = {
    {patch_set_channel, 0, 3},         {patch_set_note, 40, 80},
    {patch_set_lower_note, 0, 60},     {patch_set_upper_note, 60, 127},
    {patch_set_range, 0, 1},           {patch_set_cut, 0, 2},
    {patch_set_cut_by, 0, 2},          {patch_set_sample_start, 0, 20000},
    {patch_set_sample_stop, 0, 20000}, {patch_set_loop_start, 0, 20000},
    {patch_set_loop_stop, 0, 20000},   {patch_set_portamento, 0, 1},
    {patch_set_pitch_steps, -48, 48},  {patch_set_monophonic, 0, 1},
    {patch_set_legato, 0, 1},          {patch_set_play_mode, 0, 63}};

// The target is a channel for notes from MIDI and a patch id for those played directly.
struct Note {
  int target, note;
};

class RandomTest : public EngineTest {
 protected:
  void PlaySeconds(int seconds);
  static void Edit(Dice& dice, int id);

  // The order matters: tests that need a sound choose among the first entries, and only the last
  // one is missing.
  const std::vector<std::string> files_ = {
      Sound(20000, [](int i) { return std::sin(i * 0.05); }),
      Sound(
          3000, [](int i) { return i % 100 / 100.0; }, 48000),
      WriteSound(folder_.path("mono.flac"), std::vector<float>(5000, 0.5f), 1, 22050),
      WriteSound(folder_.path("frame.wav"), {1, -1}),
      folder_.path("missing.wav"),
  };

 private:
  void ChangeTable(Dice& dice);
  void SendMidi(Dice& dice, std::vector<Note>& held);
  // Sleeps until the audio thread has rendered so many more frames, so that thread must be
  // running. The loop is needed because each period wakes it, even if the end is not reached.
  void WaitForFrames(int64_t count) const {
    const int64_t end = frames_ + count;
    for (int64_t now = frames_; now < end; now = frames_) frames_.wait(now);
  }

  // The common clock of the threads: only the audio thread adds to it, the others wait on it.
  std::atomic<int64_t> frames_ = 0;  // rendered so far
};

void RandomTest::ChangeTable(Dice& dice) {
  const int id = dice.Number(0, 9);
  switch (dice.Number(0, 9)) {
    case 0:
      patch_destroy(id);
      break;
    case 1:
      // New patches take the lowest free slot, so with this limit the ids stay between 0 and 19,
      // the range from which PlaySeconds chooses.
      if (patch_dump().size() < 20) patch_duplicate(id);
      break;
    case 2:
      patch_sample_unload(id);
      break;
    case 3:
      mixer_preview_sample(files_[dice.Number(0, 4)]);
      break;
    case 4:
      mixer_flush();
      break;
    case 5:
      tempo_from_midi(dice.Value(30, 300));
      break;
    case 6:
      patch_sample_load_later(id, files_[dice.Number(0, 4)], {10, 20000, 100, 200});
      break;
    default:
      if (patch_dump().size() < 20) patch_create("random");
      patch_sample_load(id, files_[dice.Number(0, 4)]);
  }
}

// Changes one random setting of each kind. The patch may not exist, in which case the setters only
// return an error.
void RandomTest::Edit(Dice& dice, int id) {
  const int type = dice.Number(0, PATCH_PARAM_COUNT - 1);
  const FlagSetting& flag = kFlags[dice.Number(0, std::size(kFlags) - 1)];
  const ValueSetting& value = kValues[dice.Number(0, std::size(kValues) - 1)];
  const PatchSetting& setting = kSettings[dice.Number(0, std::size(kSettings) - 1)];
  flag.set(id, type, dice.Number(0, flag.max));
  value.set(id, type, dice.Value(value.min, value.max));
  setting.set(id, dice.Number(setting.min, setting.max));
  patch_set_cutoff(id, dice.Value(0, 1));
  patch_set_resonance(id, dice.Number(0, 1));
  mixer_preview_release();
  patch_take_samples();
}

void RandomTest::SendMidi(Dice& dice, std::vector<Note>& held) {
  const int channel = dice.Number(0, 3);
  // The value may lie a little outside of 0 to 1, as a control must not push a setting out of its
  // range.
  mixer_control(channel, dice.Number(0, 6), dice.Value(-0.1f, 1.1f));
  // Fills up to 100 held notes, then releases and presses in turn, so that voices are always in
  // short supply.
  if (held.size() < 100) {
    held.push_back({channel, dice.Number(30, 100)});
    mixer_note_on(channel, held.back().note, dice.Value(0, 1));
  } else {
    const int last = dice.Number(0, 99);
    std::swap(held[last], held.back());
    mixer_note_off(held.back().target, held.back().note);
    held.pop_back();
  }
}

// Lets three threads work on the engine at once: one renders, one sends MIDI, and this one edits
// and plays patches directly. Each direct note is released in the same round, and the MIDI thread
// releases what it holds before it ends, so that no key is left down.
void RandomTest::PlaySeconds(int seconds) {
  std::atomic<bool> running = true, editing = true;
  std::thread audio([&] {
    Dice dice;
    std::vector<float> buffer(2 * 2000);
    while (running) {
      const int frames = dice.Number(1, 2000);
      mixer_mixdown(buffer.data(), frames);
      for (int i = 0; i < 2 * frames; ++i) ASSERT_TRUE(std::isfinite(buffer[i]));
      frames_ += frames;
      frames_.notify_all();
    }
  });
  std::thread midi([&] {
    Dice dice;
    std::vector<Note> held;
    while (editing) {
      SendMidi(dice, held);
      WaitForFrames(dice.Number(0, 500));
    }
    for (const auto& [channel, note] : held) mixer_note_off(channel, note);
  });

  Dice dice;
  for (const int64_t end = frames_ + seconds * kRate; frames_ < end;) {
    const Note note{dice.Number(0, 19), dice.Number(30, 100)};
    mixer_direct_note_on(note.target, note.note, 1);
    for (int i = dice.Number(0, 20); i > 0; --i) Edit(dice, dice.Number(0, 19));
    if (dice.Number(0, 9) == 0) ChangeTable(dice);
    WaitForFrames(dice.Number(0, 500));
    mixer_direct_note_off(note.target, note.note);
  }
  // The order counts: the MIDI thread waits for frames, so the audio must go on until it has
  // ended. The 3 * kRate frames after that, about 2.8 seconds even at 48000 Hz, let all releases
  // finish.
  editing = false;
  midi.join();
  WaitForFrames(3 * kRate);
  running = false;
  audio.join();
}

TEST_F(RandomTest, NothingBreaksAndNoNoteHangs) {
  for (int i = 0; i < 10; ++i) patch_set_channel(PatchOf(files_[i % 4]), i % 4);
  for (const int rate : {22050, 48000, 44100}) {
    SetRate(rate);
    mixer_flush();
    PlaySeconds(3);
    for (const int id : patch_dump()) {
      // A single shot ignores the end of its key and may rightly still be playing.
      if (patch_get_play_mode(id) & PATCH_PLAY_SINGLESHOT) continue;
      for (const Voice& voice : patches[id].voices) EXPECT_FALSE(voice.active);
    }
  }
}

TEST_F(RandomTest, EachPatchFollowsItsFormulas) {
  tempo_from_midi(120);
  // The fixed seed makes a failure come back in the same round and part.
  Dice dice(1);
  for (int round = 0; round < 100; ++round) {
    patch_destroy_all();
    const int id = PatchOf(files_[dice.Number(0, 2)]);
    for (int i = 0; i < 60; ++i) Edit(dice, id);
    for (int type = 0; type <= PATCH_PORTAMENTO_TIME; ++type) {
      patch_control(patch_get_channel(id), type, dice.Value(0, 1));
    }
    // An edit may have switched the range off, and the notes played below have to start the patch
    // whatever its own note is.
    patch_set_range(id, 1);
    Render(1);  // starts the global LFOs
    for (int i = 0; i < 10; ++i) {
      const int note = dice.Number(50, 70);
      // Two times out of three a note starts; otherwise all notes of the patch are released.
      dice.Number(0, 2) ? patch_trigger_patch(id, note, dice.Value(0, 1), i)
                        : patch_release_patch(id, -1);
      const int frames = dice.Number(1, 2000);
      // This must come before RenderBoth, which moves the voices on from the state that both have
      // to start from.
      const std::vector<float> expected = PlainPatch(patches[id]).Render(frames);
      const std::vector<float> rendered = RenderBoth(frames);
      // Compares the energy of the error with that of the sound. The small start value avoids a
      // division by zero in silence. An error of 3 % in every frame gives 0.03 * 0.03 = 0.0009,
      // just below the limit.
      double power = 1e-6, error = 0;  // The gain's lowest steps are as good as silence.
      for (int k = 0; k < 2 * frames; ++k) {
        power += std::pow(expected[k], 2);
        error += std::pow(rendered[k] - expected[k], 2);
      }
      // Where rounding takes the next step of the gain curve, a frame is up to 3 % off.
      ASSERT_LT(error / power, 1e-3) << "round " << round << ", part " << i;
    }
  }
}

}  // namespace
