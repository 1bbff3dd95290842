// What the filters cost.
#include <vector>

#include "effect-bench.h"
#include "operators/audiofx_filter.h"

namespace {

/// Calls work(state, sample) for each sample of both channels.
template <typename STATE, typename WORK>
auto Each(STATE state, WORK work) {
  // Each channel gets its own copy of the state, kept in the closure from one call to the next, so
  // later calls go on with the values that earlier ones left.
  return [states = std::vector<STATE>(2, state), work](float* left, float* right) mutable {
    for (int c = 0; c < 2; ++c) {
      float* const samples = c ? right : left;
      // A local copy, because through the vector the compiler would have to allow for samples and
      // state being the same floats and reload the state after each write.
      STATE now = states[c];
      for (int n = 0; n < kBenchFrames; ++n) samples[n] = work(now, samples[n]);
      states[c] = now;
    }
  };
}

struct SECTION {
  float x1 = 0, x2 = 0, y1 = 0, y2 = 0;
};

/// Pole radius 0.9, so that nothing gets very small or large.
auto TwoPoles() {
  return Each(SECTION(),
              [a = Hidden(0.1), b0 = Hidden(-1.7), b1 = Hidden(0.81)](SECTION& s, float x) {
                const float y = a * x - b0 * s.y1 - b1 * s.y2;
                s.y2 = s.y1;
                return s.y1 = y;
              });
}

void SecondOrder() {
  const auto section = Each(SECTION(), [a0 = Hidden(0.1), a1 = Hidden(0.2), a2 = Hidden(0.1),
                                        b0 = Hidden(-1.7), b1 = Hidden(0.81)](SECTION& s, float x) {
    const float y = a0 * x + a1 * s.x1 + a2 * s.x2 - b0 * s.y1 - b1 * s.y2;
    // The braces are evaluated in full before anything is assigned, so the old x1 and y1 move on
    // to x2 and y2.
    s = {x, s.x1, y, s.y1};
    return y;
  });
  Row("lowpass", "<= 1.5", EFFECT_LOWPASS(), section);
  Row("highpass", "<= 1.5", EFFECT_HIGHPASS(), section);
  Row("bandpass", "<= 1.5", EFFECT_BANDPASS(), section);
  Row("bandreject", "<= 1.5", EFFECT_BANDREJECT(), section);
  Row("resonator", "<= 1.5", EFFECT_RESONATOR(), TwoPoles());
  Row("resonant bandpass", "<= 1.5", EFFECT_RESONANT_BANDPASS(), TwoPoles());
}

void Others() {
  struct TWO_SECTIONS {
    float w1[2] = {}, w2[2] = {};
  };
  Row("resonant lowpass", "<= 1.5", EFFECT_RESONANT_LOWPASS(),
      Each(TWO_SECTIONS(), [b1 = Hidden(-1.7), b2 = Hidden(0.81)](TWO_SECTIONS& s, float x) {
        for (int i = 0; i < 2; ++i) {
          // One memory, w, serves both the poles here and the weights 1, 2, 1 below. The result in
          // x then feeds the second section.
          const float w = 0.01f * x - b1 * s.w1[i] - b2 * s.w2[i];
          x = w + 2 * s.w1[i] + s.w2[i];
          s.w2[i] = s.w1[i];
          s.w1[i] = w;
        }
        return x;
      }));
  struct STAGES {
    float a = 0, b = 0, c = 0, feedback = 0;
  };
  Row("RC lowpass", "<= 1.5", EFFECT_RC_LOWPASS_FILTER(),
      Each(STAGES(), [cutoff = Hidden(0.25f), rest = Hidden(0.75f)](STAGES& s, float x) {
        x = std::clamp<float>(x + s.feedback, -1, 1);
        s.a = cutoff * x + rest * s.a;
        s.b = cutoff * s.a + rest * s.b;
        s.c = cutoff * s.b + rest * s.c;
        // What the three stages took away is added to the next input, before that is clipped.
        s.feedback = x - s.c;
        return s.c;
      }));
}

struct RING {
  // The length must be at least 1, as put() writes before it checks the position.
  explicit RING(int length) : samples(length) {}
  // Before the call, position points at the oldest sample, so reading there first gives a delay of
  // the whole length.
  void put(float sample) {
    samples[position] = sample;
    if (++position == samples.size()) position = 0;
  }
  std::vector<float> samples;
  size_t position = 0;
};

/// Output into the ring.
auto Comb(int delay) {
  return [rings = std::vector<RING>(2, RING(delay)), gain = Hidden(0.5)](float* left,
                                                                         float* right) mutable {
    for (int c = 0; c < 2; ++c)
      for (int n = 0; n < kBenchFrames; ++n) {
        float& x = (c ? right : left)[n];
        x = x + gain * rings[c].samples[rings[c].position];
        rings[c].put(x);
      }
  };
}

/// Input into the ring.
auto InverseComb(int delay) {
  return [rings = std::vector<RING>(2, RING(delay)), gain = Hidden(0.5)](float* left,
                                                                         float* right) mutable {
    for (int c = 0; c < 2; ++c)
      for (int n = 0; n < kBenchFrames; ++n) {
        float& x = (c ? right : left)[n];
        // x refers to the sample itself, so the input is saved before it is overwritten.
        const float input = x;
        x = x - gain * rings[c].samples[rings[c].position];
        rings[c].put(input);
      }
  };
}

}  // namespace

int main() {
  SecondOrder();
  Others();
  Row("comb, 1 sample", "<= 1.5", EFFECT_COMB_FILTER(1, 0.5), Comb(1));
  Row("comb, 100 samples", "<= 1.5", EFFECT_COMB_FILTER(100, 0.99), Comb(100));
  Row("inverse comb, 100 samples", "<= 1.5", EFFECT_INVERSE_COMB_FILTER(100), InverseComb(100));
  // The yardstick for the allpass is the inverse comb's loop, with one read and one write of the
  // line per sample.
  Row("allpass, 100 samples", "<= 1.5", EFFECT_ALLPASS_FILTER(), InverseComb(100));
}
