#pragma once

#include <X11/Xlib.h>
#include <X11/extensions/Xdbe.h>

#include <array>
#include <cstdint>

#include "tools/lumetrace/picture.h"

/// A window of a fixed size that shows pictures without flicker and reacts to nothing. Whatever
/// fails ends the program, also a lost display.
class ximg {
 public:
  ximg(int size, const char* title);
  ~ximg();
  ximg(const ximg&) = delete;
  ximg& operator=(const ximg&) = delete;

  /// A picture of the window's size.
  void blit(const Picture& picture);

 private:
  void make_colours(const Visual& visual);

  Display* display_;
  Window window_;
  GC gc_;
  XdbeBackBuffer back_;
  XImage* image_;
  int pixel_bytes_;
  /// What each value of red, green and blue adds to a pixel. The pixel's first `pixel_bytes_` bytes
  /// are in the display's order.
  std::array<std::array<uint32_t, 256>, 3> colours_;
};
