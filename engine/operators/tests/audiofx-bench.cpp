// What levels, mixing, gates, measuring, envelopes and pitch shift cost.
#include <samplerate.h>

#include <vector>

#include "effect-bench.h"
#include "operators/audiofx_amplitude.h"
#include "operators/audiofx_analysis.h"
#include "operators/audiofx_compressor.h"
#include "operators/audiofx_envelope_modulation.h"
#include "operators/audiofx_misc.h"
#include "operators/audiofx_mixing.h"
#include "operators/audiogate.h"

namespace {

/// Calls work(sample) for each sample of both channels.
template <typename WORK>
auto Each(WORK work) {
  // One copy of the work serves both channels and all calls, so its state runs on from the end of
  // the left channel into the right one.
  return [work](float* left, float* right) mutable {
    for (float* channel : {left, right})
      for (int n = 0; n < kBenchFrames; ++n) work(channel[n]);
    asm volatile("" ::"r"(&work) : "memory");  // What it counts is used.
  };
}

void Gain() {
  // A factor of -1 matches the -100 percent of the effects and leaves magnitudes as they are,
  // however often the same samples are multiplied. The limit of 0.4 likewise matches the limiter's
  // 40.
  const float minus = Hidden(-1.0f), limit = Hidden(0.4f), offset = Hidden(1e-6f);
  Row("amplify", "<= 1.2", EFFECT_AMPLIFY(-100), Each([=](float& x) { x *= minus; }));
  Row("amplify one channel", "<= 1.2", EFFECT_AMPLIFY_CHANNEL(-100, 2), [=](float*, float* right) {
    for (int n = 0; n < kBenchFrames; ++n) right[n] *= minus;
  });
  Row("amplify, count clipped", "<= 1.2", EFFECT_AMPLIFY_CLIPCOUNT(-100, 10),
      Each([=](float& x) { x *= minus; }));
  Row("limiter", "<= 1.2", EFFECT_LIMITER(40),
      Each([=](float& x) { x = std::min(std::max(x, -limit), limit); }));
  Row("pan", "<= 1.2", EFFECT_NORMAL_PAN(49.99), [=](float* left, float* right) {
    for (int n = 0; n < kBenchFrames; ++n) left[n] *= minus;
    for (int n = 0; n < kBenchFrames; ++n) right[n] *= minus;
  });
  Row("DC fix", "<= 1.2", EFFECT_DCFIX(), Each([=](float& x) { x += offset; }));
}

void Mixing() {
  Row("channel copy", "<= 1.2", EFFECT_CHANNEL_COPY(1, 2),
      [](float* left, float* right) { std::copy_n(left, kBenchFrames, right); });
  Row("mix to channel", "<= 1.2", EFFECT_MIX_TO_CHANNEL(1),
      [count = Hidden(2.0f)](float* left, float* right) {
        for (int n = 0; n < kBenchFrames; ++n) left[n] = (left[n] + right[n]) / count;
      });
  // Allocated once outside the loop, so that the comparison contains only the copying.
  std::vector<float> copy(2 * kBenchFrames);
  Row("audio stamp", "<= 1.2", EFFECT_AUDIO_STAMP(), [&](float* left, float* right) {
    std::copy_n(left, kBenchFrames, copy.data());
    std::copy_n(right, kBenchFrames, copy.data() + kBenchFrames);
  });
}

void Dynamics() {
  const float threshold = Hidden(0.1f);
  // Counts the samples in a row that are no louder than the threshold; a single louder one sets
  // the count back to 0.
  Row("noise gate", "<= 1.5", EFFECT_NOISEGATE(10), Each([=, quiet = 0.0](float& x) mutable {
        quiet = std::fabs(x) <= threshold ? quiet + 1 : 0;
      }));
  Row("compressor", "<= 1.5", EFFECT_COMPRESS(6, 10),
      Each([=, ratio = Hidden(2.0), input = 0.0f, output = 0.0f](float& x) mutable {
        const float now = x;
        // Scales the last output by how much the input changed, with the change divided by the
        // ratio. If input and output were both 0.2 and now comes 0.4, the result is (0.2 + 0.2 /
        // 2) / 0.2 * 0.2 = 0.3. Quieter samples pass unchanged.
        if (std::fabs(now) > threshold)
          x = std::clamp<float>((input + (now - input) / ratio) / input * output, -1, 1);
        input = now;
        output = x;
      }));
  Row("threshold gate", "<= 1.5", THRESHOLD_GATE(0, 0),
      [sum = 0.0](float* left, float* right) mutable {
        for (float* channel : {left, right})
          for (int n = 0; n < kBenchFrames; ++n) sum += std::fabs(channel[n]);
        sum = Hidden(sum);
      });
}

/// The followers and smoothers of the level are nearly all of the work.
void LookAheadCompressor() {
  const double coef = Hidden(0.001);
  // Lives outside the lambda and is taken by reference, because each stage needs its value from
  // the frame before, also across calls.
  std::vector<double> stages(28);
  Row("advanced compressor", "<= 1.5", ADVANCED_COMPRESSOR(69, 0.01, 0.5, 1),
      [&](float* left, float* right) {
        for (int n = 0; n < kBenchFrames; ++n) {
          // Both channels go into one level and later get the same gain, which keeps the balance
          // between them.
          double level = left[n] * left[n] + right[n] * right[n], highest = 0;
          // These twelve follow a rise at once and fall slowly: a stage at 1 with an input of 0
          // goes to 0.999. Each feeds the next.
          for (int k = 0; k < 12; ++k)
            level = stages[k] = level > stages[k] ? level : level * coef + stages[k] * (1 - coef);
          // The other sixteen lag behind in both directions, and the highest of them sets the
          // gain. The stages run in sequence, as each takes the new value of the one before, so
          // the loop can't be reordered.
          for (int k = 12; k < 28; ++k) {
            level = stages[k] = level * coef + stages[k] * (1 - coef);
            highest = std::max(highest, level);
          }
          // Adding 1 keeps the division away from 0: silence gives a gain of sqrt(0.5), about
          // 0.71.
          const double gain = std::sqrt(0.5 / std::sqrt(highest + 1));
          left[n] *= gain;
          right[n] *= gain;
        }
      });
}

void Measuring() {
  Row("volume analysis", "<= 1.5", EFFECT_VOLUME_BUCKETS(),
      Each([buckets = std::vector<int>(16)](float& x) mutable {
        static constexpr float kEdges[] = {0.891, 0.794, 0.631, 0.398, 0.158, 0.025, 0.001};
        int k = 0;
        while (k < 7 && std::fabs(x) <= kEdges[k]) ++k;
        // Mirrors the negative samples: 0.5 is beyond the first three edges' reach, so k is 3 and
        // it goes to bucket 3, while -0.5 goes to 12. Since k ends at 7, the quietest land in 7
        // and 8.
        ++buckets[x < 0 ? 15 - k : k];
      }));
  Row("peak watcher", "<= 1.5", EFFECT_VOLUME_PEAK(),
      [peak = 0.0f](float* left, float* right) mutable {
        for (float* channel : {left, right})
          for (int n = 0; n < kBenchFrames; ++n) peak = std::max(peak, std::fabs(channel[n]));
        peak = Hidden(peak);
      });
  Row("DC find", "<= 1.5", EFFECT_DCFIND(), [sum = 0.0](float* left, float* right) mutable {
    for (float* channel : {left, right})
      for (int n = 0; n < kBenchFrames; ++n) sum += channel[n];
    sum = Hidden(sum);
  });
}

void Envelopes() {
  Row("tremolo", "<= 1.5", EFFECT_TREMOLO(60, 1),
      [step = Hidden(1e-4), phase = 0.0](float* left, float* right) mutable {
        for (int n = 0; n < kBenchFrames; ++n) {
          // The magnitude of the sine gives two swells per cycle. The phase moves once per frame,
          // not per sample, so both channels get the same gain.
          const float gain = std::fabs(std::sin(phase += step));
          left[n] *= gain;
          right[n] *= gain;
        }
      });
  Row("pulse gate", "<= 1.5", EFFECT_PULSE_GATE(100, 50),
      [now = 0, period = Hidden(441), on = Hidden(220)](float* left, float* right) mutable {
        for (int n = 0; n < kBenchFrames; ++n) {
          // The count runs from 0 to 440. Frames 0 to 220 pass and 221 to 440 are silenced, in
          // both channels together.
          if (++now >= period) now = 0;
          if (now > on) left[n] = right[n] = 0;
        }
      });
  Row("pulse gate, bpm", "<= 1.5", EFFECT_PULSE_GATE_BPM(),
      [now = 0, period = Hidden(441), on = Hidden(220)](float* left, float* right) mutable {
        for (int n = 0; n < kBenchFrames; ++n) {
          if (++now >= period) now = 0;
          if (now > on) left[n] = right[n] = 0;
        }
      });
  // The end is 2^30 frames away, so what is measured before that is the counting and comparing,
  // without any silencing.
  Row("time gate", "<= 1.5", TIME_CROP_GATE(0, 0),
      [now = 0, end = Hidden(1 << 30)](float* left, float* right) mutable {
        for (int n = 0; n < kBenchFrames; ++n)
          if (++now >= end) left[n] = right[n] = 0;
      });
}

/// Gets a buffer of the usual length each time.
class SHIFT_OF_ONE_PERIOD : public EFFECT_PITCH_SHIFT {
 public:
  void process() override {
    // Must come before the effect runs: resampling changes the number of samples, and the next
    // call would otherwise start from the length that the last one left.
    sbuf_repp->set_length_in_samples(kBenchFrames);
    EFFECT_PITCH_SHIFT::process();
  }
};

void PitchShift() {
  SRC_STATE* states[2];
  int error = 0;
  // One converter for each channel, as a converter keeps the history of its signal between calls
  // and mixing two signals in it would spoil both.
  for (SRC_STATE*& state : states) state = src_new(SRC_SINC_MEDIUM_QUALITY, 1, &error);
  std::vector<float> output(2 * kBenchFrames);
  SHIFT_OF_ONE_PERIOD shift;
  shift.set_parameter(1, 120);
  Row("pitch shift", "<= 1.5", shift, [&](float* left, float* right) {
    for (int c = 0; c < 2; ++c) {
      // Zeroing also leaves end_of_input at 0, so the converter takes each period as the
      // continuation of the last.
      SRC_DATA data = {};
      data.data_in = c == 0 ? left : right;
      data.input_frames = kBenchFrames;
      data.data_out = output.data();
      data.output_frames = 2 * kBenchFrames;
      // A pitch of 120 percent means 1 / 1.2 as many samples, about 833 for 1000. The output
      // buffer of twice the input length has ample room for that.
      data.src_ratio = 1 / 1.2;
      src_process(states[c], &data);
    }
  });
  // Only after the row is done, since its lambda uses the converters on each call.
  for (SRC_STATE* state : states) src_delete(state);
}

}  // namespace

int main() {
  Gain();
  Mixing();
  Dynamics();
  LookAheadCompressor();
  Measuring();
  Envelopes();
  PitchShift();
}
