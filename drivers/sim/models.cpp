#include "drivers/sim/models.h"

#include <vector>

namespace sim {
namespace {

const std::vector<ModelType> MODELS = {};

}  // namespace

std::unique_ptr<kern::Model> make_model(std::string_view name, ModelOptions& options) {
  for (const ModelType& type : MODELS) {
    if (name == type.name) return type.make(options);
  }
  return nullptr;
}

}  // namespace sim
