// The sample buffers of one period, and what is set and measured for each input.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "basics/relaxed.h"
#include "looper/core/gyrel_types.h"

struct GyrConfig;

/// Left (or mono) and right buffer; the right one is null for mono.
struct StereoBuffer {
  sample_t* left = nullptr;
  sample_t* right = nullptr;
};

/// A volume in time. It takes kFadeFrames to get to a new value, so that no change clicks.
class Volume {
 public:
  explicit Volume(float vol = 1) : now_(vol), to_(vol) {}

  /// From the next frame on it goes to `vol`.
  void Set(float vol) {
    if (vol == to_) return;
    to_ = vol;
    rest_ = kFadeFrames;
  }
  /// It is 0 and stays there.
  bool IsSilent() const { return now_ == 0 && to_ == 0; }

  /// Calls use(frame, volume) for each of the next frames.
  template <typename Use>
  void ForFrames(nframes_t len, Use use) const {
    const nframes_t fade = std::min(len, rest_);
    const float step = GetStep();
    nframes_t i = 0;
    for (; i < fade; ++i) use(i, now_ + static_cast<float>(i) * step);
    for (; i < len; ++i) use(i, to_);
  }
  /// They have passed.
  void Advance(nframes_t len) {
    now_ = len < rest_ ? now_ + static_cast<float>(len) * GetStep() : to_;
    rest_ -= std::min(len, rest_);
  }

 private:
  float GetStep() const { return rest_ > 0 ? (to_ - now_) / static_cast<float>(rest_) : 0; }

  float now_, to_;
  nframes_t rest_ = 0;  ///< frames until it gets there
};

/// Volume, meter and selection of each input. Changed only in the audio thread, by AudioQueue; read
/// anywhere.
class InputSettings {
 public:
  struct Input {
    Relaxed<char> selected = 1;  ///< for recording
    Relaxed<float> vol = 1;
    Relaxed<float> dvol = 1;  ///< the volume's factor in each period
    Relaxed<float> peak = 0;  ///< held for a second

    // With the master input volume.
    Volume heard, recorded;

    // The running mean, which is taken off as DC offset.
    double sum[2] = {};
    float avg[2] = {};
    uint64_t cnt = 0, peaktime = 0;
  };

  explicit InputSettings(const GyrConfig& cfg);

  int GetNumInputs() const { return static_cast<int>(inputs_.size()); }
  /// Counted from 0. `n` is valid: commands check it where it comes in.
  Input& operator[](int n) { return inputs_[n]; }
  const Input& operator[](int n) const { return inputs_[n]; }

  /// Whether a selected input is stereo. Any thread.
  bool IsSelectedStereo() const;

  /// The root's, at the start of each period. The last one had `len` frames.
  void UpdateVolumes(float inputvol, nframes_t len);

 private:
  const GyrConfig& cfg_;
  std::vector<Input> inputs_;
};

/// A table for the audio thread: it borrows the buffers of the audio server or of a processor.
class AudioBuffers {
 public:
  explicit AudioBuffers(const GyrConfig& cfg);

  /// The external inputs, then the built-in synthesizer. Null: silent.
  std::vector<StereoBuffer> ins;
  StereoBuffer out;

  enum class Which { kSelected, kAll };
  /// Adds inputs at their volumes, without their DC offset, to `dest`. A mono input goes to both
  /// sides.
  void MixInputs(nframes_t len, const StereoBuffer& dest, const InputSettings& iset,
                 Which which) const;
  /// Brings the selected inputs' meters and DC offsets up to date: once in a period, after mixing.
  void MeasureInputs(nframes_t len, nframes_t srate, InputSettings& iset) const;
};
