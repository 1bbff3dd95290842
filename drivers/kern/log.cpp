/*
 * Collects the kernel's log as one text and offers small helpers for formatting, numbers, random
 * bytes and checksums. Both log functions append to `log_text` until `take_log` hands it over and
 * leaves it empty. `format` works through `format_list` in the same way as `log` through
 * `log_list`.
 */
#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <random>
#include <string>
#include <utility>

#include "drivers/kern/internal.h"
#include "drivers/kern/module.h"

namespace kern {
namespace {

std::string log_text;

}  // namespace

void log(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  log_list(format, arguments);
  va_end(arguments);
}

void log_list(const char* format, va_list arguments) {
  char* text = nullptr;
  if (vasprintf(&text, format, arguments) < 0) std::abort();
  log_text += text;
  std::free(text);
}

std::string take_log() { return std::exchange(log_text, {}); }

size_t format(char* out, size_t size, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const size_t length = format_list(out, size, format, arguments);
  va_end(arguments);
  return length;
}

size_t format_list(char* out, size_t size, const char* format, va_list arguments) {
  if (size == 0) return 0;
  const int length = std::vsnprintf(out, size, format, arguments);
  // `vsnprintf` answers the length the whole text would have had; callers get what was stored.
  // With a size of 8, a text of 11 characters yields 7, and an error yields 0.
  return std::min<size_t>(std::max(length, 0), size - 1);
}

unsigned long parse_number(const char* text, const char** end) {
  *end = text;
  // `strtoul` would also take leading spaces and a sign. Without a digit `end` stays at `text`,
  // which tells callers that there was no number.
  if (!std::isdigit(static_cast<unsigned char>(*text))) return 0;
  char* rest;
  // Base 0 goes by the prefix: "0x10" is 16, "010" is 8 and "10" is 10.
  const unsigned long number = std::strtoul(text, &rest, 0);
  *end = rest;
  return number;
}

bool starts_with_integers(const char* text) {
  if (*text == '-') ++text;
  return std::isdigit(static_cast<unsigned char>(*text)) != 0;
}

void random_bytes(void* out, size_t size) {
  static std::mt19937 random(1);  // the same in every run
  std::generate_n(static_cast<uint8_t*>(out), size,
                  [] { return static_cast<uint8_t>(random() >> 8); });
}

uint32_t ethernet_crc(const uint8_t* bytes, size_t size) {
  uint32_t crc = UINT32_MAX;
  for (size_t i = 0; i < size; ++i) {
    for (int bit = 0; bit < 8; ++bit) {
      // Each byte enters with its lowest bit first, while the register shifts to the left. The
      // result is not inverted at the end.
      const bool feedback = (crc >> 31) != (bytes[i] >> bit & 1u);
      crc = crc << 1 ^ (feedback ? 0x04C11DB7 : 0);
    }
  }
  return crc;
}

const char* scsi_device_type(unsigned type) {
  static constexpr const char* NAMES[] = {
      "Direct-Access    ", "Sequential-Access", "Printer          ", "Processor        ",
      "WORM             ", "CD-ROM           ", "Scanner          ", "Optical Device   ",
      "Medium Changer   ", "Communications   ", "Unknown          ", "Unknown          ",
      "RAID             ", "Enclosure        ", "Direct-Access-RBC"};
  return type < std::size(NAMES) ? NAMES[type] : "Unknown          ";
}

}  // namespace kern
