// A loop as the musician sees it: a ring of sound that turns while it plays.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "looper/core/gyrel_loops.h"
#include "looper/ui/gyrel_screen.h"

struct LoopColours {
  Colour background;
  Colour dense, sparse;  ///< of the ring: sounds that last, and short ones
  Colour marks;
};

/// Draws loops, in the display's thread.
class LoopPictures {
 public:
  LoopPictures(const Gyrel& app, const GyrScreen& screen);

  /// How bright a loop's colours are: they show how loud it plays.
  static float GetMagnitude(const LoopView& view) { return ToPart(view.triggervol + 0.5f); }

  /// Draws the slot's loop as a circle. What is heard now lies at the right, and the rim shows how
  /// much has been played; it is red while something is recorded. Below stand the volume and the
  /// name, or what the user types in its place. Answers false, and draws nothing, when it would not
  /// lie wholly on the screen.
  bool DrawLoop(SDL_Surface* surface, int slot, const LoopView& view, const LoopColours& colours,
                int x, int y, int size, const GyrFont& font);

 private:
  /// What lies where in a circle of one size.
  struct CircularMap {
    explicit CircularMap(int size);

    struct Pixel {
      uint16_t x, y;
      uint16_t column;  ///< round the circle, from the right by way of the top
      uint16_t depth;   ///< distance from the ring's middle line; kMaxDepth is its edge
      uint16_t rim;     ///< how much of the pixel belongs to the rim, up to kAll
      uint16_t inside;  ///< how much of it belongs to the circle
    };

    int columns;
    int softness;  ///< the depth of one pixel
    std::vector<Pixel> pixels;
  };
  static constexpr int kMaxDepth = 1024, kAll = 256;

  struct Column {
    int height;  ///< of the ring, as CircularMap::Pixel::depth
    uint32_t ring, rim;
  };

  /// How a slot's picture beats with its sound.
  struct Beat {
    uint64_t serial = 0;
    size_t chunk = 0;
    float magnitude = 1;
  };

  float GetBeat(int slot, const LoopView& view, size_t chunk);
  void SetRing(const SDL_Surface* surface, int slot, const LoopView& view,
               const LoopColours& colours);
  void SetRim(const SDL_Surface* surface, const LoopView& view, Colour marks);
  void DrawCircle(SDL_Surface* surface, const CircularMap& map, int x, int y,
                  Colour background) const;
  void DrawName(SDL_Surface* surface, const LoopView& view, int x, int bottom, int maxwidth,
                const GyrFont& font) const;

  const Gyrel& app_;
  const GyrScreen& screen_;
  std::map<int, CircularMap> cmaps_;  ///< by size
  std::vector<Beat> beats_;           ///< by slot
  std::vector<Column> columns_;
};
