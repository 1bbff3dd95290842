#pragma once

#include <span>
#include <string>

/// A line of white text.
struct text_element {
  std::string text;
  int xpos;   ///< -1 left, -3 right, anything else centred
  int yperc;  ///< 0 at the top of the picture, 100 at its bottom
};

/// Writes a small black picture with these lines as a TIFF file. When it fails it says why, and an
/// older file stays as it was.
bool render_frame(const std::string& path, std::span<const text_element> elements);
