/*
 * Turns a server font by a quarter so that text runs upward. The constructor lets the server draw
 * the characters on one sheet, reads that back and makes a turned bitmap of each; drawing then
 * uses these bitmaps as stipples. Measuring and drawing share the glyph lookup, so they skip the
 * same characters.
 */
#include "desktop/brackle/rotated_font.h"

#include <X11/Xutil.h>

#include <algorithm>
#include <cassert>
#include <vector>

std::unique_ptr<RotatedFont> RotatedFont::load(Display* display, const char* name) {
  XFontStruct* font = XLoadQueryFont(display, name);
  if (!font) return nullptr;
  auto rotated = std::make_unique<RotatedFont>(display, *font);
  // The constructor has copied the metrics and drawn the characters, so the font is no longer
  // needed.
  XFreeFont(display, font);
  return rotated;
}

RotatedFont::RotatedFont(Display* display, XFontStruct& font)
    : display_(display), ascent_(font.ascent), height_(font.ascent + font.descent) {
  // From 1 on, so that the length is at least 1 even if no character has ink: the server refuses
  // pixmaps of size 0.
  int right = 1;
  for (int i = 0; i < std::ssize(glyphs_); ++i) {
    const char character = static_cast<char>(FIRST + i);
    int direction, ascent, descent;
    XCharStruct extents;
    XTextExtents(&font, &character, 1, &direction, &ascent, &descent, &extents);
    glyphs_[i].advance = extents.width;
    left_ = std::min<int>(left_, extents.lbearing);
    right = std::max<int>(right, extents.rbearing);
  }
  length_ = right - left_;

  // The server draws all characters side by side; they are turned here, one by one.
  const int count = static_cast<int>(glyphs_.size());
  const Window root = DefaultRootWindow(display);
  const Pixmap sheet = XCreatePixmap(display, root, count * length_, height_, 1);
  const GC gc = XCreateGC(display, sheet, 0, nullptr);
  // A new pixmap's contents are undefined, hence the clearing.
  XSetForeground(display, gc, 0);
  XFillRectangle(display, sheet, gc, 0, 0, count * length_, height_);
  XSetForeground(display, gc, 1);
  XSetFont(display, gc, font.fid);
  for (int i = 0; i < count; ++i) {
    const char character = static_cast<char>(FIRST + i);
    // Puts the leftmost ink of the font at the cell's edge: with left_ = -1 and a length of 10,
    // character 3 has its origin at 31 in the cell from 30 to 39.
    XDrawString(display, sheet, gc, i * length_ - left_, ascent_, &character, 1);
  }
  XImage* image = XGetImage(display, sheet, 0, 0, count * length_, height_, 1, XYPixmap);
  XFreeGC(display, gc);
  XFreePixmap(display, sheet);
  assert(image);

  // Bitmap data has whole bytes per row, with the lowest bit leftmost. A row is as wide as the
  // font is high.
  const size_t row_bytes = (height_ + 7) / 8;
  for (int i = 0; i < count; ++i) {
    std::vector<char> bits(row_bytes * length_);
    for (int along = 0; along < length_; ++along) {
      // The start of the character goes to the bottom row, and its top to the left.
      char* const row = &bits[(length_ - 1 - along) * row_bytes];
      for (int down = 0; down < height_; ++down) {
        if (XGetPixel(image, i * length_ + along, down)) {
          row[down / 8] = static_cast<char>(row[down / 8] | 1 << down % 8);
        }
      }
    }
    glyphs_[i].bitmap = XCreateBitmapFromData(display, root, bits.data(), height_, length_);
  }
  XDestroyImage(image);
}

RotatedFont::~RotatedFont() {
  // The display must still be open here.
  for (const Glyph& glyph : glyphs_) XFreePixmap(display_, glyph.bitmap);
}

const RotatedFont::Glyph* RotatedFont::glyph(char character) const {
  const auto code = static_cast<unsigned char>(character);
  return code < FIRST || code > LAST ? nullptr : &glyphs_[code - FIRST];
}

int RotatedFont::width(std::string_view text) const {
  int width = 0;
  for (const char character : text) {
    if (const Glyph* const known = glyph(character)) width += known->advance;
  }
  return width;
}

void RotatedFont::draw(Drawable drawable, GC gc, int x, int y, std::string_view text) const {
  XSetFillStyle(display_, gc, FillStippled);
  for (const char character : text) {
    const Glyph* const known = glyph(character);
    if (!known) continue;
    // Brings the origin's row to y: with y = 100, left_ = -1 and a length of 10, top is 92 and the
    // origin is in row 8.
    const int top = y - left_ - length_ + 1;
    XSetStipple(display_, gc, known->bitmap);
    // Stipples repeat from this origin; without it the bitmap would be shifted within the
    // rectangle.
    XSetTSOrigin(display_, gc, x - ascent_, top);
    XFillRectangle(display_, drawable, gc, x - ascent_, top, height_, length_);
    y -= known->advance;
  }
  XSetFillStyle(display_, gc, FillSolid);
}
