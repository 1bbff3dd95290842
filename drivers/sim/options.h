// What `kload -d MODEL,key=value...` says to a model.
#pragma once

#include <memory>

#include "drivers/kern/machine.h"

namespace sim {

using kern::ModelOptions;

/// The value of a key, which is taken out of the options: what is left at the end is an error.
/// Numbers are decimal, or hexadecimal where `base` is 16.
std::string take_text(ModelOptions& options, std::string_view key, std::string_view value);
uint32_t take_number(ModelOptions& options, std::string_view key, uint32_t value, int base = 10);
/// The interrupt line that the key "irq" names.
int take_irq(ModelOptions& options, uint32_t value);

/// A model that `kload` knows.
struct ModelType {
  const char* name;
  std::unique_ptr<kern::Model> (*make)(ModelOptions& options);
  const char* card_driver = nullptr;
};

}  // namespace sim
