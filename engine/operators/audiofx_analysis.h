// Effects that measure the audio and leave it as it is.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "basics/relaxed.h"
#include "operators/audiofx.h"

/// Without parameters; what is measured can be read as output parameters.
class EFFECT_ANALYSIS : public EFFECT_BASE {
 public:
  std::string parameter_names() const override { return ""; }
  void set_parameter(int, float) override {}
  float get_parameter(int) const override { return 0; }
};

/// A histogram of amplitudes, peaks and clipped samples.
class EFFECT_VOLUME_BUCKETS : public PARAMETERS<EFFECT_VOLUME_BUCKETS, EFFECT_ANALYSIS> {
 public:
  EFFECT_VOLUME_BUCKETS() = default;
  EFFECT_VOLUME_BUCKETS(const EFFECT_VOLUME_BUCKETS& source);
  static std::span<const PARAMETER<EFFECT_VOLUME_BUCKETS>> parameters();

  std::string name() const override { return "Volume analysis"; }
  void init(SAMPLE_BUFFER* sbuf) override;
  void process() override;
  /// Any thread may ask while the engine runs. Starts the period's counts again, but not in
  /// cumulative mode.
  std::string status() override;

  /// What all audio so far can be amplified with before it clips.
  float max_multiplier() const;
  void reset_statistics();

 private:
  static constexpr int kBuckets = 16;

  struct CHANNEL {
    uint64_t samples = 0;
    std::array<uint64_t, kBuckets> buckets = {};
  };
  struct SIDE {
    Relaxed<float> peak;
    uint64_t clipped = 0;
  };
  /// One for the samples from 0 up and one for those below.
  struct PEAKS {
    SIDE positive, negative;
  };

  /// Guards the statistics. The engine thread doesn't wait for it: it skips a buffer.
  mutable std::mutex lock_;
  std::vector<CHANNEL> channels_;
  PEAKS period_, all_;
  Relaxed<bool> cumulative_ = false;
};

/// The highest amplitude of each channel since that channel's parameter was last read.
class EFFECT_VOLUME_PEAK : public EFFECT_ANALYSIS {
 public:
  std::string name() const override { return "Peak amplitude watcher"; }
  std::string parameter_names() const override;
  float get_parameter(int param) const override;
  void describe_parameter(int param, PARAMETER_INFO* info) const override;
  EFFECT_VOLUME_PEAK* clone() const override { return new EFFECT_VOLUME_PEAK(*this); }
  EFFECT_VOLUME_PEAK* new_instance() const override { return new EFFECT_VOLUME_PEAK(); }

  void init(SAMPLE_BUFFER* sbuf) override;
  void process() override;

 private:
  mutable std::vector<Relaxed<float>> peaks_;
};

/// Each channel's DC offset.
class EFFECT_DCFIND : public EFFECT_ANALYSIS {
 public:
  std::string name() const override { return "DC-Find"; }
  std::string description() const override { return "Calculates the DC-offset."; }
  std::string parameter_names() const override;
  float get_parameter(int param) const override {
    return param > 0 ? dc_adjust_value(param - 1) : 0;
  }
  void describe_parameter(int param, PARAMETER_INFO* info) const override;
  EFFECT_DCFIND* clone() const override { return new EFFECT_DCFIND(*this); }
  EFFECT_DCFIND* new_instance() const override { return new EFFECT_DCFIND(); }

  void init(SAMPLE_BUFFER* sbuf) override { bind(sbuf, channels_); }
  void process() override;
  std::string status() override;

  /// What removes the offset when it is added to every sample. Channels count from 0.
  float dc_adjust_value(int channel) const;

 private:
  struct CHANNEL {
    Relaxed<double> sum = 0;
    Relaxed<int64_t> samples = 0;
  };
  std::vector<CHANNEL> channels_;
};
