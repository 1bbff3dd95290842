/*
 * Sends real sequencer events to the MIDI input and reads their effect off the engine's voices,
 * settings and LFO speed. What the input posts only waits in the mixer's queue, so most tests mix
 * short periods until the expected state shows. The fixture starts the input before a test
 * connects its keyboards and stops it afterwards. A replaced library function lets a test pretend
 * that events were lost.
 */
#include "sampler/driver/midi.h"

#include <dlfcn.h>

#include <atomic>
#include <cerrno>
#include <optional>

#include "sampler/engine/tests/engine_fixture.h"
#include "support/keyboard.h"
#include "tempo.h"

namespace {

// Set by a test and cleared by the next read, so one setting makes exactly one read fail.
std::atomic<bool> input_was_lost = false;

}  // namespace

/// Takes the place of the library's own, to say what that says when the sequencer's queue was full.
extern "C" int snd_seq_event_input(snd_seq_t* sequencer, snd_seq_event_t** event) {
  // RTLD_NEXT finds the library's function behind this one of the same name, where a plain call
  // would only recurse.
  static const auto input =
      reinterpret_cast<decltype(&snd_seq_event_input)>(dlsym(RTLD_NEXT, "snd_seq_event_input"));
  // The failing read leaves the library's uncalled, so the event that woke it stays there for the
  // next read.
  return input_was_lost.exchange(false) ? -ENOSPC : input(sequencer, event);
}

namespace {

/// The sampler gets MIDI, and the test plays the audio thread.
class MidiTest : public EngineTest {
 protected:
  MidiTest() {
    EXPECT_EQ(midi_start(), 0);
    // Starting twice has to succeed too, and the one stop in the destructor is for both.
    EXPECT_EQ(midi_start(), 0);
    SteadyPatch();
  }
  ~MidiTest() override { midi_stop(); }

  // Mixes 100 stereo frames before each look, since events are applied in the mixdown alone.
  // Mixing and looking share this thread, so the condition may read voices without a lock.
  template <class Condition>
  static bool Arrives(Condition condition) {
    return house::WaitFor([&] {
      std::vector<float> buffer(200);
      mixer_mixdown(buffer.data(), 100);
      return condition();
    });
  }
};

TEST_F(MidiTest, NotesCarryTheirVelocity) {
  house::Keyboard keyboard("Carvex Sampler");
  const Voice& voice = patches[0].voices[0];
  keyboard.Press(64, 64);
  EXPECT_TRUE(Arrives([&] { return voice.active; }));
  EXPECT_EQ(voice.note, 64);
  EXPECT_FLOAT_EQ(voice.velocity, 64 / 127.0f);
  // A key press with velocity 0 has to count as a release.
  keyboard.Press(64, 0);
  EXPECT_TRUE(Arrives([&] { return !voice.active; }));
}

TEST_F(MidiTest, NotesEndWhenInputWasLostOrTheirKeyboardGoes) {
  // Compares the notes of all active voices in the order of their slots, so a voice too many fails
  // as well as one missing.
  const auto sound = [](const std::vector<int>& expected) {
    return Arrives([&] {
      std::vector<int> notes;
      for (const Voice& voice : patches[0].voices) {
        if (voice.active) notes.push_back(voice.note);
      }
      return notes == expected;
    });
  };
  // Optional, so that it can be unplugged in the middle of the test.
  std::optional<house::Keyboard> keyboard("Carvex Sampler");
  house::Keyboard pad("Carvex Sampler");
  // Comes from no keyboard, so it has to outlast both the unplugging and the loss, though it
  // shares its note with a key pressed below.
  mixer_direct_note_on(0, 64, 1);
  EXPECT_TRUE(sound({64}));
  pad.Press(60);
  EXPECT_TRUE(sound({64, 60}));
  keyboard->Press(64);
  EXPECT_TRUE(sound({64, 60, 64}));
  keyboard.reset();
  EXPECT_TRUE(sound({64, 60}));
  // Set before the controller is sent, whose arrival then causes the read that fails.
  input_was_lost = true;
  pad.Control(1, 0);
  EXPECT_TRUE(sound({64}));
}

TEST_F(MidiTest, ThePitchComesBackWhenItsWheelGoes) {
  const auto is_bent = [] { return patches[0].settings.bend > 1; };
  std::optional<house::Keyboard> keyboard("Carvex Sampler");
  snd_seq_event_t event = {};
  // About half of the way up, as the wheel goes from -8192 to 8191.
  snd_seq_ev_set_pitchbend(&event, 0, 4096);
  keyboard->Send(event);
  EXPECT_TRUE(Arrives(is_bent));
  keyboard.reset();
  EXPECT_TRUE(Arrives([&] { return !is_bent(); }));
}

TEST_F(MidiTest, ANoteEndsThoughTheMixerHadNoRoom) {
  midi_stop();  // so that this thread may post
  const Voice& voice = patches[0].voices[0];
  mixer_note_on(0, 64, 1);
  EXPECT_TRUE(Arrives([&] { return voice.active; }));
  // More than the queue's 1024 places, and nothing mixes meanwhile. The controls left over share
  // one waiting entry, and the note's end has to wait beside it until the restarted input lets the
  // mixer catch up.
  for (int i = 0; i < 2000; ++i) mixer_control(0, PATCH_VOLUME, 1);
  mixer_note_off(0, 64);
  EXPECT_EQ(midi_start(), 0);
  EXPECT_TRUE(Arrives([&] { return !voice.active; }));
}

TEST_F(MidiTest, ControllersMoveTheirSettings) {
  // These two capture nothing, so they convert to the function pointers in the table.
  const auto bend = [](int id) { return float(patches[id].settings.bend); };
  const auto portamento = [](int id) { return float(patch_get_portamento(id)); };
  // The rows run in this order on one patch, so each starts from what the last one left. They try
  // the ends of each range, a value beyond it (1000 counts as 127) and both sides of the switch at
  // 64.
  const struct {
    int type;
    unsigned controller;
    int value;
    float (*get)(int id);
    float expected;
  } cases[] = {
      {SND_SEQ_EVENT_CONTROLLER, 5, 127, patch_get_portamento_time, 1},
      {SND_SEQ_EVENT_CONTROLLER, 7, 0, patch_get_volume, 0},
      {SND_SEQ_EVENT_CONTROLLER, 7, 1000, patch_get_volume, 1},
      {SND_SEQ_EVENT_CONTROLLER, 10, 0, patch_get_panning, -1},
      {SND_SEQ_EVENT_CONTROLLER, 10, 127, patch_get_panning, 1},
      {SND_SEQ_EVENT_CONTROLLER, 65, 64, portamento, 1},
      {SND_SEQ_EVENT_CONTROLLER, 65, 63, portamento, 0},
      {SND_SEQ_EVENT_CONTROL14, 71, 16383, patch_get_resonance, 1},
      {SND_SEQ_EVENT_NONREGPARAM, 74, 0, patch_get_cutoff, 0},
      {SND_SEQ_EVENT_REGPARAM, 74, 16383, patch_get_cutoff, 1},
      {SND_SEQ_EVENT_PITCHBEND, 0, -8192, bend, 0.5f},
      {SND_SEQ_EVENT_PITCHBEND, 0, 0, bend, 1},
  };
  house::Keyboard keyboard("Carvex Sampler");
  for (const auto& [type, controller, value, get, expected] : cases) {
    snd_seq_event_t event = {};
    event.type = static_cast<snd_seq_event_type_t>(type);
    event.data.control = {.channel = 0, .unused = {}, .param = controller, .value = value};
    keyboard.Send(event);
    EXPECT_TRUE(Arrives([&] { return get(0) == expected; })) << controller << " " << value;
  }
}

TEST_F(MidiTest, TheTempoIsThatOfTheQueue) {
  house::Keyboard keyboard("Carvex Sampler");
  const int queue = snd_seq_alloc_queue(keyboard);
  snd_seq_queue_tempo_t* tempo;
  snd_seq_queue_tempo_alloca(&tempo);
  // Microseconds per beat: 60,000,000 / 400,000 = 150 beats per minute.
  snd_seq_queue_tempo_set_tempo(tempo, 400'000);
  snd_seq_queue_tempo_set_ppq(tempo, 96);
  ASSERT_EQ(snd_seq_set_queue_tempo(keyboard, queue, tempo), 0);

  // The second number is not a queue allocated here, and 120 is expected for it.
  for (const auto& [number, bpm] : {std::pair(queue, 150), std::pair(queue + 1, 120)}) {
    // Leaves the tempo at 1, so the wait below can't succeed on a tempo that was there before.
    const uint32_t expected = ExpectTempo(bpm);
    snd_seq_event_t event = {};
    event.type = SND_SEQ_EVENT_TEMPO;
    event.data.queue.queue = number;
    keyboard.Send(event);
    EXPECT_TRUE(house::WaitFor([&] { return SyncedLfoSpeed() == expected; })) << bpm;
  }
}

}  // namespace
