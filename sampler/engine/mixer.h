// Where the sampler's threads meet: notes and controllers go in from two of them, and the audio
// thread takes out the sound.
//
// Each event sounds one period after it was posted, to the frame. Each of the two posting threads
// has a queue of its own, so neither waits for the other. Queues that are full, since no driver
// empties them, refuse new notes. The end of a note and a controller's last position aren't lost:
// they go in later.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

// ---- MIDI thread

void mixer_note_on(int channel, int note, float velocity);  // 0 to 1
void mixer_note_off(int channel, int note);  // a negative note stands for all of them
/// The same for a key that may never come up. A note that the screen plays on it goes on.
void mixer_note_lost(int channel, int note);
void mixer_control(int channel, int type, float value);  // a PatchParamType; pitch is in octaves
/// Posts what found the queue full. So does each of those above; call it now and then when no more
/// of them come.
void mixer_catch_up();

// ---- GTK thread

/// To one patch, whatever its channel.
void mixer_direct_note_on(int patch, int note, float velocity);
void mixer_direct_note_off(int patch, int note);

/// The next period begins in silence: without the events posted so far, voices or a preview.
/// Drivers call it before their audio thread runs.
void mixer_flush();

/// Plays a file once, in place of the preview before it. A file that can't be loaded stays silent.
/// While it is read, `meanwhile` is called as by patch_sample_load.
void mixer_preview_sample(const std::string& file, const std::function<void()>& meanwhile = {});
/// Fades it out, and leaves the notes alone.
void mixer_preview_stop();
/// Frees a preview that has ended, which the audio thread can't do. Answers whether one still
/// plays: whoever starts a preview calls this now and then until none does.
bool mixer_preview_release();

/// From 0 to 1; answers -1 for other values and keeps the volume.
int mixer_set_volume(float volume);
float mixer_get_volume();

// ---- Audio thread

/// One period of interleaved stereo, not limited to full scale. Takes a period of any size, and
/// counts denormals as zero in whatever thread it runs.
void mixer_mixdown(float* buffer, int frames);
/// The same at another time than the present, in ticks.
void mixer_mixdown(float* buffer, int frames, uint32_t now);
