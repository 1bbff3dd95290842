// Conditions about files, texts and numbers.
#pragma once

#include <string_view>

constexpr int SYNTAX_ERROR = 2;

/// The words of a condition, read from the first to the last.
class Expression {
 public:
  /// The words begin at `words[1]`.
  Expression(int count, char** words) : words_(words), count_(count) {}

  /// What makes no sense is reported, and ends the program with SYNTAX_ERROR.
  bool evaluate();

 private:
  // By the number of words that the condition has.
  bool by_count(int count);
  bool one_word();
  bool two_words();
  bool three_words();

  // For longer ones, and those with -a and -o.
  bool alternatives();
  bool conjunction();
  bool term();
  bool parenthesised();

  bool comparison(bool left_is_length);
  bool file_or_text_test();

  int left() const { return count_ - position_; }
  const char* word(int offset = 0) const { return words_[position_ + offset]; }
  /// Whether that word is there and is this one.
  bool is(int offset, std::string_view text) const {
    return offset < left() && text == word(offset);
  }
  const char* take() { return words_[position_++]; }
  [[noreturn]] void refuse_end() const;

  char** const words_;
  const int count_;
  int position_ = 1;
};
