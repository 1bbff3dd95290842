/*
 * Takes a command's line apart word by word and converts between bytes and hexadecimal digits;
 * what can't be read throws a Refusal, which ends the command.
 */
#include <cerrno>
#include <charconv>
#include <cstdlib>

#include "drivers/kload/commands.h"

namespace kload {

std::string Line::word() {
  at_ = std::min(text_.find_first_not_of(' ', at_), text_.size());
  const size_t end = std::min(text_.find(' ', at_), text_.size());
  const std::string word = text_.substr(at_, end - at_);
  at_ = end;
  return word;
}

std::string Line::rest() {
  // Skips just the one space after the last word; further spaces belong to the text.
  const std::string rest = at_ < text_.size() ? text_.substr(at_ + 1) : "";
  at_ = text_.size();
  return rest;
}

uint32_t Line::number(int base) {
  const std::string text = word();
  char* end;
  const unsigned long number = std::strtoul(text.c_str(), &end, base);
  // `*end` refuses trailing characters, as in "12x".
  if (text.empty() || *end != 0 || number > UINT32_MAX) throw Refusal{EINVAL};
  return static_cast<uint32_t>(number);
}

void check(int result) {
  if (result < 0) throw Refusal{-result};
}

std::string hex(std::span<const uint8_t> bytes) {
  constexpr char DIGITS[] = "0123456789ABCDEF";
  std::string text;
  for (const uint8_t byte : bytes) {
    text += DIGITS[byte >> 4];
    text += DIGITS[byte & 15];
  }
  return text;
}

Bytes parse_hex(std::string_view text) {
  if (text.size() % 2 != 0) throw Refusal{EINVAL};
  Bytes bytes;
  for (; !text.empty(); text.remove_prefix(2)) {
    uint8_t byte = 0;
    // Both characters must be digits: "1G" stops after one and is refused.
    if (std::from_chars(text.data(), text.data() + 2, byte, 16).ptr != text.data() + 2)
      throw Refusal{EINVAL};
    bytes.push_back(byte);
  }
  return bytes;
}

}  // namespace kload
