// The functions of libfreebob. Debian doesn't have it, so it is looked for when the program runs.
#pragma once

#include <dlfcn.h>

#include <string>

#include "tools/bebobprobe/freebob.h"

/// Why a function below is null; empty when all were found.
inline std::string dynamic_freebob_error;

/// The function's address, also in a library of another name that was loaded before the program.
inline void* dynamic_freebob_symbol(const char* name) {
  static void* const library = dlopen("libfreebob.so.0", RTLD_NOW | RTLD_GLOBAL);
  static const std::string load_error = library ? "" : dlerror();
  void* const symbol = dlsym(RTLD_DEFAULT, name);
  if (!symbol && dynamic_freebob_error.empty()) {
    dynamic_freebob_error = library ? dlerror() : load_error;
  }
  return symbol;
}

#define DYNAMIC(function)                \
  inline const auto dynamic_##function = \
      reinterpret_cast<decltype(&function)>(dynamic_freebob_symbol(#function));
DYNAMIC(freebob_get_version)
DYNAMIC(freebob_sleep_after_avc_command)
DYNAMIC(freebob_new_handle)
DYNAMIC(freebob_destroy_handle)
DYNAMIC(freebob_discover_devices)
DYNAMIC(freebob_get_nb_devices_on_bus)
DYNAMIC(freebob_get_device_node_id)
DYNAMIC(freebob_get_connection_info)
DYNAMIC(freebob_print_connection_info)
DYNAMIC(freebob_free_connection_info)
DYNAMIC(freebob_get_supported_stream_format_info)
DYNAMIC(freebob_print_supported_stream_format_info)
DYNAMIC(freebob_free_supported_stream_format_info)
DYNAMIC(freebob_print_xml_description)
DYNAMIC(freebob_set_samplerate)
#undef DYNAMIC
