/*
 * Evens out the loudness of stereo audio and holds back its peaks. process() cuts the buffer into
 * parts. For each, process_part() first measures the levels of the whole part and sends the loud
 * ones through the peak followers and then the smoothers; only after that does it walk the frames
 * again to move the gains and scale the delayed audio. What must last from one part to the next is
 * kept in state_, so the cuts make no difference to the sound.
 */
#include "operators/audiofx_compressor.h"

#include <algorithm>
#include <cmath>

#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

namespace {

constexpr char kUnit[] = "audiofx_compressor";
constexpr MODULE_LOG Log(kUnit);

constexpr double kMaxLevel = 0.9;
constexpr double kNoiseFloor = 0.06;
constexpr double kLevelCoef = 0.001;
constexpr double kPeakFallCoef = 0.01;
constexpr double kSmoothCoef = 0.001;
constexpr double kGainFallCoef = 0.5 * kSmoothCoef;
constexpr double kMaxGain = 3;
constexpr double kMaxFastRatio = 9;
constexpr double kFastGainCoef = 0.000003;
constexpr double kLimitReleaseCoef = 0.001;

/// Each smoothing stage is a third slower than the one before.
constexpr auto kSmoothCoefs = [] {
  std::array<double, 16> coefs = {};
  double coef = kSmoothCoef;
  for (double& each : coefs) {
    each = coef;
    coef = coef * 2 / 3;
  }
  return coefs;
}();

// One step towards the goal: a coef of 0 keeps the value, 1 jumps to the goal.
double Mix(double coef, double goal, double value) { return coef * goal + (1 - coef) * value; }

double Power(double base, double exponent) {
  if (exponent == 1) return base;
  if (exponent == 0.5) return std::sqrt(base);
  if (exponent == 0.25) return std::sqrt(std::sqrt(base));
  return std::pow(base, exponent);
}

// Each stage waits for the one before it. A few stages at a time over many frames let the processor
// work on several frames at once.
constexpr size_t kGroup = 4;

void FollowPeaks(double* stages, std::span<double> levels) {
  double now[kGroup];
  std::copy_n(stages, kGroup, now);
  // Each stage's result is the next one's input and ends up in levels for the next group. A level
  // of 0.5 lifts stages at 0.2 to 0.5 at once; if 0 follows, the first falls to 0.495 and the
  // second only to 0.49995.
  for (double& level : levels)
    for (double& stage : now)
      level = stage = level > stage ? level : Mix(kPeakFallCoef, level, stage);
  std::copy_n(now, kGroup, stages);
}

void Smooth(double* stages, const double* coefs, std::span<double> levels, double* highest) {
  double now[kGroup];
  std::copy_n(stages, kGroup, now);
  for (size_t n = 0; n < levels.size(); ++n)
    for (size_t k = 0; k < kGroup; ++k) {
      levels[n] = now[k] = Mix(coefs[k], levels[n], now[k]);
      highest[n] = std::max(highest[n], now[k]);
    }
  std::copy_n(now, kGroup, stages);
}

/// 0, which a missing argument gives, stands for a usable value.
double OrInstead(float value, double instead) {
  // NaN has to go too: once in a gain, it would stay there.
  return value == 0 || std::isnan(value) ? instead : value;
}

}  // namespace

ADVANCED_COMPRESSOR::ADVANCED_COMPRESSOR(double peak_limit, double release_time, double fast_crate,
                                         double overall_crate)
    : ADVANCED_COMPRESSOR() {
  set_parameters({static_cast<float>(peak_limit), static_cast<float>(release_time),
                  static_cast<float>(fast_crate), static_cast<float>(overall_crate)});
  Log(VMR_LOGGER::INFO, "(audiofx_compressor) Advanced compressor enabled; peak limit ",
      hxu_number_to_string(state_.peak_limit, 2), " release time ",
      hxu_number_to_string(release_time, 2), " cfrate ", hxu_number_to_string(state_.fast_crate, 2),
      " crate ", hxu_number_to_string(state_.overall_crate, 2), ".");
}

std::span<const PARAMETER<ADVANCED_COMPRESSOR>> ADVANCED_COMPRESSOR::parameters() {
  using E = ADVANCED_COMPRESSOR;
  static constexpr PARAMETER<E> table[] = {
      {"peak-limit-%", [](const E& e) { return static_cast<float>(e.state_.peak_limit); },
       [](E& e, float value) {
         e.state_.peak_limit = OrInstead(value, 69);
         // A gain below 0 would have no power.
         e.state_.target_level = 0.01 * kMaxLevel * std::max(e.state_.peak_limit, 0.001);
       }},
      {"release-time-sec", [](const E& e) { return static_cast<float>(e.state_.release_time); },
       [](E& e, float value) { e.set_release_time(value); }},
      {"fast-crate", [](const E& e) { return static_cast<float>(e.state_.fast_crate); },
       [](E& e, float value) { e.state_.fast_crate = OrInstead(value, 0.5); }},
      {"overall-crate", [](const E& e) { return static_cast<float>(e.state_.overall_crate); },
       [](E& e, float value) { e.state_.overall_crate = OrInstead(value, 1); }},
  };
  return table;
}

void ADVANCED_COMPRESSOR::set_release_time(float seconds) {
  DBC_REQUIRE(samples_per_second() != 0, "samples_per_second() != 0");
  // The coefficient is one frame's share of the release: 0.01 s at 44100 Hz is 441 frames and
  // gives 1 / 441. A negative time gives 0, and then the slow gain can't rise.
  state_.release_time = OrInstead(seconds, 0.01);
  // Outside 0 to 1 the gain would grow without end.
  state_.release_coef = std::clamp(1 / (samples_per_second() * state_.release_time), 0.0, 1.0);
}

/// Moves the slow gain after the highest level of all smoothers.
inline void ADVANCED_COMPRESSOR::follow_level(STATE& state, double highest) {
  // The level is a square, hence the root: a target of 0.621 and a level of 0.36 ask for 0.621 /
  // 0.6 = 1.035. Only frames above the noise floor get here, so it doesn't divide by 0.
  double desired = state.target_level / std::sqrt(highest);
  if (state.overall_crate < 0.99) desired = Power(desired, state.overall_crate);
  state.gain = Mix(state.gain > desired ? kGainFallCoef : state.release_coef, desired, state.gain);
  state.limited_gain = std::min(state.gain, desired);
}

/// The fast gain corrects the slow one, falling at once and rising very slowly.
inline double ADVANCED_COMPRESSOR::next_gain(STATE& state) {
  // Splits the gain into two factors. With a limited gain of 0.25 and an exponent of 0.5 both are
  // 0.5. When the limited gain returns to 1, this one follows at once, but the other has barely
  // left 0.5. The lower bound keeps the divisor away from 0.
  const double fast_level =
      Power(std::clamp(state.limited_gain, 0.0001, kMaxGain), state.fast_crate);
  const double target = std::min(state.limited_gain / fast_level, kMaxFastRatio);
  state.fast_gain = state.fast_gain > target ? target : Mix(kFastGainCoef, target, state.fast_gain);
  return state.fast_gain * fast_level;
}

void ADVANCED_COMPRESSOR::process() {
  // Such a buffer is neither changed nor delayed.
  if (sbuf_repp->number_of_channels() < 2) return;
  const std::span<float> left = samples(0), right = samples(1);
  for (size_t start = 0; start < left.size(); start += kPart) {
    const size_t length = std::min(kPart, left.size() - start);
    process_part(left.data() + start, right.data() + start, length);
  }
}

void ADVANCED_COMPRESSOR::process_part(float* left, float* right, size_t length) {
  STATE& state = state_;

  // The levels above the noise floor, and what the stages make of them.
  bool is_loud[kPart];
  double levels[kPart], highest[kPart];
  size_t loud = 0;
  for (size_t n = 0; n < length; ++n) {
    const double power = double{left[n]} * left[n] + double{right[n]} * right[n];
    state.level_sq = Mix(kLevelCoef, power, state.level_sq);
    // In silence the level would shrink into denormal numbers, which are slow to compute with.
    if (state.level_sq < 1e-200) state.level_sq = 0;
    is_loud[n] = state.level_sq > kNoiseFloor * kNoiseFloor;
    // Packed without gaps: quiet frames move neither the stages nor the slow gain.
    if (is_loud[n]) levels[loud++] = state.level_sq;
  }
  // Group after group gives the same as frame after frame, since a stage needs only its own past
  // and the stage before. The number of stages must be a multiple of kGroup.
  for (size_t k = 0; k < state.peak_stages.size(); k += kGroup)
    FollowPeaks(&state.peak_stages[k], {levels, loud});
  std::copy_n(levels, loud, highest);
  for (size_t k = 0; k < state.smooth_stages.size(); k += kGroup)
    Smooth(&state.smooth_stages[k], &kSmoothCoefs[k], {levels, loud}, highest);

  // Steps on with the loud frames only, just as levels was filled.
  const double* next_highest = highest;
  for (size_t n = 0; n < length; ++n) {
    state.history[state.history_pos] = {left[n], right[n]};
    // The slot after the newest frame holds the oldest, so 1000 slots delay by 999 frames.
    if (++state.history_pos == static_cast<int>(state.history.size())) state.history_pos = 0;
    if (is_loud[n]) follow_level(state, *next_highest++);

    const double gain = next_gain(state);
    const FRAME late = state.history[state.history_pos];
    const FRAME out = {late.left * gain, late.right * gain};
    const auto ratio = [](double sample) {
      return std::fabs(sample) >= kMaxLevel ? kMaxLevel / std::fabs(sample) : 1.0;
    };
    const double ratio_right = ratio(out.right);
    // Both limiter values fall at once and rise slowly. A sample of 1.8 has a ratio of 0.5; the
    // values drop to 0.25, and the root taken below brings the sample to 0.9.
    const double lowest = std::min(ratio_right, ratio(out.left));
    // The release goes towards the right channel's ratio alone.
    state.limit_target = lowest * lowest > state.limit_target
                             ? Mix(kLimitReleaseCoef, ratio_right, state.limit_target)
                             : lowest * lowest;
    state.limit_gain = state.limit_target > state.limit_gain
                           ? Mix(kLimitReleaseCoef, state.limit_target, state.limit_gain)
                           : state.limit_target;
    const double limit = std::sqrt(state.limit_gain);
    left[n] = out.left * limit;
    right[n] = out.right * limit;
  }
}
