#pragma once

#include <string>

// Options are written so that a chain setup file gives them back: there a backslash takes the next
// character as it is, and double quotes keep a word with blanks together. What needs none of this
// is written plainly.

/// An argument of an option, with a backslash before each comma.
std::string vmr_option_argument(const std::string& text);

/// A whole option, such as "-i:my song.wav", as one word of a file.
std::string vmr_option_word(const std::string& option);

/// A time, with three decimals or, when these would change it, with seven: enough for any sample.
std::string vmr_option_seconds(double seconds);

/// A parameter's value, with two decimals or as many more as it takes not to change it.
std::string vmr_option_number(float value);
