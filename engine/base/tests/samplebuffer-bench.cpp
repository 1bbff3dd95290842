// What a period costs in conversion, mixing and resampling, each beside the plainest loop or the
// bare library call that does the same work.

#include <samplerate.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <vector>

#include "base/samplebuffer.h"
#include "base/vmr-audio-format.h"

namespace {

// One call of a workload handles kFrames * kChannels = 2048 samples. Row computes its speed from
// that number, so a workload that handles another amount would print a wrong figure.
constexpr int kFrames = 1024;
constexpr int kChannels = 2;

/// Runs the two in turns and keeps the best turn of each. `amount` is what one call handles.
template <typename Ours, typename Bare>
void Row(const char* name, const char* goal, int calls, Ours ours, Bare bare) {
  // Samples per microsecond equal millions per second: 10000 calls at 2048 samples that take 20480
  // microseconds give 1000 Msamples/s.
  const auto speed = [calls](auto& work) {
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < calls; ++i) {
      work();
      // Tells the compiler that memory may have been read and changed here, so it can't drop or
      // merge the stores of repeated calls.
      asm volatile("" ::: "memory");
    }
    const std::chrono::duration<double, std::micro> time = std::chrono::steady_clock::now() - start;
    return calls * 1.0 * kFrames * kChannels / time.count();
  };
  double our_best = 0, bare_best = 0;
  // Taking turns spreads a change in machine speed over both sides, and the best turn leaves out
  // those that were interrupted. A ratio above 1 means that the buffer's own method is faster.
  for (int turn = 0; turn < 10; ++turn) {
    our_best = std::max(our_best, speed(ours));
    bare_best = std::max(bare_best, speed(bare));
  }
  std::printf("%-28s %9.1f Msamples/s   bare %9.1f   ratio %5.2f   goal %s\n", name, our_best,
              bare_best, our_best / bare_best, goal);
}

// The fixed seed and the wrapping 32-bit arithmetic give the same noise on each run. Dividing the
// signed value by 2^31 keeps it within -1 and 1; the first sample is 1015568748 / 2^31, about
// 0.473.
void FillWithNoise(SAMPLE_BUFFER& samples) {
  uint32_t state = 1;
  for (int c = 0; c < kChannels; ++c)
    for (int i = 0; i < kFrames; ++i) {
      state = state * 1664525 + 1013904223;
      samples.buffer[c][i] = static_cast<float>(static_cast<int32_t>(state)) / 2147483648.0f;
    }
}

void Conversion() {
  SAMPLE_BUFFER samples(kFrames, kChannels);
  FillWithNoise(samples);
  // The bare loops go through these pointers in both rows, so they rely on the decoding call
  // keeping the storage while frames and channels stay the same.
  float* const left = samples.buffer[0].get();
  float* const right = samples.buffer[1].get();
  std::vector<int16_t> codes(kFrames * kChannels);
  auto* const bytes = reinterpret_cast<unsigned char*>(codes.data());

  Row(
      "s16 encode", ">= 0.50", 10000,
      [&] { samples.copy_to_interleaved_bytes(bytes, VMR_AUDIO_FORMAT::sfmt_s16_le, kChannels); },
      [&] {
        // The two halves scale differently so that both ends fit the type: -1 becomes -32768 and 1
        // becomes 32767. The cast cuts toward zero, so 0.5 gives 16383.
        const auto encode = [](float x) {
          x = std::min(std::max(x, -1.0f), 1.0f);
          return static_cast<int16_t>(x * (x < 0 ? 32768.0f : 32767.0f));
        };
        for (int i = 0; i < kFrames; ++i) {
          codes[2 * i] = encode(left[i]);
          codes[2 * i + 1] = encode(right[i]);
        }
      });
  Row(
      "s16 decode", ">= 0.50", 10000,
      [&] {
        samples.copy_from_interleaved_bytes(bytes, kFrames, VMR_AUDIO_FORMAT::sfmt_s16_le,
                                            kChannels);
      },
      [&] {
        const auto decode = [](int16_t m) { return m * (m < 0 ? 1.0f / 32768 : 1.0f / 32767); };
        for (int i = 0; i < kFrames; ++i) {
          left[i] = decode(codes[2 * i]);
          right[i] = decode(codes[2 * i + 1]);
        }
      });
}

void Mixing() {
  SAMPLE_BUFFER from(kFrames, kChannels);
  FillWithNoise(from);
  SAMPLE_BUFFER to(kFrames, kChannels);
  // Nothing clears `to` between calls, so its sums keep growing. In the first row both sides
  // together add a million values of at most 1, far inside a float's range.
  const auto mix = [&](float factor) {
    for (int c = 0; c < kChannels; ++c) {
      const float* const source = from.buffer[c].get();
      float* const target = to.buffer[c].get();
      for (int i = 0; i < kFrames; ++i) target[i] += source[i] * factor;
    }
  };
  Row(
      "mix", ">= 0.80", 50000, [&] { to.add_buffer(from); }, [&] { mix(1.0f); });
  Row(
      "mix weighted", ">= 0.80", 50000, [&] { to.add_buffer_weighted(from, 3); },
      [&] { mix(1.0f / 3); });
}

void Resampling() {
  constexpr int kFrom = 44100, kTo = 48000;
  SAMPLE_BUFFER source(kFrames, kChannels);
  FillWithNoise(source);
  SAMPLE_BUFFER samples(kFrames, kChannels);
  // Done ahead of Row so that setting up for this pair of rates isn't timed.
  samples.prepare_resampling(kFrom, kTo);

  std::vector<SRC_STATE*> states;
  // A converter keeps the tail of its last input, so the channels can't share one.
  for (int c = 0; c < kChannels; ++c) {
    int error = 0;
    states.push_back(src_new(SRC_SINC_MEDIUM_QUALITY, 1, &error));
  }
  std::vector<float> output(2 * kFrames);
  Row(
      "resample 44100 to 48000", ">= 0.95", 100,
      [&] {
        // Resampling replaces the samples, so each call needs the source copied in again, and that
        // copy counts in the measured time.
        samples.copy_matching_channels(source);
        samples.resample(kFrom, kTo);
      },
      [&] {
        for (int c = 0; c < kChannels; ++c) {
          // Zeroing leaves end_of_input at 0, so the converter expects more input, as in a running
          // stream. Output needs about 1024 * 48000 / 44100 = 1115 frames, well within the 2048
          // offered.
          SRC_DATA data = {};
          data.data_in = source.buffer[c].get();
          data.input_frames = kFrames;
          data.data_out = output.data();
          data.output_frames = 2 * kFrames;
          data.src_ratio = static_cast<double>(kTo) / kFrom;
          src_process(states[c], &data);
        }
      });
  for (SRC_STATE* state : states) src_delete(state);
}

}  // namespace

int main() {
  Conversion();
  Mixing();
  Resampling();
}
