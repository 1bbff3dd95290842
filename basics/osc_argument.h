// What an OSC message brings, read from liblo's `lo_arg`. That union must not be read by its
// members: arguments lie at multiples of four bytes, too few for it.
#pragma once

#include <lo/lo.h>

#include <cstring>

inline const char* osc_text(const lo_arg* argument) {
  return reinterpret_cast<const char*>(argument);
}

/// `Number`: int32_t or float, as the type string says.
template <typename Number>
Number osc_number(const lo_arg* argument) {
  Number number;
  std::memcpy(&number, static_cast<const void*>(argument), sizeof number);
  return number;
}
