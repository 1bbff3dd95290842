/*
 * Shows pictures in an X11 window of fixed size without flicker. The constructor sets up the
 * window, its back buffer, an image in the server's pixel format and one table for each of the
 * three colours. blit() then builds each pixel from three table entries, sends the image to the
 * back buffer and swaps that with the window. X errors end the program through handlers, so the
 * calls are mostly not checked one by one.
 */
#include "tools/lumetrace/ximg.h"

#include <X11/Xutil.h>

#include <bit>
#include <cstdlib>
#include <cstring>

#include "tools/common/program.h"

ximg::ximg(int size, const char* title) : display_(XOpenDisplay(nullptr)) {
  if (!display_) fail("XOpenDisplay() failed: %s\n", XDisplayName(nullptr));
  // Xlib reports most errors later than the call that caused them, so they arrive here. Both
  // handlers hold for the whole process, not just for this display.
  XSetErrorHandler([](Display* display, XErrorEvent* error) -> int {
    char text[128];
    XGetErrorText(display, error->error_code, text, sizeof text);
    fail("X error: %s\n", text);
  });
  XSetIOErrorHandler([](Display*) -> int { fail("X IO error\n"); });

  const int screen = DefaultScreen(display_);
  Visual* const visual = DefaultVisual(display_, screen);
  // The tables rest on fixed bit masks for red, green and blue, which other kinds of visuals need
  // not have.
  if (visual->c_class != TrueColor) fail("ximg_open(): Non true color visual");
  window_ = XCreateSimpleWindow(display_, DefaultRootWindow(display_), 0, 0, size, size, 0,
                                BlackPixel(display_, screen), WhitePixel(display_, screen));
  XSizeHints hints = {};
  hints.flags = PSize | PMinSize | PMaxSize | PBaseSize | PWinGravity;
  // Smallest and largest size are the same, which asks the window manager not to resize: the image
  // cannot follow.
  hints.width = hints.min_width = hints.max_width = hints.base_width = size;
  hints.height = hints.min_height = hints.max_height = hints.base_height = size;
  hints.win_gravity = CenterGravity;
  Xutf8SetWMProperties(display_, window_, title, title, nullptr, 0, &hints, nullptr, nullptr);
  gc_ = XCreateGC(display_, window_, 0, nullptr);
  // Undefined content after a swap does no harm, since blit() covers the whole buffer each time.
  back_ = XdbeAllocateBackBufferName(display_, window_, XdbeUndefined);

  // Made without pixels, because Xlib works out the length of a row here and the buffer's size
  // depends on it.
  image_ = XCreateImage(display_, visual, DefaultDepth(display_, screen), ZPixmap, 0, nullptr, size,
                        size, BitmapPad(display_), 0);
  if (!image_) fail("XCreateImage() failed");
  // Three more, since the last pixel is written as if it had four bytes.
  const size_t bytes = static_cast<size_t>(image_->bytes_per_line) * size + 3;
  // From the C heap, because XDestroyImage() gives it back with free().
  image_->data = static_cast<char*>(std::calloc(bytes, 1));
  if (!image_->data) fail("malloc() failed: %zu\n", bytes);
  make_colours(*visual);
  XMapWindow(display_, window_);
}

ximg::~ximg() {
  // The back buffer goes before its window, and the display last, since the other calls need it.
  XdbeDeallocateBackBufferName(display_, back_);
  XDestroyImage(image_);
  XFreeGC(display_, gc_);
  XDestroyWindow(display_, window_);
  XCloseDisplay(display_);
}

// Needs `image_` for its pixel size and byte order, so it runs after XCreateImage().
void ximg::make_colours(const Visual& visual) {
  const int bits = image_->bits_per_pixel;
  if (bits != 8 && bits != 16 && bits != 24 && bits != 32) {
    fail("ximg_blit() : domain error : bperpix");
  }
  pixel_bytes_ = bits / 8;
  const std::array<unsigned long, 3> masks = {visual.red_mask, visual.green_mask, visual.blue_mask};
  for (int colour = 0; colour < 3; ++colour) {
    const uint32_t mask = masks[colour];
    // With 16 bits a pixel and the green mask 0x07e0, which is 11 bits wide, 128 becomes 128 << 11
    // >> 8 = 0x0400, the mask's highest bit. The mask then drops the bits that the screen cannot
    // show. A mask up to bit 31 needs the 64 bits in between.
    for (uint32_t value = 0; value < 256; ++value) {
      // Its highest bit comes to the mask's.
      const uint32_t pixel = static_cast<uint64_t>(value) << std::bit_width(mask) >> 8 & mask;
      // On a little-endian machine, 0x0400 in 16 bits becomes 0x0004, whose bytes lie in memory as
      // 04 00, the high one first.
      colours_[colour][value] =
          image_->byte_order == MSBFirst ? __builtin_bswap32(pixel) >> (32 - bits) : pixel;
    }
  }
}

// The picture must have the size given to the constructor, for which the image was made.
void ximg::blit(const Picture& picture) {
  const Colour* pixel = picture.pixels.data();
  for (int row = 0; row < picture.size; ++row) {
    char* out = image_->data + static_cast<size_t>(row) * image_->bytes_per_line;
    for (int column = 0; column < picture.size; ++column) {
      const auto [red, green, blue] = *pixel++;
      const uint32_t value = colours_[0][red] | colours_[1][green] | colours_[2][blue];
      // Writes four bytes even for smaller pixels. The surplus is overwritten by the next pixel or
      // row, so the order from left to right and top to bottom matters.
      std::memcpy(out, &value, sizeof value);
      out += pixel_bytes_;
    }
  }
  XdbeBeginIdiom(display_);
  XPutImage(display_, back_, gc_, image_, 0, 0, 0, 0, picture.size, picture.size);
  XdbeSwapInfo swap = {.swap_window = window_, .swap_action = XdbeUndefined};
  XdbeSwapBuffers(display_, &swap, 1);
  // Waits for the server, so pictures cannot pile up faster than it shows them.
  XSync(display_, False);
  XdbeEndIdiom(display_);
}
