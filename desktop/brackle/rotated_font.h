#pragma once

#include <X11/Xlib.h>

#include <array>
#include <memory>
#include <string_view>

/// A font of the X server whose text runs upward. It has the characters " " to "~"; others are not
/// drawn and take no room.
class RotatedFont {
 public:
  /// Nothing when the server has no such font.
  static std::unique_ptr<RotatedFont> load(Display* display, const char* name);

  RotatedFont(Display* display, XFontStruct& font);
  ~RotatedFont();
  RotatedFont(const RotatedFont&) = delete;
  RotatedFont& operator=(const RotatedFont&) = delete;

  int ascent() const { return ascent_; }
  /// Ascent and descent.
  int height() const { return height_; }
  int width(std::string_view text) const;

  /// In the foreground of the GC. The text begins at (x, y); x is its baseline, and the letters'
  /// tops point to the left.
  void draw(Drawable drawable, GC gc, int x, int y, std::string_view text) const;

 private:
  static constexpr unsigned char FIRST = ' ', LAST = '~';
  struct Glyph {
    int advance = 0;
    Pixmap bitmap = None;
  };
  const Glyph* glyph(char character) const;

  Display* const display_;
  const int ascent_, height_;
  int left_ = 0, length_ = 0;  ///< of each bitmap along the text, seen from the glyph's origin
  std::array<Glyph, LAST - FIRST + 1> glyphs_;
};
