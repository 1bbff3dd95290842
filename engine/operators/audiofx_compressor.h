#pragma once

#include <array>
#include <string>

#include "operators/audiofx_amplitude.h"

/// A stereo compressor that looks ahead, with a peak limiter behind it.
///
/// It follows the level of both channels together and moves a slow gain towards a target level. The
/// audio comes out 999 frames late, so that the gain is down before a peak arrives. A frame that
/// would still be above 90 % is scaled down, both channels alike.
class ADVANCED_COMPRESSOR : public PARAMETERS<ADVANCED_COMPRESSOR, EFFECT_AMPLITUDE> {
 public:
  /// The parameters must be set before it processes.
  ADVANCED_COMPRESSOR() { init_state(); }
  ADVANCED_COMPRESSOR(double peak_limit, double release_time, double fast_crate,
                      double overall_crate);
  static std::span<const PARAMETER<ADVANCED_COMPRESSOR>> parameters();

  std::string name() const override { return "Advanced compressor"; }
  void init(SAMPLE_BUFFER* sbuf) override { bind(sbuf); }
  void process() override;
  void forget_sound() override { state_ = {SETTINGS(state_)}; }
  int output_channels(int) const override { return 2; }

  /// Forgets all audio, gains and parameters.
  void init_state() { state_ = {}; }

 private:
  static constexpr size_t kPart = 256;

  struct FRAME {
    double left = 0, right = 0;
  };
  struct SETTINGS {
    // The parameters as they are read back.
    double peak_limit = 100;  // percent
    double release_time = 0;  // seconds
    double fast_crate = 1;    // exponents
    double overall_crate = 1;

    // What follows from them.
    double target_level = 0.9;
    double release_coef = 0;
  };
  struct STATE : SETTINGS {
    // Levels are squares of amplitudes.
    double level_sq = 0;
    /// Followers that rise at once and fall slowly, each behind the one before.
    std::array<double, 12> peak_stages = {};
    /// Ever slower smoothers behind them.
    std::array<double, 16> smooth_stages = {};

    double gain = 1;
    double limited_gain = 1;
    double fast_gain = 1;
    // Squares of what the limiter multiplies with.
    double limit_target = 1;
    double limit_gain = 1;

    std::array<FRAME, 1000> history = {};
    int history_pos = 0;
  };

  void set_release_time(float seconds);
  static void follow_level(STATE& state, double highest);
  static double next_gain(STATE& state);
  /// At most kPart frames.
  void process_part(float* left, float* right, size_t length);

  STATE state_;
};
