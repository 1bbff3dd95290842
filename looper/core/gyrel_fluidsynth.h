// The built-in SoundFont synthesizer.
#pragma once

#include <fluidsynth.h>

#include <array>
#include <memory>
#include <vector>

#include "basics/relaxed.h"
#include "looper/core/gyrel_browser.h"
#include "looper/core/gyrel_processor.h"

/// Sounds as the last input, so that it can be recorded. A child of the root.
class FluidSynthProcessor : public Processor, public EventListener {
 public:
  /// Loads the SoundFonts.
  explicit FluidSynthProcessor(Gyrel& app);
  ~FluidSynthProcessor() override;

  /// Renders, and sets the last one of `ab.ins`.
  void process(bool pre, nframes_t len, AudioBuffers& ab) override;
  void ReceiveEvent(Event& ev, EventProducer* from) override;

  /// Shows the SoundFonts' sounds in the patch browser. Before periods run.
  void SetupPatches();

  // Any thread. Both take effect with the next period.

  /// Notes, `transpose` semitones higher, controllers and pitch bends; others are ignored, and all
  /// while it is disabled.
  void ReceiveMIDIEvent(const Event& ev, int transpose);
  void SendPatchChange(const PatchItem& patch);

  Relaxed<char> enable = 1;  ///< to read; FluidSynthEnableEvent changes it

 private:
  void Render(nframes_t len);

  const bool stereo_;
  std::vector<sample_t> left_, right_;
  Volume volume_;

  /// The synthesizer's rate has a limit. Above it, this many of our frames are one of its own.
  const nframes_t factor_;
  nframes_t phase_ = 0;  ///< of our next frame in its own
  std::vector<sample_t> rendered_[2];
  std::array<sample_t, 4> last_[2] = {};  ///< its last frames

  // Once periods run, they are the audio thread's alone, so they need no locks.
  const std::unique_ptr<fluid_settings_t, decltype(&delete_fluid_settings)> settings_;
  std::unique_ptr<fluid_synth_t, decltype(&delete_fluid_synth)> synth_;
};
