/*
 * Offers effect presets by name and builds each one when it is first looked up. The list of names
 * here is separate from the base class's entries: a name without an entry is a preset not built
 * yet. object() closes that gap by registering the preset, after which the base class serves it.
 */
#include "setup/vmr-preset-map.h"

#include <algorithm>

#include "base/hxu_utils.h"
#include "base/vmr-resources.h"
#include "setup/preset.h"

VMR_PRESET_MAP::VMR_PRESET_MAP() {
  const VMR_RESOURCES resources;
  const std::string file = "/" + resources.resource("resource-file-effect-presets");
  for (const char* directory : {"resource-directory", "user-resource-directory"})
    for (const std::string& name : RESOURCE_FILE(resources.resource(directory) + file).keys())
      if (!name.empty()) preset_names_rep.push_back(name);
}

VMR_PRESET_MAP::~VMR_PRESET_MAP() = default;

void VMR_PRESET_MAP::register_object(const std::string& keyword, const std::string& expr,
                                     std::unique_ptr<VMR_OBJECT> object) {
  // A preset built on demand has its name in the list already and mustn't be added twice.
  if (!has_keyword(keyword)) preset_names_rep.push_back(keyword);
  VMR_OBJECT_MAP::register_object(keyword, expr, std::move(object));
}

void VMR_PRESET_MAP::unregister_object(const std::string& keyword) {
  std::erase(preset_names_rep, keyword);
  VMR_OBJECT_MAP::unregister_object(keyword);
}

const VMR_OBJECT* VMR_PRESET_MAP::object(const std::string& keyword) {
  if (!has_keyword(keyword)) return nullptr;
  // The qualified call asks whether the preset is built; the override only tells whether its name
  // is known. Without the qualifier nothing would ever be built here.
  if (!VMR_OBJECT_MAP::has_keyword(keyword)) {
    try {
      register_object(keyword, "^" + hxu_escape_for_regex(keyword) + "$",
                      std::make_unique<GLOBAL_PRESET>(keyword));
    } catch (...) {
      return nullptr;  // the next look-up tries again: the user may have mended the file
    }
  }
  // An entry that is no PRESET is answered as none.
  return dynamic_cast<const PRESET*>(VMR_OBJECT_MAP::object(keyword));
}

const VMR_OBJECT* VMR_PRESET_MAP::object_expr(const std::string& text) { return object(text); }

const std::vector<std::string>& VMR_PRESET_MAP::registered_objects() const {
  return preset_names_rep;
}

bool VMR_PRESET_MAP::has_keyword(const std::string& keyword) const {
  return std::count(preset_names_rep.begin(), preset_names_rep.end(), keyword) > 0;
}
