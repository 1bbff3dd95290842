/*
 * Changes the level of the bound buffer in place, one channel after another. The tables from
 * parameters() connect the users' values with the fields that process() reads, so init() has to
 * bind a buffer before process() runs. The noise gate and the compressor also remember something
 * of each channel between periods: they work on a local copy and store it back when the channel is
 * done.
 */
#include "operators/audiofx_amplitude.h"

#include <algorithm>
#include <cmath>

#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

namespace {

constexpr MODULE_LOG Log("audiofx_amplitude");

void Amplify(std::span<float> samples, float gain) {
#pragma GCC unroll 4
  for (float& sample : samples) sample *= gain;
}

}  // namespace

std::span<const PARAMETER<EFFECT_AMPLIFY>> EFFECT_AMPLIFY::parameters() {
  static constexpr PARAMETER<EFFECT_AMPLIFY> table[] = {percent<&EFFECT_AMPLIFY::gain_>("amp-%")};
  return table;
}

void EFFECT_AMPLIFY::process() {
  // init() only keeps the buffer here and doesn't set channels(), so the loop goes by the buffer's
  // own count and not by bound_channels().
  for (int c = 0; c < sbuf_repp->number_of_channels(); ++c) Amplify(samples(c), gain_);
}

std::span<const PARAMETER<EFFECT_AMPLIFY_CHANNEL>> EFFECT_AMPLIFY_CHANNEL::parameters() {
  using E = EFFECT_AMPLIFY_CHANNEL;
  static constexpr PARAMETER<E> table[] = {
      percent<&E::gain_>("amp-%"),
      {"channel", [](const E& e) { return static_cast<float>(e.channel_); },
       [](E& e, float value) {
         // Numbers below 1 and NaN leave the channel as it was; 5000 becomes 1024.
         if (value >= 1) e.channel_ = std::clamp(whole_number(value), 1, kMaxChannels);
       },
       PARAMETER_RANGE{.default_value = 1, .lower = 1, .integer = true}},
  };
  return table;
}

void EFFECT_AMPLIFY_CHANNEL::process() {
  // Channel 2 is samples(1). If the buffer has no such channel, nothing changes.
  if (channel_ >= 1 && channel_ <= bound_channels()) Amplify(samples(channel_ - 1), gain_);
}

std::span<const PARAMETER<EFFECT_AMPLIFY_CLIPCOUNT>> EFFECT_AMPLIFY_CLIPCOUNT::parameters() {
  using E = EFFECT_AMPLIFY_CLIPCOUNT;
  static constexpr PARAMETER<E> table[] = {
      percent<&E::gain_>("amp-%"),
      plain<&E::max_clipped_>("max-clipped-samples"),
  };
  return table;
}

void EFFECT_AMPLIFY_CLIPCOUNT::process() {
  for (int c = 0; c < sbuf_repp->number_of_channels(); ++c) {
    const std::span<float> channel = samples(c);
    // Amplified first, because the count is about what leaves the effect.
    Amplify(channel, gain_);
    // Only the clipped samples at the end can go on in the next channel or period.
    const auto last = std::find_if(channel.rbegin(), channel.rend(),
                                   [](float sample) { return !(std::fabs(sample) > 1); });
    // If a channel ends with three clipped samples after a lower one, the count is 3. If the next
    // channel has four samples and all clip, `last` is rend(), nothing is reset and the count goes
    // on to 7.
    if (last != channel.rend()) clipped_ = 0;
    clipped_ += last - channel.rbegin();
  }
  if (max_clipped_ != 0 && clipped_ > max_clipped_)
    Log(VMR_LOGGER::INFO, "(audiofx_amplitude) WARNING! Signal is clipping! ", clipped_,
        " consecutive clipped samples.");
}

std::span<const PARAMETER<EFFECT_LIMITER>> EFFECT_LIMITER::parameters() {
  static constexpr PARAMETER<EFFECT_LIMITER> table[] = {
      percent<&EFFECT_LIMITER::limit_>("limit-%")};
  return table;
}

void EFFECT_LIMITER::process() {
  // A local copy, because the compiler must otherwise assume that writing a sample could change
  // the float limit_.
  const float limit = limit_;
  for (int c = 0; c < sbuf_repp->number_of_channels(); ++c) {
#pragma GCC unroll 4
    for (float& sample : samples(c)) {
      // With a limit of 0.8, 1.2 becomes 0.8 and -1.2 becomes -0.8. NaN fails both comparisons and
      // stays.
      const float below = sample > limit ? limit : sample;
      sample = below < -limit ? -limit : below;
    }
  }
}

std::span<const PARAMETER<EFFECT_NORMAL_PAN>> EFFECT_NORMAL_PAN::parameters() {
  using E = EFFECT_NORMAL_PAN;
  static constexpr PARAMETER<E> table[] = {plain<&E::right_, &E::compute_gains>(
      "right-%", PARAMETER_RANGE{.default_value = 50, .lower = 0, .upper = 100})};
  return table;
}

// Has to follow each change of right_, since process() reads only the gains. 25 gives left 1 and
// right 0.5, 75 gives left 0.5 and right 1, and 50 leaves both at 1.
void EFFECT_NORMAL_PAN::compute_gains() {
  right_gain_ = right_ < 50 ? right_ * 0.02 : 1;
  left_gain_ = right_ > 50 ? (100 - right_) * 0.02 : 1;
}

void EFFECT_NORMAL_PAN::process() {
  const float gains[] = {left_gain_, right_gain_};
  // A mono buffer gets the left gain alone; channels after the second are left as they are.
  for (int c = 0; c < std::min(2, sbuf_repp->number_of_channels()); ++c)
    Amplify(samples(c), gains[c]);
}

std::span<const PARAMETER<EFFECT_NOISEGATE>> EFFECT_NOISEGATE::parameters() {
  using E = EFFECT_NOISEGATE;
  static constexpr PARAMETER<E> table[] = {
      percent<&E::threshold_>("threshold-level-%"),
      milliseconds<&E::pre_hold_>("pre-hold-time-msec"),
      milliseconds<&E::attack_>("attack-time-msec"),
      milliseconds<&E::post_hold_>("post-hold-time-msec"),
      milliseconds<&E::release_>("release-time-msec"),
  };
  return table;
}

// Each channel goes around waiting, attacking, active, holding, releasing and back to waiting;
// only attacking can also fall back. The state and its count outlast the period, so a ramp can go
// on in the next buffer.
void EFFECT_NOISEGATE::process() {
  constexpr int kLevel = VMR_LOGGER::OBJECTS;
  for (int c = 0; c < bound_channels(); ++c) {
    CHANNEL now = channels_[c];
    // Each state begins to count at 0.
    const auto enter = [&now](STATE state) { now = {state, 0}; };
    for (float& sample : samples(c)) {
      const bool quiet = threshold_ >= std::fabs(sample);
      switch (now.state) {
        case WAITING:
          if (!quiet) {
            // Only an unbroken run of quiet samples starts the attack.
            now.count = 0;
          } else if (++now.count >= pre_hold_) {
            enter(ATTACKING);
            Log(kLevel, "(audiofx) noisegate - from waiting to attacking");
          }
          break;
        case ATTACKING:
          if (!quiet) {
            // The loud sample passes at full level; the ramp is given up, not turned around.
            enter(WAITING);
            Log(kLevel, "(audiofx) noisegate - from attack to waiting");
          } else if (++now.count >= attack_) {
            sample = 0;
            enter(ACTIVE);
            Log(kLevel, "(audiofx) noisegate - from attack to active");
          } else {
            // With an attack of 4 samples the factors are 0.75, 0.5 and 0.25, and the fourth
            // sample is 0. An attack of 0 never gets to this division.
            sample *= 1 - now.count / attack_;
          }
          break;
        case ACTIVE:
          sample = 0;
          if (!quiet) {
            // The sample that ends the silence is itself still silenced, and isn't counted in the
            // holding time.
            enter(HOLDING);
            Log(kLevel, "(audiofx) noisegate - from active to holding");
          }
          break;
        case HOLDING:
          sample = 0;
          // Quiet samples neither count nor reset the count, so holding lasts until enough loud
          // ones have come.
          if (!quiet && ++now.count >= post_hold_) {
            enter(RELEASING);
            Log(kLevel, "(audiofx) noisegate - from holding to release");
          }
          break;
        case RELEASING:
          // Goes on whether the samples are loud or quiet. With a release of 4 the factors are
          // 0.25, 0.5 and 0.75, and the fourth sample passes whole; a release of 0 never divides.
          if (++now.count >= release_) {
            enter(WAITING);
            Log(kLevel, "(audiofx) noisegate - from releasing to waiting");
          } else {
            sample *= now.count / release_;
          }
          break;
      }
    }
    channels_[c] = now;
  }
}

std::span<const PARAMETER<EFFECT_COMPRESS>> EFFECT_COMPRESS::parameters() {
  using E = EFFECT_COMPRESS;
  // Every 6 dB double the ratio: 0 gives 1, 6 gives 2 and 12 gives 4. The exponent stops at 100 so
  // that the result fits into a float.
  static constexpr PARAMETER<E> table[] = {
      {"compression-rate-dB",
       [](const E& e) { return static_cast<float>(6 * std::log2(double{e.ratio_})); },
       [](E& e, float value) { e.ratio_ = std::exp2(std::min(value / 6.0, 100.0)); },
       PARAMETER_RANGE{.default_value = 1, .lower = 0, .upper = 99, .logarithmic = true}},
      percent<&E::threshold_>("threshold-%",
                              PARAMETER_RANGE{.default_value = 30, .lower = 0, .upper = 100}),
  };
  return table;
}

void EFFECT_COMPRESS::process() {
  const double ratio = ratio_;
  // Nearer to 0 the division by the last input would make noise of any sound.
  const float threshold = std::max(0.005f, threshold_);
  for (int c = 0; c < bound_channels(); ++c) {
    CHANNEL last = channels_[c];
    std::span<float> channel = samples(c);
    if (first_sample_ && !channel.empty()) {
      first_sample_ = false;
      last = {channel[0], channel[0]};
      // The first sample passes unchanged; it only serves the next one for comparison.
      channel = channel.subspan(1);
    }
    for (float& sample : channel) {
      const float input = sample;
      if (!(threshold >= std::fabs(input))) {
        // With ratio 2 and 0.4 as the last input and output, 0.6 gives a delta of 0.1 and an
        // output of 0.5. That is 1.25 times the last input, so the sample becomes 1.25 * 0.4 =
        // 0.5. If 0.8 follows, 0.7 / 0.6 of 0.5 makes about 0.583.
        const float delta = (double{input} - last.input) / ratio;
        float output = last.input + delta;
        // After silence there is nothing to compare with: the change is all there is.
        if (last.input != 0) {
          const float change = output / last.input;
          output = change * last.output;
        }
        // NaN fails the comparison and becomes 1.
        sample = output <= 1 ? std::max(output, -1.0f) : 1.0f;
      }
      // A sample within the threshold is stored as both input and output, so compression starts
      // afresh from the true level after it.
      last = {input, sample};
    }
    channels_[c] = last;
  }
}
