#include "core/driver_loader.h"

#include <dirent.h>
#include <dlfcn.h>
#include <getopt.h>

#include <cerrno>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "basics/own_files.h"
#include "common/log.h"
#include "core/getopt_guard.h"

namespace {

bool IsDriverFile(std::string_view name) {
  const size_t dot = name.rfind('.');
  return name.starts_with("jack_") && dot != name.npos && name.substr(dot + 1).starts_with("so");
}

/// Empty text, text that isn't a number and numbers out of range give 0 or the number's start.
template <class T>
T ToNumber(const char* text) {
  T number = 0;
  std::from_chars(text, text + strlen(text), number);
  return number;
}

bool ToBool(std::string_view text) {
  for (const std::string_view off : {"false", "off", "no", "0", "(null)"}) {
    if (text == off) {
      return false;
    }
  }
  return true;
}

jack_driver_option_value_t ToValue(jack_driver_option_type_t type, const char* text) {
  jack_driver_option_value_t value = {};
  switch (type) {
    case JackDriverParamInt:
      value.i = ToNumber<int32_t>(text);
      break;
    case JackDriverParamUInt:
      value.ui = ToNumber<uint32_t>(text);
      break;
    case JackDriverParamChar:
      value.c = text[0];
      break;
    case JackDriverParamString:
      strncpy(value.str, text, JACK_DRIVER_PARAM_STRING_MAX);
      break;
    case JackDriverParamBool:
      value.i = ToBool(text);
      break;
  }
  return value;
}

std::string DefaultText(const jack_driver_option_desc_t& param) {
  switch (param.type) {
    case JackDriverParamInt:
      return std::to_string(param.value.i);
    case JackDriverParamUInt:
      return std::to_string(param.value.ui);
    case JackDriverParamChar:
      return {param.value.c};
    case JackDriverParamString:
      return param.value.str[0] ? param.value.str : "none";
    case JackDriverParamBool:
      return param.value.i ? "true" : "false";
  }
  return "";
}

void PrintHelp(const jack_driver_desc_t* desc, const char* parameter) {
  if (parameter) {
    for (uint32_t i = 0; i < desc->nparams; i++) {
      if (strcmp(parameter, desc->params[i].name) == 0) {
        printf("Usage information for the '%s' parameter for driver '%s':\n%s\n", parameter,
               desc->name, desc->params[i].long_desc);
        return;
      }
    }
    fprintf(stderr, "tessaly: unknown option '%s' for driver '%s'\n", parameter, desc->name);
  }
  printf("Parameters for driver '%s' (all parameters are optional):\n", desc->name);
  jack_print_driver_options(desc, stdout);
}

}  // namespace

std::string DriverFile(const std::string& name) { return OwnFile("lib/tessmp/" + name); }

void DriverFileCloser::operator()(jack_driver_info_t* info) const {
  if (info->handle) {
    dlclose(info->handle);
  }
  free(info);
}

JSList* jack_slist_append(JSList* list, void* data) {
  JSList** end = &list;
  while (*end) {
    end = &(*end)->next;
  }
  *end = static_cast<JSList*>(malloc(sizeof(JSList)));
  **end = {data, nullptr};
  return list;
}

JSList* jack_drivers_load(const JSList* drivers) {
  const std::string folder = DriverFile("");
  DIR* dir = opendir(folder.c_str());
  if (!dir) {
    jack_error("could not open driver directory %s: %s\n", folder.c_str(), strerror(errno));
    return nullptr;
  }
  JSList* list = nullptr;
  while (const dirent* entry = readdir(dir)) {
    if (IsDriverFile(entry->d_name)) {
      if (jack_driver_desc_t* desc =
              jack_drivers_get_descriptor(drivers ? drivers : list, entry->d_name)) {
        list = jack_slist_append(list, desc);
      }
    }
  }
  if (closedir(dir) != 0) {
    jack_error("error closing driver directory %s: %s\n", folder.c_str(), strerror(errno));
  }
  if (!list) {
    jack_error("could not find any drivers in %s!\n", folder.c_str());
  }
  return list;
}

jack_driver_desc_t* jack_drivers_get_descriptor(const JSList* drivers, const char* sofile) {
  const std::string path = DriverFile(sofile);
  void* handle = dlopen(path.c_str(), RTLD_NOW | RTLD_GLOBAL);
  if (!handle) {
    jack_error("could not open driver .so '%s': %s\n", path.c_str(), dlerror());
    return nullptr;
  }
  jack_driver_desc_t* desc = nullptr;
  const auto get = reinterpret_cast<JackDriverDescFunction>(dlsym(handle, "driver_get_descriptor"));
  if (!get) {
    fprintf(stderr, "%s\n", dlerror());
  } else if (desc = get(); !desc) {
    jack_error("driver from '%s' returned NULL descriptor\n", path.c_str());
  }
  if (dlclose(handle) != 0) {
    jack_error("error closing driver .so '%s': %s\n", path.c_str(), dlerror());
  }
  if (!desc) {
    return nullptr;
  }
  if (const jack_driver_desc_t* other = jack_find_driver_descriptor(drivers, desc->name)) {
    jack_error("the drivers in '%s' and '%s' both have the name '%s'; using the first\n",
               other->file, path.c_str(), desc->name);
    free(desc->params);
    free(desc);
    return nullptr;
  }
  snprintf(desc->file, sizeof desc->file, "%s", path.c_str());
  return desc;
}

jack_driver_desc_t* jack_find_driver_descriptor(const JSList* drivers, const char* name) {
  for (; drivers; drivers = drivers->next) {
    const auto desc = static_cast<jack_driver_desc_t*>(drivers->data);
    if (strcmp(desc->name, name) == 0) {
      return desc;
    }
  }
  return nullptr;
}

std::string jack_driver_names(const JSList* drivers) {
  std::set<std::string> names;
  for (; drivers; drivers = drivers->next) {
    names.insert(static_cast<const jack_driver_desc_t*>(drivers->data)->name);
  }
  std::string text;
  for (const std::string& name : names) {
    text += (text.empty() ? "" : ", ") + name;
  }
  return text;
}

jack_driver_info_t* jack_load_driver(const jack_driver_desc_t* driver_desc) {
  std::unique_ptr<jack_driver_info_t, DriverFileCloser> info(
      static_cast<jack_driver_info_t*>(calloc(1, sizeof(jack_driver_info_t))));
  // It stays in memory: what its libraries keep for the process's life, such as ALSA's
  // configuration, would leak with each server that ends.
  info->handle = dlopen(driver_desc->file, RTLD_NOW | RTLD_GLOBAL | RTLD_NODELETE);
  if (!info->handle) {
    const char* error = dlerror();
    error ? jack_error("can't load \"%s\": %s", driver_desc->file, error)
          : jack_error("bizarre error loading driver shared object %s", driver_desc->file);
    return nullptr;
  }
  info->initialize =
      reinterpret_cast<JackDriverInitFunction>(dlsym(info->handle, "driver_initialize"));
  if (!info->initialize) {
    jack_error("no initialize function in shared object %s\n", driver_desc->file);
    return nullptr;
  }
  return info.release();
}

DriverParams jack_parse_driver_params(const jack_driver_desc_t* desc, int argc, char* const* argv,
                                      JSList** param_ptr) {
  if (param_ptr) {
    *param_ptr = nullptr;
  }
  if (argc < 2) {
    return DRIVER_PARAMS_OK;
  }
  if (strcmp(argv[1], "-h") == 0 || strcmp(argv[1], "--help") == 0) {
    PrintHelp(desc, argc > 2 ? argv[2] : nullptr);
    return DRIVER_PARAMS_HELP;
  }

  std::string letters;
  std::vector<option> names;
  for (uint32_t i = 0; i < desc->nparams; i++) {
    const jack_driver_option_desc_t& param = desc->params[i];
    letters += {param.character, ':', ':'};
    names.push_back({param.name, optional_argument, nullptr, param.character});
  }
  names.push_back({});

  const GetoptGuard guard;
  JSList* params = nullptr;
  int letter;
  while ((letter = getopt_long(argc, argv, letters.c_str(), names.data(), nullptr)) != -1) {
    if (letter == ':' || letter == '?') {
      fprintf(stderr,
              letter == ':' ? "Missing option to argument '%c'\n" : "Unknownage with option '%c'\n",
              optopt);
      fprintf(stderr, "Options for driver '%s':\n", desc->name);
      jack_print_driver_options(desc, stderr);
      jack_free_driver_params(params);
      return DRIVER_PARAMS_BAD;
    }
    uint32_t i = 0;
    while (desc->params[i].character != letter) {
      i++;
    }
    const jack_driver_option_desc_t& param = desc->params[i];
    const char* text = optarg;
    if (!text && optind < argc && argv[optind][0] && argv[optind][0] != '-') {
      text = argv[optind++];
    }
    auto* result = static_cast<jack_driver_option_t*>(calloc(1, sizeof(jack_driver_option_t)));
    result->character = param.character;
    if (text) {
      result->value = ToValue(param.type, text);
    } else if (param.type == JackDriverParamBool) {
      result->value.i = true;
    } else {
      result->value = param.value;
    }
    params = jack_slist_append(params, result);
  }
  if (param_ptr) {
    *param_ptr = params;
  } else {
    jack_free_driver_params(params);
  }
  return DRIVER_PARAMS_OK;
}

void jack_free_driver_params(JSList* params) {
  while (params) {
    JSList* next = params->next;
    free(params->data);
    free(params);
    params = next;
  }
}

void jack_print_driver_options(const jack_driver_desc_t* desc, FILE* file) {
  for (uint32_t i = 0; i < desc->nparams; i++) {
    const jack_driver_option_desc_t& param = desc->params[i];
    fprintf(file, "\t-%c, --%s \t%s (default: %s)\n", param.character, param.name, param.short_desc,
            DefaultText(param).c_str());
  }
}
