// What a period costs between the audio server and an engine that does nothing: 32 inputs and 32
// outputs, beside the two copies that each needs.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <limits>

#include "audioio/audioio-jack-manager.h"
#include "audioio/audioio-jack.h"
#include "audioio/tests/fake-engine.h"
#include "audioio/tests/fake-server.h"
#include "base/tests/allocations.h"

namespace {

// Frames in a period, and periods in one timed run.
constexpr int kPorts = 32, kPeriod = 256, kPeriods = 1000;

/// Microseconds of one period, the shortest of many runs.
template <typename Period>
double Time(Period period) {
  // The shortest run is the one least disturbed by the rest of the machine. An average would also
  // measure other programs.
  double best = std::numeric_limits<double>::max();
  for (int run = 0; run < 50; ++run) {
    const auto start = std::chrono::steady_clock::now();
    for (int n = 0; n < kPeriods; ++n) period();
    const std::chrono::duration<double, std::micro> time = std::chrono::steady_clock::now() - start;
    best = std::min(best, time.count() / kPeriods);
  }
  return best;
}

}  // namespace

int main() {
  server.period = kPeriod;
  AUDIO_IO_JACK_MANAGER manager;
  manager.set_parameter(2, "notransport");
  FAKE_ENGINE engine;
  engine.driver = &manager;
  AUDIO_IO_JACK input, output;
  output.set_io_mode(AUDIO_IO::io_write);
  for (AUDIO_IO_JACK* object : {&input, &output}) {
    object->assign_audio_format({kPorts, 48000, VMR_AUDIO_FORMAT::sfmt_f32_le, false});
    object->set_buffersize(kPeriod);
    // The objects are registered before they are opened, with the period and rate that the server
    // has.
    manager.register_object(object);
    object->open();
  }
  // One channel after the other, 256 samples each, to match the format without interleaving.
  std::vector<float> in(kPorts * kPeriod), out(kPorts * kPeriod);
  engine.iteration = [&] {
    input.read_samples(reinterpret_cast<unsigned char*>(in.data()), kPeriod);
    output.write_samples(reinterpret_cast<unsigned char*>(out.data()), kPeriod);
  };

  double ours = 0;
  long allocated = 0;
  // The first step posts the start and the second measures, when the engine runs. With no steps
  // left, exec() returns.
  engine.steps = {[&] { engine.post_start(); },
                  [&] {
                    // Covers 50 runs of 1000 periods, so a single allocation in each period would
                    // show as 50000.
                    const long before = allocations;
                    ours = Time([] { server.tick(); });
                    allocated = allocations - before;
                  }};
  manager.exec(&engine);

  // As large as the server's ports, so that both measurements go through similar memory.
  std::vector<std::vector<float>> ports(2 * kPorts, std::vector<float>(8192)),
      buffers(2 * kPorts, std::vector<float>(kPeriod));
  // The least work possible: two copies for each of the 64 ports, through a buffer in between as
  // in the driver, but without callbacks, checks or transport.
  const double bare = Time([&] {
    for (int n = 0; n < kPorts; ++n) {
      std::copy_n(ports[n].data(), kPeriod, buffers[n].data());
      std::copy_n(buffers[n].data(), kPeriod, in.data() + n * kPeriod);
    }
    for (int n = kPorts; n < 2 * kPorts; ++n) {
      std::copy_n(out.data() + (n - kPorts) * kPeriod, kPeriod, buffers[n].data());
      std::copy_n(buffers[n].data(), kPeriod, ports[n].data());
    }
  });
  std::printf("%-28s %9.2f us a period   bare %9.2f   ratio %5.2f   goal <= 2.00\n",
              "process callback, 64 ports", ours, bare, ours / bare);
  std::printf("%-28s %9ld allocations   goal 0\n", "process callback, 64 ports", allocated);
}
