#include "basics/number_text.h"

#include <algorithm>

std::string NumberText(double value, int decimals) {
  // 309 digits before the point are the most that a double has.
  char text[512];
  const auto result = std::to_chars(text, text + sizeof text, value, std::chars_format::fixed,
                                    std::clamp(decimals, 0, 100));
  return {text, result.ptr};
}
