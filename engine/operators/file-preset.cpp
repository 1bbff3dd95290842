/*
 * Takes the first key in a preset file as the preset's name and parses the definition that stands
 * under it.
 */
#include "base/resource-file.h"
#include "base/vmr-logger.h"
#include "operators/preset.h"

FILE_PRESET::FILE_PRESET(const std::string& filename) : preset_file_(filename) {
  const RESOURCE_FILE file(filename);
  const std::vector<std::string> keys = file.keys();
  if (keys.empty())
    VMR_LOGGER::instance().log_message(
        VMR_LOGGER::INFO, "file-preset",
        "WARNING: No preset in file \"" + filename + "\"; audio passes it unchanged.");
  set_name(keys.empty() ? "empty" : keys.front());
  parse(file.resource(name()));
}

FILE_PRESET* FILE_PRESET::clone() const {
  // The copy reads the file again, so parameter values changed since then have to be carried over
  // separately.
  auto copy = std::make_unique<FILE_PRESET>(preset_file_);
  copy_parameters_to(*copy);
  return copy.release();
}
