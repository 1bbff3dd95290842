// The answer to --help, for programs that take few words or none.
#pragma once

#include <cstdio>
#include <string_view>

/// Prints `usage` when the command line asks for help, and answers whether it does.
inline bool AnswerHelp(int argc, char** argv, const char* usage) {
  const std::string_view word = argc > 1 ? argv[1] : "";
  if (word != "--help" && word != "-h") return false;
  std::fputs(usage, stdout);
  return true;
}
