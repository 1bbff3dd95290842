// What the picture of a playing loop costs, beside as many pixels whose colours are looked up.

#include "looper/ui/gyrel_looppicture.h"

#include <SDL/SDL.h>

#include <algorithm>
#include <chrono>
#include <cstdio>

#include "looper/core/tests/looper_rig.h"

namespace {

// One run of Time covers 200 * 32 * 102 * 102 pixels, about 66.6 million, which is also what it
// divides by.
constexpr int kFrames = 200, kLoops = 32, kSize = 102;

/// Nanoseconds for a pixel.
template <typename Draw>
double Time(Draw draw) {
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < kFrames; ++i) draw(i);
  const std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
  return time.count() / kFrames / kLoops / (kSize * kSize);
}

}  // namespace

int main() {
  LooperRig rig(256);
  const GyrScreen screen;
  const GyrFont font;
  LoopPictures pictures(rig.app, screen);
  SDL_Surface* const surface =
      SDL_CreateRGBSurface(SDL_SWSURFACE, 1024, 768, 32, 0xff0000, 0xff00, 0xff, 0);
  // Eight loops in a row: the last one starts at 784, 342 and ends at 886, 444, so all 32 fit on
  // the surface without touching.
  const auto corner = [](int loop) { return std::pair(loop % 8 * 112, loop / 8 * 114); };

  // Ten seconds, in the pieces that a chain measures.
  LoopView view;
  view.status = T_LS_Playing;
  view.triggervol = 1;
  for (int i = 0; i < 882; ++i) {
    view.peaks.push_back(0.1f + 0.8f * static_cast<float>(i % 50) / 50);
    view.avgs.push_back(view.peaks.back() / 4);
  }
  const LoopColours colours = {{95, 124, 43}, {211, 255, 130}, {255, 255, 255}, {222, 226, 213}};

  std::vector<uint8_t> places(kSize * kSize);
  // The squares, cut to a byte, scatter the places over the table, so that the lookups don't run
  // through it in order.
  for (size_t i = 0; i < places.size(); ++i) places[i] = static_cast<uint8_t>(i * i / 7);
  std::vector<uint32_t> looks(256, 0x808080);

  double ours = 1e9, bare = 1e9;
  // Both are timed in turn and the least of five times is kept, which leaves out turns that
  // something else slowed down.
  for (int turn = 0; turn < 5; ++turn) {
    ours = std::min(ours, Time([&](int frame) {
                      // The loop moves on with every frame, 200 * 2205 = 441000 in all, so no two
                      // frames show the same position.
                      view.curcnt = frame * 2205;
                      view.pos = static_cast<float>(frame) / kFrames;
                      for (int loop = 0; loop < kLoops; ++loop) {
                        const auto [x, y] = corner(loop);
                        pictures.DrawLoop(surface, loop, view, colours, x, y, kSize, font);
                      }
                    }));
    bare = std::min(bare, Time([&](int frame) {
                      for (int loop = 0; loop < kLoops; ++loop) {
                        const auto [x, y] = corner(loop);
                        // Counts in pixels: a row of the surface is 1024 of them.
                        auto* row = static_cast<uint32_t*>(surface->pixels) + y * 1024 + x;
                        for (size_t i = 0; i < places.size(); row += 1024) {
                          for (int column = 0; column < kSize; ++column) {
                            // Adding the frame changes the colours each time, and the remainder
                            // keeps the index inside the 256 entries.
                            row[column] = looks[(places[i++] + frame) % 256];
                          }
                        }
                      }
                    }));
  }
  std::printf("%-28s %9.2f ns a pixel    bare %9.2f   ratio %5.2f\n", "looper, drawing a loop",
              ours, bare, ours / bare);
  SDL_FreeSurface(surface);
}
