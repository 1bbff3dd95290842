// What a playing loop costs in each period, beside a bare multiply-add of the same memory.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <memory>
#include <vector>

#include "looper/core/tests/looper_rig.h"

namespace {

// Each loop is 10000 * 64 = 640000 frames long, so one measurement reads it once from end to end.
constexpr int kLoops = 32, kPeriods = 10000;
constexpr nframes_t kFrames = 64, kLoopFrames = kPeriods * kFrames;

/// Nanoseconds for a frame of a loop.
template <typename Period>
double Time(Period period) {
  // A run of 20.48 ms comes out as 1 ns, since 10000 periods of 64 frames in 32 loops are 20480000
  // frames.
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < kPeriods; ++i) period(i);
  const std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
  return time.count() / kPeriods / kFrames / kLoops;
}

/// Where the chain's blocks begin.
std::vector<const sample_t*> FindBlocks(BlockChain& chain) {
  // Steps by whole blocks, so entry i begins at frame i * AudioBlock::kFrames. The chain still
  // owns the memory and has to outlive these pointers.
  std::vector<const sample_t*> blocks;
  AudioBlockIterator place(chain, 1);
  for (nframes_t pos = 0; pos < chain.GetTotalLen(); pos += AudioBlock::kFrames) {
    place.Jump(pos);
    blocks.push_back(place.GetFragment(1).left);
  }
  return blocks;
}

}  // namespace

int main() {
  LooperRig rig(kFrames);
  const std::vector<sample_t> sound(kLoopFrames, 0.01f);
  std::vector<std::unique_ptr<Loop>> loops;
  std::vector<std::vector<const sample_t*>> memory;
  for (int i = 0; i < kLoops; ++i) {
    auto chain = std::make_unique<BlockChain>(*rig.app.pre_audioblock, false, 0);
    chain->AppendWithWait(sound.data(), nullptr, kLoopFrames);
    // Must come before the chain is moved into the loop. The blocks themselves stay where they
    // are.
    memory.push_back(FindBlocks(*chain));
    loops.push_back(std::make_unique<Loop>(rig.app, std::move(chain), 1.0f));
    rig.app.rp->AddChild(std::make_unique<PlayProcessor>(rig.app, *loops.back(), 0.5f),
                         ProcessorKind::kLoop);
  }
  std::vector<sample_t> out(kFrames);
  // Being volatile, it is read anew in each period and the compiler can't treat the factor as a
  // constant.
  volatile float volume = 0.5f;
  double ours = 1e9, bare = 1e9;
  for (int turn = 0; turn < 5; ++turn) {
    // The best of five turns counts for each side, because interruptions can only add time.
    ours = std::min(ours, Time([&](int) { rig.app.rp->process(*rig.ab); }));
    bare = std::min(bare, Time([&](int period) {
                      const float vol = volume;
                      std::ranges::fill(out, 0.0f);
                      for (nframes_t done = 0, n; done < kFrames; done += n) {
                        const nframes_t pos = period * kFrames + done;
                        const nframes_t block = pos / AudioBlock::kFrames;
                        const nframes_t ofs = pos % AudioBlock::kFrames;
                        // A period that crosses the end of a block is done in pieces: with 40
                        // frames left in the block, n is 40 and then 24.
                        n = std::min(kFrames - done, AudioBlock::kFrames - ofs);
                        sample_t* const to = &out[done];
                        for (const std::vector<const sample_t*>& loop : memory) {
                          const sample_t* const from = loop[block] + ofs;
                          for (nframes_t i = 0; i < n; ++i) to[i] += vol * from[i];
                        }
                      }
                    }));
  }
  // The goal is only printed; missing it doesn't change the exit code.
  std::printf("%-28s %9.2f ns a frame    bare %9.2f   ratio %5.2f   goal <= 3.00\n",
              "looper, playing a loop", ours, bare, ours / bare);
}
