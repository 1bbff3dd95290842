/*
 * Computes the sound of one patch the slow and direct way, as a reference for patch_render. For
 * each frame it adds the tail that is fading out, moves the global LFOs once, and then lets each
 * active voice read the sample, apply its modulation, filter and panning, and move on. Voices,
 * LFOs and the tail are copies, so an object has to be made before the real renderer moves the
 * patch on. Envelopes, LFOs and curves come from the engine itself, so mistakes in those do not
 * show up in a comparison.
 */
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <span>
#include <vector>

#include "sampler/engine/patch_table.h"

/// A patch that renders itself frame by frame, with each formula as it is: what the fast renderer
/// has to come to. It starts from the patch's present state and leaves that alone.
class PlainPatch {
 public:
  explicit PlainPatch(const Patch& patch)
      : sample_(patch.sample),
        settings_(patch.settings),
        voices_(patch.voices),
        global_lfo_(patch.global_lfo),
        fading_(patch.fading) {}

  std::vector<float> Render(int frames) {
    std::vector<float> buffer(2 * frames);
    for (int i = 0; i < frames; ++i) {
      for (int side = 0; side < 2 && i < fading_.left; ++side) {
        buffer[2 * i + side] = fading_.frames[2 * ((fading_.pos + i) % FADE_FRAMES) + side];
      }
      // Once per frame, before the voices: if each voice moved a global LFO, three of them would
      // make it run three times as fast.
      for (int type = 0; type < PATCH_PARAM_COUNT; ++type) {
        if (settings_.param[type].lfo_global) global_[type] = Tick(lfo_tick, global_lfo_[type]);
      }
      for (Voice& voice : voices_) {
        if (voice.active) Play(voice, &buffer[2 * i]);
      }
    }
    return buffer;
  }

 private:
  // Runs a function of the engine that fills a whole block on a block of one value.
  template <typename Source>
  static float Tick(void (*tick)(Source&, std::span<float>), Source& source) {
    float value;
    tick(source, {&value, 1});
    return value;
  }
  float TickLfo(Voice& voice, int type) const {
    return settings_.param[type].lfo_global ? global_[type] : Tick(lfo_tick, voice.lfo[type]);
  }

  // With an amount of 0.5, a velocity of 0.4 gives 1 - 0.5 + 0.4 * 0.5 = 0.7; with 0 the velocity
  // does not matter.
  float Sensitivity(const Voice& voice, int type) const {
    const float amount = settings_.param[type].vel_amt;
    return 1 - amount + voice.velocity * amount;
  }

  // Moves the envelope and LFO of the voice on, so it must be called once per frame and type. The
  // volume is multiplied by its envelope, while the other types add theirs. Without a volume
  // envelope, a released voice fades in a straight line over 0.05 seconds, 2205 frames at 44100
  // Hz.
  float Modulated(Voice& voice, int type) const {
    const PatchParam& param = settings_.param[type];
    float value = param.value;
    if (param.lfo_on) value += param.lfo_amt * TickLfo(voice, type);
    if (type != PATCH_VOLUME) {
      if (param.env_on) value += param.env_amt * Tick(env_tick, voice.env[type]);
    } else if (param.env_on) {
      value *= Tick(env_tick, voice.env[type]);
    } else if (voice.released) {
      value *= voice.fade;
      voice.fade -= 1 / (ticks_get_samplerate() * 0.05f);
    }
    return value * Sensitivity(voice, type);
  }

  // Takes the voice by value, as looking ahead must not move the real one. The upper 8 bits of the
  // fraction choose the weights for the frame behind, the present one and two ahead. Those ahead
  // are found through GoOn, so that the ends of a loop join smoothly; behind the end of the sample
  // they count as silence.
  float Interpolated(Voice voice, int side) const {
    const auto& weights = cubic_weights[voice.frac >> 24];
    const auto heard = [&](int frame) {
      return sample_.frames()[2 * std::clamp(frame, 0, sample_.count - 1) + side];
    };
    float sum = weights[0] * heard(voice.pos - voice.dir);
    for (int i = 1; i < 4; ++i) {
      sum += weights[i] * heard(voice.pos);
      voice.pos += voice.dir;
      if (!GoOn(voice)) break;
    }
    return sum;
  }

  double Speed(Voice& voice) const {
    const PatchParam& param = settings_.param[PATCH_PITCH];
    if (settings_.portamento && voice.porta_frames > 0) {
      voice.ratio += voice.porta_step;
      --voice.porta_frames;
    }
    double speed = voice.ratio * Sensitivity(voice, PATCH_PITCH);
    if (settings_.bend != 0) speed *= settings_.bend;
    // Goes from no change at wave 0 to four octaves times the amount at full swing. With amount
    // 0.25, a wave of 1 doubles the speed, -1 halves it, and 0.5 gives 0.5 + 0.5 * 2 = 1.5.
    const auto bend = [&speed](double wave, double amount) {
      speed *=
          1 - std::abs(wave) + std::abs(wave) * std::exp2(wave >= 0 ? 4 * amount : -4 * amount);
    };
    if (param.lfo_on) bend(TickLfo(voice, PATCH_PITCH), param.lfo_amt);
    if (param.env_on) bend(Tick(env_tick, voice.env[PATCH_PITCH]), param.env_amt);
    return std::max(speed, 0.0);
  }

  /// Answers whether the voice goes on.
  bool Move(Voice& voice) const {
    const double speed = Speed(voice);
    const auto whole = static_cast<int>(speed);
    // The fraction counts in steps of 2^-32, and what overflows its 32 bits is one more frame. At
    // speed 1.5, 3000000000 + 2147483647 carries 1, so the voice moves by 2 frames and keeps
    // 852516351.
    const uint64_t way = voice.frac + static_cast<uint64_t>((speed - whole) * 4294967295.0);
    voice.frac = static_cast<uint32_t>(way);
    voice.pos += voice.dir * (whole + static_cast<int>(way >> 32));
    return GoOn(voice);
  }

  /// Jumps or turns behind the end of a loop. Answers whether there is more to play.
  bool GoOn(Voice& voice) const {
    const int mode = settings_.play_mode;
    const bool forward = voice.dir > 0;
    if (!(mode & PATCH_PLAY_LOOP)) {
      return forward ? voice.pos <= settings_.sample_stop : voice.pos >= settings_.sample_start;
    }
    const int first = settings_.loop_start, last = settings_.loop_stop;
    const int beyond = forward ? voice.pos - last : first - voice.pos;
    if (beyond <= 0) return true;
    // The remainder also covers a step longer than the loop, and needs loop_stop not to lie before
    // loop_start. In a loop from 100 to 199, position 203 is 4 beyond, so the rest is 3: a plain
    // loop goes on at 103, a pingpong one turns round at 196.
    const int rest = (beyond - 1) % (last - first + 1);
    const bool pingpong = mode & PATCH_PLAY_PINGPONG;
    voice.pos = forward == pingpong ? last - rest : first + rest;
    if (pingpong) voice.dir = -voice.dir;
    return true;
  }

  void Release(Voice& voice) const {
    const bool key_up = voice.key_up && !(settings_.play_mode & PATCH_PLAY_SINGLESHOT);
    if (voice.released || !(voice.cut || key_up)) return;
    const bool legato = settings_.monophonic && settings_.legato;
    // A negative countdown has not begun. A monophonic legato patch holds the voice for another
    // 0.05 seconds; otherwise it is released at once.
    if (voice.release_countdown < 0) {
      voice.release_countdown = legato ? ticks_secs_to_ticks(0.05f) : 0;
    }
    if (voice.release_countdown-- > 0) return;
    for (Env& env : voice.env) env_release(env);
    voice.released = true;
  }

  void Play(Voice& voice, float* out) const {
    const float left = Interpolated(voice, 0), right = Interpolated(voice, 1);
    const float volume = std::clamp(Modulated(voice, PATCH_VOLUME), 0.0f, 1.0f);
    const float panning = std::clamp(Modulated(voice, PATCH_PANNING), -1.0f, 1.0f);
    const float cutoff = std::clamp(Modulated(voice, PATCH_CUTOFF), 0.0f, 1.0f);
    const float resonance = std::clamp(Modulated(voice, PATCH_RESONANCE), 0.0f, 1.0f);
    const float to_right = std::max(panning, 0.0f), to_left = std::max(-panning, 0.0f);
    const float panned[] = {left - to_right * left + to_left * right,
                            right - to_left * right + to_right * left};
    for (const int side : {0, 1}) {
      float &low = voice.low[side], &band = voice.band[side];
      // Both filter states stay in the voice, and the low one must use the band value of this same
      // frame.
      band = volume_curve(resonance) * band + cutoff * (panned[side] - low);
      low += cutoff * band;
      out[side] += low * volume_curve(volume);
    }
    // Silence ends a voice only after its release, since an attack also starts from 0. Release
    // comes last, so it is heard from the next frame on.
    voice.active = Move(voice) && !(voice.released && volume < 1e-6f);
    Release(voice);
  }

  // References, so the patch must outlive this object and keep its sample and settings while it
  // renders.
  const Sample& sample_;
  const PatchSettings& settings_;
  std::array<Voice, PATCH_VOICE_COUNT> voices_;
  std::array<Lfo, PATCH_PARAM_COUNT> global_lfo_;
  // Render does not move this on, so one object is good for one call.
  const Fading fading_;
  std::array<float, PATCH_PARAM_COUNT> global_{};
};
