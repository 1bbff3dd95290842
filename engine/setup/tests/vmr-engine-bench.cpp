// What the engine adds to the loops that a period can't do without: eight chains from one input to
// one output.

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <vector>

#include "audioio/audioio-null.h"
#include "base/tests/allocations.h"
#include "setup/vmr-chainsetup.h"
#include "setup/vmr-engine.h"

namespace {

// kFrames and kChains have to agree with "-b:1024" and the eight names after "-a:" in main(), or
// the ratio compares different amounts of work.
constexpr int kFrames = 1024, kChains = 8, kPeriods = 20000;

/// Seconds.
template <typename Work>
double Time(Work work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

/// Decodes, copies to each chain, mixes and encodes.
void BarePeriods() {
  static std::vector<int16_t> in(2 * kFrames), out(2 * kFrames);
  static float input[2][kFrames], chains[kChains][2][kFrames], mix[2][kFrames];
  // The two scales map -32768 to exactly -1 and 32767 to exactly 1; encode() undoes them after
  // clamping, so a full-scale sample can't overflow int16_t.
  const auto decode = [](int16_t m) { return m * (m < 0 ? 1.0f / 32768 : 1.0f / 32767); };
  const auto encode = [](float x) {
    x = std::min(std::max(x, -1.0f), 1.0f);
    return static_cast<int16_t>(x * (x < 0 ? 32768.0f : 32767.0f));
  };
  for (int period = 0; period < kPeriods; ++period) {
    for (int i = 0; i < kFrames; ++i)
      for (int c = 0; c < 2; ++c) input[c][i] = decode(in[2 * i + c]);
    // The two channels of an array lie one behind the other, so a single copy of 2 * kFrames from
    // the first covers both.
    for (auto& chain : chains) std::copy_n(input[0], 2 * kFrames, chain[0]);
    // The empty assembler statement claims to read and change all memory. Without it the compiler
    // could mix straight from the input and drop the eight copies that are to be timed.
    asm volatile("" ::: "memory");
    std::fill_n(mix[0], 2 * kFrames, 0.0f);
    for (const auto& chain : chains)
      for (int c = 0; c < 2; ++c)
        for (int i = 0; i < kFrames; ++i) mix[c][i] += chain[c][i] * (1.0f / kChains);
    for (int i = 0; i < kFrames; ++i)
      for (int c = 0; c < 2; ++c) out[2 * i + c] = encode(mix[c][i]);
    // Likewise, this makes the compiler store the output in each period, though nobody reads it.
    asm volatile("" ::: "memory");
  }
}

/// Notes what was allocated between the first period and the last.
class OUTPUT : public NULLFILE {
 public:
  explicit OUTPUT(long& result) : result_(result) {}
  void write_buffer(SAMPLE_BUFFER* buffer) override {
    // The position is still 0 only before the first write of a run, so whatever was allocated
    // while the engine started up is left out.
    if (position_in_samples() == 0) before_ = allocations;
    NULLFILE::write_buffer(buffer);
    result_ = allocations - before_;
  }

 private:
  // Refers to a local of main(), which is declared before the chainsetup there and so outlives
  // this object.
  long& result_;
  long before_ = 0;
};

void EnginePeriods(VMR_CHAINSETUP& csetup) {
  VMR_ENGINE engine(&csetup);
  // The turns share one chainsetup, and its position carries over from one to the next, so each
  // has to go back to 0 before it starts.
  engine.post_command(VMR_ENGINE::engine_cmd_set_position, 0);
  engine.post_command(VMR_ENGINE::engine_cmd_start, 0);
  engine.exec(true);
}

}  // namespace

int main() {
  long allocated = 0;
  VMR_CHAINSETUP csetup(
      {"-a:1,2,3,4,5,6,7,8", "-i:null", "-o:null", "-b:1024", "-r:-1", "-n:bench"});
  csetup.remove_audio_output("null");
  csetup.add_output(std::make_unique<OUTPUT>(allocated), true);
  // This limit ends a run: 20000 periods of 1024 are 20480000 samples.
  csetup.set_max_length_in_samples(int64_t{kPeriods} * kFrames);
  csetup.enable();

  // The smallest of eight times is the one least disturbed by other work on the machine, and
  // taking turns exposes both loops to similar conditions.
  double ours = 1e9, bare = 1e9;
  for (int turn = 0; turn < 8; ++turn) {
    ours = std::min(ours, Time([&] { EnginePeriods(csetup); }));
    bare = std::min(bare, Time(BarePeriods));
  }
  // Seconds become microseconds a period: 0.2 s for 20000 periods would be 10 us.
  std::printf("%-28s %9.2f us a period   bare %9.2f   ratio %5.2f   goal <= 1.50\n",
              "engine, 8 chains", ours / kPeriods * 1e6, bare / kPeriods * 1e6, ours / bare);
  // Each turn overwrites the count, so this is that of the last turn.
  std::printf("%-28s %9ld allocations in %d periods   goal 0\n", "engine, 8 chains", allocated,
              kPeriods);
}
