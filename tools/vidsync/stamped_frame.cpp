/*
 * Draws lines of text with FreeType into a black RGB picture in memory and writes that as a TIFF
 * file. render_frame() has a Line render each element, asks set_positions() for its place and
 * copies the grey levels over, clipped to the picture. Only then does it open the output, which is
 * committed after write_tiff() has succeeded. Nothing is kept between calls; the font is loaded
 * again for each line.
 */
#include "tools/vidsync/stamped_frame.h"

#include <ft2build.h>
#include <tiffio.h>
#include FT_FREETYPE_H

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <type_traits>
#include <vector>

#include "basics/safe_file.h"

namespace {

constexpr char FONT[] = "/usr/share/fonts/truetype/freefont/FreeMonoBold.ttf";
constexpr int WIDTH = 336, HEIGHT = 192;
// Wider than the picture, so that text too long for it is still measured before it is clipped.
constexpr int LINE_WIDTH = 1024, LINE_HEIGHT = 30;

using Library = std::unique_ptr<std::remove_pointer_t<FT_Library>, decltype(&FT_Done_FreeType)>;
using Tiff = std::unique_ptr<TIFF, decltype(&TIFFClose)>;

/// One line of text as levels of grey.
class Line {
 public:
  /// False when the font can't be used.
  bool render_font(const std::string& text);

  int width() const { return ST_rightend_; }
  uint8_t grey(int x, int y) const { return ST_image_[y][x]; }

 private:
  void draw_bitmap(const FT_Bitmap& bitmap, int left, int top);

  // Must start as zeros, since draw_bitmap() only adds bits.
  std::array<std::array<uint8_t, LINE_WIDTH>, LINE_HEIGHT> ST_image_ = {};
  int ST_rightend_ = 0;
};

bool Line::render_font(const std::string& text) {
  FT_Library handle;
  if (FT_Init_FreeType(&handle) != 0) return false;
  const Library library(handle, FT_Done_FreeType);  // takes the face with it
  FT_Face face;
  if (FT_New_Face(handle, FONT, 0, &face) != 0) return false;
  if (FT_Set_Char_Size(face, 24 * 64, 0, 72, 72) != 0) return false;

  // In 1/64 pixel. The baseline lies 10 rows above the lower edge, which leaves room for
  // descenders: a glyph with bitmap_top 25 starts at row 30 - 25 = 5.
  FT_Vector pen = {.x = 0, .y = 10 * 64};
  for (const unsigned char character : text) {
    FT_Set_Transform(face, nullptr, &pen);
    // A character that can't be loaded is left out and doesn't move the pen.
    if (FT_Load_Char(face, character, FT_LOAD_RENDER) != 0) continue;
    const FT_GlyphSlot glyph = face->glyph;
    draw_bitmap(glyph->bitmap, glyph->bitmap_left, LINE_HEIGHT - glyph->bitmap_top);
    const int right_end = glyph->bitmap_left + static_cast<int>(glyph->bitmap.width);
    // The glyph that crosses the edge is drawn in part but not counted, so width() stays within
    // LINE_WIDTH and grey() within the array.
    if (right_end > LINE_WIDTH) break;
    ST_rightend_ = std::max(ST_rightend_, right_end);
    pen.x += glyph->advance.x;
    pen.y += glyph->advance.y;
  }
  return true;
}

void Line::draw_bitmap(const FT_Bitmap& bitmap, int left, int top) {
  for (int row = 0; row < static_cast<int>(bitmap.rows); ++row) {
    for (int column = 0; column < static_cast<int>(bitmap.width); ++column) {
      const int x = left + column, y = top + row;
      if (x < 0 || x >= LINE_WIDTH || y < 0 || y >= LINE_HEIGHT) continue;
      // Boxes of neighbouring glyphs may overlap; plain assignment would let the empty part of one
      // erase the other. Rows are `pitch` bytes apart, which can be more than the width.
      ST_image_[y][x] |= bitmap.buffer[row * bitmap.pitch + column];
    }
  }
}

struct Position {
  int x, y;
};

Position set_positions(const text_element& element, int text_width) {
  // yperc 98 gives 98 * 162 / 100 = 158, so at 100 the line still fits. Text 100 wide is centred
  // at (336 - 100) / 2 = 118; text wider than the picture gets a negative x when centred.
  const int free = WIDTH - text_width, y = element.yperc * (HEIGHT - LINE_HEIGHT) / 100;
  return {element.xpos == -1 ? 10 : element.xpos == -3 ? free - 10 : free / 2, y};
}

bool write_tiff(const char* path, std::span<uint8_t> pixels) {
  // This setting holds for the whole process.
  TIFFSetWarningHandler(nullptr);  // it dislikes this compression's old number
  const Tiff tiff(TIFFOpen(path, "w"), TIFFClose);
  if (!tiff) return false;
  const std::pair<uint32_t, int> fields[] = {
      {TIFFTAG_IMAGEWIDTH, WIDTH},
      {TIFFTAG_IMAGELENGTH, HEIGHT},
      {TIFFTAG_COMPRESSION, COMPRESSION_DEFLATE},
      {TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG},
      {TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_RGB},
      {TIFFTAG_BITSPERSAMPLE, 8},
      {TIFFTAG_SAMPLESPERPIXEL, 3},
      {TIFFTAG_ROWSPERSTRIP, WIDTH},  // more than there are: one strip
  };
  for (const auto& [tag, value] : fields) TIFFSetField(tiff.get(), tag, value);
  // TIFFClose() returns nothing, so the flush is the last chance to notice a failed write.
  return TIFFWriteEncodedStrip(tiff.get(), 0, pixels.data(), pixels.size()) >= 0 &&
         TIFFFlush(tiff.get());
}

}  // namespace

bool render_frame(const std::string& path, std::span<const text_element> elements) {
  std::vector<uint8_t> pixels(WIDTH * HEIGHT * 3);
  for (const text_element& element : elements) {
    Line line;
    if (!line.render_font(element.text)) {
      std::fprintf(stderr, "could not use font %s\n", FONT);
      return false;
    }
    const Position position = set_positions(element, line.width());
    for (int row = 0; row < LINE_HEIGHT; ++row) {
      for (int column = 0; column < line.width(); ++column) {
        const int x = position.x + column, y = position.y + row;
        const uint8_t grey = line.grey(column, row);
        // Black is skipped, so a line's background doesn't wipe out one drawn before it.
        if (grey == 0 || x < 0 || x >= WIDTH || y < 0 || y >= HEIGHT) continue;
        std::fill_n(&pixels[(y * WIDTH + x) * 3], 3, grey);
      }
    }
  }

  FileReplacement file(path);
  if (file.error()) {
    std::fprintf(stderr, "could not open output file\n");
    return false;
  }
  // The TIFF handle is closed when write_tiff() returns, so the file is whole before the commit,
  // which is not reached after a failed write.
  if (!write_tiff(file.path().c_str(), pixels) || file.Commit()) {
    std::fprintf(stderr, "could not write output file\n");
    return false;
  }
  return true;
}
