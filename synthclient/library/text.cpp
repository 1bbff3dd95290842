#include "synthclient/library/text.hh"

#include <libxml/chvalid.h>
#include <libxml/xmlstring.h>

#include <algorithm>

namespace LibPeloClient {

namespace {

// Byte b is U+EF00 + b, which UTF-8 spells 0xEE, 0xBC + b / 64, 0x80 + b % 64.
constexpr unsigned char kFirst = 0xEE, kSecond = 0xBC, kThird = 0x80;

/// The length of the character that the text begins with, 0 when it isn't clean.
int clean_length(std::string_view text) {
  constexpr int kSmallest[] = {0, 0, 0x80, 0x800, 0x10000};  // by length
  int length = int(std::min<size_t>(text.size(), 4));
  const int character =
      xmlGetUTF8Char(reinterpret_cast<const unsigned char*>(text.data()), &length);
  return character > 0 && xmlIsCharQ(character) && character >= kSmallest[length] ? length : 0;
}

}  // namespace

std::string clean_text(std::string_view bytes) {
  std::string clean;
  while (!bytes.empty()) {
    const int length = clean_length(bytes);
    if (length) {
      clean += bytes.substr(0, length);
    } else {
      const auto byte = static_cast<unsigned char>(bytes[0]);
      clean += {char(kFirst), char(kSecond + byte / 64), char(kThird + byte % 64)};
    }
    bytes.remove_prefix(std::max(length, 1));
  }
  return clean;
}

std::string original_text(std::string_view clean) {
  std::string bytes;
  while (!clean.empty()) {
    const auto at = [&](size_t i) { return static_cast<unsigned char>(clean[i]); };
    size_t length = 1;
    char byte = clean[0];
    if (clean.size() >= 3 && at(0) == kFirst && at(1) >= kSecond && at(1) < kSecond + 4) {
      const char hidden = char((at(1) - kSecond) * 64 + at(2) % 64);
      // Only what clean_text hides: a file must not bring in a "/" by this way.
      if (hidden && !clean_length({&hidden, 1})) {
        byte = hidden;
        length = 3;
      }
    }
    bytes += byte;
    clean.remove_prefix(length);
  }
  return bytes;
}

}  // namespace LibPeloClient
