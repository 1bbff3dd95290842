// What a frame of a voice costs, and how well all cores convert the samples for another rate.

#include <emmintrin.h>
#include <samplerate.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <functional>
#include <thread>
#include <vector>

#include "sampler/engine/mixer.h"
#include "sampler/engine/patch.h"
#include "sampler/engine/patch_table.h"
#include "sound_file.h"
#include "support/scratch_folder.h"

namespace {

// The printed labels say 512 voices and 64 samples in plain text, so they have to follow when the
// patch or voice counts change.
constexpr int kRate = 48000, kFrames = 256, kVoices = PATCH_COUNT * PATCH_VOICE_COUNT;

double Seconds(const std::function<void()>& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

std::string WriteNoise(const std::string& path, int seconds, int rate) {
  uint32_t state = 1;
  std::vector<float> values(2 * seconds * rate);
  for (float& value : values) {
    // Unsigned arithmetic wraps, and the fixed start gives the same noise in every run. Read as
    // signed and divided by 2^32, the state lands between -0.5 and 0.5.
    state = state * 1664525 + 1013904223;
    value = static_cast<float>(static_cast<int32_t>(state)) / 4294967296.0f;
  }
  return WriteSound(path, values, 2, rate);
}

/// Patches that play the file on every note.
void CreatePatches(const std::string& file) {
  patch_destroy_all();
  for (int id = 0; id < PATCH_COUNT; ++id) {
    // The new patch's id isn't looked at: after everything was destroyed, the ids are taken to
    // count up from 0.
    patch_create("bench");
    patch_sample_load(id, file);
    patch_set_range(id, 1);
    patch_set_lower_note(id, 0);
    patch_set_upper_note(id, 127);
    patch_set_play_mode(id, PATCH_PLAY_FORWARD | PATCH_PLAY_LOOP);
  }
}

void Modulate() {
  for (int id = 0; id < PATCH_COUNT; ++id) {
    for (int type = 0; type < PATCH_PARAM_COUNT; ++type) {
      patch_set_lfo_on(id, type, 1);
      patch_set_lfo_amt(id, type, 0.1f);
      patch_set_lfo_freq(id, type, 5);
      patch_set_env_on(id, type, 1);
      patch_set_env_amt(id, type, 0.1f);
      patch_set_env_attack(id, type, 1);
      patch_set_env_decay(id, type, 1);
      patch_set_env_sustain(id, type, 0.5f);
    }
    patch_set_cutoff(id, 0.5f);
    patch_set_resonance(id, 0.5f);
  }
}

/// Interpolates and adds as many voices, at the same speeds, from the same frames.
class BareVoices {
 public:
  // Build this only after the notes are triggered, since it copies the voices' ratios. It borrows
  // the samples' frames, so it must not outlive them.
  BareVoices() {
    for (int i = 0; i < kVoices; ++i) {
      const Patch& patch = patches[i / PATCH_VOICE_COUNT];
      const double ratio = patch.voices[i % PATCH_VOICE_COUNT].ratio;
      // Positions and steps have 32 bits of whole frames above 32 bits of fraction: a ratio of 1.5
      // becomes 1.5 * 2^32.
      voices_[i] = {patch.sample.frames(), static_cast<uint64_t>(ratio * 4294967296.0), 0};
    }
  }

  void Play(float* buffer) {
    std::fill_n(buffer, 2 * kFrames, 0.0f);
    // One end serves all voices, because every patch holds the same file.
    const uint64_t end = static_cast<uint64_t>(patches[0].sample.count) << 32;
    for (Voice& voice : voices_) {
      uint64_t position = voice.position;
      for (int i = 0; i < kFrames; ++i) {
        const float* const at = voice.frames + 2 * static_cast<int64_t>(position >> 32);
        // The fraction's top 8 bits choose the weights: halfway between two frames that is row
        // 128. The four weights belong to the frames from one before the position to two after it,
        // which the sample's margins keep readable at both ends.
        const __m128 weights = _mm_loadu_ps(cubic_weights[position >> 24 & 255].data());
        const __m128 sum = _mm_loadu_ps(at - 2) * _mm_unpacklo_ps(weights, weights) +
                           _mm_loadu_ps(at + 2) * _mm_unpackhi_ps(weights, weights);
        auto* const out = reinterpret_cast<__m64*>(buffer + 2 * i);
        // Each weight was doubled for left and right, so the sum holds two stereo pairs. Adding
        // the upper pair to the lower one gives the frame, and only the lower half is stored.
        _mm_storel_pi(out, _mm_loadl_pi(sum, out) + sum + _mm_movehl_ps(sum, sum));
        position += voice.step;
        if (position >= end) position = 0;
      }
      voice.position = position;
    }
  }

 private:
  struct Voice {
    const float* frames;
    uint64_t step, position;
  };
  std::array<Voice, kVoices> voices_;
};

struct Times {
  double ours = 1e9, bare = 1e9;  // seconds for a frame of a voice
};

/// Plays all voices for 10 seconds.
Times PlayVoices() {
  patch_stop_all();
  for (int note = 0; note < PATCH_VOICE_COUNT; ++note) patch_trigger(0, 56 + note, 1, 0);
  BareVoices bare;
  std::vector<float> buffer(2 * kFrames);
  // Whole periods only: 480000 / 256 / 40 is cut to 46, so the turns together play about 9.8
  // seconds.
  constexpr int kTurns = 40, kPeriods = 10 * kRate / kFrames / kTurns;
  constexpr double kVoiceFrames = 1.0 * kPeriods * kFrames * kVoices;
  const auto play = [&] {
    for (int i = 0; i < kPeriods; ++i) mixer_mixdown(buffer.data(), kFrames);
  };
  const auto play_bare = [&] {
    for (int i = 0; i < kPeriods; ++i) bare.Play(buffer.data());
  };
  Times best;
  // Both take turns, so that they meet similar conditions, and the fastest turn counts, since
  // interruptions can only add time.
  for (int turn = 0; turn < kTurns; ++turn) {
    best.ours = std::min(best.ours, Seconds(play) / kVoiceFrames);
    best.bare = std::min(best.bare, Seconds(play_bare) / kVoiceFrames);
  }
  return best;
}

/// 64 files of a minute, beside a core's share of them in libsamplerate's best converter.
void AnotherRate(const std::string& file) {
  constexpr int kNewRate = 44100;
  CreatePatches(file);
  std::vector<float> converted(2 * 60 * kNewRate);
  SRC_DATA data{};
  data.data_in = patch_get_sample(0);
  data.data_out = converted.data();
  data.input_frames = patch_get_frames(0);
  data.output_frames = 60 * kNewRate;
  data.src_ratio = 1.0 * kNewRate / kRate;
  // This has to run before the rate changes, because the input is patch 0's own frames, which the
  // conversion replaces.
  const double one = Seconds([&] { src_simple(&data, SRC_SINC_BEST_QUALITY, 2); });
  const double all = Seconds([] {
    patch_set_samplerate(kNewRate);
    while (patch_take_samples()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  });
  // What a core would spend if the work were split evenly: with 8 cores, 8 of the 64 conversions.
  const double share = one * PATCH_COUNT / std::thread::hardware_concurrency();
  std::printf("%-28s %9.2f s            bare %9.2f   ratio %5.2f   goal <= 0.25\n",
              "64 samples, another rate", all, share, all / share);
}

}  // namespace

int main() {
  const house::ScratchFolder folder;
  // The engine's rate comes before the files, which have the same one, so that loading them needs
  // no resampling.
  patch_set_samplerate(kRate);
  CreatePatches(WriteNoise(folder.path("second.wav"), 1, kRate));
  const Times plain = PlayVoices();
  std::printf("%-28s %9.2f ns/frame     bare %9.2f   ratio %5.2f   goal <= 1.50\n", "512 voices",
              plain.ours * 1e9, plain.bare * 1e9, plain.ours / plain.bare);
  // The settings stay in the patches, so the plain voices have to be measured first.
  Modulate();
  const Times all = PlayVoices();
  // The load is the part of real time that all voices need on one thread: 20 ns for a frame of a
  // voice, times 512 voices and 48000 frames, is about 0.49.
  std::printf("%-28s %9.2f ns/frame     bare %9.2f   load  %5.2f   goal <= 0.50\n",
              "512 voices, all modulated", all.ours * 1e9, all.bare * 1e9,
              all.ours * kVoices * kRate);
  AnotherRate(WriteNoise(folder.path("minute.wav"), 60, kRate));
}
