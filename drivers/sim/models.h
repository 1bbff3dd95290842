// Every piece of hardware that can be simulated.
#pragma once

#include <memory>
#include <string_view>

#include "drivers/sim/options.h"

namespace sim {

/// Takes its options out of the map. Null for an unknown name.
std::unique_ptr<kern::Model> make_model(std::string_view name, ModelOptions& options);

/// The module for a card around the chip, where the chip's own module drives none. Null for most.
const char* card_driver(std::string_view name);

// In a file each.
std::unique_ptr<kern::Model> make_8390(ModelOptions& options);
std::unique_ptr<kern::Model> make_82596(ModelOptions& options);
std::unique_ptr<kern::Model> make_a100u2w(ModelOptions& options);
std::unique_ptr<kern::Model> make_flashpoint(ModelOptions& options);
std::unique_ptr<kern::Model> make_megaraid(ModelOptions& options);
std::unique_ptr<kern::Model> make_multimaster(ModelOptions& options);
std::unique_ptr<kern::Model> make_ncr53c406a(ModelOptions& options);
std::unique_ptr<kern::Model> make_uart(ModelOptions& options);

}  // namespace sim
