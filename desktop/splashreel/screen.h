// The Linux framebuffer, and pictures blended over what it shows.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

/// A picture of 32-bit pixels: blue, green, red, alpha.
struct Canvas {
  int width = 0, height = 0;
  std::vector<uint8_t> pixels;

  uint8_t* row(int y) { return &pixels[size_t{4} * width * y]; }
  void clear();
};

class Screen {
 public:
  /// Ends the program with status 1 when there is none.
  Screen();
  ~Screen();
  Screen(const Screen&) = delete;
  Screen& operator=(const Screen&) = delete;

  /// Whether its pixels are of a kind that we can draw.
  bool is_supported() const { return depth_ == 16 || depth_ == 24 || depth_ == 32; }

  /// Keeps what stands there now, as much of it as lies on the screen.
  void save(int x, int y, int width, int height);
  bool has_saved() const { return !background_.empty(); }
  /// Puts it back.
  void restore();
  void forget() { background_.clear(); }

  /// Draws the picture over the saved background, at a place that may be another one. Opacity is in
  /// percent. Nothing is read from the screen.
  void draw(const Canvas& canvas, int x, int y, int opacity);

 private:
  struct Channel {
    unsigned offset, length;
  };
  uint8_t* at(int x, int y) const;
  void draw_row_16(uint8_t* out, const uint8_t* picture, const uint8_t* background, int count,
                   int opacity) const;

  uint8_t* memory_;
  size_t size_;
  int width_, height_, depth_, line_length_;
  Channel red_, green_, blue_;

  std::vector<uint8_t> background_;  ///< the whole rectangle; what lies beside the screen is black
  int saved_x_ = 0, saved_y_ = 0, saved_width_ = 0, saved_height_ = 0;
};
