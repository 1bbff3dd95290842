/*
 * Reads the rule files into one list and works out, for a given output port, which input ports a
 * rule means. `reload` compares both files with the versions it remembers; if one differs, the
 * list is emptied, both files are read line by line, and `expand_also_connect` then adds the rules
 * that follow from the also-connect lines. Patterns for outputs are compiled once in `add`, those
 * for inputs at each call of `inputs_of`, because their text can depend on the output's name.
 */
#include "tools/portrules/rules.h"

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <tuple>

namespace {

constexpr size_t MOST_RULES = 512;

Rule::Command command_of(const char* word) {
  if (std::strcmp(word, "connect") == 0) return Rule::connect;
  if (std::strcmp(word, "connect-exclusive") == 0) return Rule::connect_exclusive;
  if (std::strcmp(word, "also-connect") == 0) return Rule::also_connect;
  std::fprintf(stderr, "Illegal command: `%s'.\n", word);
  return Rule::illegal;
}

/// A pattern that matches exactly this text.
std::string escape(const std::string& text) {
  // The text "x.(1)[" becomes "x\.\(1\)\[".
  std::string pattern;
  for (const char c : text) {
    if (std::strchr("\\^$.[]|()*+?{}", c)) pattern += '\\';
    pattern += c;
  }
  return pattern;
}

/// Null when the pattern doesn't compile, which it says.
Regex regex_compile(const std::string& pattern, int flags) {
  Regex regex(new regex_t);
  const int error = regcomp(regex.get(), pattern.c_str(), flags);
  if (error == 0) return regex;
  char text[64];
  regerror(error, regex.get(), text, sizeof text);
  std::fprintf(stderr, "regcomp() failed on `%s' with `%d': %s\n", pattern.c_str(), flags, text);
  return nullptr;
}

}  // namespace

// With the rule "a:out_(.*)" "b:in_\1" and the output "a:out_2", the parentheses match "2" and the
// answer is the compiled "^b:in_2$". One backslash with a digit is replaced, the first.
Regex Rule::inputs_of(const std::string& output) const {
  std::array<regmatch_t, 2> match;
  if (!left_regex ||
      regexec(left_regex.get(), output.c_str(), match.size(), match.data(), 0) != 0) {
    return nullptr;
  }
  std::string pattern = right;
  size_t backslash = pattern.find('\\');
  // `add` has put a "$" at the end, so there is a character behind every backslash. In "Reverb
  // \(3\):.*_\1" the search steps over "\(" and "\)" and stops at "\1".
  while (backslash != pattern.npos && !std::strchr("0123456789", pattern[backslash + 1])) {
    backslash = pattern.find('\\', backslash + 2);  // That one belongs to the character behind it.
  }
  if (match[1].rm_so >= 0 && backslash != pattern.npos) {
    pattern.replace(backslash, 2,
                    escape(output.substr(match[1].rm_so, match[1].rm_eo - match[1].rm_so)));
  }
  return regex_compile(pattern, REG_EXTENDED | REG_NOSUB);
}

Rules::Rules() : files_{{{"/etc/portrules", {}}, {"", {}}}} {
  const char* const home = std::getenv("HOME");
  files_[1].path = std::string(home ? home : "") + "/.portrules";
  // The remembered versions are all zeros so far, so a file that exists counts as changed.
  // `is_running_` must still be false here, as it decides in `add` whether a bad pattern ends the
  // program.
  reload();
  is_running_ = true;
}

void Rules::reload() {
  bool changed = false;
  // The operator |= doesn't stop at the first true, so the second file's version is remembered in
  // the same round.
  for (File& file : files_) changed |= has_changed(file);
  if (!changed) return;
  rules_.clear();
  for (const File& file : files_) read_file(file.path);
  expand_also_connect();
}

// This also remembers the new version, so a second call for the same file answers false. A missing
// file counts as unchanged: its rules stay until the list is built again.
bool Rules::has_changed(File& file) {
  struct stat now;
  if (stat(file.path.c_str(), &now) != 0) {
    std::fprintf(stderr, "Rule file does not exist: '%s'.\n", file.path.c_str());
    return false;
  }
  // An older file may have taken its place, too. One that was read while it was being saved has
  // grown since, perhaps within the same tick of the file system's clock.
  const auto version = [](const struct stat& file) {
    return std::tuple(file.st_dev, file.st_ino, file.st_size, file.st_mtim.tv_sec,
                      file.st_mtim.tv_nsec);
  };
  if (version(now) == version(file.known)) {
    std::fprintf(stderr, "Rule file not modified: '%s'.\n", file.path.c_str());
    return false;
  }
  file.known = now;
  return true;
}

void Rules::read_file(const std::string& path) {
  std::ifstream file(path);
  if (!file) {
    std::fprintf(stderr, "Rule file inaccessible: '%s'.\n", path.c_str());
    return;
  }
  for (std::string line; std::getline(file, line);) {
    if (line.empty() || line[0] == ';') continue;
    // The widths in the scan leave one byte for the closing null. A pair of quotes with nothing
    // between them fails the scan.
    char command[512], left[512], right[512];
    if (rules_.size() >= MOST_RULES) {
      std::fprintf(stderr, "Rule lost, too many rules: '%s'.\n", line.c_str());
    } else if (std::sscanf(line.c_str(), "(%511s \"%511[^\"]\" \"%511[^\"]\")", command, left,
                           right) == 3) {
      std::fprintf(stderr, "Rule accepted: '%s' , '%s' - '%s'.\n", command, left, right);
      add(command_of(command), left, right);
    } else {
      std::fprintf(stderr, "Rule lost, scan failed: '%s'.\n", line.c_str());
    }
  }
}

void Rules::add(Rule::Command command, const std::string& left, const std::string& right) {
  if (rules_.size() >= MOST_RULES) return;
  std::fprintf(stderr, "Add rule: '%d' , '%s' - '%s'.\n", command, left.c_str(), right.c_str());
  Rule rule = {command, "^" + left + "$", "^" + right + "$", nullptr};
  if (command == Rule::connect || command == Rule::connect_exclusive) {
    // REG_NOSUB must not be given here, since `inputs_of` needs to know what the parentheses
    // matched. Rules of the other commands keep a null pattern and so match no output.
    rule.left_regex = regex_compile(rule.left, REG_EXTENDED);
    if (!rule.left_regex && !is_running_) _exit(1);
  }
  rules_.push_back(std::move(rule));
}

void Rules::expand_also_connect() {
  // `add` puts another "^" and "$" around patterns that have them. They match the same names, but
  // are another text here: so what was added is not extended again and again.
  for (size_t j = 0; j < rules_.size(); ++j) {
    if (rules_[j].command != Rule::also_connect) continue;
    for (size_t i = 0; i < rules_.size(); ++i) {
      if (rules_[i].command != Rule::connect) continue;
      // `add` copies both texts before the list grows, so these references into it may be passed.
      // From "connect a b" and "also-connect b c" comes "connect a c"; a further "also-connect c
      // d" adds nothing to that.
      if (rules_[i].right == rules_[j].left) add(Rule::connect, rules_[i].left, rules_[j].right);
      if (rules_[i].left == rules_[j].left) add(Rule::connect, rules_[j].right, rules_[i].right);
    }
  }
}
