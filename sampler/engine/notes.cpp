// Notes and controllers, as the audio thread applies them to the patches.

#include <array>
#include <cmath>
#include <mutex>

#include "sampler/engine/patch_table.h"

namespace {

/// Calls work(patch) for each active patch, but for those that another thread is changing.
template <typename Work>
void each_patch(Work work) {
  for (Patch& patch : patches) {
    const std::unique_lock lock(patch.lock, std::try_to_lock);
    if (lock && patch.active) work(patch);
  }
}

/// The same for one of them.
template <typename Work>
void with_patch(int id, Work work) {
  if (id < 0 || id >= PATCH_COUNT) return;
  const std::unique_lock lock(patches[id].lock, std::try_to_lock);
  if (lock && patches[id].active) work(patches[id]);
}

bool in_range(const PatchSettings& settings, int note) {
  return settings.lower_note <= note && note <= settings.upper_note;
}

bool answers(const PatchSettings& settings, int channel, int note) {
  return settings.channel == channel &&
         (settings.note == note || (settings.range && in_range(settings, note)));
}

double semitones(double count) { return std::exp2(count / 12); }

void set_pitch(Patch& patch, Voice& voice) {
  const PatchSettings& settings = patch.settings;
  const double tuning = settings.pitch_steps * settings.param[PATCH_PITCH].value - settings.note;
  const double speed = patch.sample.speed, target = speed * semitones(voice.note + tuning);
  voice.ratio = target;
  voice.porta_frames = 0;
  if (settings.portamento && voice.note != patch.last_note) {
    voice.porta_frames = ticks_secs_to_ticks(settings.portamento_time);
  }
  if (voice.porta_frames > 0) {
    voice.ratio = speed * semitones(patch.last_note + tuning);
    voice.porta_step = (target - voice.ratio) / voice.porta_frames;
  }
  patch.last_note = voice.note;
}

/// The one that sounds, for a legato note to take over.
Voice& legato_voice(Patch& patch) {
  for (Voice& voice : patch.voices) {
    if (voice.active && !voice.released) return voice;
  }
  return patch.voices[0];
}

/// A free one, or else the oldest.
Voice& next_voice(Patch& patch, uint32_t tick) {
  Voice* oldest = &patch.voices[0];
  int32_t longest = 0;
  for (Voice& voice : patch.voices) {
    if (!voice.active) return voice;
    const int32_t age = ticks_between(voice.start_tick, tick);
    if (age >= longest) {
      longest = age;
      oldest = &voice;
    }
  }
  return *oldest;
}

void restart_voice(Patch& patch, Voice& voice) {
  const PatchSettings& settings = patch.settings;
  const bool reverse = settings.play_mode & PATCH_PLAY_REVERSE;
  voice = {};
  voice.dir = reverse ? -1 : 1;
  voice.pos = reverse ? settings.sample_stop : settings.sample_start;
  for (int i = 0; i < PATCH_PITCH; ++i) voice.value[i] = settings.param[i].value;
  for (int i = 0; i < PATCH_PARAM_COUNT; ++i) {
    env_set(voice.env[i], settings.param[i]);
    env_trigger(voice.env[i]);
    lfo_init(voice.lfo[i], settings.param[i]);
  }
}

void start_note(Patch& patch, int channel, int note, float velocity, uint32_t tick) {
  if (!patch.sample.frames()) return;
  const bool monophonic = patch.settings.monophonic;
  const bool legato = monophonic && patch.settings.legato;
  Voice& voice = legato ? legato_voice(patch) : next_voice(patch, tick);

  const bool restarts = !legato || !voice.active || voice.released;
  const bool goes_on = legato && voice.active;
  if (restarts) {
    for (Voice& other : patch.voices) other.cut |= other.active && monophonic;
    const Voice before = voice;
    patch_fade_out(patch, {before});
    restart_voice(patch, voice);
    // A legato note goes on where the one before it fades out.
    if (goes_on) {
      voice.dir = before.dir;
      voice.pos = before.pos;
      voice.frac = before.frac;
      voice.age = before.age;
    }
  }
  voice.active = true;
  voice.key_up = voice.cut = false;
  voice.release_countdown = -1;
  voice.start_tick = tick;
  voice.channel = channel;
  voice.note = note;
  voice.velocity = velocity;
  set_pitch(patch, voice);
  // In the middle of a sound, it must not begin at its full level.
  if (restarts && goes_on) patch_fade_out(patch, {voice}, -1);
}

/// Fades out what this group silences.
void cut_group(int group) {
  if (group == 0) return;
  each_patch([group](Patch& patch) {
    if (patch.settings.cut_by != group) return;
    for (Voice& voice : patch.voices) voice.cut |= voice.active;
  });
}

/// A negative note stands for all of them.
void lift_key(Voice& voice, int note) {
  voice.key_up |= voice.active && (note < 0 || voice.note == note);
}

}  // namespace

void patch_trigger(int channel, int note, float velocity, uint32_t tick) {
  std::array<bool, PATCH_COUNT> answering{};
  each_patch([&](const Patch& patch) {
    answering[&patch - patches.data()] = answers(patch.settings, channel, note);
  });
  // All cuts come before the first new voice.
  for (int id = 0; id < PATCH_COUNT; ++id) {
    if (answering[id]) cut_group(patches[id].settings.cut);
  }
  for (int id = 0; id < PATCH_COUNT; ++id) {
    if (!answering[id]) continue;
    with_patch(id, [&](Patch& patch) { start_note(patch, channel, note, velocity, tick); });
  }
}

void patch_release(int channel, int note, bool lost) {
  each_patch([&](Patch& patch) {
    // The patch may have moved to another channel or range since the note began.
    const bool answered = !lost && answers(patch.settings, channel, note);
    for (Voice& voice : patch.voices) {
      if (answered || voice.channel == channel) lift_key(voice, note);
    }
  });
}

void patch_trigger_patch(int id, int note, float velocity, uint32_t tick) {
  bool answered = false;
  with_patch(id, [&](const Patch& patch) {
    const PatchSettings& settings = patch.settings;
    answered = in_range(settings, note) && (settings.range || settings.note == note);
  });
  if (!answered) return;
  cut_group(patches[id].settings.cut);
  with_patch(id, [&](Patch& patch) { start_note(patch, -1, note, velocity, tick); });
}

void patch_release_patch(int id, int note) {
  with_patch(id, [note](Patch& patch) {
    for (Voice& voice : patch.voices) lift_key(voice, note);
  });
}

void patch_control(int channel, int type, float value) {
  // It takes no lock, so that no controller's last position gets lost: settings need none, and in a
  // free slot they don't matter.
  for (Patch& patch : patches) {
    PatchSettings& settings = patch.settings;
    if (settings.channel != channel) continue;
    switch (type) {
      case PATCH_VOLUME:
      case PATCH_PANNING:
      case PATCH_CUTOFF:
      case PATCH_RESONANCE:
        settings.param[type].value = value;
        break;
      case PATCH_PITCH:
        settings.bend = std::exp2(value);
        break;
      case PATCH_PORTAMENTO:
        settings.portamento = value >= 0.5f;
        break;
      case PATCH_PORTAMENTO_TIME:
        settings.portamento_time = value;
        break;
    }
  }
}

void patch_stop_all() {
  for (Patch& patch : patches) {
    const std::unique_lock lock(patch.lock, std::try_to_lock);
    if (!lock) continue;
    patch.voices = {};
    patch.fading = {};  // also of a patch that is gone
  }
}
