/*
 * Finds a simulated chip by name in one fixed table, which serves both to build the chip's model
 * and to name the module of the card around it.
 */
#include "drivers/sim/models.h"

#include <vector>

namespace sim {
namespace {

const std::vector<ModelType> MODELS = {
    {"8390", make_8390, "8390-card.ko"}, {"82596", make_82596},
    {"a100u2w", make_a100u2w},           {"flashpoint", make_flashpoint},
    {"megaraid", make_megaraid},         {"multimaster", make_multimaster},
    {"ncr53c406a", make_ncr53c406a},     {"uart", make_uart},
};

}  // namespace

std::unique_ptr<kern::Model> make_model(std::string_view name, ModelOptions& options) {
  for (const ModelType& type : MODELS) {
    if (name == type.name) return type.make(options);
  }
  // No factory has run by now, so the options still hold every key.
  return nullptr;
}

const char* card_driver(std::string_view name) {
  for (const ModelType& type : MODELS) {
    if (name == type.name) return type.card_driver;
  }
  return nullptr;
}

}  // namespace sim
