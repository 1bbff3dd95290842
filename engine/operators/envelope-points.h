#pragma once

#include <string>

/// An envelope that is given point by point has so many at most.
inline constexpr int kMaxEnvelopePoints = 1000;

/// The names of its parameters: `first`, and then "pos1", "val1" and so on.
inline std::string envelope_parameter_names(const std::string& first, int points) {
  std::string names = first;
  for (int n = 1; n <= points; ++n) {
    const std::string number = std::to_string(n);
    names += ",pos" + number + ",val" + number;
  }
  return names;
}
