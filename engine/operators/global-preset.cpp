/*
 * Looks a preset up by name in the effect preset files of two directories and parses the
 * definition it finds; if neither has one, the constructor throws.
 */
#include "base/vmr-error.h"
#include "base/vmr-logger.h"
#include "base/vmr-resources.h"
#include "operators/preset.h"

GLOBAL_PRESET::GLOBAL_PRESET(const std::string& name) : lookup_name_(name) {
  VMR_LOGGER::instance().log_message(VMR_LOGGER::SYSTEM, "global-preset",
                                     "(global-preset) Opening sc-preset file.");
  const VMR_RESOURCES resources;
  const std::string file = "/" + resources.resource("resource-file-effect-presets");
  std::string definition;
  // The user's directory comes first, and a definition found there keeps the second file from
  // being read. So a user's preset takes precedence over one of the same name in the other
  // directory.
  for (const char* directory : {"user-resource-directory", "resource-directory"})
    if (definition.empty())
      definition = RESOURCE_FILE(resources.resource(directory) + file).resource(name);
  if (definition.empty()) {
    set_name("empty");
    throw VMR_ERROR("GLOBAL_PRESET", "requested preset \"" + name + "\" was not found.");
  }
  parse(definition);
  set_name(name);
}

GLOBAL_PRESET* GLOBAL_PRESET::clone() const {
  // This repeats the lookup by name, so it throws if the preset has gone in the meantime.
  auto copy = std::make_unique<GLOBAL_PRESET>(lookup_name_);
  copy_parameters_to(*copy);
  return copy.release();
}
