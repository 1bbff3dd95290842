#pragma once

#include <string>
#include <vector>

/// The words of a command line, the program's name first.
class COMMAND_LINE_ARGS {
 public:
  COMMAND_LINE_ARGS() = default;
  COMMAND_LINE_ARGS(int count, char* const* words) {
    if (count > 0) words_.assign(words, words + count);
  }
  explicit COMMAND_LINE_ARGS(std::vector<std::string> words) : words_(std::move(words)) {}

  const std::vector<std::string>& words() const { return words_; }
  void append(const std::string& word) { words_.push_back(word); }

  bool has(const std::string& word) const;
  /// Whether an option begins with that letter: 'c' finds "-c" and "-cfoo".
  bool has(char option) const;

  /// Joins an option with the value in the next word: "-i" "a.wav" becomes "-i:a.wav".
  static std::vector<std::string> merge_option_values(const std::vector<std::string>& words);
  void merge_option_values() { words_ = merge_option_values(words_); }

 private:
  std::vector<std::string> words_;
};
