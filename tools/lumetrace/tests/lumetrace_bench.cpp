// How many pictures a second the window takes, against the X server's bare speed.

#include <X11/Xutil.h>
#include <unistd.h>

#include <chrono>
#include <cmath>
#include <cstdio>

#include "tools/common/program.h"
#include "tools/lumetrace/picture.h"
#include "tools/lumetrace/ximg.h"

namespace {

// The text printed at the end has the 500 written out and must change with this.
constexpr int SIZE = 500;

template <typename Show>
double PicturesPerSecond(Show show) {
  using Clock = std::chrono::steady_clock;
  int pictures = 0;
  std::chrono::duration<double> time;
  for (const auto start = Clock::now(); (time = Clock::now() - start).count() < 1; ++pictures) {
    show();
  }
  return pictures / time.count();
}

// The measure to compare with: the same finished image again and again, with no drawing, no colour
// conversion and no back buffer.
double Bare() {
  Display* const display = XOpenDisplay(nullptr);
  const int screen = DefaultScreen(display);
  const Window window =
      XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, SIZE, SIZE, 0, 0, 0);
  XMapWindow(display, window);
  std::vector<char> pixels(4 * SIZE * SIZE);
  XImage* const image = XCreateImage(display, DefaultVisual(display, screen), 24, ZPixmap, 0,
                                     pixels.data(), SIZE, SIZE, 32, 0);
  const double result = PicturesPerSecond([&] {
    XPutImage(display, window, DefaultGC(display, screen), image, 0, 0, 0, 0, SIZE, SIZE);
    // Waits until the server has dealt with the image. Without it, the loop would mostly count
    // requests put in a queue.
    XSync(display, False);
  });
  // The pixels belong to the vector, and XDestroyImage() would free them too.
  image->data = nullptr;
  XDestroyImage(image);
  XCloseDisplay(display);
  return result;
}

// Goes through the steps of a real picture, from clearing to blit(). The sine is computed
// beforehand and so is not timed.
double Scope() {
  std::vector<float> samples(SIZE);
  for (int i = 0; i < SIZE; ++i) samples[i] = std::sin(i * 0.1f);
  Picture picture(SIZE);
  ximg window(SIZE, "bench");
  return PicturesPerSecond([&] {
    scope_clear(picture);
    scope_grid_signal(picture);
    scope_draw_signal(picture, {samples.data(), SIZE, 1}, {128, 32, 32}, Style::line);
    window.blit(picture);
  });
}

}  // namespace

int main(int argc, char** argv) {
  if (argc == 1) {
    // Without arguments the program starts itself again through WITH_DISPLAY; the added "inside"
    // makes the second run measure. execl() comes back only when it fails.
    execl(WITH_DISPLAY, WITH_DISPLAY, "600x600", argv[0], "inside", nullptr);
    perror(WITH_DISPLAY);
    return 1;
  }
  const double bare = Bare();
  const double scope = Scope();
  printf("XPutImage of 500 x 500      %6.0f a second\n", bare);
  printf("Lumetrace's pictures        %6.0f a second   %.2f times XPutImage\n", scope,
         scope / bare);
}
