// What a user sets in a patch. None of it takes a lock.

#include <algorithm>
#include <bit>
#include <limits>

#include "basics/cut_text.h"
#include "sampler/engine/patch.h"
#include "sampler/engine/patch_table.h"

namespace {

// Checks and stores a patch's settings, and reads them back. A public setter names a field through
// a member pointer and hands it with its limits to `set`, `set_param` or `set_lfo`, which refuse a
// bad id, type or value before anything is written. The render code reads the same fields for each
// block, so a change is heard without a lock, and a block may fall between two stores that belong
// together. The sample's start and stop bound each other and the loop points. Calls belong to the
// GTK thread, as `patch_find` does.
constexpr float SHORTEST_RELEASE = 0.05f;  // seconds

template <typename T>
using Field = Relaxed<T> PatchSettings::*;
template <typename T>
using ParamField = Relaxed<T> PatchParam::*;

// `lowest()` and not `min()`, which for a float is the smallest positive number and would shut out
// zero and everything negative.
template <typename T>
constexpr T LOWEST = std::numeric_limits<T>::lowest();
template <typename T>
constexpr T HIGHEST = std::numeric_limits<T>::max();

/// Written so that what isn't a number is outside.
template <typename T>
bool is_within(T value, T min, T max) {
  // Every comparison with NaN is false. Infinity lies beyond `HIGHEST<float>`, so a float setter
  // without an upper limit still refuses both.
  return value >= min && value <= max;
}

// T is deduced from the field, the value and any limits given, and all have to agree: a float
// field needs `0.0f`, since a plain `0` wouldn't compile. A bad id is reported before a bad value.
template <typename T>
int set(int id, Field<T> field, T value, T min = LOWEST<T>, T max = HIGHEST<T>,
        PatchError error = PATCH_PARAM_INVALID) {
  Patch* const patch = patch_find(id);
  if (!patch) return PATCH_ID_INVALID;
  if (!is_within(value, min, max)) return error;
  patch->settings.*field = value;
  return 0;
}

// The error comes back in place of the value, converted to the field's type.
template <typename T>
T get(int id, Field<T> field) {
  const Patch* const patch = patch_find(id);
  return patch ? T(patch->settings.*field) : T(PATCH_ID_INVALID);
}

// Has to come before any `param[type]` or `patches[id]`, since neither index is tested again. With
// both wrong, the type is what gets reported.
int check(int id, int type) {
  if (type < 0 || type >= PATCH_PARAM_COUNT) return PATCH_PARAM_INVALID;
  return patch_find(id) ? 0 : PATCH_ID_INVALID;
}

template <typename T>
int set_param(int id, int type, ParamField<T> field, T value, T min = LOWEST<T>, T max = HIGHEST<T>,
              PatchError invalid = PATCH_PARAM_INVALID) {
  if (const int error = check(id, type); error != 0) return error;
  if (!is_within(value, min, max)) return invalid;
  patches[id].settings.param[type].*field = value;
  return 0;
}

/// For what a global LFO takes over when it starts anew.
template <typename T>
int set_lfo(int id, int type, ParamField<T> field, T value, T min = LOWEST<T>) {
  const int error = set_param(id, type, field, value, min);
  // Raised only after the value is stored. The audio thread clears the flag and then reads the
  // settings, so in the other order it could start the LFO with the old value and never hear of
  // the new one. A refused value restarts nothing.
  if (error == 0) patches[id].restart_lfo[type] = true;
  return error;
}

// On an error `*value` keeps what it held, which `get_value` relies on.
template <typename T>
int get_param(int id, int type, ParamField<T> field, T* value) {
  const int error = check(id, type);
  if (error == 0) *value = patches[id].settings.param[type].*field;
  return error;
}

// Points are read through `patch_get_points`, while their setters write to `PatchSettings`.
int get_point(int id, int PatchPoints::*point) {
  return patch_find(id) ? patch_get_points(id).*point : PATCH_ID_INVALID;
}

float get_value(int id, int type) {
  // Stays as the answer when `get_param` fails.
  float value = PATCH_ID_INVALID;
  get_param(id, type, &PatchParam::value, &value);
  return value;
}

}  // namespace

int patch_set_name(int id, const std::string& name) {
  Patch* const patch = patch_find(id);
  if (!patch) return PATCH_ID_INVALID;
  // The name is a plain string and not a `Relaxed` field, so it must stay with the GTK thread.
  patch->name = CutText(name, PATCH_NAME_SIZE);
  return 0;
}
std::string patch_get_name(int id) {
  const Patch* const patch = patch_find(id);
  return patch ? patch->name : "";
}

int patch_set_channel(int id, int channel) {
  return set(id, &PatchSettings::channel, channel, 0, 15, PATCH_CHANNEL_INVALID);
}
int patch_get_channel(int id) { return get(id, &PatchSettings::channel); }

int patch_set_note(int id, int note) {
  return set(id, &PatchSettings::note, note, 0, 127, PATCH_NOTE_INVALID);
}
int patch_get_note(int id) { return get(id, &PatchSettings::note); }

// Checked against the MIDI range alone and not against the upper note, so the two can be set in
// either order and may cross meanwhile.
int patch_set_lower_note(int id, int note) {
  return set(id, &PatchSettings::lower_note, note, 0, 127, PATCH_NOTE_INVALID);
}
int patch_get_lower_note(int id) { return get(id, &PatchSettings::lower_note); }

int patch_set_upper_note(int id, int note) {
  return set(id, &PatchSettings::upper_note, note, 0, 127, PATCH_NOTE_INVALID);
}
int patch_get_upper_note(int id) { return get(id, &PatchSettings::upper_note); }

int patch_set_range(int id, int on) { return set(id, &PatchSettings::range, on); }
int patch_get_range(int id) { return get(id, &PatchSettings::range); }

int patch_set_cut(int id, int group) { return set(id, &PatchSettings::cut, group); }
int patch_get_cut(int id) { return get(id, &PatchSettings::cut); }

int patch_set_cut_by(int id, int group) { return set(id, &PatchSettings::cut_by, group); }
int patch_get_cut_by(int id) { return get(id, &PatchSettings::cut_by); }

int patch_set_portamento(int id, int on) { return set(id, &PatchSettings::portamento, on); }
int patch_get_portamento(int id) { return get(id, &PatchSettings::portamento); }

// Up to four octaves. Only the setting is stored: `bend`, the factor that the renderer uses, stays
// as it is.
int patch_set_pitch_steps(int id, int semitones) {
  return set(id, &PatchSettings::pitch_steps, semitones, -48, 48);
}
int patch_get_pitch_steps(int id) { return get(id, &PatchSettings::pitch_steps); }

int patch_set_monophonic(int id, int on) { return set(id, &PatchSettings::monophonic, on); }
int patch_get_monophonic(int id) { return get(id, &PatchSettings::monophonic); }

// Takes effect together with `monophonic`: the renderer then holds a voice's release back for 50
// ms, so that a following note can take it over.
int patch_set_legato(int id, int on) { return set(id, &PatchSettings::legato, on); }
int patch_get_legato(int id) { return get(id, &PatchSettings::legato); }

int patch_set_portamento_time(int id, float seconds) {
  return set(id, &PatchSettings::portamento_time, seconds, 0.0f);
}
float patch_get_portamento_time(int id) { return get(id, &PatchSettings::portamento_time); }

int patch_set_play_mode(int id, int mode) {
  if (!patch_find(id)) return PATCH_ID_INVALID;
  // `std::popcount` takes only unsigned types; the unsigned `flags` make the result of `&` one.
  const auto count = [mode](unsigned flags) { return std::popcount(mode & flags); };
  // Exactly one direction, and at most one of single shot, trim and loop. Forward with loop counts
  // 1 and 1 and passes; forward with reverse counts 2, and loop alone has no direction, so both
  // are refused. Ping-pong is in neither count.
  if (count(PATCH_PLAY_FORWARD | PATCH_PLAY_REVERSE) != 1 ||
      count(PATCH_PLAY_SINGLESHOT | PATCH_PLAY_TRIM | PATCH_PLAY_LOOP) > 1) {
    return PATCH_PLAY_MODE_INVALID;
  }
  return set(id, &PatchSettings::play_mode, mode);
}
int patch_get_play_mode(int id) { return get(id, &PatchSettings::play_mode) & 0xFF; }

// ---- Points, which need a sample

int patch_set_sample_start(int id, int frame) {
  if (patch_get_frames(id) == 0) return 0;
  // Start may equal stop but not pass it, so the order of calls matters when both move. To go from
  // 100..200 to 300..400, set the stop first: a start of 300 is refused while the stop is 200.
  return set(id, &PatchSettings::sample_start, frame, 0, patch_get_sample_stop(id));
}
int patch_get_sample_start(int id) { return get_point(id, &PatchPoints::sample_start); }

int patch_set_sample_stop(int id, int frame) {
  const int frames = patch_get_frames(id);
  if (frames == 0) return 0;
  // The stop is the last frame played, not the one after it: with 1000 frames it is at most 999.
  return set(id, &PatchSettings::sample_stop, frame, patch_get_sample_start(id), frames - 1);
}
int patch_get_sample_stop(int id) { return get_point(id, &PatchPoints::sample_stop); }

int patch_set_loop_start(int id, int frame) {
  if (patch_get_frames(id) == 0) return 0;
  Patch* const patch = patch_find(id);
  if (!patch) return PATCH_ID_INVALID;
  PatchSettings& settings = patch->settings;
  // Unlike the sample's points, a loop point out of range is moved to the nearest end and not
  // refused. `std::clamp` needs its limits in order, which the two setters above see to. `<int>`
  // is spelled out because the points are `Relaxed<int>`.
  settings.loop_start = std::clamp<int>(frame, settings.sample_start, settings.sample_stop);
  // Pushes the stop along: with a loop of 200..300, a start of 500 gives 500..500. Between the two
  // stores the audio thread may see 500..300, which `play` takes as a loop of one frame.
  settings.loop_stop = std::max<int>(settings.loop_stop, settings.loop_start);
  return 0;
}
int patch_get_loop_start(int id) { return get_point(id, &PatchPoints::loop_start); }

int patch_set_loop_stop(int id, int frame) {
  if (patch_get_frames(id) == 0) return 0;
  Patch* const patch = patch_find(id);
  if (!patch) return PATCH_ID_INVALID;
  PatchSettings& settings = patch->settings;
  settings.loop_stop = std::clamp<int>(frame, settings.sample_start, settings.sample_stop);
  // The mirror image: with a loop of 200..300, a stop of 100 pulls the start down to 100.
  settings.loop_start = std::min<int>(settings.loop_start, settings.loop_stop);
  return 0;
}
int patch_get_loop_stop(int id) { return get_point(id, &PatchPoints::loop_stop); }

// ---- Parameters

int patch_set_volume(int id, float volume) {
  return set_param(id, PATCH_VOLUME, &PatchParam::value, volume, 0.0f, 1.0f, PATCH_VOL_INVALID);
}
float patch_get_volume(int id) { return get_value(id, PATCH_VOLUME); }

// At 0.5 half of the left side is added to the right, which keeps all of its own; at 0 nothing
// moves.
int patch_set_panning(int id, float panning) {
  return set_param(id, PATCH_PANNING, &PatchParam::value, panning, -1.0f, 1.0f, PATCH_PAN_INVALID);
}
float patch_get_panning(int id) { return get_value(id, PATCH_PANNING); }

// 1 is fully open. The renderer can leave the filter out only at 1, with no resonance and nothing
// that moves either.
int patch_set_cutoff(int id, float cutoff) {
  return set_param(id, PATCH_CUTOFF, &PatchParam::value, cutoff, 0.0f, 1.0f);
}
float patch_get_cutoff(int id) { return get_value(id, PATCH_CUTOFF); }

int patch_set_resonance(int id, float resonance) {
  return set_param(id, PATCH_RESONANCE, &PatchParam::value, resonance, 0.0f, 1.0f);
}
float patch_get_resonance(int id) { return get_value(id, PATCH_RESONANCE); }

// The renderer's `set_steps` works from the voice's own ratio and doesn't read this value.
int patch_set_pitch(int id, float pitch) {
  return set_param(id, PATCH_PITCH, &PatchParam::value, pitch, -1.0f, 1.0f);
}
float patch_get_pitch(int id) { return get_value(id, PATCH_PITCH); }

int patch_set_env_on(int id, int type, int on) {
  return set_param(id, type, &PatchParam::env_on, on);
}
int patch_get_env_on(int id, int type, int* value) {
  return get_param(id, type, &PatchParam::env_on, value);
}

int patch_set_env_amt(int id, int type, float amount) {
  // The volume is multiplied by its envelope, so an amount would have no effect there.
  if (type == PATCH_VOLUME) return PATCH_PARAM_INVALID;
  // For pitch, 1 means four octaves: an amount of 0.25 doubles the speed where the envelope is at
  // its peak, as 2^(4 * 0.25) = 2.
  return set_param(id, type, &PatchParam::env_amt, amount, -1.0f, 1.0f);
}
int patch_get_env_amt(int id, int type, float* value) {
  if (type == PATCH_VOLUME) return PATCH_PARAM_INVALID;
  return get_param(id, type, &PatchParam::env_amt, value);
}

int patch_set_env_delay(int id, int type, float time) {
  return set_param(id, type, &PatchParam::delay, time, 0.0f);
}
int patch_get_env_delay(int id, int type, float* value) {
  return get_param(id, type, &PatchParam::delay, value);
}

int patch_set_env_attack(int id, int type, float time) {
  return set_param(id, type, &PatchParam::attack, time, 0.0f);
}
int patch_get_env_attack(int id, int type, float* value) {
  return get_param(id, type, &PatchParam::attack, value);
}

int patch_set_env_hold(int id, int type, float time) {
  return set_param(id, type, &PatchParam::hold, time, 0.0f);
}
int patch_get_env_hold(int id, int type, float* value) {
  return get_param(id, type, &PatchParam::hold, value);
}

int patch_set_env_decay(int id, int type, float time) {
  return set_param(id, type, &PatchParam::decay, time, 0.0f);
}
int patch_get_env_decay(int id, int type, float* value) {
  return get_param(id, type, &PatchParam::decay, value);
}

int patch_set_env_sustain(int id, int type, float level) {
  return set_param(id, type, &PatchParam::sustain, level, 0.0f, 1.0f);
}
int patch_get_env_sustain(int id, int type, float* value) {
  return get_param(id, type, &PatchParam::sustain, value);
}

int patch_set_env_release(int id, int type, float time) {
  // A release below 50 ms is lengthened to that, the time in which a voice without a volume
  // envelope fades. Negative times are left alone for `set_param` to refuse; `std::max` would turn
  // them into valid ones.
  if (time >= 0) time = std::max(time, SHORTEST_RELEASE);
  return set_param(id, type, &PatchParam::release, time, 0.0f);
}
int patch_get_env_release(int id, int type, float* value) {
  const int error = get_param(id, type, &PatchParam::release, value);
  // Gives back the 0 that a user set, which is stored as 0.05. Whatever was raised reads as 0 too:
  // 0.02 comes back as 0, 0.3 as 0.3.
  if (error == 0 && *value <= SHORTEST_RELEASE) *value = 0;
  return error;
}

// Doesn't restart a global LFO, which the renderer keeps running while this is off; switching it
// on joins the wave where it is.
int patch_set_lfo_on(int id, int type, int on) {
  return set_param(id, type, &PatchParam::lfo_on, on);
}
int patch_get_lfo_on(int id, int type, int* value) {
  return get_param(id, type, &PatchParam::lfo_on, value);
}

int patch_set_lfo_amt(int id, int type, float amount) {
  return set_param(id, type, &PatchParam::lfo_amt, amount, -1.0f, 1.0f);
}
int patch_get_lfo_amt(int id, int type, float* value) {
  return get_param(id, type, &PatchParam::lfo_amt, value);
}

int patch_set_lfo_shape(int id, int type, int shape) {
  return set_lfo(id, type, &PatchParam::lfo_shape, shape);
}
int patch_get_lfo_shape(int id, int type, int* value) {
  return get_param(id, type, &PatchParam::lfo_shape, value);
}

int patch_set_lfo_freq(int id, int type, float hertz) {
  return set_lfo(id, type, &PatchParam::lfo_freq, hertz, 0.0f);
}
int patch_get_lfo_freq(int id, int type, float* value) {
  return get_param(id, type, &PatchParam::lfo_freq, value);
}

int patch_set_lfo_beats(int id, int type, float beats) {
  return set_lfo(id, type, &PatchParam::lfo_beats, beats, 0.0f);
}
int patch_get_lfo_beats(int id, int type, float* value) {
  return get_param(id, type, &PatchParam::lfo_beats, value);
}

int patch_set_lfo_sync(int id, int type, int on) {
  return set_lfo(id, type, &PatchParam::lfo_sync, on);
}
int patch_get_lfo_sync(int id, int type, int* value) {
  return get_param(id, type, &PatchParam::lfo_sync, value);
}

int patch_set_lfo_positive(int id, int type, int on) {
  return set_lfo(id, type, &PatchParam::lfo_positive, on);
}
int patch_get_lfo_positive(int id, int type, int* value) {
  return get_param(id, type, &PatchParam::lfo_positive, value);
}

// Not through `set_lfo`: the global LFO advances only while this is on, and goes on from where it
// stood unless a restart is due.
int patch_set_lfo_global(int id, int type, int on) {
  return set_param(id, type, &PatchParam::lfo_global, on);
}
int patch_get_lfo_global(int id, int type, int* value) {
  return get_param(id, type, &PatchParam::lfo_global, value);
}

int patch_set_lfo_delay(int id, int type, float time) {
  return set_lfo(id, type, &PatchParam::lfo_delay, time, 0.0f);
}
int patch_get_lfo_delay(int id, int type, float* value) {
  return get_param(id, type, &PatchParam::lfo_delay, value);
}

int patch_set_lfo_attack(int id, int type, float time) {
  return set_lfo(id, type, &PatchParam::lfo_attack, time, 0.0f);
}
int patch_get_lfo_attack(int id, int type, float* value) {
  return get_param(id, type, &PatchParam::lfo_attack, value);
}

// The parameter is scaled by 1 - amount + velocity * amount: with 0.5 and a velocity of 0.4 that
// is 0.7. The LFO and envelope amounts of volume, panning, cutoff and resonance are scaled alike.
int patch_set_vel_amount(int id, int type, float amount) {
  return set_param(id, type, &PatchParam::vel_amt, amount, 0.0f, 1.0f);
}
int patch_get_vel_amount(int id, int type, float* value) {
  return get_param(id, type, &PatchParam::vel_amt, value);
}
