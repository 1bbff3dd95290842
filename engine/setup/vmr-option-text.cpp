/*
 * Writes arguments, words and numbers as option text that reads back unchanged or within a tiny
 * tolerance, in as short a form as allows it.
 */
#include "setup/vmr-option-text.h"

#include <cmath>

#include "base/hxu_utils.h"
#include "basics/number_text.h"

std::string vmr_option_argument(const std::string& text) {
  return hxu_replace_all(text, ",", "\\,");
}

std::string vmr_option_word(const std::string& option) {
  std::string word;
  for (const char c : option) {
    // Escaping comes before the outer quotes are added, so that those stay bare: a "b becomes "a
    // \"b".
    if (c == '"' || c == '\\') word += '\\';
    word += c;
  }
  return word.find_first_of(" \t\v\f\r\n") == word.npos ? word : '"' + word + '"';
}

std::string vmr_option_seconds(double seconds) {
  const std::string text = hxu_number_to_string(seconds, 3);
  // Rounding to seven decimals errs by up to 0.5e-7, so three decimals will do when they are about
  // as close. 1.5 gives "1.500"; 1/44100 would become "0.000" and is written "0.0000227".
  return std::abs(hxu_string_to_double(text) - seconds) < 0.6e-7 ? text
                                                                 : hxu_number_to_string(seconds, 7);
}

std::string vmr_option_number(float value) {
  // Operators keep some values in another unit and answer them with another last digit.
  const double tolerance = std::abs(value) * 4e-7;
  std::string text;
  for (int decimals = 2; decimals <= 50; ++decimals) {
    text = NumberText(value, decimals);
    // 0.125 fails with two decimals and passes with three. For 0 the tolerance is 0 as well, so
    // equality must count.
    if (std::abs(hxu_string_to_double(text) - value) <= tolerance) break;
  }
  return text;
}
