// The sampler's instruments: 64 patches, each one sound file with its settings, named by an id from
// 0 to 63. Windows, bank files and drivers use them through these functions.
//
// All of this belongs to the GTK thread, except where it says otherwise. No call holds up the audio
// thread: it sees a new value in its next period, plays an old sample until the new one is loaded,
// and never uses what this thread frees.
#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <vector>

constexpr int PATCH_COUNT = 64;
constexpr int PATCH_VOICE_COUNT = 8;
constexpr size_t PATCH_NAME_SIZE = 31;  // bytes

/// What an envelope, an LFO and the velocity shape; then what only `mixer_control` sets.
enum PatchParamType {
  PATCH_VOLUME,
  PATCH_PANNING,
  PATCH_CUTOFF,
  PATCH_RESONANCE,
  PATCH_PITCH,
  PATCH_PORTAMENTO,
  PATCH_PORTAMENTO_TIME,
};
constexpr int PATCH_PARAM_COUNT = PATCH_PITCH + 1;

/// One direction, with at most one of single shot, trim and loop.
enum PatchPlayMode {
  PATCH_PLAY_FORWARD = 0x01,
  PATCH_PLAY_REVERSE = 0x02,
  PATCH_PLAY_SINGLESHOT = 0x04,
  PATCH_PLAY_TRIM = 0x08,
  PATCH_PLAY_LOOP = 0x10,
  PATCH_PLAY_PINGPONG = 0x20,  // with loop
};

enum PatchError {
  PATCH_PARAM_INVALID = -1,
  PATCH_ID_INVALID = -2,
  PATCH_ALLOC_FAIL = -3,
  PATCH_NOTE_INVALID = -4,
  PATCH_PAN_INVALID = -5,
  PATCH_CHANNEL_INVALID = -6,
  PATCH_VOL_INVALID = -7,
  PATCH_PLAY_MODE_INVALID = -9,
  PATCH_LIMIT = -10,
  PATCH_SAMPLE_INVALID = -11,
};
const char* patch_strerror(int error);

// ---- The table

/// These two answer the new patch's id, or an error. A duplicate has a sample of its own, played
/// whole, and no voice sounds in it.
int patch_create(const std::string& name);
int patch_duplicate(int id);
int patch_destroy(int id);
void patch_destroy_all();

/// The patches' ids, ordered by channel, then by root note.
std::vector<int> patch_dump();

// ---- Samples

/// Frames of the sample: the first and the last one played, and those of the loop.
struct PatchPoints {
  int sample_start = 0, sample_stop = 0, loop_start = 0, loop_stop = 0;
  bool operator==(const PatchPoints&) const = default;
};

/// Loads the file and plays it whole, from the next note on. A missing sample that is found in
/// another folder keeps its points, and so does a file that was edited and is as long as before.
/// Answers 0, or an error: the patch then keeps its sample, again played whole.
///
/// That takes seconds for a long file. `meanwhile` is called at once and then every 10 ms until the
/// file is there, so that a window can handle its events; it may change any patch.
int patch_sample_load(int id, const std::string& file, const std::function<void()>& meanwhile = {});

/// Gives the patch that file with its points at once, and returns: the patch is silent until
/// `patch_take_samples` finds the sample. A file that can't be loaded stays named, with its points,
/// for the next save. The points belong to that rate, or else to the engine's.
int patch_sample_load_later(int id, const std::string& file, const PatchPoints& points,
                            int rate = 0);
/// Lets the patches play whose samples have come meanwhile. Answers whether others are still on
/// their way: call it every now and then.
bool patch_take_samples();
void patch_sample_unload(int id);

constexpr int PATCH_SAMPLE_COMING = 1;
/// Empty without a sample. Sets `state` to 0 when it is loaded, PATCH_SAMPLE_COMING while that goes
/// on, or the error that kept it from being loaded.
std::string patch_get_sample_name(int id, int* state = nullptr);

/// Whether the sample's file was written again after it was loaded.
bool patch_sample_is_old(int id);

/// Interleaved stereo frames, null without a sample; valid until this thread changes the patch's
/// sample or the engine's rate.
const float* patch_get_sample(int id);
int patch_get_frames(int id);

/// At the engine's rate; that rounds those of a sample that isn't loaded. With `rate`, they come as
/// they were set, and it is set to the one that they belong to.
PatchPoints patch_get_points(int id, int* rate = nullptr);
/// All four at once, so that their order can't matter. Like the setters of each, it does nothing
/// without a sample, and refuses a start or stop outside of it. The loop may lie anywhere in it.
int patch_set_points(int id, const PatchPoints& points);

// ---- Engine-wide

/// For a driver that starts, before its audio thread runs. Each patch is silent until its sample
/// has come at that rate, as above; the points keep their place in the sound.
void patch_set_samplerate(int rate);
int patch_get_samplerate();

/// Who sets the tempo: the audio server's transport, or MIDI.
extern std::atomic<bool> jack_sync;
void tempo_from_midi(float bpm);  // MIDI thread
void tempo_from_jack(float bpm);  // audio thread

// ---- Settings
//
// Setters answer 0 or an error; a value outside the range in the comment is refused. Getters answer
// the value, or PATCH_ID_INVALID. Flags are ints that are 0 or 1.

int patch_set_name(int id, const std::string& name);  // cut to PATCH_NAME_SIZE, between characters
int patch_set_channel(int id, int channel);           // 0 to 15
int patch_set_note(int id, int note);                 // 0 to 127, as the next two
int patch_set_lower_note(int id, int note);
int patch_set_upper_note(int id, int note);
int patch_set_range(int id, int on);  // also answer the notes from lower to upper
int patch_set_cut(int id, int group);
int patch_set_cut_by(int id, int group);
int patch_set_sample_start(int id, int frame);
int patch_set_sample_stop(int id, int frame);
int patch_set_loop_start(int id, int frame);  // moved into the part that is played, as the next
int patch_set_loop_stop(int id, int frame);
int patch_set_portamento(int id, int on);
int patch_set_portamento_time(int id, float seconds);
int patch_set_pitch_steps(int id, int semitones);  // -48 to 48
int patch_set_monophonic(int id, int on);
int patch_set_legato(int id, int on);
int patch_set_play_mode(int id, int mode);
int patch_set_volume(int id, float volume);        // 0 to 1
int patch_set_panning(int id, float panning);      // -1 to 1
int patch_set_cutoff(int id, float cutoff);        // 0 to 1
int patch_set_resonance(int id, float resonance);  // 0 to 1
int patch_set_pitch(int id, float pitch);          // -1 to 1

std::string patch_get_name(int id);  // empty for a bad id
int patch_get_channel(int id);
int patch_get_note(int id);
int patch_get_lower_note(int id);
int patch_get_upper_note(int id);
int patch_get_range(int id);
int patch_get_cut(int id);
int patch_get_cut_by(int id);
int patch_get_sample_start(int id);
int patch_get_sample_stop(int id);
int patch_get_loop_start(int id);
int patch_get_loop_stop(int id);
int patch_get_portamento(int id);
float patch_get_portamento_time(int id);
int patch_get_pitch_steps(int id);
int patch_get_monophonic(int id);
int patch_get_legato(int id);
int patch_get_play_mode(int id);  // 254 for a bad id
float patch_get_volume(int id);
float patch_get_panning(int id);
float patch_get_cutoff(int id);
float patch_get_resonance(int id);
float patch_get_pitch(int id);

// Settings of each parameter: `type` is a PatchParamType below PATCH_PARAM_COUNT. Times are in
// seconds. Getters answer 0, or an error without touching `value`.

int patch_set_env_on(int id, int type, int on);
int patch_set_env_amt(int id, int type, float amount);  // -1 to 1; volume has none
int patch_set_env_delay(int id, int type, float time);
int patch_set_env_attack(int id, int type, float time);
int patch_set_env_hold(int id, int type, float time);
int patch_set_env_decay(int id, int type, float time);
int patch_set_env_sustain(int id, int type, float level);  // 0 to 1
int patch_set_env_release(int id, int type, float time);   // at least 0.05, which reads as 0
int patch_set_lfo_on(int id, int type, int on);
int patch_set_lfo_amt(int id, int type, float amount);  // -1 to 1
int patch_set_lfo_shape(int id, int type, int shape);   // sine, triangle, saw, square
int patch_set_lfo_freq(int id, int type, float hertz);
int patch_set_lfo_beats(int id, int type, float beats);  // in place of the frequency, with sync
int patch_set_lfo_sync(int id, int type, int on);
int patch_set_lfo_positive(int id, int type, int on);
int patch_set_lfo_global(int id, int type, int on);
int patch_set_lfo_delay(int id, int type, float time);
int patch_set_lfo_attack(int id, int type, float time);
int patch_set_vel_amount(int id, int type, float amount);  // 0 to 1

int patch_get_env_on(int id, int type, int* value);
int patch_get_env_amt(int id, int type, float* value);
int patch_get_env_delay(int id, int type, float* value);
int patch_get_env_attack(int id, int type, float* value);
int patch_get_env_hold(int id, int type, float* value);
int patch_get_env_decay(int id, int type, float* value);
int patch_get_env_sustain(int id, int type, float* value);
int patch_get_env_release(int id, int type, float* value);
int patch_get_lfo_on(int id, int type, int* value);
int patch_get_lfo_amt(int id, int type, float* value);
int patch_get_lfo_shape(int id, int type, int* value);
int patch_get_lfo_freq(int id, int type, float* value);
int patch_get_lfo_beats(int id, int type, float* value);
int patch_get_lfo_sync(int id, int type, int* value);
int patch_get_lfo_positive(int id, int type, int* value);
int patch_get_lfo_global(int id, int type, int* value);
int patch_get_lfo_delay(int id, int type, float* value);
int patch_get_lfo_attack(int id, int type, float* value);
int patch_get_vel_amount(int id, int type, float* value);
