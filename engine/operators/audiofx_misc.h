// DC correction, pitch shift and audio stamps.
#pragma once

#include <string>
#include <vector>

#include "operators/audio-stamp.h"
#include "operators/audiofx.h"

/// Adds a number to each channel. Its first parameter says how many there are, and so how many
/// parameters follow.
class EFFECT_DCFIX : public EFFECT_BASE {
 public:
  std::string name() const override { return "DC-Fix"; }
  std::string description() const override { return "Adjusts DC-offset."; }
  std::string parameter_names() const override;
  void set_parameter(int param, float value) override;
  float get_parameter(int param) const override;
  bool is_parameter_count(int param) const override { return param == 1; }
  EFFECT_DCFIX* clone() const override { return new EFFECT_DCFIX(*this); }
  EFFECT_DCFIX* new_instance() const override { return new EFFECT_DCFIX(); }

  void init(SAMPLE_BUFFER* sbuf) override;
  void process() override;

 private:
  std::vector<float> deltas_;
};

/// Changes the pitch by changing the buffer's length.
class EFFECT_PITCH_SHIFT : public PARAMETERS<EFFECT_PITCH_SHIFT, EFFECT_BASE> {
 public:
  static std::span<const PARAMETER<EFFECT_PITCH_SHIFT>> parameters();

  std::string name() const override { return "Pitch shifter"; }
  std::string description() const override { return "Modify audio pitch by altering its length."; }
  void init(SAMPLE_BUFFER* sbuf) override;
  void release() override { sbuf_repp = nullptr; }
  void process() override;
  void restart() override { resampled_.restart_resampling(); }
  long output_samples(long input_samples) const override;

 private:
  void set_shift(float shift);
  void compute_target_rate();

  float shift_ = 100;  // percent
  /// What the buffer is resampled to; 0 while none is bound.
  int target_rate_ = 0;
  /// Keeps the resampler's state: the chain's buffer may pass several pitch shifters.
  SAMPLE_BUFFER resampled_;
};

/// Keeps a copy of each buffer that passes, for controllers.
class EFFECT_AUDIO_STAMP : public PARAMETERS<EFFECT_AUDIO_STAMP, EFFECT_BASE>, public AUDIO_STAMP {
 public:
  static std::span<const PARAMETER<EFFECT_AUDIO_STAMP>> parameters();

  std::string name() const override { return "Audio stamp"; }
  std::string description() const override { return "Takes a snapshot of passing audio buffers."; }
  void init(SAMPLE_BUFFER* sbuf) override;
  void release() override { sbuf_repp = nullptr; }
  void process() override { store_stamp(sbuf_repp); }
};
