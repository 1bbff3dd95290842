// What a period costs in arithmetic and conversion, against copying it.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <vector>

#include "tools/zorbel/samples.h"
#include "tools/zorbel/zorbel.h"

namespace {

constexpr int SAMPLES = 256, CALLS = 100'000, TURNS = 10;

/// Nanoseconds for a call, at best.
template <typename Work>
double Measure(const Work& work) {
  double best = 1e9;
  for (int turn = 0; turn < TURNS; ++turn) {
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < CALLS; ++i) {
      work();
      asm volatile("" ::: "memory");
    }
    const std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
    best = std::min(best, time.count());
  }
  return best / CALLS;
}

}  // namespace

int main() {
  std::vector<float> from(SAMPLES, 1), to(SAMPLES, 1);
  std::vector<int16_t> codes(SAMPLES);
  const double bare =
      Measure([&] { std::memcpy(to.data(), from.data(), SAMPLES * sizeof(float)); });
  const auto row = [bare](const char* name, const auto& work) {
    const double ours = Measure(work);
    std::printf("%-28s %9.2f ns/256 samples   memcpy %9.2f   ratio %5.2f   goal <= 4.00\n", name,
                ours, bare, ours / bare);
  };
  row("libzorbel bufmerge", [&] { bufmerge(from.data(), 0.5f, to.data(), 0.5f, SAMPLES); });
  row("libzorbel bufadd", [&] { bufadd(to.data(), 0.5f, SAMPLES); });
  row("libzorbel to 16 bits", [&] { encode(from.data(), codes.data(), SAMPLES); });
  row("libzorbel from 16 bits",
      [&] { decode(codes.data(), to.data(), to.data() + SAMPLES / 2, SAMPLES / 2); });
}
