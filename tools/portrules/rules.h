#pragma once

#include <regex.h>
#include <sys/stat.h>

#include <array>
#include <memory>
#include <string>
#include <vector>

struct RegexFreer {
  void operator()(regex_t* regex) const {
    regfree(regex);
    delete regex;
  }
};
using Regex = std::unique_ptr<regex_t, RegexFreer>;

struct Rule {
  enum Command { connect, connect_exclusive, also_connect, illegal = 255 };

  /// For `connect` and `connect_exclusive`: the pattern for the inputs that belong to this output.
  /// Null when the rule doesn't speak of it, or has a mistake.
  Regex inputs_of(const std::string& output) const;

  Command command;
  std::string left, right;  // patterns for whole names
  Regex left_regex;         // only for `connect` and `connect_exclusive`, if it compiles
};

/// The rules of both files. They say on standard error what becomes of each line.
class Rules {
 public:
  /// The program ends when a pattern for outputs doesn't compile. Later, a mistake in a file costs
  /// only the rule that has it.
  Rules();

  /// Reads the files again when one of them has changed.
  void reload();

  auto begin() const { return rules_.begin(); }
  auto end() const { return rules_.end(); }

 private:
  struct File {
    std::string path;
    struct stat known;  // the version that was read
  };
  static bool has_changed(File& file);
  void read_file(const std::string& path);
  void add(Rule::Command command, const std::string& left, const std::string& right);
  void expand_also_connect();

  std::array<File, 2> files_;
  std::vector<Rule> rules_;
  bool is_running_ = false;  // no longer in the constructor
};
