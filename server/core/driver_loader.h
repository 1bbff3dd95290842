#pragma once

#include <cstdio>
#include <memory>
#include <string>

#include "core/driver_descriptor.h"

/// Drivers are files named jack_*.so in lib/tessmp. This is the path of one.
std::string DriverFile(const std::string& name);

struct jack_driver_info_t {
  JackDriverInitFunction initialize;
  void* handle;  // of dlopen
};

/// Closes the driver's file: no object of the driver may exist any more.
struct DriverFileCloser {
  void operator()(jack_driver_info_t* info) const;
};

/// The descriptors of all drivers, null when there are none. They stay for the process's life.
JSList* jack_drivers_load(const JSList* drivers);
/// The descriptor of one file of the driver directory; null when it is no driver or its name is
/// that of one in `drivers`.
jack_driver_desc_t* jack_drivers_get_descriptor(const JSList* drivers, const char* sofile);
jack_driver_desc_t* jack_find_driver_descriptor(const JSList* drivers, const char* name);
/// Their names as a text, such as "alsa, timer".
std::string jack_driver_names(const JSList* drivers);

jack_driver_info_t* jack_load_driver(const jack_driver_desc_t* driver_desc);

/// What parsing a driver's options came to.
enum DriverParams { DRIVER_PARAMS_OK = 0, DRIVER_PARAMS_HELP = 1, DRIVER_PARAMS_BAD = 2 };

/// argv[0] is the driver's name, its options follow. The list in `param_ptr` is the caller's (see
/// jack_free_driver_params). HELP and BAD have printed what there is to say.
DriverParams jack_parse_driver_params(const jack_driver_desc_t* desc, int argc, char* const* argv,
                                      JSList** param_ptr);
void jack_free_driver_params(JSList* params);

void jack_print_driver_options(const jack_driver_desc_t* desc, FILE* file);

/// Appends `data` and answers the list's new head.
JSList* jack_slist_append(JSList* list, void* data);
