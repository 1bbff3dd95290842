// The sampler's hot path. For each block of a patch:
// - the settings are read once, so no flag is tested for each frame;
// - each envelope and LFO that is on fills an array, and what is off costs nothing;
// - each voice is interpolated in stretches that end where it turns, jumps or ends;
// - panning, filter and mix handle the patch's voices side by side. The filter, whose every
//   operation waits for the one before, is left out while it is fully open.

#include <emmintrin.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <mutex>
#include <span>
#include <utility>

#include "sampler/engine/patch_table.h"

namespace {

/// What shapes a parameter.
struct Shape {
  Shape() = default;
  explicit Shape(const PatchParam& param)
      : value(param.value),
        env_amt(param.env_amt),
        lfo_amt(param.lfo_amt),
        vel_amt(param.vel_amt),
        env_on(param.env_on),
        lfo_on(param.lfo_on),
        lfo_global(param.lfo_global) {}
  bool moves() const { return env_on || lfo_on; }
  float sensitivity(float velocity) const { return 1 - vel_amt + velocity * vel_amt; }

  float value = 0, env_amt = 0, lfo_amt = 0, vel_amt = 0;
  bool env_on = false, lfo_on = false, lfo_global = false;
};

using Values = std::array<float, RENDER_BLOCK>;

/// A parameter of all voices: a value for each frame; or, with stride 0, one for the whole block.
struct Curve {
  const float* frame(int i) const { return values[i * stride].data(); }

  alignas(16) std::array<std::array<float, PATCH_VOICE_COUNT>, RENDER_BLOCK> values{};
  int stride = 0;
};

/// Left and right of each voice, side by side.
using VoiceFrame = std::array<float, 2 * PATCH_VOICE_COUNT>;

/// One block of one patch. What a silent voice leaves in the arrays is always a number.
struct Block {
  int frames = 0;
  std::array<Shape, PATCH_PARAM_COUNT> shape;
  bool panned = false, filtered = false;
  std::array<Values, PATCH_PARAM_COUNT> global_lfo{};
  std::array<Curve, PATCH_PITCH> curve;  // pitch is a step for each voice
  alignas(16) std::array<VoiceFrame, RENDER_BLOCK> sound{};
};

thread_local Block block;

// ---- Modulation

/// The frame from which on a voice's envelopes are released, and whether that happens now.
struct Release {
  int frame;
  bool begins;
};

Release next_release(const PatchSettings& settings, Voice& voice) {
  if (voice.released) return {0, false};
  const bool key_up = voice.key_up && !(settings.play_mode & PATCH_PLAY_SINGLESHOT);
  if (voice.release_countdown < 0 && (voice.cut || key_up)) {
    // A note that comes within 50 ms takes a legato voice over.
    const bool legato = settings.monophonic && settings.legato;
    voice.release_countdown = legato ? ticks_secs_to_ticks(0.05f) : 0;
  }
  if (voice.release_countdown < 0) return {block.frames, false};
  if (voice.release_countdown >= block.frames) {
    voice.release_countdown -= block.frames;
    return {block.frames, false};
  }
  voice.released = true;
  return {voice.release_countdown + 1, true};
}

void tick_env(Env& env, Release release, Values& values) {
  const std::span all(values.data(), block.frames);
  env_tick(env, all.first(release.frame));
  if (release.begins) env_release(env);
  env_tick(env, all.subspan(release.frame));
}

const Values& tick_lfo(Voice& voice, int type, Values& values) {
  if (block.shape[type].lfo_global) return block.global_lfo[type];
  lfo_tick(voice.lfo[type], std::span(values.data(), block.frames));
  return values;
}

/// In how many frames a voice follows its patch. A sequencer may send the controllers of an accent
/// just after its note: a young voice takes no more frames than it has sounded, and at most 64.
int follow_frames(const Voice& voice) {
  return voice.age < FADE_FRAMES ? std::min(voice.age, 64) : FADE_FRAMES;
}

/// A hand or a controller moves a patch's value in steps, which would click in a voice that sounds:
/// this one follows smoothly, in a straight line through each block.
void follow(float& heard, float value, float sensitivity, int length, std::span<float> values) {
  const float start = heard, step = (value - heard) / static_cast<float>(length);
  const int count = std::min(static_cast<int>(values.size()), length);
  for (int i = 0; i < count; ++i) {
    values[i] = sensitivity * (start + step * static_cast<float>(i + 1));
  }
  heard = start + step * static_cast<float>(count);
  if (std::abs(value - heard) < 1e-3f) heard = value;
}

/// A parameter of one voice. Answers how many values its curve takes.
int modulate(Voice& voice, int type, Release release, Values& values) {
  const Shape& shape = block.shape[type];
  const float sensitivity = shape.sensitivity(voice.velocity);
  const int count = block.curve[type].stride ? block.frames : 1;
  Values wave;
  std::fill_n(values.begin(), count, shape.value * sensitivity);
  if (float& heard = voice.value[type]; heard != shape.value) {
    follow(heard, shape.value, sensitivity, follow_frames(voice), std::span(values.data(), count));
  }
  if (shape.lfo_on) {
    const Values& lfo = tick_lfo(voice, type, wave);
    const float amount = shape.lfo_amt * sensitivity;
    for (int i = 0; i < count; ++i) values[i] += amount * lfo[i];
  }
  if (shape.env_on) {
    tick_env(voice.env[type], release, wave);
    const float amount = shape.env_amt * sensitivity;
    for (int i = 0; i < count; ++i) {
      values[i] = type == PATCH_VOLUME ? values[i] * wave[i] : values[i] + amount * wave[i];
    }
  }
  return count;
}

/// The order of the arguments also keeps out what isn't a number.
float limited(float value) { return std::min(1.0f, std::max(0.0f, value)); }

/// Answers after how many frames the voice has faded away, more than the block's when it hasn't.
int set_gain(Voice& voice, int v, Release release) {
  Values values;
  const int count = modulate(voice, PATCH_VOLUME, release, values);
  if (!block.shape[PATCH_VOLUME].env_on) {
    const float step = 1 / (ticks_get_samplerate() * 0.05f);
    for (int i = release.frame; i < count; ++i, voice.fade -= step) values[i] *= voice.fade;
  }
  Curve& curve = block.curve[PATCH_VOLUME];
  for (int i = 0; i < count; ++i) curve.values[i][v] = volume_curve(limited(values[i]));
  int i = release.frame;
  while (i < block.frames && values[i] >= 1e-6f) ++i;
  return i + 1;
}

void set_panning(Voice& voice, int v, Release release) {
  Curve& curve = block.curve[PATCH_PANNING];
  Values values;
  const int count = modulate(voice, PATCH_PANNING, release, values);
  for (int i = 0; i < count; ++i) curve.values[i][v] = values[i];
}

void set_filter(Voice& voice, int v, Release release) {
  Curve& cutoff = block.curve[PATCH_CUTOFF];
  Curve& resonance = block.curve[PATCH_RESONANCE];
  Values values;
  int count = modulate(voice, PATCH_CUTOFF, release, values);
  for (int i = 0; i < count; ++i) cutoff.values[i][v] = limited(values[i]);
  count = modulate(voice, PATCH_RESONANCE, release, values);
  for (int i = 0; i < count; ++i) resonance.values[i][v] = volume_curve(limited(values[i]));
}

// ---- Position

/// How far a voice moves with each frame: whole frames in the upper half, the fraction in the
/// lower. With stride 0, the first step holds for the whole block.
struct Steps {
  std::array<uint64_t, RENDER_BLOCK> values;
  int stride;
};

uint64_t to_step(double ratio) {
  ratio = std::max(0.0, std::min(double{1 << 30}, ratio));
  const auto whole = static_cast<int64_t>(ratio);
  const auto fraction = static_cast<int64_t>((ratio - static_cast<double>(whole)) * 4294967295.0);
  return whole << 32 | fraction;
}

void set_steps(const PatchSettings& settings, Voice& voice, Release release, Steps& steps) {
  const Shape& shape = block.shape[PATCH_PITCH];
  const float bend = settings.bend;
  const double scale = (bend != 0 ? bend : 1) * shape.sensitivity(voice.velocity);
  const bool glides = settings.portamento && voice.porta_frames > 0;
  steps.stride = glides || shape.moves();
  if (!steps.stride) {
    steps.values[0] = to_step(voice.ratio * scale);
    return;
  }

  std::array<double, RENDER_BLOCK> ratios;
  for (int i = 0; i < block.frames; ++i) {
    if (glides && voice.porta_frames > 0) {
      voice.ratio += voice.porta_step;
      --voice.porta_frames;
    }
    ratios[i] = voice.ratio * scale;
  }
  // By up to four octaves.
  const auto bend_by = [&ratios](const Values& wave, double amount) {
    const double up = std::exp2(4 * amount) - 1, down = std::exp2(-4 * amount) - 1;
    for (int i = 0; i < block.frames; ++i) {
      ratios[i] *= 1 + std::abs(wave[i]) * (wave[i] >= 0 ? up : down);
    }
  };
  Values wave;
  if (shape.lfo_on) bend_by(tick_lfo(voice, PATCH_PITCH, wave), shape.lfo_amt);
  if (shape.env_on) {
    tick_env(voice.env[PATCH_PITCH], release, wave);
    bend_by(wave, shape.env_amt);
  }
  for (int i = 0; i < block.frames; ++i) steps.values[i] = to_step(ratios[i]);
}

/// Plays in one direction from one frame of the block towards another, but only until `way` has
/// passed `end`. Answers the frame where it stopped.
template <int dir>
int interpolate(const float* start, uint64_t& way, uint64_t end, const Steps& steps, int v,
                int from, int to) {
  int i = from;
  do {
    // The four neighbours are two vectors, each with left and right of two frames.
    const float* const at = start + 2 * dir * static_cast<int64_t>(way >> 32) - (dir > 0 ? 2 : 4);
    __m128 weights = _mm_loadu_ps(cubic_weights[way >> 24 & 255].data());
    if (dir < 0) weights = _mm_shuffle_ps(weights, weights, _MM_SHUFFLE(0, 1, 2, 3));
    const __m128 sum = _mm_loadu_ps(at) * _mm_unpacklo_ps(weights, weights) +
                       _mm_loadu_ps(at + 4) * _mm_unpackhi_ps(weights, weights);
    _mm_storel_pi(reinterpret_cast<__m64*>(&block.sound[i][2 * v]), sum + _mm_movehl_ps(sum, sum));
    way += steps.values[i * steps.stride];
  } while (++i < to && way <= end);
  return i;
}

/// Answers after how many frames the voice has come to its end, more than the block's when it
/// hasn't.
int play(const Patch& patch, Voice& voice, int v, int frames, const Steps& steps) {
  const PatchSettings& settings = patch.settings;
  const int mode = settings.play_mode;
  const bool loops = mode & PATCH_PLAY_LOOP, pingpong = mode & PATCH_PLAY_PINGPONG;
  const int first = loops ? settings.loop_start : settings.sample_start;
  // The two may be changing, one after the other.
  const int last = std::max<int>(first, loops ? settings.loop_stop : settings.sample_stop);
  const float* const sample = patch.sample.frames();

  for (int done = 0; done < frames;) {
    const bool forward = voice.dir > 0;
    // A voice whose end was moved behind it plays one more frame.
    const int room = std::max(forward ? last - voice.pos : voice.pos - first, 0);
    // Where it goes on so many frames behind its end.
    const auto behind = [=](int64_t count) {
      const int beyond = static_cast<int>(count % (last - first + 1));
      return forward == pingpong ? last - beyond : first + beyond;
    };
    const float* start = sample + 2 * voice.pos;
    std::array<float, 8> neighbours;
    if (room < 2) {
      // Behind its end comes what it plays next, or silence, and not what follows in the sample.
      neighbours = {};
      float* const here = &neighbours[forward ? 2 : 4];
      for (int i = -1; i <= (loops ? 2 : room); ++i) {
        const float* const from =
            i <= room ? start + 2 * voice.dir * i : sample + 2 * behind(i - room - 1);
        std::copy_n(from, 2, here + 2 * voice.dir * i);
      }
      start = here;
    }

    const uint64_t end = static_cast<uint64_t>(std::max(room - 2, 0)) << 32 | UINT32_MAX;
    uint64_t way = voice.frac;
    done = forward ? interpolate<1>(start, way, end, steps, v, done, frames)
                   : interpolate<-1>(start, way, end, steps, v, done, frames);
    voice.frac = static_cast<uint32_t>(way);
    const auto moved = static_cast<int64_t>(way >> 32);
    if (moved <= room) {
      voice.pos += voice.dir * static_cast<int>(moved);
      continue;
    }
    if (!loops) return done;
    // What it went too far counts, or short loops would be out of tune.
    voice.pos = behind(moved - room - 1);
    if (pingpong) voice.dir = -voice.dir;
  }
  return block.frames + 1;
}

/// Answers after how many frames the voice has ended, more than the block's when it goes on.
int render_voice(const Patch& patch, Voice& voice, int v, Release release) {
  const int faded = set_gain(voice, v, release);
  if (block.panned) set_panning(voice, v, release);
  if (block.filtered) set_filter(voice, v, release);
  voice.age = std::min(voice.age + block.frames, FADE_FRAMES);
  Steps steps;
  set_steps(patch.settings, voice, release, steps);
  for (int type = 0; type < PATCH_PARAM_COUNT; ++type) {
    if (release.begins && !block.shape[type].env_on) env_release(voice.env[type]);
  }
  return std::min(faded, play(patch, voice, v, std::min(faded, block.frames), steps));
}

// ---- All voices side by side: each vector holds left and right of two of them

constexpr int VECTORS = PATCH_VOICE_COUNT / 2;

/// Two voices' values, each for left and right.
__m128 both_sides(const float* voices, int vector) {
  const __m128 four = _mm_load_ps(voices + vector / 2 * 4);
  return vector % 2 ? _mm_unpackhi_ps(four, four) : _mm_unpacklo_ps(four, four);
}

/// What leaves one side comes in on the other.
void pan() {
  const __m128 signs = _mm_set_ps(-0.0f, 0, -0.0f, 0);
  for (int i = 0; i < block.frames; ++i) {
    const float* const panning = block.curve[PATCH_PANNING].frame(i);
    for (int k = 0; k < VECTORS; ++k) {
      float* const sound = &block.sound[i][4 * k];
      const __m128 away = _mm_xor_ps(both_sides(panning, k), signs);
      const __m128 part = _mm_min_ps(_mm_max_ps(away, _mm_setzero_ps()), _mm_set1_ps(1));
      const __m128 moved = _mm_load_ps(sound) * part;
      const __m128 swapped = _mm_shuffle_ps(moved, moved, _MM_SHUFFLE(2, 3, 0, 1));
      _mm_store_ps(sound, _mm_load_ps(sound) - moved + swapped);
    }
  }
}

void filter(Voices& voices) {
  using Sides = std::array<float, 2>;
  const auto load = [](const Sides& first, const Sides& second) {
    return _mm_setr_ps(first[0], first[1], second[0], second[1]);
  };
  __m128 low[VECTORS], band[VECTORS];
  for (int k = 0; k < VECTORS; ++k) {
    low[k] = load(voices[2 * k].low, voices[2 * k + 1].low);
    band[k] = load(voices[2 * k].band, voices[2 * k + 1].band);
  }
  for (int i = 0; i < block.frames; ++i) {
    const float* const cutoff = block.curve[PATCH_CUTOFF].frame(i);
    const float* const resonance = block.curve[PATCH_RESONANCE].frame(i);
    for (int k = 0; k < VECTORS; ++k) {
      float* const sound = &block.sound[i][4 * k];
      const __m128 open = both_sides(cutoff, k);
      band[k] = both_sides(resonance, k) * band[k] + open * (_mm_load_ps(sound) - low[k]);
      low[k] += open * band[k];
      _mm_store_ps(sound, low[k]);
    }
  }
  const auto store = [](__m128 state, Sides& first, Sides& second) {
    // A moving cutoff can feed a resonance that never fades. It has to stay a number.
    const __m128 most = _mm_set1_ps(1e9f);
    state = _mm_max_ps(_mm_min_ps(state, most), -most);
    _mm_storel_pi(reinterpret_cast<__m64*>(first.data()), state);
    _mm_storeh_pi(reinterpret_cast<__m64*>(second.data()), state);
  };
  for (int k = 0; k < VECTORS; ++k) {
    store(low[k], voices[2 * k].low, voices[2 * k + 1].low);
    store(band[k], voices[2 * k].band, voices[2 * k + 1].band);
  }
}

/// Leaves the state that the filter would have, so that closing it doesn't click.
void skip_filter(Voices& voices) {
  const int last = block.frames - 1;
  for (int v = 0; v < PATCH_VOICE_COUNT; ++v) {
    for (int side = 0; side < 2; ++side) {
      float& low = voices[v].low[side];
      const float before = last > 0 ? block.sound[last - 1][2 * v + side] : low;
      low = block.sound[last][2 * v + side];
      voices[v].band[side] = low - before;
    }
  }
}

void mix(float* buffer) {
  const Curve& curve = block.curve[PATCH_VOLUME];
  __m128 gain[VECTORS];
  for (int i = 0; i < block.frames; ++i) {
    if (i == 0 || curve.stride) {
      for (int k = 0; k < VECTORS; ++k) gain[k] = both_sides(curve.frame(i), k);
    }
    __m128 sum = _mm_setzero_ps();
    for (int k = 0; k < VECTORS; ++k) sum += _mm_load_ps(&block.sound[i][4 * k]) * gain[k];
    auto* const out = reinterpret_cast<__m64*>(buffer + 2 * i);
    _mm_storel_pi(out, _mm_loadl_pi(sum, out) + sum + _mm_movehl_ps(sum, sum));
  }
}

// ---- A block

using GlobalLfos = std::array<Lfo, PATCH_PARAM_COUNT>;

void read_settings(const PatchSettings& settings, GlobalLfos& lfos) {
  for (int type = 0; type < PATCH_PARAM_COUNT; ++type) {
    block.shape[type] = Shape(settings.param[type]);
    // It runs on while no voice sounds.
    if (!block.shape[type].lfo_global) continue;
    lfo_tick(lfos[type], std::span(block.global_lfo[type].data(), block.frames));
  }
  const auto& [volume, panning, cutoff, resonance, pitch] = block.shape;
  block.panned = panning.moves() || panning.value != 0;
  block.filtered = cutoff.moves() || cutoff.value < 1 || cutoff.vel_amt > 0 || resonance.moves() ||
                   resonance.value > 0;
}

void end_voice(Voice& voice, int v, int length) {
  voice = {};
  // Its filter rings on.
  for (int i = length; i < block.frames; ++i) std::fill_n(&block.sound[i][2 * v], 2, 0.0f);
}

bool any_active(const Voices& voices) {
  return std::any_of(voices.begin(), voices.end(), [](const Voice& voice) { return voice.active; });
}

void render_block(const Patch& patch, Voices& voices, GlobalLfos& lfos, float* buffer, int frames) {
  block.frames = frames;
  read_settings(patch.settings, lfos);
  if (!any_active(voices)) return;

  std::array<Release, PATCH_VOICE_COUNT> release{};
  std::array<bool, PATCH_PITCH> moves{};
  for (int v = 0; v < PATCH_VOICE_COUNT; ++v) {
    Voice& voice = voices[v];
    if (!voice.active) continue;
    release[v] = next_release(patch.settings, voice);
    moves[PATCH_VOLUME] |= release[v].frame < frames;
    if (voice.age == 0) {  // Nothing of it has been heard yet.
      for (int type = 0; type < PATCH_PITCH; ++type) voice.value[type] = block.shape[type].value;
    }
    for (int type = 0; type < PATCH_PITCH; ++type) {
      moves[type] |= voice.value[type] != block.shape[type].value;
    }
  }
  for (int type = 0; type < PATCH_PITCH; ++type) {
    block.curve[type].stride = block.shape[type].moves() || moves[type];
  }
  block.panned |= moves[PATCH_PANNING];
  block.filtered |= moves[PATCH_CUTOFF] || moves[PATCH_RESONANCE];

  std::fill_n(block.sound.begin(), frames, VoiceFrame{});
  std::array<int, PATCH_VOICE_COUNT> length;
  for (int v = 0; v < PATCH_VOICE_COUNT; ++v) {
    Voice& voice = voices[v];
    length[v] = voice.active ? render_voice(patch, voice, v, release[v]) : frames + 1;
  }
  if (block.panned) pan();
  block.filtered ? filter(voices) : skip_filter(voices);
  for (int v = 0; v < PATCH_VOICE_COUNT; ++v) {
    if (length[v] <= frames) end_voice(voices[v], v, length[v]);
  }
  mix(buffer);
}

void restart_lfos(Patch& patch) {
  for (int type = 0; type < PATCH_PARAM_COUNT; ++type) {
    if (!patch.restart_lfo[type] || !patch.restart_lfo[type].exchange(false)) continue;
    lfo_init(patch.global_lfo[type], patch.settings.param[type]);
  }
}

void add_fading(Fading& fading, float* buffer, int frames) {
  const int count = std::min(frames, fading.left);
  for (int i = 0; i < count; ++i) {
    float* const frame = &fading.frames[2 * fading.pos];
    buffer[2 * i] += std::exchange(frame[0], 0.0f);
    buffer[2 * i + 1] += std::exchange(frame[1], 0.0f);
    fading.pos = (fading.pos + 1) % FADE_FRAMES;
  }
  fading.left -= count;
}

}  // namespace

void patch_render(float* buffer, int frames) {
  for (Patch& patch : patches) {
    const std::unique_lock lock(patch.lock, std::try_to_lock);
    if (!lock) continue;
    add_fading(patch.fading, buffer, frames);
    if (!patch.active || !patch.sample.frames()) continue;
    restart_lfos(patch);
    for (int done = 0; done < frames; done += RENDER_BLOCK) {
      render_block(patch, patch.voices, patch.global_lfo, buffer + 2 * done,
                   std::min(RENDER_BLOCK, frames - done));
    }
  }
}

void patch_fade_out(Patch& patch, Voices voices, float gain) {
  if (!any_active(voices)) return;
  restart_lfos(patch);                 // Perhaps these voices come before the patch's first period.
  GlobalLfos lfos = patch.global_lfo;  // which go on for the others
  std::array<float, 2 * FADE_FRAMES> sound{};
  for (int done = 0; done < FADE_FRAMES; done += RENDER_BLOCK) {
    render_block(patch, voices, lfos, &sound[2 * done], RENDER_BLOCK);
  }
  Fading& fading = patch.fading;
  for (int i = 0; i < FADE_FRAMES; ++i) {
    const float level = gain * static_cast<float>(FADE_FRAMES - 1 - i) / FADE_FRAMES;
    float* const frame = &fading.frames[2 * ((fading.pos + i) % FADE_FRAMES)];
    frame[0] += level * sound[2 * i];
    frame[1] += level * sound[2 * i + 1];
  }
  fading.left = FADE_FRAMES;
}
