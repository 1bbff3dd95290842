/*
 * Draws texts and the configured displays onto an SDL surface, once per frame. The displays
 * evaluate their expressions anew at each Draw and hand texts to GyrFont, which converts them for
 * SDL_ttf, shortens them to the width allowed and caches the rendered pictures. Positions go
 * through Align, and lengths that come from expressions through ToPixels, before anything is
 * drawn.
 */
#include "looper/ui/gyrel_screen.h"

#include <SDL/SDL_ttf.h>
#include <sys/stat.h>

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "looper/ui/gyrel_configreader.h"

namespace {

constexpr Colour kOffColour = {17, 34, 51};

/// The text as SDL_ttf takes it, which doesn't check what it gets: file names can be anything.
/// Bytes that are no UTF-8 count as Latin-1.
std::vector<Uint16> ToUnicode(std::string_view text) {
  std::vector<Uint16> unicode;
  for (size_t i = 0; i < text.size();) {
    // Past the end this gives 0, which never counts as a following byte, so a sequence that is cut
    // off falls back to Latin-1.
    const auto byte = [&](size_t n) {
      return i + n < text.size() ? static_cast<unsigned char>(text[i + n]) : 0u;
    };
    const auto follows = [&](size_t n) { return (byte(n) & 0xc0) == 0x80; };
    unsigned c = byte(0);
    size_t length = 1;
    // The bytes 0xc3 0xa9 give 3 << 6 | 0x29, which is 0xe9.
    if ((c & 0xe0) == 0xc0 && follows(1)) {
      c = (c & 0x1f) << 6 | (byte(1) & 0x3f);
      length = 2;
    } else if ((c & 0xf0) == 0xe0 && follows(1) && follows(2)) {
      c = (c & 0x0f) << 12 | (byte(1) & 0x3f) << 6 | (byte(2) & 0x3f);
      length = 3;
    } else if ((c & 0xf8) == 0xf0 && follows(1) && follows(2) && follows(3)) {
      // Such characters don't fit in 16 bits; one question mark replaces all four bytes.
      c = '?';
      length = 4;
    }
    // A zero within the text would end it early, and SDL_ttf takes a byte order mark as a switch
    // of byte order, not as a character.
    if (c < ' ' || c == UNICODE_BOM_NATIVE || c == UNICODE_BOM_SWAPPED) c = '?';
    unicode.push_back(static_cast<Uint16>(c));
    i += length;
  }
  // SDL_ttf needs the final zero, and GetPicture counts on it when it inserts and erases near the
  // end.
  unicode.push_back(0);
  return unicode;
}

int MeasureWidth(TTF_Font* font, const std::vector<Uint16>& text) {
  int width = 0, height = 0;
  TTF_SizeUNICODE(font, text.data(), &width, &height);
  return width;
}

// With position 100 and size 40, the text begins at 100, 80 or 60 for start, centre and end.
int Align(int position, int size, Justify justify) {
  if (justify == J_Start) return position;
  return justify == J_Centre ? position - size / 2 : position - size;
}

void Blit(SDL_Surface* picture, SDL_Surface* surface, int x, int y) {
  // SDL uses only the position of the target rectangle; the size comes from the picture.
  SDL_Rect place = {static_cast<Sint16>(x), static_cast<Sint16>(y), 0, 0};
  SDL_BlitSurface(picture, nullptr, surface, &place);
}

/// A length in pixels; expressions can give anything.
int ToPixels(float length) {
  constexpr float kMax = 1e4;
  // NaN would pass through the clamp, and converting it to int is undefined; infinities end at the
  // limits.
  return std::isnan(length) ? 0 : static_cast<int>(std::clamp(length, -kMax, kMax));
}

bool IsTrue(const ParsedExpression& exp) {
  return static_cast<int32_t>(exp.Evaluate(nullptr)) != 0;
}

void DrawBarTitle(SDL_Surface* screen, const GyrDisplayBar& bar) {
  if (!bar.font || bar.title.empty()) return;
  const bool horizontal = bar.orient == O_Horizontal;
  // The title stands left of a horizontal bar's origin, or below that of a vertical one.
  bar.font->Draw(screen, bar.title, bar.xpos, bar.ypos, kInfoColour, horizontal ? J_End : J_Centre,
                 horizontal ? J_Centre : J_Start);
}

/// From the bar's position to the right or upwards, centred on that line.
void DrawBarBox(SDL_Surface* screen, const GyrDisplayBar& bar, int from, int to, int thickness,
                Colour colour, uint8_t alpha = 255) {
  const int side = thickness / 2;
  if (bar.orient == O_Horizontal) {
    DrawBox(screen, bar.xpos + from, bar.ypos - side, bar.xpos + to, bar.ypos + side, colour,
            alpha);
  } else {
    // Subtracted because y grows downwards, while the bar grows upwards.
    DrawBox(screen, bar.xpos - side, bar.ypos - from, bar.xpos + side, bar.ypos - to, colour,
            alpha);
  }
}

}  // namespace

void GyrFont::FreeSurface::operator()(SDL_Surface* surface) const { SDL_FreeSurface(surface); }

bool GyrFont::Open(int lines) {
  const std::string path = GetSharedFolder() + "/" + filename;
  // A size of 12 becomes 24 on a screen of 960 lines.
  const int points = std::clamp(size * lines / kLines, 1, lines);
  std::printf("VIDEO: Loading font %s: %s (%d pt)\n", name.c_str(), filename.c_str(), points);
  struct stat status;
  if (stat(path.c_str(), &status) != 0) {
    std::printf("VIDEO: Couldn't find font file: %s\nDid you run 'make install'?\n", path.c_str());
    return false;
  }
  // Cached pictures don't record which font or size made them, so they must go with the old font.
  // When the file is missing, this isn't reached and a font opened earlier stays usable.
  Close();
  font_ = TTF_OpenFont(path.c_str(), points);
  if (!font_) {
    std::printf("VIDEO: Couldn't load %d pt font from: %s\nDid you run 'make install'?\n", points,
                path.c_str());
  }
  return font_;
}

void GyrFont::Close() {
  pictures_.clear();
  if (font_) TTF_CloseFont(font_);
  font_ = nullptr;
}

int GyrFont::GetHeight() const { return font_ ? TTF_FontHeight(font_) : 0; }

int GyrFont::GetWidth(std::string_view text) const {
  return font_ ? MeasureWidth(font_, ToUnicode(text)) : 0;
}

// Answers a picture that the cache owns. The pointer holds until the cache is emptied, which a
// later call or Close can do, so callers use it at once.
SDL_Surface* GyrFont::GetPicture(std::string_view text, Colour colour, int maxwidth,
                                 bool keepend) const {
  if (!font_) return nullptr;
  std::string key(text);
  // Appended with a fixed size after the text, so that different requests can't share a key.
  for (const int part : {int(colour.r), int(colour.g), int(colour.b), maxwidth, int(keepend)}) {
    key.append(reinterpret_cast<const char*>(&part), sizeof(part));
  }
  if (const auto found = pictures_.find(key); found != pictures_.end()) return found->second.get();

  std::vector<Uint16> unicode = ToUnicode(text);
  if (MeasureWidth(font_, unicode) > maxwidth) {
    constexpr Uint16 kEllipsis = 0x2026;
    // At the end, the ellipsis goes in front of the final zero.
    unicode.insert(keepend ? unicode.begin() : unicode.end() - 1, kEllipsis);
    while (unicode.size() > 2 && MeasureWidth(font_, unicode) > maxwidth) {
      // The last three entries are a character, the ellipsis and the zero, so end() - 3 is the
      // character to drop. The loop stops when only ellipsis and zero are left, even if these are
      // still too wide.
      unicode.erase(keepend ? unicode.begin() + 1 : unicode.end() - 3);
    }
  }
  // Measured values change all the time; their old pictures are dropped with the others.
  if (pictures_.size() > 1000) pictures_.clear();
  const SDL_Color sdl_colour = {colour.r, colour.g, colour.b, 0};
  // A null from SDL_ttf is stored too, and answered again until the cache is emptied.
  return pictures_
      .emplace(std::move(key), TTF_RenderUNICODE_Blended(font_, unicode.data(), sdl_colour))
      .first->second.get();
}

int GyrFont::Draw(SDL_Surface* surface, std::string_view text, int x, int y, Colour colour,
                  Justify justifyx, Justify justifyy, int maxwidth) const {
  // Texts also lie on bright colours.
  SDL_Surface* const shadow = GetPicture(text, kBlack, maxwidth, false);
  if (!shadow) return 0;
  // Copied now, since the second GetPicture below can empty the cache and free the shadow. For the
  // same reason the shadow is blitted before that call. A height of 32 gives an offset of 2.
  const int width = shadow->w, height = shadow->h, offset = std::max(1, height / 16);
  x = Align(x, width, justifyx);
  y = Align(y, height, justifyy);
  Blit(shadow, surface, x + offset, y + offset);
  Blit(GetPicture(text, colour, maxwidth, false), surface, x, y);
  return width;
}

void GyrFont::DrawTyped(SDL_Surface* surface, std::string_view text, int x, int y, Colour colour,
                        Colour cursor, int maxwidth) const {
  const int height = GetHeight(), cursorwidth = height / 2;
  // The cursor's width is reserved, and the end of the text is kept so that the newest characters
  // stay visible.
  if (SDL_Surface* const picture = GetPicture(text, colour, maxwidth - cursorwidth, true)) {
    Blit(picture, surface, x, y);
    x += picture->w;
  }
  // On during the first half of each second of the clock, whenever the typing began.
  if (std::fmod(mygettime(), 1) < 0.5) {
    DrawBox(surface, x + 1, y, x + cursorwidth, y + height - 1, cursor);
  }
}

void GyrDisplayText::Draw(SDL_Surface* screen) {
  if (!font) return;
  const int width =
      title.empty() ? 0 : font->Draw(screen, title, xpos, ypos, kInfoColour, J_Start, J_Centre);
  if (exp.IsKnown()) {
    font->Draw(screen, exp.Evaluate(nullptr).GetText(), xpos + width, ypos, kValueColour, J_Start,
               J_Centre);
  }
}

void GyrDisplaySwitch::Draw(SDL_Surface* screen) {
  if (!font || title.empty()) return;
  font->Draw(screen, title, xpos, ypos, IsTrue(exp) ? kValueColour : kOffColour, J_Start, J_Centre);
}

void GyrDisplayTextSwitch::Draw(SDL_Surface* screen) {
  const bool on = IsTrue(exp);
  const std::string& text = on ? text1 : text0;
  if (!font || text.empty()) return;
  font->Draw(screen, text, xpos, ypos, on ? kInfoColour : Colour{153, 136, 119}, J_Start, J_Centre);
}

void GyrDisplayBar::Draw(SDL_Surface* screen) {
  constexpr Colour kScaleColour = {127, 40, 16};
  DrawBarTitle(screen, *this);
  const int length = ToPixels(static_cast<float>(exp.Evaluate(nullptr)) * barscale);
  DrawBarBox(screen, *this, 0, ToPixels(barscale), thickness, kScaleColour);
  // Fractions are cut off: a value of 0.004 with a scale of 200 is 0.8 pixels and draws nothing
  // but the scale.
  if (length == 0) return;
  // Twice as thick as the bar drawn over it, so that an edge shows on both sides.
  DrawBarBox(screen, *this, 0, length, 2 * thickness, kScaleColour);
  DrawBarBox(screen, *this, 0, length, thickness, kAlertColour);
}

void GyrDisplayBarSwitch::Draw(SDL_Surface* screen) {
  DrawBarTitle(screen, *this);
  // While the switch is off, the bar still shows its value, but half transparent.
  const uint8_t alpha = IsTrue(switchexp) ? 255 : 127;
  const int length = ToPixels(static_cast<float>(exp.Evaluate(nullptr)) * barscale);
  if (length != 0) {
    DrawBarBox(screen, *this, 0, length, thickness,
               color == 2 ? Colour{207, 79, 252} : kLabelColour, alpha);
  }
  if (calibrate) {
    const int mark = ToPixels(cval * barscale);
    DrawBarBox(screen, *this, mark, mark, thickness, kWhite, alpha);
  }
}

void GyrDisplayCircleSwitch::Draw(SDL_Surface* screen) {
  const bool on = IsTrue(exp);
  const double now = mygettime();
  // The time is taken when the value turns on, so flashing begins with a bright phase. Phases last
  // a quarter of a second: at 0.1 s it is bright, at 0.3 s dark, at 0.6 s bright again.
  if (on && !prevnonz_) nonztime_ = now;
  prevnonz_ = on;
  const bool bright = on && (!flash || static_cast<int64_t>((now - nonztime_) * 4) % 2 == 0);
  DrawDisc(screen, xpos, ypos, bright ? rad1 : rad0, bright ? Colour{223, 32, 32} : kOffColour);
  if (font && !title.empty()) {
    // Uses rad0 in both states, so the title doesn't move when the disc changes size.
    font->Draw(screen, title, xpos + 2 * rad0, ypos, kInfoColour, J_Start, J_Centre);
  }
}

// When several places have the slot, the last one wins; layouts that are hidden count as well. The
// view points into the element's name, so it holds only while that name is unchanged.
std::string_view GyrScreen::GetPlaceName(int slot) const {
  std::string_view name;
  for (const auto& layout : layouts) {
    layout->ForPlaces([&](const GyrLayoutElement& element, int its_slot) {
      if (its_slot == slot) name = element.name;
    });
  }
  return name;
}
