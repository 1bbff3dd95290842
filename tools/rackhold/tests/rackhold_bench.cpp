// What the host adds to the plug-ins' own time: it should be a copy of each audio port.

#include <tessaly/limits.h>

#include <algorithm>
#include <cstdio>
#include <functional>

#include "tools/rackhold/rack.h"

namespace {

constexpr int FRAMES = 256, PERIODS = 1000, TURNS = 500;

/// Nanoseconds for a period.
double Measure(const std::function<void()>& period) {
  const auto start = Clock::now();
  for (int i = 0; i < PERIODS; ++i) period();
  return std::chrono::duration<double, std::nano>(Clock::now() - start).count() / PERIODS;
}

}  // namespace

int main() {
  Plugins plugins;
  const host_plugin_t& amplifier = plugins.find("/usr/lib/ladspa/amp.so:amp_stereo");
  Rack rack({MOST_INSTANCES, &amplifier}, 48000, "");
  std::vector<std::vector<float>> buffers(4 * MOST_INSTANCES, std::vector<float>(BUFFER_SIZE_MAX));
  std::vector<float*> inputs, outputs;
  for (size_t i = 0; i < buffers.size(); ++i) {
    (i % 2 ? inputs : outputs).push_back(buffers[i].data());
  }

  const auto run_bare = [&] {
    size_t in = 0, out = 0;
    for (host_instance_t& instance : rack.instances) {
      for (auto& input : instance.inputs) std::copy_n(inputs[in++], FRAMES, input.data());
      amplifier.ladspa().run(instance.handle, FRAMES);
      for (auto& output : instance.outputs) std::copy_n(output.data(), FRAMES, outputs[out++]);
    }
  };
  double ours = 1e9, bare = 1e9;  // at best; in turns, since other programs may take time from both
  for (int turn = 0; turn < TURNS; ++turn) {
    ours = std::min(ours, Measure([&] { rack.run(FRAMES, inputs.data(), outputs.data()); }));
    bare = std::min(bare, Measure(run_bare));
  }
  std::printf("%-28s %9.2f ns/period    bare %9.2f   ratio %5.2f   goal <= 1.15\n",
              "Rackhold, 16 plug-ins", ours, bare, ours / bare);
}
