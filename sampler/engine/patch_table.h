// The patches as the engine itself sees them, and how they sound. Inside the engine only.
#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <string>

#include "basics/relaxed.h"
#include "sampler/engine/audio_lock.h"
#include "sampler/engine/dsp.h"
#include "sampler/engine/patch.h"
#include "sampler/engine/sample.h"

/// A silent one is `Voice{}`.
struct Voice {
  bool active = false;
  bool key_up = false;         // its note-off has come, which a single shot ignores
  bool cut = false;            // another note ends it
  int release_countdown = -1;  // frames until the release, -1 while none is due
  bool released = false;
  uint32_t start_tick = 0;
  int age = 0;      // frames that have sounded, counted up to FADE_FRAMES
  int channel = 0;  // where its note came from, -1 for the screen
  int note = 0;
  float velocity = 0;
  float fade = 1;                          // stands in for a volume envelope that is off
  std::array<float, PATCH_PITCH> value{};  // the patch's own ones, as they are heard

  // The sound lies between `pos` and the next frame in the direction `dir`. Both directions add to
  // the fraction alike, since the neighbours are mirrored with it.
  int dir = 1;
  int pos = 0;
  uint32_t frac = 0;
  double ratio = 1;  // frames of the sample for each one played, before any modulation
  double porta_step = 0;
  int porta_frames = 0;

  std::array<Env, PATCH_PARAM_COUNT> env;
  std::array<Lfo, PATCH_PARAM_COUNT> lfo;
  std::array<float, 2> low{}, band{};  // the filter's state, left and right
};

/// Frames in which a sound fades out that something takes away.
constexpr int FADE_FRAMES = 256;

/// The sounds that were taken away, added up: a ring of stereo frames.
struct Fading {
  std::array<float, 2 * FADE_FRAMES> frames{};
  int pos = 0, left = 0;
};

using Voices = std::array<Voice, PATCH_VOICE_COUNT>;

/// What a user sets and a duplicate shares with its original. The GTK thread and, for MIDI
/// controllers, the audio thread write it at any time without a lock.
struct PatchSettings {
  Relaxed<int> channel = 0;
  Relaxed<int> note = 60, lower_note = 60, upper_note = 60;
  Relaxed<int> range = 0;
  Relaxed<int> cut = 0, cut_by = 0;
  Relaxed<int> sample_start = 0, sample_stop = 0, loop_start = 0, loop_stop = 0;
  Relaxed<int> portamento = 0;
  Relaxed<float> portamento_time = 0.05f;
  Relaxed<int> pitch_steps = 2;
  Relaxed<float> bend = 0;  // factor, 0 before the first pitch bend
  Relaxed<int> monophonic = 0, legato = 0;
  Relaxed<int> play_mode = PATCH_PLAY_FORWARD | PATCH_PLAY_SINGLESHOT;
  std::array<PatchParam, PATCH_PARAM_COUNT> param;
};

struct Patch {
  // The GTK thread's own.
  std::string name;
  std::shared_ptr<ComingSample> coming;  // its sample, while that is being loaded
  int sample_error = 0;                  // why that couldn't be loaded
  int points_rate = 0;  // the one that the points belong to; with a sample, the engine's

  PatchSettings settings;
  Relaxed<int> last_note = 60;  // where a glide begins
  /// Set after a change that starts a global LFO anew, which is done before its next use.
  std::array<std::atomic<bool>, PATCH_PARAM_COUNT> restart_lfo{};

  /// Guards what follows. Only the GTK thread changes `active` and `sample`, so it reads them
  /// without the lock. Whenever it takes the lock it fades out all voices: a note-off that the
  /// audio thread skips meanwhile can't leave a note hanging.
  AudioLock lock;
  bool active = false;
  Sample sample;
  Voices voices;
  std::array<Lfo, PATCH_PARAM_COUNT> global_lfo;
  Fading fading;
};

extern std::array<Patch, PATCH_COUNT> patches;

/// Set by the audio thread.
extern std::atomic<std::chrono::steady_clock::time_point> last_period_end;

/// Null for a free slot or a bad id. GTK thread.
Patch* patch_find(int id);

// All below runs in the audio thread, which skips a patch whose lock is taken.

void patch_trigger(int channel, int note, float velocity, uint32_t tick);
/// With `lost` only what was played on that channel.
void patch_release(int channel, int note, bool lost = false);
void patch_trigger_patch(int id, int note, float velocity, uint32_t tick);
void patch_release_patch(int id, int note);
void patch_control(int channel, int type, float value);
/// Ends every voice at once.
void patch_stop_all();

/// The renderer takes a patch at a time, in blocks of so many frames: few enough that its arrays
/// stay in the processor's nearest cache. No buffer depends on the period.
constexpr int RENDER_BLOCK = 128;

/// Adds all voices to interleaved stereo frames.
void patch_render(float* buffer, int frames);

// With the patch's lock held, any thread.

/// Fades out what these voices would play next, beside all that the patch plays from now on. A
/// negative gain takes it away from the beginning of what those same voices play.
void patch_fade_out(Patch& patch, Voices voices, float gain = 1);
