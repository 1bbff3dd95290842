// The strokes that everything on the screen is made of. In the display's thread.
#pragma once

#include <algorithm>
#include <cstdint>

struct SDL_Surface;

/// From 0 to 1, whatever was measured: also for what isn't a number.
inline float ToPart(float value) { return std::max(0.f, std::min(1.f, value)); }

struct Colour {
  uint8_t r = 0, g = 0, b = 0;

  /// Darker for a `magnitude` below 1.
  Colour operator*(float magnitude) const;
};

/// `part` of 0 gives `from`, 1 gives `to`.
Colour Blend(Colour from, Colour to, float part);

constexpr Colour kBlack = {0, 0, 0}, kWhite = {255, 255, 255};
constexpr Colour kInfoColour = {119, 136, 153};
constexpr Colour kLabelColour = {239, 175, 255};
constexpr Colour kValueColour = {223, 239, 32};
constexpr Colour kSelectedColour = {249, 230, 19};
constexpr Colour kAlertColour = {255, 80, 32};
constexpr Colour kRecordColour = {239, 17, 17};  ///< what is being recorded or typed

/// Seconds of the clock that all of the display uses.
double mygettime();

// Corners and radii may lie anywhere; what is outside of the surface isn't drawn.

void DrawBox(SDL_Surface* surface, int x1, int y1, int x2, int y2, Colour colour,
             uint8_t alpha = 255);
/// One pixel wide.
void DrawOutline(SDL_Surface* surface, int x1, int y1, int x2, int y2, Colour colour,
                 uint8_t alpha = 255);
void DrawDisc(SDL_Surface* surface, int x, int y, int radius, Colour colour);
void DrawCircle(SDL_Surface* surface, int x, int y, int radius, Colour colour);
/// From the right, clockwise: a `part` of 0.25 ends at the bottom.
void DrawPie(SDL_Surface* surface, int x, int y, int radius, float part, Colour colour,
             uint8_t alpha = 255);
