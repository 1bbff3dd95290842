#pragma once

#include <string_view>

/// What fits of a text in UTF-8. A character that doesn't fit whole is left out.
constexpr std::string_view CutText(std::string_view text, size_t bytes) {
  if (bytes >= text.size()) return text;
  // The later bytes of a character are those that begin with the bits 10.
  while (bytes > 0 && (text[bytes] & 0xC0) == 0x80) --bytes;
  return text.substr(0, bytes);
}
