/*
 * Formats through a fixed buffer, so text beyond 255 characters is cut off.
 */
#include "system/blocksettle/display.h"

#include <cstdarg>
#include <cstdio>

std::string text_of(const char* format, ...) {
  char text[256];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  return text;
}
