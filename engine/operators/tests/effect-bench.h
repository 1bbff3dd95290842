// What the benchmarks of chain operators share.
#pragma once

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <memory>

#include "base/samplebuffer.h"
#include "base/vmr-audio-position.h"
#include "base/vmr-operator.h"

constexpr int kBenchFrames = 1024;
constexpr int kBenchRate = 44100;

/// The value, without the compiler knowing it.
template <typename T>
T Hidden(T value) {
  asm volatile("" : "+m"(value));
  return value;
}

/// Two channels of noise between -0.5 and 0.5.
inline void FillWithNoise(SAMPLE_BUFFER& samples) {
  uint32_t state = 1;
  samples.set_length_in_samples(kBenchFrames);
  samples.set_number_of_channels(2);
  for (int c = 0; c < 2; ++c)
    for (int n = 0; n < kBenchFrames; ++n) {
      state = state * 1664525 + 1013904223;
      samples.buffer[c][n] = static_cast<float>(static_cast<int32_t>(state)) / 4294967296.0f;
    }
}

/// Prints ns a sample for the operator and for `bare(left, right)`, which does the same to arrays
/// of kBenchFrames samples: the best of many short turns of each.
template <typename EFFECT, typename BARE>
void Row(const char* name, const char* goal, EFFECT effect, BARE bare) {
  constexpr int kCalls = 200;
  SAMPLE_BUFFER ours(kBenchFrames, 2), plain(kBenchFrames, 2);
  if (auto* aware = dynamic_cast<VMR_SAMPLERATE_AWARE*>(&effect))
    aware->set_samples_per_second(kBenchRate);
  effect.init(&ours);
  ours.set_number_of_channels(effect.output_channels(2));

  const auto measure = [](SAMPLE_BUFFER& samples, const auto& work) {
    using CLOCK = std::chrono::steady_clock;
    CLOCK::duration time{};
    for (int call = 0; call < kCalls; ++call) {
      // Now and then, so that nothing decays or grows and filling costs nothing.
      if (call % 20 == 0) FillWithNoise(samples);
      const auto start = CLOCK::now();
      for (int i = 0; i < 4; ++i) {
        work();
        asm volatile("" ::: "memory");
      }
      time += CLOCK::now() - start;
    }
    return std::chrono::duration<double, std::nano>(time).count() / kCalls / 4 / kBenchFrames / 2;
  };
  double our_best = 1e9, bare_best = 1e9;
  for (int turn = 0; turn < 15; ++turn) {
    our_best = std::min(our_best, measure(ours, [&] { effect.process(); }));
    bare_best = std::min(
        bare_best, measure(plain, [&] { bare(plain.buffer[0].get(), plain.buffer[1].get()); }));
  }
  std::printf("%-28s %9.3f ns/sample    bare %9.3f   ratio %5.2f   goal %s\n", name, our_best,
              bare_best, our_best / bare_best, goal);
}
