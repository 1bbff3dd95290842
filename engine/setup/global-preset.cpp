/*
 * Finds a preset by name in the resource files and parses it, or throws if no directory has it.
 */
#include "base/vmr-error.h"
#include "base/vmr-logger.h"
#include "base/vmr-resources.h"
#include "setup/preset.h"
#include "setup/vmr-option-text.h"

constexpr MODULE_LOG Log("global-preset");

GLOBAL_PRESET::GLOBAL_PRESET(const std::string& name) : lookup_name_(name) {
  Log(VMR_LOGGER::SYSTEM, "(global-preset) Opening sc-preset file.");
  const VMR_RESOURCES resources;
  const std::string file = "/" + resources.resource("resource-file-effect-presets");
  // The user's directory is asked first and the other only if that gives nothing, so a user's
  // definition hides one of the same name.
  std::string definition;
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

std::string GLOBAL_PRESET::option() const { return "-pn:" + vmr_option_argument(lookup_name_); }
