/*
 * Reads an unsigned number with `strtoul` and multiplies it by the suffix that may follow. Faults
 * are gathered as bits, so a number that is too high can also have an unknown suffix, while input
 * without a number returns at once.
 */
#include "system/tillbox/number.h"

#include <cassert>
#include <cctype>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <limits>

namespace {

struct Suffix {
  char letter;
  unsigned long factor;  ///< 0: the base to this power
  int power;
};

constexpr Suffix SUFFIXES[] = {{'b', 512, 1}, {'B', 1024, 1}, {'c', 1, 1}, {'w', 2, 1},
                               {'k', 0, 1},   {'K', 0, 1},    {'m', 0, 2}, {'M', 0, 2},
                               {'g', 0, 3},   {'G', 0, 3},    {'t', 0, 4}, {'T', 0, 4},
                               {'P', 0, 5},   {'E', 0, 6},    {'Z', 0, 7}, {'Y', 0, 8}};

const Suffix* find_suffix(char letter, const char* allowed) {
  // `strchr` also finds the zero at the end of `allowed`, so the end of the text has to be
  // excluded first.
  if (letter == '\0' || !std::strchr(allowed, letter)) return nullptr;
  for (const Suffix& suffix : SUFFIXES) {
    if (suffix.letter == letter) return &suffix;
  }
  return nullptr;
}

}  // namespace

NumberRead xstrtoul(const char* text, int base, const char* suffixes) {
  assert(base >= 0 && base <= 36);
  if (!suffixes) suffixes = "";
  const char* begin = text;
  while (std::isspace(static_cast<unsigned char>(*begin))) ++begin;
  // `strtoul` would accept the minus and wrap the value round to a high one.
  if (*begin == '-') return {NUMBER_INVALID, 0, text};

  char* end;
  // A result at the limit may be genuine; only errno tells it from an overflow, so an old value
  // must not remain.
  errno = 0;
  // Braces are evaluated from left to right, so `end` is set before it is stored.
  NumberRead number{0, std::strtoul(begin, &end, base), end};
  if (end == begin) {
    if (!find_suffix(*begin, suffixes)) return {NUMBER_INVALID, 0, text};
    // A suffix alone counts once: "k" is 1024.
    number.value = 1;
  } else if (errno == ERANGE) {
    number.faults = NUMBER_OVERFLOW;
  } else if (errno != 0) {
    return {NUMBER_INVALID, 0, text};
  }

  if (const Suffix* suffix = find_suffix(*number.end, suffixes)) {
    ++number.end;
    unsigned long factor = suffix->factor;
    if (factor == 0) {
      factor = 1024;
      // "1MB" is then 1000 * 1000 and "1MiB" 1024 * 1024. An "i" without "B" is left over as an
      // invalid suffix.
      if (std::strchr(suffixes, '0')) {
        if (std::strncmp(number.end, "iB", 2) == 0) {
          number.end += 2;
        } else if (*number.end == 'B' || *number.end == 'D') {
          ++number.end;
          factor = 1000;
        }
      }
    }
    for (int i = 0; i < suffix->power; ++i) {
      if (__builtin_mul_overflow(number.value, factor, &number.value)) {
        // The builtin has stored a wrapped product. From the highest value, further rounds
        // overflow again and end here too.
        number.value = std::numeric_limits<unsigned long>::max();
        number.faults |= NUMBER_OVERFLOW;
      }
    }
  }
  if (*number.end != '\0') number.faults |= NUMBER_INVALID_SUFFIX;
  return number;
}
