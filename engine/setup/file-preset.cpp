/*
 * Makes a preset from the first key of a file, which also becomes its name; with an empty
 * definition nothing is parsed.
 */
#include "base/resource-file.h"
#include "setup/preset.h"
#include "setup/vmr-option-text.h"

FILE_PRESET::FILE_PRESET(const std::string& filename) : preset_file_(filename) {
  const RESOURCE_FILE file(filename);
  const std::vector<std::string> keys = file.keys();
  set_name(keys.empty() ? "empty" : keys.front());
  const std::string definition = file.resource(name());
  if (!definition.empty()) parse(definition);
}

std::string FILE_PRESET::option() const { return "-pf:" + vmr_option_argument(preset_file_); }
