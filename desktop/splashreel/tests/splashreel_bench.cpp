// Frames of a full screen against a plain copy of as many bytes.

#include <unistd.h>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "basics/own_files.h"
#include "desktop/splashreel/screen.h"

namespace {

// Takes the best of 30 runs, since whatever else the machine does can only make a run slower.
template <typename Function>
double Milliseconds(const Function& function) {
  double best = 1e9;
  for (int i = 0; i < 30; ++i) {
    const auto start = std::chrono::steady_clock::now();
    function();
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    best = std::min(best, time.count());
  }
  return best;
}

}  // namespace

int main(int, char** argv) {
  // The loader reads its variables only when a program starts, so it runs itself again.
  // `FRAMEBUFFER` is then set, which ends the repetition.
  if (!std::getenv("FRAMEBUFFER")) {  // again, with a screen
    setenv("FRAMEBUFFER", "1920x1080x32:/dev/shm/splashreel-bench", 1);
    setenv("LD_LIBRARY_PATH", OwnFile("testing").c_str(), 1);  // LD_PRELOAD is split at blanks
    setenv("LD_PRELOAD", "libhardware.so", 1);
    execv(argv[0], argv);
    // Reached only when `execv` fails.
    return 1;
  }
  Screen screen;
  // The mapping outlives the file's name.
  std::remove("/dev/shm/splashreel-bench");
  // An alpha of 128 makes every pixel a real mixture.
  Canvas canvas{1920, 1080, std::vector<uint8_t>(1920 * 1080 * 4, 0x80)};
  std::vector<uint8_t> copy(canvas.pixels.size());
  // `draw` reads the background that this keeps.
  screen.save(0, 0, canvas.width, canvas.height);
  const double bare =
      Milliseconds([&] { std::memcpy(copy.data(), canvas.pixels.data(), copy.size()); });
  const double ours = Milliseconds([&] { screen.draw(canvas, 0, 0, 100); });
  std::printf("%-28s %9.2f ms    memcpy %9.2f   ratio %5.2f\n", "Splashreel, 1920x1080", ours, bare,
              ours / bare);
}
