#pragma once

#include <new>
#include <string>
#include <vector>

/// Ends the run. It is only thrown as long as nothing was written.
struct Failure {
  std::string message;
  std::string detail = {};  ///< a line that comes before it; may be empty
};

/// That many zeros.
template <typename T>
std::vector<T> allocate(size_t count, const char* failure) try {
  return std::vector<T>(count);
} catch (const std::bad_alloc&) {
  throw Failure{failure};
}
