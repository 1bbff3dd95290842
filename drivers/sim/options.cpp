/*
 * Each reading takes the entry it finds out of the map, numbers go through their text, and a value
 * that can't be used ends the process with status 2.
 */
#include "drivers/sim/options.h"

#include <cstdio>
#include <cstdlib>

#include "drivers/kern/irq.h"

namespace sim {

std::string take_text(ModelOptions& options, std::string_view key, std::string_view value) {
  const auto option = options.find(key);
  if (option == options.end()) return std::string(value);
  return options.extract(option).mapped();
}

uint32_t take_number(ModelOptions& options, std::string_view key, uint32_t value, int base) {
  const std::string text = take_text(options, key, "");
  // An entry with empty text gives the default, like a missing key.
  if (text.empty()) return value;
  char* end;
  const unsigned long number = std::strtoul(text.c_str(), &end, base);
  // The whole text has to be a number: in base 10, 0x10 stops at the x and is refused.
  if (*end != 0 || number > UINT32_MAX) {
    std::fprintf(stderr, "kload: %s=%s is no number\n", std::string(key).c_str(), text.c_str());
    std::exit(2);
  }
  return static_cast<uint32_t>(number);
}

int take_irq(ModelOptions& options, uint32_t value) {
  const uint32_t irq = take_number(options, "irq", value);
  if (irq < kern::IRQ_COUNT) return static_cast<int>(irq);
  std::fprintf(stderr, "kload: there is no interrupt %u\n", irq);
  std::exit(2);
}

}  // namespace sim
