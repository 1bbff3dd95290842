// What the user learns of things that can't be moved, or not with all that belongs to them.
#pragma once

#include <cstdio>
#include <cstring>
#include <string>

inline bool failed = false;  ///< something stayed where it was

/// For what is moved, but couldn't keep everything. `error` is an errno.
inline void warn(const char* format, const std::string& path, int error) {
  std::fprintf(stderr, format, path.c_str(), std::strerror(error));
}

inline void report(const char* format, const std::string& path, int error) {
  warn(format, path, error);
  failed = true;
}
