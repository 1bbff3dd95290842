/*
 * Draws samples into a square of coloured pixels and writes such a square to a binary PPM file. A
 * caller clears the picture, puts the grid on it and then draws one signal after the other, each
 * step painting over those before it. Values from -1 to 1 go from the bottom row to the top one,
 * or from the left column to the right one. Pixels and frames need not match in number, so signals
 * are read at positions between samples.
 */
#include "tools/lumetrace/picture.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "tools/common/program.h"

namespace {

constexpr Colour GREY = {128, 128, 128};
constexpr Colour LIGHT_GREY = {192, 192, 192};

/// Between two samples on the line through them; the first sample follows the last one. Silence
/// where there is no signal.
float scope_interpolate(const Signal& signal, double position) {
  // Also covers a signal of 0 frames, of which no sample may be read.
  if (position < 0 || position >= signal.frames) return 0;
  const int i = static_cast<int>(position);
  const float t = static_cast<float>(position - i);
  // With 12 frames, position 11.25 gives three quarters of sample 11 and one quarter of sample 0.
  const int next = i + 1 < signal.frames ? i + 1 : 0;
  return (1 - t) * signal.samples[i * signal.channels] + t * signal.samples[next * signal.channels];
}

/// The pixel at a part of the picture's height or width.
int pixel_at(float part, int size) {
  // Kept within the picture while still a float, as a huge value would not fit an int. A nan fails
  // both comparisons and gives 0.
  const float pixel = std::floor(part * size);
  if (pixel >= size) return size - 1;
  return pixel > 0 ? static_cast<int>(pixel) : 0;
}

int row_of(float value, int size) { return pixel_at(1 - (value * 0.5f + 0.5f), size); }
int column_of(float value, int size) { return pixel_at(value * 0.5f + 0.5f, size); }

}  // namespace

Picture::Picture(int size)
    : size(size), pixels(xmalloc<Colour>(static_cast<size_t>(size) * size)) {}

void scope_clear(Picture& picture) {
  std::fill(picture.pixels.begin(), picture.pixels.end(), Colour{255, 255, 255});
}

void scope_grid_signal(Picture& picture) {
  const int size = picture.size;
  for (int i = 0; i < size; i += 3) {
    picture.row(size / 2)[i] = GREY;
    picture.row(size / 6)[i] = LIGHT_GREY;
    // A size of 12 gives the rows 2, 6 and 10. Below 6, size / 6 is 0 and this row would lie just
    // past the last one.
    picture.row(size - size / 6)[i] = LIGHT_GREY;
  }
}

void scope_grid_embed(Picture& picture) {
  scope_grid_signal(picture);
  const int size = picture.size;
  for (int i = 0; i < size; i += 3) {
    picture.row(i)[size / 2] = GREY;
    picture.row(i)[size / 6] = LIGHT_GREY;
    picture.row(i)[size - size / 6] = LIGHT_GREY;
  }
}

void scope_draw_signal(Picture& picture, const Signal& signal, Colour colour, Style style) {
  const int size = picture.size;
  const float step = static_cast<float>(signal.frames) / size;
  float position = 0;
  for (int column = 0; column < size; ++column) {
    const int row = row_of(scope_interpolate(signal, position), size);
    // Moved on before a line's end is computed, so that the line leads to the next column's row.
    position += step;
    int to = row;
    if (style == Style::fill) to = size / 2;
    // The last column has no next one: the position there is past the signal, which reads as 0 and
    // would draw a line to the middle.
    if (style == Style::line && column < size - 1) {
      to = row_of(scope_interpolate(signal, position), size);
    }
    // The loop below leaves out the larger row, which is this one when the line goes up, and does
    // nothing when both are equal.
    picture.row(row)[column] = colour;
    for (int i = std::min(row, to); i < std::max(row, to); ++i) picture.row(i)[column] = colour;
  }
}

void scope_draw_embed(Picture& picture, const Signal& signal, Colour colour, int embed,
                      float increment) {
  const int size = picture.size;
  double x = 0;
  // y stays `embed` frames ahead of x. The increment must be above 0 or this never ends;
  // Scope::draw() sees to that.
  for (double y = embed; y < signal.frames; y += increment) {
    const int column = column_of(scope_interpolate(signal, x), size);
    picture.row(row_of(scope_interpolate(signal, y), size))[column] = colour;
    x += increment;
  }
}

void ppm_write(const Picture& picture, const std::string& path) {
  std::FILE* const file = std::fopen(path.c_str(), "wb");
  if (!file) fail("fopen() failed,%s\n", path.c_str());
  std::fprintf(file, "P6 %d %d 255\n", picture.size, picture.size);
  std::fwrite(picture.pixels.data(), sizeof(Colour), picture.pixels.size(), file);
  // Asked before fclose(), after which the stream is gone. Buffered bytes may fail only on
  // closing, so both results count.
  const bool written = !std::ferror(file);
  if (std::fclose(file) != 0 || !written) fail("fwrite() failed,%s\n", path.c_str());
}
