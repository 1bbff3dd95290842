/*
 * Turns numbers into text and back, trims, splits, joins and escapes text, and reads options with
 * their arguments. The functions share no state: each works on its parameters alone and returns a
 * new value or changes the text it was given. The number readers go through one helper that skips
 * what std::from_chars would refuse. For options, hxu_get_arguments does the parsing: it looks for
 * separators without a backslash, cuts there and only then drops the backslashes. hxu_get_argument
 * and hxu_count_arguments run that parse anew at each call, and hxu_escape_argument prepares text
 * for it.
 */
#include "base/hxu_utils.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <limits>

#include "base/dbc.h"
#include "basics/number_text.h"

namespace {

constexpr char kUnit[] = "hxu_utils";
constexpr char kWhiteSpace[] = " \t\n\v\f\r";

/// What stands behind white space and a plus sign.
std::string_view SkipToNumber(std::string_view text) {
  // Blank text has no such character and gives npos; the minimum makes that the whole length,
  // since removing more than the length is undefined.
  text.remove_prefix(std::min(text.find_first_not_of(kWhiteSpace), text.size()));
  // std::from_chars takes a minus sign but no plus sign.
  if (text.starts_with('+')) text.remove_prefix(1);
  return text;
}

template <typename Integer>
Integer StringToInteger(std::string_view text) {
  text = SkipToNumber(text);
  Integer value = 0;
  // Parsing stops at the first character that doesn't fit, so "12abc" gives 12. Without any digits
  // `value` keeps its 0.
  const auto result = std::from_chars(text.data(), text.data() + text.size(), value);
  if (result.ec != std::errc::result_out_of_range) return value;
  using Limits = std::numeric_limits<Integer>;
  // On overflow from_chars leaves `value` alone, so the sign in the text has to tell which limit
  // is nearer: as a 32-bit int, "-99999999999" becomes -2147483648.
  return text.starts_with('-') ? Limits::min() : Limits::max();
}

std::string Escape(const std::string& text, std::string_view characters) {
  std::string escaped;
  for (char c : text) {
    if (characters.find(c) != characters.npos) escaped += '\\';
    escaped += c;
  }
  return escaped;
}

}  // namespace

std::string hxu_number_to_string(double value, int precision) {
  // Any negative precision is replaced by 6, the number of decimals that printf uses by default.
  return NumberText(value, precision < 0 ? 6 : precision).substr(0, 31);
}

std::string hxu_number_to_string(const void* value) {
  // Room for "0x", the 16 hexadecimal digits of a 64-bit address and the final null.
  char text[24];
  std::snprintf(text, sizeof text, "%p", value);
  return text;
}

double hxu_string_to_double(std::string_view text) {
  text = SkipToNumber(text);
  double value = 0;
  std::from_chars(text.data(), text.data() + text.size(), value);
  // from_chars also reads "inf" and "nan", which become 0 here. A number too large for a double,
  // such as "1e999", leaves `value` at its 0, so unlike the integers it doesn't go to the nearest
  // limit.
  return std::isfinite(value) ? value : 0;
}

int hxu_string_to_int(std::string_view text) { return StringToInteger<int>(text); }
long long hxu_string_to_int64(std::string_view text) { return StringToInteger<long long>(text); }

std::string hxu_remove_leading_spaces(const std::string& text) {
  // For text of spaces only, the minimum turns npos into the length. substr accepts that as a
  // start and returns empty text, but would throw for npos.
  return text.substr(std::min(text.find_first_not_of(' '), text.size()));
}

std::string hxu_remove_trailing_spaces(const std::string& text) {
  // When there are only spaces, npos + 1 wraps round to 0 and the result is empty.
  return text.substr(0, text.find_last_not_of(' ') + 1);
}

std::string hxu_remove_surrounding_spaces(const std::string& text) {
  return hxu_remove_leading_spaces(hxu_remove_trailing_spaces(text));
}

void hxu_lowercase_in_place(std::string& text) {
  for (char& c : text)
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
}

void hxu_uppercase_in_place(std::string& text) {
  for (char& c : text)
    if (c >= 'a' && c <= 'z') c -= 'a' - 'A';
}

std::string hxu_lowercase(const std::string& text) {
  std::string copy = text;
  hxu_lowercase_in_place(copy);
  return copy;
}

std::string hxu_uppercase(const std::string& text) {
  std::string copy = text;
  hxu_uppercase_in_place(copy);
  return copy;
}

bool hxu_equal_ignoring_case_and_spaces(const std::string& a, const std::string& b) {
  // Spaces inside the texts still count: " a b" equals "A B ", but not "AB".
  return hxu_uppercase(hxu_remove_surrounding_spaces(a)) ==
         hxu_uppercase(hxu_remove_surrounding_spaces(b));
}

std::string hxu_replace_char(const std::string& text, char from, char to) {
  std::string copy = text;
  std::replace(copy.begin(), copy.end(), from, to);
  return copy;
}

std::string hxu_replace_all(const std::string& text, const std::string& from,
                            const std::string& to) {
  std::string copy = text;
  // Empty text is found at every position, so the loop below could go on for ever.
  if (from.empty()) return copy;
  // The step must reach past the inserted text, or a `to` that contains `from` would be found
  // again: for "," and "\," it is 2, which lands behind the new comma.
  const size_t step = std::max(from.size(), to.size());
  for (size_t at = copy.find(from); at != copy.npos; at = copy.find(from, at + step))
    copy.replace(at, from.size(), to);
  return copy;
}

std::vector<std::string> hxu_replace_all_in_each(const std::vector<std::string>& texts,
                                                 const std::string& from, const std::string& to) {
  std::vector<std::string> replaced;
  for (const std::string& text : texts) replaced.push_back(hxu_replace_all(text, from, to));
  return replaced;
}

std::string hxu_join_strings(const std::vector<std::string>& texts, const std::string& separator) {
  std::string joined;
  for (size_t i = 0; i < texts.size(); i++) {
    if (i > 0) joined += separator;
    joined += texts[i];
  }
  return joined;
}

std::vector<std::string> hxu_split_on_char(const std::string& text, char separator) {
  std::vector<std::string> pieces;
  for (size_t start = 0; start < text.size();) {
    // The last piece has no separator behind it and ends with the text. `start` then becomes the
    // length plus one, which ends the loop.
    const size_t end = std::min(text.find(separator, start), text.size());
    // Separators side by side, or one at the start, give an empty range: "a,,b" yields "a" and
    // "b".
    if (end > start) pieces.push_back(text.substr(start, end - start));
    start = end + 1;
  }
  return pieces;
}

std::vector<int> hxu_split_on_char_to_ints(const std::string& text, char separator) {
  std::vector<int> numbers;
  for (const std::string& piece : hxu_split_on_char(text, separator))
    numbers.push_back(hxu_string_to_int(piece));
  return numbers;
}

std::vector<std::string> hxu_split_words(const std::string& text) {
  std::vector<std::string> words;
  for (size_t start = text.find_first_not_of(kWhiteSpace); start != text.npos;) {
    const size_t end = text.find_first_of(kWhiteSpace, start);
    // For the last word `end` is npos; substr cuts the huge count down to what is left, and the
    // search from npos finds nothing, which ends the loop.
    words.push_back(text.substr(start, end - start));
    start = text.find_first_not_of(kWhiteSpace, end);
  }
  return words;
}

std::vector<std::string> hxu_split_words_quoted(const std::string& text) {
  std::vector<std::string> words;
  std::string word;
  bool quoted = false;
  // A run of white space calls this repeatedly, so empty words are skipped; a pair of quotes with
  // nothing inside gives no word either. The clear is needed because a moved-from string has
  // unspecified content.
  const auto end_word = [&] {
    if (!word.empty()) words.push_back(std::move(word));
    word.clear();
  };
  // Quotes only switch the mode and don't end a word: a"b c"d becomes the one word ab cd. The
  // backslash works inside quotes too. As the last character it adds nothing, because append
  // accepts a position equal to the length.
  for (size_t i = 0; i < text.size(); i++) {
    if (text[i] == '"')
      quoted = !quoted;
    else if (text[i] == '\\')
      word.append(text, ++i, 1);
    else if (!quoted && std::string_view(kWhiteSpace).find(text[i]) != std::string_view::npos)
      end_word();
    else
      word += text[i];
  }
  // The last word has no white space behind it. One with an unclosed quote is kept as well.
  end_word();
  return words;
}

std::string hxu_escape_for_shell(const std::string& text) { return Escape(text, " \"&'();<>|"); }
std::string hxu_escape_for_regex(const std::string& text) {
  return Escape(text, "$()*+.?[\\]^{|}");
}

size_t hxu_find_unescaped(const std::string& text, size_t start, char character) {
  // Just the one character in front is looked at, even if it lies before `start`. Returning the
  // length instead of npos lets callers use the result directly as the end of a piece.
  for (size_t at = text.find(character, start); at != text.npos; at = text.find(character, at + 1))
    if (at == 0 || text[at - 1] != '\\') return at;
  return text.size();
}

void hxu_unescape_sequence(std::string& text, char character) {
  // The null makes this a C string, which is what `find` takes: it searches for the two characters
  // before it.
  const char escaped[] = {'\\', character, '\0'};
  // From the beginning each time: several backslashes in a row all go.
  for (size_t at = text.find(escaped); at != text.npos; at = text.find(escaped)) text.erase(at, 1);
}

std::string hxu_get_option_keyword(const std::string& option) {
  const size_t dash = option.find('-');
  // The condition is tested again below, so that a text without a dash gives an empty keyword if
  // the check lets the program go on.
  DBC_REQUIRE(dash != option.npos, "argu.find('-') != string::npos");
  if (dash == option.npos) return "";
  // In "-efl:300" the dash is at 0 and the colon at 4, so 3 characters are taken. Without a colon
  // the count is huge and substr stops at the end of the text.
  return option.substr(dash + 1, option.find(':', dash) - dash - 1);
}

std::vector<std::string> hxu_get_arguments(const std::string& option) {
  std::vector<std::string> arguments;
  const size_t colon = hxu_find_unescaped(option, 0, ':');
  // Only the first free colon separates; later ones belong to the arguments, so "-o:a:b" has the
  // one argument "a:b".
  for (size_t start = colon < option.size() ? colon + 1 : 0; start < option.size();) {
    const size_t end = hxu_find_unescaped(option, start, ',');
    std::string argument = option.substr(start, end - start);
    // This has to wait until the argument is cut out, or escaped commas would separate:
    // "-o:a\,b,c" gives "a,b" and "c".
    hxu_unescape_sequence(argument, ',');
    hxu_unescape_sequence(argument, ':');
    if (!argument.empty()) arguments.push_back(std::move(argument));
    start = end + 1;
  }
  return arguments;
}

std::string hxu_get_argument(int n, const std::string& option) {
  const std::vector<std::string> arguments = hxu_get_arguments(option);
  // Empty arguments aren't counted: in "-o:1,,3" number 2 is "3". Zero and negative numbers give
  // empty text.
  return n >= 1 && n <= static_cast<int>(arguments.size()) ? arguments[n - 1] : "";
}

int hxu_count_arguments(const std::string& option) {
  return static_cast<int>(hxu_get_arguments(option).size());
}

std::string hxu_escape_argument(const std::string& text) {
  // The second pass looks for colons only and so leaves the backslashes of the first alone:
  // "a,b:c" becomes "a\,b\:c".
  return hxu_replace_all(hxu_replace_all(text, ",", "\\,"), ":", "\\:");
}
