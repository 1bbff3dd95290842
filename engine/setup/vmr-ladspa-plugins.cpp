/*
 * Finds the installed LADSPA plug-ins and fills an object map with one prototype for each. The
 * directories come from the environment and the resources; the regular files in them are opened as
 * shared libraries, and the descriptors these list become EFFECT_LADSPA objects. The two register
 * functions differ in the keyword, label or unique id, and each loads the files for itself, so the
 * two maps share no prototypes.
 */
#include <dlfcn.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>

#include "base/hxu_utils.h"
#include "base/vmr-error.h"
#include "base/vmr-logger.h"
#include "base/vmr-resources.h"
#include "operators/audiofx_ladspa.h"
#include "setup/vmr-object-map.h"
#include "setup/vmr-static-object-maps.h"

namespace {

constexpr MODULE_LOG Log("vmr-static-object-maps");

// The order counts: registering a keyword again replaces it, so a plug-in from a later directory
// wins. With "a:b" in the variable and "b:c" in the setting, the result is a, b, c.
std::vector<std::string> PluginDirectories() {
  const char* path = std::getenv("LADSPA_PATH");
  // getenv() answers null for an unset variable, and a std::string can't be made from null.
  std::vector<std::string> directories = hxu_split_on_char(path ? path : "", ':');
  const std::string setting = VMR_RESOURCES().resource("ladspa-plugin-directory");
  for (const std::string& directory : hxu_split_on_char(setting, ':'))
    if (std::count(directories.begin(), directories.end(), directory) == 0)
      directories.push_back(directory);
  return directories;
}

/// Opening a pipe or a device could wait for ever.
std::vector<std::string> FilesIn(const std::string& directory) {
  std::vector<std::string> files;
  std::error_code error;
  // With an error code nothing is thrown: a missing directory gives no files, and a failure on the
  // way keeps those found so far.
  for (std::filesystem::directory_iterator i(directory, error), end; !error && i != end;
       i.increment(error)) {
    std::error_code ignored;
    const std::string name = i->path().filename().string();
    // The separate error code keeps a dangling link from ending the walk.
    if (!name.starts_with('.') && i->is_regular_file(ignored))
      files.push_back(directory + "/" + name);
  }
  return files;
}

void RegisterPlugins(VMR_OBJECT_MAP& map, bool by_id) {
  for (const std::string& directory : PluginDirectories()) {
    for (const std::string& file : FilesIn(directory)) {
      for (auto& plugin : create_ladspa_plugins_from_file(file)) {
        const std::string id = hxu_number_to_string(plugin->unique_number());
        // Label and id are copied before the plug-in is moved into the map. A label may hold
        // characters that mean something in a regular expression, so it is escaped; digits need no
        // escaping.
        const std::string label = plugin->label();
        if (by_id)
          map.register_object(id, id, std::move(plugin));
        else
          map.register_object(label, "^" + hxu_escape_for_regex(label) + "$", std::move(plugin));
      }
    }
  }
}

}  // namespace

void register_ladspa_plugin_objects(VMR_OBJECT_MAP& map) {
  Log(VMR_LOGGER::SYSTEM, "register_ladspa_plugin_objects()");
  RegisterPlugins(map, false);
}

void register_ladspa_plugin_id_objects(VMR_OBJECT_MAP& map) {
  Log(VMR_LOGGER::SYSTEM, "register_ladspa_plugin_id_objects()");
  RegisterPlugins(map, true);
}

std::vector<std::unique_ptr<EFFECT_LADSPA>> create_ladspa_plugins_from_file(
    const std::string& path) {
  // The library stays open when its plug-ins are returned: their descriptors and code lie in it.
  // RTLD_NOW makes a library with unresolved functions fail here and not in the middle of
  // processing.
  void* library = dlopen(path.c_str(), RTLD_NOW);
  if (!library) {
    Log(VMR_LOGGER::OBJECTS, "Unable to open plugin file \"", path, "\".");
    return {};
  }
  const auto descriptor =
      reinterpret_cast<LADSPA_Descriptor_Function>(dlsym(library, "ladspa_descriptor"));
  if (!descriptor) {
    Log(VMR_LOGGER::OBJECTS, "Unable find plugin LADSPA-descriptor.");
    return {};
  }
  std::vector<std::unique_ptr<EFFECT_LADSPA>> plugins;
  // The library numbers its plug-ins from 0 and answers null after the last: with two of them, n =
  // 2 ends the loop.
  for (unsigned long n = 0; const LADSPA_Descriptor* found = descriptor(n); ++n) {
    try {
      plugins.push_back(std::make_unique<EFFECT_LADSPA>(found));
    } catch (const VMR_ERROR&) {
      // It can't work in place: left out.
    }
  }
  return plugins;
}
