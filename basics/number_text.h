// Numbers as text and back, whatever the user's locale says.
#pragma once

#include <charconv>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

/// With exactly that many decimals (100 at most): "0.500000" of 0.5 and 6.
std::string NumberText(double value, int decimals);

/// The number that the whole text spells, white space around it allowed. Nothing when it is no
/// number, isn't finite, or lies outside the limits: what a command line, a file or a packet says
/// is checked by this one call.
template <typename Number>
std::optional<Number> ReadNumber(std::string_view text,
                                 Number min = std::numeric_limits<Number>::lowest(),
                                 Number max = std::numeric_limits<Number>::max()) {
  static_assert(std::is_arithmetic_v<Number> && !std::is_same_v<Number, bool>);
  constexpr std::string_view kWhiteSpace = " \t\n\v\f\r";
  const size_t begin = text.find_first_not_of(kWhiteSpace);
  if (begin == text.npos) return {};
  text = text.substr(begin, text.find_last_not_of(kWhiteSpace) + 1 - begin);
  if (text.size() > 1 && text[0] == '+' && text[1] != '-') text.remove_prefix(1);

  Number value{};
  const char* end = text.data() + text.size();
  const auto [rest, error] = std::from_chars(text.data(), end, value);
  if (error != std::errc() || rest != end) return {};
  // Written so that "nan" fails, too.
  if (!(value >= min && value <= max)) return {};
  return value;
}
