/*
 * Turns the words of a command line into descriptors of plug-ins. Plugins::find splits an argument
 * into library and label, looks among the plug-ins it has already, and otherwise has Plugins::open
 * load the library and walks through its descriptors. LADSPA plug-ins are wrapped in a DSSI
 * descriptor, so that callers deal with one type. The two lists own the entries while references
 * to them are handed out, so no entry may be removed or moved.
 */
#include "tools/rackhold/plugin.h"

#include <dlfcn.h>
#include <strings.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <sstream>

#include "tools/common/program.h"
#include "tools/rackhold/say.h"

namespace fs = std::filesystem;

namespace {

std::string search_path(bool quiet) {
  if (const char* const path = std::getenv("DSSI_PATH")) return path;
  const char* const home = std::getenv("HOME");
  std::string path = "/usr/local/lib/dssi:/usr/lib/dssi";
  if (home) path += ":" + std::string(home) + "/.dssi";
  if (!quiet) {
    std::fputc('\n', stderr);
    say(stderr, "Warning: DSSI path not set\n");
    say(stderr, "Defaulting to \"%s\"\n\n", path.c_str());
  }
  return path;
}

/// In "LIBRARY:LABEL". The folders of a whole path may have colons, too.
size_t end_of_library(const std::string& argument) {
  const auto next_colon = [&](size_t begin) {
    return std::min(argument.find(':', begin), argument.size());
  };
  // A whole path is tried up to each colon in turn, and the first part that exists and is no
  // folder is the library. In "/a:b/c.so:x", when "/a" is no file but "/a:b/c.so" is, the answer
  // is 9. When no part is a file, the first colon counts.
  for (size_t end = 0; argument.starts_with('/') && end < argument.size();) {
    end = next_colon(end + 1);
    std::error_code error;
    const fs::file_status file = fs::status(argument.substr(0, end), error);
    if (fs::exists(file) && !fs::is_directory(file)) return end;
  }
  return next_colon(0);
}

std::string without_suffix(const std::string& name) {
  // The minimum keeps the subtraction from wrapping below zero for short names. A name that is
  // nothing but ".so" stays whole, while "X.SO" becomes "X".
  const size_t base = name.size() - std::min<size_t>(name.size(), 3);
  return name.size() >= 4 && strcasecmp(&name[base], ".so") == 0 ? name.substr(0, base) : name;
}

/// Nothing behind the library's last plug-in.
std::optional<DSSI_Descriptor> descriptor(const host_dll_t& dll, unsigned long index) {
  if (dll.dssi_descriptor) {
    const DSSI_Descriptor* const found = dll.dssi_descriptor(index);
    return found ? std::optional(*found) : std::nullopt;
  }
  // The wrapper's function pointers stay null, by which Rack::run_group knows that only the LADSPA
  // run is left.
  DSSI_Descriptor made = {};
  made.DSSI_API_Version = 1;
  made.LADSPA_Plugin = dll.ladspa_descriptor(index);
  return made.LADSPA_Plugin ? std::optional(made) : std::nullopt;
}

}  // namespace

std::optional<std::string> load(const std::string& name, void*& handle, bool quiet) {
  if (name.starts_with('/')) {
    // RTLD_NOW makes a library with unresolved symbols fail here and not later, in the middle of a
    // call.
    handle = dlopen(name.c_str(), RTLD_NOW);
    if (handle) return name.substr(0, name.rfind('/'));
    if (!quiet) {
      std::fprintf(stderr, "Cannot find DSSI or LADSPA plugin at '%s'\n", name.c_str());
    }
    return {};
  }
  std::istringstream path(search_path(quiet));
  for (std::string folder; std::getline(path, folder, ':');) {
    if (!folder.starts_with('/')) {
      if (!quiet) say(stderr, "Ignoring relative element \"%s\" in path\n", folder.c_str());
      continue;
    }
    const bool report = verbose && !quiet;
    if (report) {
      say(stderr, "Looking for library \"%s\" in %s... ", name.c_str(), folder.c_str());
    }
    handle = dlopen((folder + "/" + name).c_str(), RTLD_NOW);
    if (report && handle) std::fputs("found\n", stderr);
    if (handle) return folder;
    if (report) std::fprintf(stderr, "not found: %s\n", dlerror());
  }
  return {};
}

const host_plugin_t& Plugins::find(const std::string& argument) {
  const size_t colon = end_of_library(argument);
  const std::string name = argument.substr(0, colon);
  const std::optional<std::string> label =
      colon == argument.size() ? std::nullopt : std::optional(argument.substr(colon + 1));
  const auto fits = [&](const LADSPA_Descriptor& plugin) {
    return !label || plugin.Label == *label;
  };

  // The newest comes first: with "a.so:x a.so:y a.so" the last argument gets y.
  for (const host_plugin_t& plugin : plugins_) {
    if (plugin.dll.name == name && fits(plugin.ladspa())) return plugin;
  }
  const host_dll_t& dll = open(name);
  for (unsigned long i = 0; const auto found = descriptor(dll, i); ++i) {
    if (!fits(*found->LADSPA_Plugin)) continue;
    // A forward_list doesn't move its elements when it grows, so the references handed out before
    // stay good.
    plugins_.push_front({count_++, dll, *found});
    return plugins_.front();
  }
  fail("\n%s: Error: Plugin label \"%s\" not found in library \"%s\"\n",
       program_invocation_short_name, label.value_or("(none)").c_str(), name.c_str());
}

const host_dll_t& Plugins::open(const std::string& name) {
  for (const host_dll_t& dll : dlls_) {
    if (dll.name == name) return dll;
  }
  void* handle = nullptr;
  const auto directory = load(name, handle);
  if (!directory) {
    fail("\n%s: Error: Failed to load plugin library \"%s\"\n", program_invocation_short_name,
         name.c_str());
  }
  const auto dssi = reinterpret_cast<DSSI_Descriptor_Function>(dlsym(handle, "dssi_descriptor"));
  const auto ladspa =
      reinterpret_cast<LADSPA_Descriptor_Function>(dlsym(handle, "ladspa_descriptor"));
  if (!dssi && !ladspa) {
    fail("\n%s: Error: \"%s\" is not a DSSI or LADSPA plugin library\n",
         program_invocation_short_name, name.c_str());
  }
  // The name is kept and compared as it was typed: the same library under another spelling gets an
  // entry of its own.
  dlls_.push_front({name, without_suffix(name), *directory, dssi, ladspa});
  return dlls_.front();
}
