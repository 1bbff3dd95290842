// What voices are made of: the clock, lookup tables, envelopes and LFOs. Inside the engine only.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "basics/relaxed.h"

// ---- Clock

/// The engine's one rate, in frames per second: 44100 until a driver reports its own.
int ticks_get_samplerate();
void ticks_set_samplerate(int rate);

/// Frames at the engine's rate, by a clock that nobody sets back. It wraps: compare two by
/// `ticks_between` alone. Any thread.
uint32_t ticks_get_ticks();
/// INT_MAX for longer times.
int ticks_secs_to_ticks(float seconds);

/// Negative when `later` is the earlier one.
constexpr int32_t ticks_between(uint32_t earlier, uint32_t later) {
  return static_cast<int32_t>(later - earlier);
}

// ---- Lookup tables

extern const std::array<float, 256> gain_curve;

/// The gain of a volume from 0 to 1: half the volume is a tenth of the gain.
inline float volume_curve(float volume) { return gain_curve[static_cast<int>(volume * 255)]; }

/// Weights of the frames before, at, after and two after a position, by the upper 8 bits of its
/// fraction. The four lie side by side, to be loaded as one vector.
extern const std::array<std::array<float, 4>, 256> cubic_weights;

// ---- Envelopes and LFOs

/// How one parameter of a patch is shaped. Its owner may change it at any time.
struct PatchParam {
  Relaxed<float> value = 0;
  Relaxed<float> delay = 0, attack = 0, decay = 0, hold = 0;  // seconds
  Relaxed<float> sustain = 1;
  Relaxed<float> release = 0.05f;  // seconds
  Relaxed<float> env_amt = 0;
  Relaxed<int> env_on = 0;
  Relaxed<int> lfo_shape = 0;  // sine, triangle, saw, square
  Relaxed<float> lfo_freq = 1;
  Relaxed<float> lfo_beats = 1;  // length in beats, used with lfo_sync
  Relaxed<int> lfo_sync = 0;
  Relaxed<int> lfo_positive = 0;
  Relaxed<float> lfo_delay = 0, lfo_attack = 0;  // seconds
  Relaxed<float> lfo_amt = 0;
  Relaxed<int> lfo_on = 0;
  Relaxed<int> lfo_global = 0;  // one for the patch, not one for each voice
  Relaxed<float> vel_amt = 0;
};

enum EnvState { ENV_OFF, ENV_DELAY, ENV_ATTACK, ENV_HOLD, ENV_DECAY, ENV_SUSTAIN, ENV_RELEASE };

/// Belongs to the audio thread.
struct Env {
  EnvState state = ENV_OFF;
  int counter = 0;  // frames in this state
  float value = 0;
  float release_level = 0;
  int delay = 0, attack = 0, hold = 0, decay = 0;  // frames
  float sustain = 1;
  int release = 0;  // frames
};

void env_set(Env& env, const PatchParam& param);
void env_trigger(Env& env);
void env_release(Env& env);
/// The envelope's next values, one for each frame.
void env_tick(Env& env, std::span<float> values);

/// Belongs to the audio thread.
struct Lfo {
  bool positive = false;
  uint32_t phase = 0, inc = 0;
  const float* table = nullptr;                        // 256 values, and their neighbours
  int delay_left = 0, attack_len = 0, attack_pos = 0;  // frames
};

/// Beats per minute, for LFOs that are started after this. Any thread.
void lfo_set_tempo(float bpm);
void lfo_init(Lfo& lfo, const PatchParam& param);
/// The LFO's next values, one for each frame.
void lfo_tick(Lfo& lfo, std::span<float> values);
