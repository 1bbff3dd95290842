// Every piece of hardware that can be simulated.
#pragma once

#include <memory>
#include <string_view>

#include "drivers/sim/options.h"

namespace sim {

/// Takes its options out of the map. Null for an unknown name.
std::unique_ptr<kern::Model> make_model(std::string_view name, ModelOptions& options);

}  // namespace sim
