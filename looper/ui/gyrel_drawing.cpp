/*
 * Draws with SDL_gfx in the colours and coordinates of the display, and mixes those colours.
 * Coordinates are limited to 16 bits on the way, and parts to the range from 0 to 1.
 */
#include "looper/ui/gyrel_drawing.h"

#include <SDL/SDL_gfxPrimitives.h>

#include <chrono>
#include <cmath>

namespace {

/// SDL_gfx counts in 16 bits and adds some of them up.
Sint16 C(int pixels) { return static_cast<Sint16>(std::clamp(pixels, -16000, 16000)); }

}  // namespace

// Blend limits the magnitude, so a value above 1 leaves the colour as it is.
Colour Colour::operator*(float magnitude) const { return Blend(kBlack, *this, magnitude); }

Colour Blend(Colour from, Colour to, float part) {
  const float p = ToPart(part);
  const auto mix = [p](uint8_t a, uint8_t b) {
    // b - a is computed as an int and may be negative: from 200 to 100, a part of 0.25 gives 175.
    return static_cast<uint8_t>(static_cast<float>(a) + p * static_cast<float>(b - a));
  };
  return {mix(from.r, to.r), mix(from.g, to.g), mix(from.b, to.b)};
}

// The steady clock never jumps when the time of day is set. Its start is arbitrary, so only
// differences mean anything.
double mygettime() {
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

void DrawBox(SDL_Surface* surface, int x1, int y1, int x2, int y2, Colour c, uint8_t alpha) {
  boxRGBA(surface, C(x1), C(y1), C(x2), C(y2), c.r, c.g, c.b, alpha);
}

void DrawOutline(SDL_Surface* surface, int x1, int y1, int x2, int y2, Colour c, uint8_t alpha) {
  rectangleRGBA(surface, C(x1), C(y1), C(x2), C(y2), c.r, c.g, c.b, alpha);
}

void DrawDisc(SDL_Surface* surface, int x, int y, int radius, Colour c) {
  if (radius <= 0) return;
  filledCircleRGBA(surface, C(x), C(y), C(radius), c.r, c.g, c.b, 255);
  // The filled circle has a jagged edge; the smoothed one covers it.
  aacircleRGBA(surface, C(x), C(y), C(radius), c.r, c.g, c.b, 255);
}

void DrawCircle(SDL_Surface* surface, int x, int y, int radius, Colour c) {
  aacircleRGBA(surface, C(x), C(y), C(radius), c.r, c.g, c.b, 255);
}

void DrawPie(SDL_Surface* surface, int x, int y, int radius, float part, Colour c, uint8_t alpha) {
  // Less than half a degree rounds to 0 and draws nothing.
  const auto degrees = static_cast<Sint16>(std::lround(ToPart(part) * 360));
  if (degrees == 0 || radius <= 0) return;
  filledPieRGBA(surface, C(x), C(y), C(radius), 0, degrees, c.r, c.g, c.b, alpha);
}
