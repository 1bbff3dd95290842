/*
 * Looks for words and option letters in a command line, and joins options with the values that
 * follow them.
 */
#include "base/command-line-args.h"

#include <algorithm>

bool COMMAND_LINE_ARGS::has(const std::string& word) const {
  return std::find(words_.begin(), words_.end(), word) != words_.end();
}

bool COMMAND_LINE_ARGS::has(char option) const {
  return std::any_of(words_.begin(), words_.end(), [option](const std::string& word) {
    return word.size() > 1 && word[0] == '-' && word[1] == option;
  });
}

std::vector<std::string> COMMAND_LINE_ARGS::merge_option_values(
    const std::vector<std::string>& words) {
  std::vector<std::string> merged;
  for (size_t i = 0; i < words.size(); i++) {
    const std::string& word = words[i];
    if (word.empty()) continue;
    // A word with a colon has its value already, and a next word with a dash is an option itself:
    // "-a" "-b" "c" becomes "-a" "-b:c".
    const bool takes_value = word[0] == '-' && word.find(':') == word.npos &&
                             i + 1 < words.size() && !words[i + 1].starts_with('-');
    merged.push_back(takes_value ? word + ":" + words[++i] : word);
  }
  return merged;
}
