/*
 * Looks up functions of the JACK client library by name, loading the library at the first lookup
 * and remembering each answer, null included. The handle, the flag and the map are shared without
 * a lock. Closing the library resets all three, so that the next lookup loads afresh.
 */
#include "tools/pcmtether/dynamic_jack.h"

#include <dlfcn.h>

#include <cstdio>
#include <map>
#include <string_view>

namespace {

void* dynamic_jack_handle = nullptr;
bool dynamic_jack_open_attempted = false;
// Keys point at the callers' characters, so names must outlive the map; string literals do.
std::map<std::string_view, void*> dynamic_jack_symbols;

void load() {
  dynamic_jack_open_attempted = true;
  for (const char* name : {"libjack.so.1", "libjack.so.0", "libjack.so"}) {
    if ((dynamic_jack_handle = dlopen(name, RTLD_NOW))) return;
  }
  std::fprintf(stderr,
               "WARNING: jack-loader: Failed to load JACK library: %s (tried .so, .so.0, .so.1)\n",
               dlerror());
}

}  // namespace

void* dynamic_jack_symbol(const char* name) {
  const auto known = dynamic_jack_symbols.find(name);
  if (known != dynamic_jack_symbols.end()) return known->second;
  if (!dynamic_jack_open_attempted) load();
  if (!dynamic_jack_handle) return nullptr;
  void* const symbol = dlsym(dynamic_jack_handle, name);
  if (!symbol) {
    std::fprintf(stderr, "WARNING: jack-loader: Failed to locate symbol %s: %s\n", name, dlerror());
  }
  return dynamic_jack_symbols[name] = symbol;
}

int dynamic_jack_unload() {
  if (!dynamic_jack_handle) return 0;
  if (dlclose(dynamic_jack_handle) != 0) {
    std::fputs("WARNING: jack-loader: dlclose failed!\n", stderr);
    std::perror("dlclose");
    return 1;
  }
  dynamic_jack_handle = nullptr;
  // The addresses die with the library.
  dynamic_jack_symbols.clear();
  dynamic_jack_open_attempted = false;
  std::fputs("INFO: jack-loader: unloaded\n", stderr);
  return 0;
}
