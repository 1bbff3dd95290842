// Pictures of sound, with no window and no audio server.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

using Colour = std::array<uint8_t, 3>;  // red, green, blue

/// A square of pixels, row by row from the top. What lies outside of it is drawn on its edge.
struct Picture {
  explicit Picture(int size);

  Colour* row(int number) { return &pixels[static_cast<size_t>(number) * size]; }

  const int size;
  std::vector<Colour> pixels;
};

void scope_clear(Picture& picture);

/// One channel of interleaved samples.
struct Signal {
  const float* samples;
  int frames, channels;
};

enum class Style { dot, fill, line };

/// The signal against time.
void scope_grid_signal(Picture& picture);
void scope_draw_signal(Picture& picture, const Signal& signal, Colour colour, Style style);

/// The signal against itself `embed` frames later, with a dot at every `increment` frames.
void scope_grid_embed(Picture& picture);
void scope_draw_embed(Picture& picture, const Signal& signal, Colour colour, int embed,
                      float increment);

/// The program ends when the file cannot be written.
void ppm_write(const Picture& picture, const std::string& path);
