/*
 * Draws a loop as a disc whose ring shows its sound, turning as it plays, with a rim for the
 * position, a volume bar and the name. DrawLoop first fills columns_, one entry for each direction
 * from the centre, and DrawCircle then colours each pixel from its column. Where a pixel lies in
 * the disc is worked out once for each size and kept in cmaps_. columns_ is shared by all loops
 * and refilled for each, so the steps can't be interleaved between two loops.
 */
#include "looper/ui/gyrel_looppicture.h"

#include <SDL/SDL.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <numbers>

#include "looper/core/gyrel_processor.h"

namespace {

constexpr LoopColours kSelectedLoopColours = {
    kSelectedColour, {98, 98, 98}, {255, 255, 255}, {224, 218, 213}};

uint32_t ToPixel(const SDL_Surface* surface, Colour c) {
  return SDL_MapRGB(surface->format, c.r, c.g, c.b);
}

/// `part` of 256 gives `to`.
uint32_t Mix(uint32_t from, uint32_t to, int part) {
  // Two channels are mixed in one multiplication: the 8 empty bits above each take the product,
  // and a part of up to 256 still fits 32 bits. The mask then removes the spill. From 0 to 255, a
  // part of 128 gives 127.
  const auto mix = [&](uint32_t mask) {
    return ((from & mask) * (256 - part) + (to & mask) * part) >> 8 & mask;
  };
  return mix(0xff00ff) | mix(0x00ff00);
}

}  // namespace

LoopPictures::CircularMap::CircularMap(int size) : columns(3 * size) {
  std::printf("VIDEO: Generating planar->circular map @ size %d\n", size);
  const auto cover = [](double part) {
    return static_cast<uint16_t>(std::clamp(part, 0., 1.) * kAll);
  };
  // For a size of 100 the radius is 50, the rim begins at 45, the ring's inner edge is at 13, its
  // middle at 29, and it reaches 16 to either side.
  const double radius = size / 2., rim = radius - std::max(2., size / 20.);
  const double inner = size * 0.13, middle = (inner + rim) / 2;
  const double reach = std::max(1., middle - inner);
  // The depth that one pixel of distance amounts to, over which the ring's edge fades. As `reach`
  // is at least 1, it never exceeds kMaxDepth.
  softness = static_cast<int>(kMaxDepth / reach);
  for (int y = 0; y < size; ++y) {
    for (int x = 0; x < size; ++x) {
      const double dx = x + 0.5 - radius, dy = y + 0.5 - radius, distance = std::hypot(dx, dy);
      if (distance >= radius) continue;
      // Column 0 lies at the right, and the columns run counterclockwise: a quarter of them is
      // reached at the top, half at the left. Exactly at the right the turn can be 1, which the
      // remainder brings back to column 0.
      const double turn = 0.5 + std::atan2(dy, -dx) / (2 * std::numbers::pi);
      pixels.push_back({static_cast<uint16_t>(x), static_cast<uint16_t>(y),
                        static_cast<uint16_t>(static_cast<int>(turn * columns) % columns),
                        static_cast<uint16_t>(std::abs(distance - middle) / reach * kMaxDepth),
                        cover(distance - rim), cover(radius - distance)});
    }
  }
}

LoopPictures::LoopPictures(const Gyrel& app, const GyrScreen& screen)
    : app_(app), screen_(screen), beats_(app.cfg->num_triggers) {}

bool LoopPictures::DrawLoop(SDL_Surface* surface, int slot, const LoopView& view,
                            const LoopColours& its_colours, int x, int y, int size,
                            const GyrFont& font) {
  // DrawCircle writes to the pixels without clipping, so a loop that isn't wholly on the surface
  // is refused before anything is drawn.
  if (x < 0 || y < 0 || x + size >= surface->w || y + size >= surface->h) return false;
  const LoopColours& colours = view.selected ? kSelectedLoopColours : its_colours;
  const CircularMap& map = cmaps_.try_emplace(size, size).first->second;
  // The height is so low that no pixel comes within the soft edge. A loop without peaks, for which
  // SetRing returns early, thus shows the plain background.
  columns_.assign(map.columns, {-kMaxDepth, 0, 0});
  SetRing(surface, slot, view, colours);
  SetRim(surface, view, colours.marks);
  const Colour background = colours.background * GetMagnitude(view);
  DrawCircle(surface, map, x, y, background);

  if (view.status == T_LS_Recording || view.status == T_LS_Overdubbing) {
    const int centre = size / 2, radius = size / 9;
    DrawDisc(surface, x + centre, y + centre, radius, kRecordColour);
    // The smaller disc in the background's colour turns the mark into a ring while overdubbing.
    if (view.status == T_LS_Overdubbing) {
      DrawDisc(surface, x + centre, y + centre, radius / 2, background);
    }
  }

  const int line = std::max(2, size / 24), bottom = y + size - 1;
  // The product is limited to 1, so a loud loop fills the bar but doesn't leave it. For a size of
  // 97, half the volume gives 48 pixels.
  const int volume = static_cast<int>(ToPart(view.triggervol * view.vol) * (size - 1));
  DrawBox(surface, x, bottom - line, x + size - 1, bottom, kBlack, 160);
  if (volume > 0) {
    DrawBox(surface, x, bottom - line, x + volume, bottom,
            view.dvol == 1 ? colours.dense : kAlertColour);
  }
  DrawName(surface, view, x, bottom - line - 1, size, font);
  return true;
}

/// The magnitude grows with the loudest sound since the last frame.
float LoopPictures::GetBeat(int slot, const LoopView& view, size_t chunk) {
  Beat& beat = beats_[slot];
  // Within one chunk the magnitude is kept, however often the loop is drawn. The serial tells when
  // the slot holds another loop, whose peaks can't be compared with the old chunk; it starts at
  // 0.5, as does a loop that has jumped back to its beginning.
  if (beat.serial == view.serial && beat.chunk == chunk) return beat.magnitude;
  float peak = 0;
  if (beat.serial == view.serial) {
    for (size_t i = beat.chunk; i < std::min(chunk, view.peaks.size()); ++i) {
      peak = std::max(peak, view.peaks[i]);
    }
  }
  beat = {view.serial, chunk, 2 * view.vol * peak + 0.5f};
  return beat.magnitude;
}

void LoopPictures::SetRing(const SDL_Surface* surface, int slot, const LoopView& view,
                           const LoopColours& colours) {
  const size_t count = view.peaks.size(), columns = columns_.size();
  if (count == 0) return;
  const size_t chunk = view.curcnt / app_.cfg->loop_peaksavgs_chunksize;
  // The playing chunk as a number of columns: chunk 50 of 200 with 300 columns gives 75. Column 75
  // then moves to 0, so the current sound is at the right.
  const size_t turned = chunk % count * columns / count;
  const float volume = app_.rp->curlimitvol * view.vol * GetBeat(slot, view, chunk) * 4 / 3;
  const float magnitude = GetMagnitude(view);
  const Colour dense = colours.dense * magnitude, sparse = colours.sparse * magnitude;
  // Each column has the same chunks in all frames, so that the ring turns and doesn't flicker.
  for (size_t i = 0; i < columns; ++i) {
    const size_t begin = i * count / columns;
    // With fewer chunks than columns, neighbours share a chunk, and each still needs at least one.
    // `avgs` has to be as long as `peaks`, as both are read with the same indices.
    const size_t end = std::max(begin + 1, (i + 1) * count / columns);
    const float peak = *std::max_element(&view.peaks[begin], &view.peaks[end]);
    const float average = *std::max_element(&view.avgs[begin], &view.avgs[end]);
    Column& column = columns_[(i + columns - turned) % columns];
    column.height = static_cast<int>(ToPart(peak * volume) * kMaxDepth);
    // A peak of 0.5 with an average of 0.0625 lies halfway between the two colours. The tiny
    // addend avoids a division by zero in silence, which gives `sparse`.
    column.ring = ToPixel(surface, Blend(sparse, dense, 2 * average / (peak * peak + 1e-8f)));
  }
}

/// Clockwise, against the order of the columns.
void LoopPictures::SetRim(const SDL_Surface* surface, const LoopView& view, Colour marks) {
  const bool records = view.status == T_LS_Recording || view.status == T_LS_Overdubbing;
  const uint32_t played = ToPixel(surface, records ? kRecordColour : marks);
  const uint32_t rest = ToPixel(surface, records ? kRecordColour * 0.4f : kBlack);
  const float played_part = view.status == T_LS_Recording ? 1 : view.pos;
  // The last columns lie just below the right, so filling from the end makes the played part grow
  // clockwise. At a position of 0.25, columns 225 to 299 of 300 are lit. A loop being recorded has
  // the whole rim lit.
  const auto first =
      static_cast<size_t>((1 - ToPart(played_part)) * static_cast<float>(columns_.size()));
  for (size_t i = 0; i < columns_.size(); ++i) columns_[i].rim = i < first ? rest : played;
}

void LoopPictures::DrawCircle(SDL_Surface* surface, const CircularMap& map, int x, int y,
                              Colour background) const {
  if (SDL_MUSTLOCK(surface) && SDL_LockSurface(surface) != 0) return;
  const uint32_t ground = ToPixel(surface, background);
  // The surface must have 4 bytes per pixel. The pitch counts bytes, hence the byte pointer.
  auto* const corner = static_cast<uint8_t*>(surface->pixels) + y * surface->pitch + x * 4;
  for (const CircularMap::Pixel& pixel : map.pixels) {
    const Column& column = columns_[pixel.column];
    auto* const target = reinterpret_cast<uint32_t*>(corner + pixel.y * surface->pitch) + pixel.x;
    const int over = column.height - pixel.depth;
    uint32_t colour = over >= 0 ? column.ring : ground;
    // Just outside of the column's height the ring fades into the background: halfway through the
    // softness, both have an equal share.
    if (over < 0 && over > -map.softness) {
      colour = Mix(ground, column.ring, (map.softness + over) * kAll / map.softness);
    }
    // The rim goes over the ring. At the disc's edge the result is mixed with what the surface
    // holds, so the picture behind has to be drawn first.
    if (pixel.rim > 0) colour = Mix(colour, column.rim, pixel.rim);
    *target = pixel.inside < kAll ? Mix(*target, colour, pixel.inside) : colour;
  }
  if (SDL_MUSTLOCK(surface)) SDL_UnlockSurface(surface);
}

void LoopPictures::DrawName(SDL_Surface* surface, const LoopView& view, int x, int bottom,
                            int maxwidth, const GyrFont& font) const {
  const int top = bottom - font.GetHeight();
  // While this loop is being renamed, the typed text replaces its name, on a black box. `bottom`
  // is the first row below the text.
  if (const auto typed = screen_.renamer.GetText(view.serial)) {
    DrawBox(surface, x, top, x + maxwidth - 1, bottom - 1, kBlack);
    font.DrawTyped(surface, *typed, x, top, kWhite, kRecordColour, maxwidth);
  } else {
    font.Draw(surface, view.name, x, top, kWhite, J_Start, J_Start, maxwidth);
  }
}
