/*
 * Maps the framebuffer into memory and blends 32-bit pictures into it, row by row. The constructor
 * asks the device for its size, depth and colour layout, from which the other methods work out
 * addresses. `save` copies a rectangle before anything is drawn there, `draw` mixes the picture
 * with that copy and not with the screen, so that frames don't add up, and `restore` copies it
 * back. `draw` needs a `save` first, of a rectangle as large as the canvas, since one index serves
 * both.
 */
#include "desktop/splashreel/screen.h"

#include <fcntl.h>
#include <linux/fb.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace {

/// The part of a rectangle that lies on the screen, relative to the rectangle.
struct Clip {
  int left, top, right, bottom;
  bool is_empty() const { return left >= right || top >= bottom; }
};

// With x = 6 and a width of 4 on a screen 8 wide, left is 0 and right is 2: two columns show. With
// y = -2 and a height of 4, rows 2 and 3 show. A rectangle wholly outside gets equal edges and is
// empty. The 64 bits keep `-x` and the differences from overflowing.
Clip clip(int64_t x, int64_t y, int width, int height, int screen_width, int screen_height) {
  const auto inside = [](int64_t value, int most) {
    return static_cast<int>(std::clamp<int64_t>(value, 0, most));
  };
  return {inside(-x, width), inside(-y, height), inside(screen_width - x, width),
          inside(screen_height - y, height)};
}

// The saved background and the screen have pixels of the same size: blue, green, red.

void draw_row_24(uint8_t* __restrict out, const uint8_t* __restrict picture,
                 const uint8_t* __restrict background, int count, int opacity) {
  for (int i = 0; i < count; ++i) {
    // At most 255, so full red over black becomes 255 * 255 / 256 = 254. A weight of 0 gives the
    // background back exactly, which the end of a fade relies on.
    const int weight = picture[4 * i + 3] * opacity / 100;
    for (int channel = 0; channel < 3; ++channel) {
      const int below = background[3 * i + channel], above = picture[4 * i + channel];
      out[3 * i + channel] = static_cast<uint8_t>((below * (256 - weight) + above * weight) / 256);
    }
  }
}

void draw_row_32(uint8_t* __restrict out, const uint8_t* __restrict picture,
                 const uint8_t* __restrict background, int count, int opacity) {
  // Blue and red are multiplied together in one number. The weights add up to 256, so blue reaches
  // at most 255 * 256 = 0xff00 and never carries into red, 16 bits above. Green has its own turn
  // because it lies between them.
  constexpr uint32_t BLUE_AND_RED = 0xff00ff, GREEN = 0xff00;
  for (int i = 0; i < count; ++i) {
    uint32_t above, below;
    std::memcpy(&above, picture + 4 * i, 4);
    std::memcpy(&below, background + 4 * i, 4);
    // The alpha is the highest byte of the little-endian number. The highest byte of the result is
    // 0.
    const uint32_t weight = (above >> 24) * opacity / 100, rest = 256 - weight;
    const uint32_t pixel =
        ((((below & BLUE_AND_RED) * rest + (above & BLUE_AND_RED) * weight) >> 8) & BLUE_AND_RED) |
        ((((below & GREEN) * rest + (above & GREEN) * weight) >> 8) & GREEN);
    std::memcpy(out + 4 * i, &pixel, 4);
  }
}

[[noreturn]] void fail(const char* message) {
  std::fputs(message, stderr);
  std::exit(1);
}

}  // namespace

// Zero alpha everywhere makes the picture transparent; its size stays.
void Canvas::clear() { std::fill(pixels.begin(), pixels.end(), uint8_t{0}); }

Screen::Screen() {
  const int device = open("/dev/fb0", O_RDWR | O_CLOEXEC);
  fb_var_screeninfo variable;
  fb_fix_screeninfo fixed;
  if (device < 0 || ioctl(device, FBIOGET_VSCREENINFO, &variable) != 0 ||
      ioctl(device, FBIOGET_FSCREENINFO, &fixed) != 0)
    fail("error while opening framebuffer.\n");
  width_ = static_cast<int>(variable.xres);
  height_ = static_cast<int>(variable.yres);
  depth_ = static_cast<int>(variable.bits_per_pixel);
  // In bytes, and possibly more than the visible pixels take, so rows are found by this and not by
  // the width.
  line_length_ = static_cast<int>(fixed.line_length);
  red_ = {variable.red.offset, variable.red.length};
  green_ = {variable.green.offset, variable.green.length};
  blue_ = {variable.blue.offset, variable.blue.length};
  size_ = size_t{fixed.line_length} * variable.yres;
  void* const memory = mmap(nullptr, size_, PROT_READ | PROT_WRITE, MAP_SHARED, device, 0);
  // The mapping stays valid without the descriptor.
  close(device);
  if (memory == MAP_FAILED) fail("error while opening framebuffer.\n");
  memory_ = static_cast<uint8_t*>(memory);
}

Screen::~Screen() { munmap(memory_, size_); }

// Only for places on the screen, which the callers ensure by clipping. `size_t{1}` makes the
// products 64 bits wide.
uint8_t* Screen::at(int x, int y) const {
  return memory_ + size_t{1} * y * line_length_ + size_t{1} * x * (depth_ / 8);
}

void Screen::save(int x, int y, int width, int height) {
  const size_t pixel = depth_ / 8;
  // Filled even when nothing of it lies on the screen, so that `has_saved` becomes true and `draw`
  // finds every index it uses.
  background_.assign(pixel * width * height, 0);
  saved_x_ = x;
  saved_y_ = y;
  saved_width_ = width;
  saved_height_ = height;
  const Clip part = clip(x, y, width, height, width_, height_);
  if (part.is_empty()) return;
  for (int row = part.top; row < part.bottom; ++row) {
    std::memcpy(&background_[pixel * (size_t{1} * row * width + part.left)],
                at(x + part.left, y + row), pixel * (part.right - part.left));
  }
}

void Screen::restore() {
  const size_t pixel = depth_ / 8;
  const Clip part = clip(saved_x_, saved_y_, saved_width_, saved_height_, width_, height_);
  // After `forget` the old place and size are still there but the pixels are gone, so the first
  // test is what prevents reading from an empty vector.
  if (!has_saved() || part.is_empty()) return;
  for (int row = part.top; row < part.bottom; ++row) {
    std::memcpy(at(saved_x_ + part.left, saved_y_ + row),
                &background_[pixel * (size_t{1} * row * saved_width_ + part.left)],
                pixel * (part.right - part.left));
  }
}

void Screen::draw(const Canvas& canvas, int x, int y, int opacity) {
  const size_t pixel = depth_ / 8;
  const Clip part = clip(x, y, canvas.width, canvas.height, width_, height_);
  if (part.is_empty()) return;
  const int count = part.right - part.left;
  for (int row = part.top; row < part.bottom; ++row) {
    // Counted in pixels; canvas and background have the same width and differ only in bytes per
    // pixel.
    const size_t place = size_t{1} * row * canvas.width + part.left;
    uint8_t* const out = at(x + part.left, y + row);
    const uint8_t* const picture = &canvas.pixels[4 * place];
    const uint8_t* const background = &background_[pixel * place];
    switch (depth_) {
      case 16:
        draw_row_16(out, picture, background, count, opacity);
        break;
      case 24:
        draw_row_24(out, picture, background, count, opacity);
        break;
      case 32:
        draw_row_32(out, picture, background, count, opacity);
        break;
    }
  }
}

void Screen::draw_row_16(uint8_t* out, const uint8_t* picture, const uint8_t* background, int count,
                         int opacity) const {
  for (int i = 0; i < count; ++i) {
    uint16_t below;
    std::memcpy(&below, background + 2 * i, 2);
    const int weight = picture[4 * i + 3] * opacity / 100;
    // Widens the background's channel to 8 bits, mixes, and narrows the result again. With 5 bits,
    // 31 becomes 248, and a weight of 0 leads back to 31. The lengths and offsets come from the
    // device, so different layouts work, but no channel may be longer than 8 bits.
    const auto blend = [&](const Channel& channel, int above) {
      const unsigned most = (1u << channel.length) - 1;
      const int from = static_cast<int>((below >> channel.offset & most) << (8 - channel.length));
      const auto mixed = static_cast<unsigned>((from * (256 - weight) + above * weight) / 256);
      return mixed >> (8 - channel.length) << channel.offset;
    };
    const auto pixel =
        static_cast<uint16_t>(blend(blue_, picture[4 * i]) | blend(green_, picture[4 * i + 1]) |
                              blend(red_, picture[4 * i + 2]));
    std::memcpy(out + 2 * i, &pixel, 2);
  }
}
