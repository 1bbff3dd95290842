#include "system/inodecopy/report.h"

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

namespace {

int level = 0;
std::FILE* details = stderr;

void print(const char* format, va_list arguments) {
  const int reason = errno;  // for %m
  std::fprintf(stderr, "%s: ", program_invocation_name);
  errno = reason;
  std::vfprintf(stderr, format, arguments);
  std::fputc('\n', stderr);
}

}  // namespace

void error(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  print(format, arguments);
  va_end(arguments);
  std::exit(1);
}

void warning(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  print(format, arguments);
  va_end(arguments);
}

void panic(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  print(format, arguments);
  va_end(arguments);
  std::abort();
}

void raise_verbosity(bool to_standard_output) {
  ++level;
  details = to_standard_output ? stdout : stderr;
}

int verbosity() { return level; }

void detail(const char* format, ...) {
  if (level == 0) return;
  va_list arguments;
  va_start(arguments, format);
  std::vfprintf(details, format, arguments);
  va_end(arguments);
}
