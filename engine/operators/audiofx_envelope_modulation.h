// Effects that multiply the audio with an envelope which repeats.
#pragma once

#include <cstdint>
#include <string>

#include "operators/audiofx.h"

/// Groups them.
class EFFECT_ENV_MOD : public EFFECT_BASE {};

/// The gain swings once a beat, as a sine without its sign.
class EFFECT_TREMOLO : public PARAMETERS<EFFECT_TREMOLO, EFFECT_ENV_MOD> {
 public:
  explicit EFFECT_TREMOLO(float bpm = 60, float depth = 100) { set_parameters({bpm, depth}); }
  static std::span<const PARAMETER<EFFECT_TREMOLO>> parameters();

  std::string name() const override { return "Tremolo"; }
  void process() override;
  void restart() override { phase_ = 0; }

 private:
  float frequency_ = 0.5;  // Hz: two beats are one period of the sine
  float depth_ = 1;
  double phase_ = 0;  // of the latest sample
};

/// Silences the part of each period after the gate's open time.
class EFFECT_PULSE_GATE : public PARAMETERS<EFFECT_PULSE_GATE, EFFECT_ENV_MOD> {
 public:
  explicit EFFECT_PULSE_GATE(float frequency = 1, float on_time = 50) {
    set_parameters({frequency, on_time});
  }
  static std::span<const PARAMETER<EFFECT_PULSE_GATE>> parameters();

  std::string name() const override { return "Pulse Gate"; }
  void process() override;
  void restart() override { position_ = 0; }

 private:
  void set_frequency(float frequency);
  void set_on_time(float percent);

  float frequency_ = 1;
  float on_time_ = 0;  // percent
  // Frames. A new frequency leaves the open time as it is until that is set again.
  int64_t period_ = 0, on_ = 0, position_ = 0;
};

/// The same with a tempo. The open time is a percentage here too, whatever its name says.
class EFFECT_PULSE_GATE_BPM : public PARAMETERS<EFFECT_PULSE_GATE_BPM, EFFECT_ENV_MOD> {
 public:
  explicit EFFECT_PULSE_GATE_BPM(float bpm = 120, float on_time = 5) {
    set_parameters({bpm, on_time});
  }
  static std::span<const PARAMETER<EFFECT_PULSE_GATE_BPM>> parameters();

  std::string name() const override { return "Pulse gate BPM"; }
  void init(SAMPLE_BUFFER* sbuf) override;
  void set_samples_per_second(int rate) override;
  void process() override { gate_.process(); }
  void restart() override { gate_.restart(); }

 private:
  EFFECT_PULSE_GATE gate_;
};
