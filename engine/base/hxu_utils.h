// Texts and numbers. Nothing here depends on the user's locale.
#pragma once

#include <concepts>
#include <string>
#include <string_view>
#include <vector>

/// Numbers as text. A double has at most 31 characters: what is longer is cut.
std::string hxu_number_to_string(double value, int precision);
template <std::integral INTEGER>
std::string hxu_number_to_string(INTEGER value) {
  return std::to_string(value);
}
std::string hxu_number_to_string(const void* value);

/// The number that a text begins with, after white space; 0 when there is none. A double is never
/// infinite or "nan"; an integer out of range becomes the nearest one.
double hxu_string_to_double(std::string_view text);
int hxu_string_to_int(std::string_view text);
long long hxu_string_to_int64(std::string_view text);

/// Collects a message: `STRING_BUILDER(2) << "Gain " << 0.5 << " dB."`.
class STRING_BUILDER {
 public:
  /// The number of decimals of doubles.
  explicit STRING_BUILDER(int precision = 3) : precision_(precision) {}

  const std::string& text() const { return text_; }
  void set_precision(int precision) { precision_ = precision; }

  STRING_BUILDER& operator<<(const char* value) { return append(value); }
  STRING_BUILDER& operator<<(const std::string& value) { return append(value); }
  STRING_BUILDER& operator<<(char value) {
    if (value != '\0') text_ += value;
    return *this;
  }
  template <std::integral INTEGER>
  STRING_BUILDER& operator<<(INTEGER value) {
    return append(hxu_number_to_string(value));
  }
  STRING_BUILDER& operator<<(double value) {
    return append(hxu_number_to_string(value, precision_));
  }
  STRING_BUILDER& operator<<(const void* value) { return append(hxu_number_to_string(value)); }

 private:
  STRING_BUILDER& append(std::string_view text) {
    text_ += text;
    return *this;
  }

  std::string text_;
  int precision_;
};

/// Spaces are ' ' only here: a tab stays.
std::string hxu_remove_surrounding_spaces(const std::string& text);
std::string hxu_remove_leading_spaces(const std::string& text);
std::string hxu_remove_trailing_spaces(const std::string& text);

/// Only the letters A to Z and a to z change.
std::string hxu_lowercase(const std::string& text);
std::string hxu_uppercase(const std::string& text);
void hxu_lowercase_in_place(std::string& text);
void hxu_uppercase_in_place(std::string& text);
bool hxu_equal_ignoring_case_and_spaces(const std::string& a, const std::string& b);

std::string hxu_replace_char(const std::string& text, char from, char to);
/// After a replacement the search goes on behind the longer of the two texts.
std::string hxu_replace_all(const std::string& text, const std::string& from,
                            const std::string& to);
std::vector<std::string> hxu_replace_all_in_each(const std::vector<std::string>& texts,
                                                 const std::string& from, const std::string& to);

std::string hxu_join_strings(const std::vector<std::string>& texts, const std::string& separator);
/// Empty pieces are dropped.
std::vector<std::string> hxu_split_on_char(const std::string& text, char separator);
std::vector<int> hxu_split_on_char_to_ints(const std::string& text, char separator);

/// Words at white space. With `quoted`, double quotes group words and a backslash takes the next
/// character as it is; both are dropped.
std::vector<std::string> hxu_split_words(const std::string& text);
std::vector<std::string> hxu_split_words_quoted(const std::string& text);

/// A backslash before each character that means something there.
std::string hxu_escape_for_shell(const std::string& text);
std::string hxu_escape_for_regex(const std::string& text);

/// The first place at or after `start` with that character and no backslash before it; the text's
/// length when there is none.
size_t hxu_find_unescaped(const std::string& text, size_t start, char character);
/// Removes every backslash that stands before the character.
void hxu_unescape_sequence(std::string& text, char character);

// Options: "-keyword:first,second,...". A backslash before a comma or colon makes it part of an
// argument.

/// "efl" of "-efl:300". The option must hold a '-'.
std::string hxu_get_option_keyword(const std::string& option);
/// The arguments that aren't empty. Without a colon the whole text is taken for arguments.
std::vector<std::string> hxu_get_arguments(const std::string& option);
/// Argument n, counted from 1, of `hxu_get_arguments`; empty when there are fewer.
std::string hxu_get_argument(int n, const std::string& option);
int hxu_count_arguments(const std::string& option);
/// The text as one argument: with a backslash before each comma and colon.
std::string hxu_escape_argument(const std::string& text);
