// Messages that begin with the program's name.
#pragma once

#include <cerrno>
#include <cstdarg>
#include <cstdio>

/// The user wants to know more.
inline bool verbose = false;

[[gnu::format(printf, 2, 3)]] inline void say(FILE* stream, const char* format, ...) {
  std::fprintf(stream, "%s: ", program_invocation_short_name);
  va_list arguments;
  va_start(arguments, format);
  std::vfprintf(stream, format, arguments);
  va_end(arguments);
}
