// Whole numbers of a command line.
#pragma once

enum NumberFault : unsigned {
  NUMBER_OVERFLOW = 1,        ///< the value is the highest one
  NUMBER_INVALID_SUFFIX = 2,  ///< something else follows
  NUMBER_INVALID = 4          ///< there is no number
};

struct NumberRead {
  unsigned faults;  ///< 0, or a sum of `NumberFault`
  unsigned long value;
  const char* end;  ///< the first character that is no part of it
};

/// Reads a number without a minus sign, behind any white space. `base`: 0, for a number that says
/// it by "0" or "0x", or 2 to 36. `suffixes` are those allowed of "bBcwkKmMgGtTPEZY": k and its
/// like stand for powers of 1024. With a "0" among them "kB" and "kD" mean 1000, "kiB" means 1024.
NumberRead xstrtoul(const char* text, int base, const char* suffixes = nullptr);
