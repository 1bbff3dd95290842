/*
 * Computes what shapes a voice over time: a frame clock, gain and interpolation tables, envelopes
 * and LFOs. An envelope is set and triggered, an LFO initialised, and then each is ticked block by
 * block, keeping its place between the calls so that the blocks join without a seam. Rate and
 * tempo are shared by all, but are read only when times and speeds are converted, so a change
 * leaves running envelopes and LFOs as they are.
 */
#include "sampler/engine/dsp.h"

#include <emmintrin.h>

#include <algorithm>
#include <chrono>
#include <climits>
#include <cmath>
#include <cstring>
#include <numbers>

namespace {

Relaxed<int> samplerate = 44100;
Relaxed<float> tempo = 120;

/// The tables' values have six decimals.
float six_decimals(double value) { return static_cast<float>(std::round(value * 1e6) / 1e6); }

/// One cycle, with the values before and after it that interpolation reads.
struct Wave {
  template <typename Shape>
  explicit Wave(Shape shape) {
    // Wraps around at both ends: the value before the first is shape(255), and the two after the
    // last are shape(0) and shape(1).
    for (int i = -1; i < 258; ++i) values[i + 1] = static_cast<float>(shape(i & 255));
  }
  std::array<float, 259> values;
};

// In the order of `lfo_shape`, which is the index.
const std::array<Wave, 4> waves = {
    Wave([](int i) { return std::sin(2 * std::numbers::pi * i / 255); }),
    Wave([](int i) {
      // Rises to 1 at 64, falls through 0 at 128 to -1 at 192, and climbs back towards 0.
      return (i < 64 ? i : i < 192 ? 128 - i : i - 256) / 64.0;
    }),
    Wave([](int i) { return 2 * i / 255.0 - 1; }),
    Wave([](int i) { return i < 128 ? 1.0 : -1.0; }),
};

}  // namespace

// ---- Clock

int ticks_get_samplerate() { return samplerate; }
void ticks_set_samplerate(int rate) { samplerate = rate; }

// At 44100 the count wraps after about 27 hours. Another rate rescales all of it, so ticks from
// before and after such a change can't be compared.
uint32_t ticks_get_ticks() {
  const std::chrono::duration<double> time = std::chrono::steady_clock::now().time_since_epoch();
  // By way of 64 bits, since a number that doesn't fit into the result's type is undefined.
  return static_cast<uint32_t>(static_cast<uint64_t>(time.count() * samplerate));
}

int ticks_secs_to_ticks(float seconds) {
  // Limited while still a double, as converting a number too large for an int is undefined.
  return static_cast<int>(std::min<double>(double{seconds} * samplerate, INT_MAX));
}

// ---- Lookup tables

const std::array<float, 256> gain_curve = [] {
  std::array<float, 256> curve;
  for (int i = 0; i < 256; ++i) curve[i] = six_decimals(std::pow(i / 255.0, std::log2(10)));
  return curve;
}();

const std::array<std::array<float, 4>, 256> cubic_weights = [] {
  std::array<std::array<float, 4>, 256> weights;
  for (int i = 0; i < 256; ++i) {
    // Catmull-Rom weights, which add up to 1. Halfway, at i = 128, they are -0.0625, 0.5625,
    // 0.5625 and -0.0625; at i = 0 the frame itself has all the weight.
    const double t = i / 256.0;
    weights[i] = {six_decimals((-t * t * t + 2 * t * t - t) / 2),
                  six_decimals((3 * t * t * t - 5 * t * t + 2) / 2),
                  six_decimals((-3 * t * t * t + 4 * t * t + t) / 2),
                  six_decimals((t * t * t - t * t) / 2)};
  }
  return weights;
}();

// ---- Envelopes

void env_set(Env& env, const PatchParam& param) {
  env.delay = ticks_secs_to_ticks(param.delay);
  env.attack = ticks_secs_to_ticks(param.attack);
  env.hold = ticks_secs_to_ticks(param.hold);
  env.decay = ticks_secs_to_ticks(param.decay);
  env.sustain = param.sustain;
  env.release = ticks_secs_to_ticks(param.release);
}

void env_trigger(Env& env) {
  env.state = ENV_DELAY;
  env.counter = 0;
}

void env_release(Env& env) {
  env.state = ENV_RELEASE;
  env.counter = 0;
  // The release falls from where the envelope stands: one let go during its attack at 0.4 starts
  // at 0.4, without a jump.
  env.release_level = env.value;
}

void env_tick(Env& env, std::span<float> values) {
  if (values.empty()) return;
  // Each state is a line from one level to another.
  struct Line {
    float from, to;
    int length;
    EnvState next;
  };
  // Indexed by EnvState, so the rows must keep the order of the enum.
  const Line lines[] = {{0, 0, INT_MAX, ENV_OFF},
                        {0, 0, env.delay, ENV_ATTACK},
                        {0, 1, env.attack, ENV_HOLD},
                        {1, 1, env.hold, ENV_DECAY},
                        {1, env.sustain, env.decay, ENV_SUSTAIN},
                        {env.sustain, env.sustain, INT_MAX, ENV_SUSTAIN},
                        {env.release_level, 0, env.release, ENV_OFF}};

  for (size_t done = 0; done < values.size();) {
    const Line& line = lines[env.state];
    const int rest = static_cast<int>(values.size() - done);
    // A state lasts one frame longer than its length, so that it reaches its end.
    const bool ends = line.length - env.counter < rest;
    // With a length of 4, a state that starts here writes 0, 1/4, 2/4, 3/4 and 1 of its way: five
    // frames.
    const int count = ends ? line.length - env.counter + 1 : rest;
    float* const out = &values[done];
    // A length of 0 must not reach the division below. It gives one frame at the target level.
    if (line.from == line.to || line.length == 0) {
      std::fill_n(out, count, line.to);
    } else {
      for (int i = 0; i < count; ++i) {
        const float way = static_cast<float>(env.counter + i) / static_cast<float>(line.length);
        out[i] = (1 - way) * line.from + way * line.to;
      }
    }
    done += count;
    env.counter = ends ? 0 : env.counter + count;
    if (ends) env.state = line.next;
  }
  env.value = values.back();
}

// ---- LFOs

void lfo_set_tempo(float bpm) { tempo = bpm; }

void lfo_init(Lfo& lfo, const PatchParam& param) {
  const int shape = param.lfo_shape;
  const float beats = param.lfo_beats;
  double frequency = param.lfo_freq;
  // At 120 beats per minute, a cycle of one beat gives 2 Hz. A length of 0 stops the LFO instead
  // of dividing by it.
  if (param.lfo_sync) frequency = beats > 0 ? tempo / 60 / beats : 0;
  // The fastest rate keeps the number inside its type.
  const double inc = std::min(255 * frequency / samplerate * (1 << 24), 1e18);
  // Replaces the whole LFO, so phase and attack start at 0 again. The table begins at the second
  // value, which makes index -1 readable.
  lfo = {.positive = param.lfo_positive != 0,
         .inc = static_cast<uint32_t>(static_cast<uint64_t>(inc)),
         .table = &waves[shape >= 0 && shape < 4 ? shape : 0].values[1],
         .delay_left = ticks_secs_to_ticks(param.lfo_delay),
         .attack_len = ticks_secs_to_ticks(param.lfo_attack)};
}

void lfo_tick(Lfo& lfo, std::span<float> values) {
  // The delay gives plain zeros, even to a positive LFO, and the phase stands still meanwhile.
  const size_t silent = std::min<size_t>(lfo.delay_left, values.size());
  std::fill_n(values.begin(), silent, 0.0f);
  lfo.delay_left -= static_cast<int>(silent);
  values = values.subspan(silent);

  // Each product holds the four terms of one value, and four values are summed up at once.
  const auto product = [&lfo] {
    // The upper 8 bits are the place in the table, the next 8 choose the weights. At place 255 the
    // load ends at index 257, the last value there is.
    lfo.phase += lfo.inc;
    return _mm_loadu_ps(lfo.table + (lfo.phase >> 24) - 1) *
           _mm_loadu_ps(cubic_weights[lfo.phase >> 16 & 255].data());
  };
  const auto pair_sums = [&product] {
    // Separate initialisers run from left to right, which keeps the values in order. As arguments
    // of one call they might not.
    const __m128 first = product(), second = product();
    // For products a and b this gives a0+a2, b0+b2, a1+a3, b1+b3. The next step adds the halves of
    // two such vectors, which completes four sums.
    return _mm_unpacklo_ps(first, second) + _mm_unpackhi_ps(first, second);
  };
  const auto four_values = [&pair_sums] {
    const __m128 first = pair_sums(), second = pair_sums();
    return _mm_movelh_ps(first, second) + _mm_movehl_ps(second, first);
  };
  size_t i = 0;
  for (; i + 4 <= values.size(); i += 4) _mm_storeu_ps(&values[i], four_values());
  if (i < values.size()) {
    // Four values are computed even if fewer are left, so the right phase is noted first. Of 10
    // values, the last 2 move it by two steps, not four.
    const uint32_t end = lfo.phase + static_cast<uint32_t>(values.size() - i) * lfo.inc;
    const __m128 rest = four_values();
    std::memcpy(&values[i], &rest, (values.size() - i) * sizeof(float));
    lfo.phase = end;
  }
  if (lfo.positive) {
    for (float& value : values) value = (value + 1) * 0.5f;
  }
  // Comes after the shift to positive values, so that the fade starts from 0 there too. An attack
  // of 4 frames scales by 0, 1/4, 2/4 and 3/4; one of 0 skips the loop and its division.
  for (size_t i = 0; i < values.size() && lfo.attack_pos < lfo.attack_len; ++i) {
    values[i] *= static_cast<float>(lfo.attack_pos++) / static_cast<float>(lfo.attack_len);
  }
}
