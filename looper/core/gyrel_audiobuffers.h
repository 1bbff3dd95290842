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

/// A volume during one period. It gets to its new value over the first frames, so that no change
/// clicks.
struct Volume {
  float from = 1, to = 1;

  void Next(float vol) {
    from = to;
    to = vol;
  }

  /// Calls use(frame, volume) for each frame.
  template <typename Use>
  void ForFrames(nframes_t len, Use use) const {
    nframes_t i = 0;
    if (from != to) {
      const nframes_t fade = std::min(len, kFadeFrames);
      const float step = (to - from) / static_cast<float>(fade);
      for (; i < fade; ++i) use(i, from + static_cast<float>(i) * step);
    }
    for (; i < len; ++i) use(i, to);
  }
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

    // In this period, with the master input volume.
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

  /// The root's, at the start of each period.
  void UpdateVolumes(float inputvol);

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
