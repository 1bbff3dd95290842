// Offers every LADSPA effect of this computer to the sound editor.

#include "tools/sndedit/plugscan.h"

#include <dlfcn.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <forward_list>
#include <sstream>
#include <string>

namespace {

// Used only when LADSPA_PATH isn't set; a variable that is set but empty names no directories.
constexpr char default_ladspa_path[] = "/usr/lib/ladspa:/usr/local/lib/ladspa:/opt/ladspa/lib";
/// For ranges: these are made before there is a sound.
constexpr int usual_sample_rate = 44100;

// Must keep its address: `procedure` points to the parameters and, as `custom_data`, to the base,
// and the parameters point into `ranges`.
struct OfferedEffect : LadspaEffect {
  std::vector<ParameterRange> ranges;
  Procedure procedure;
};

bool ladspa_meta_initialised = false;
std::vector<void*> modules_list;
// A list, because adding an element leaves the others in place; a growing vector would move them
// away from the pointers to them.
std::forward_list<OfferedEffect> effects;

// `ladspa_meta_suggest`, `describe_parameters` and `Filter::connect_controls` must take the same
// ports in the same order, as values are matched to ports by position alone.
bool is_control_input(LADSPA_PortDescriptor port) {
  return LADSPA_IS_PORT_CONTROL(port) && LADSPA_IS_PORT_INPUT(port);
}

ParameterType type_of(LADSPA_PortRangeHintDescriptor hint) {
  if (LADSPA_IS_HINT_TOGGLED(hint)) return PARAMETER_BOOLEAN;
  return LADSPA_IS_HINT_INTEGER(hint) ? PARAMETER_INTEGER : PARAMETER_FLOAT;
}

/// Bounds of integers may lie a little outside, so they are rounded.
ParameterValue value_of(ParameterType type, double value) {
  return type == PARAMETER_FLOAT ? ParameterValue{.real = value}
                                 : ParameterValue{.integer = std::llround(value)};
}

// Some bounds are parts of the sample rate: 0.5 at 44100 Hz stands for 22050.
double scale_of(LADSPA_PortRangeHintDescriptor hint, int sample_rate) {
  return LADSPA_IS_HINT_SAMPLE_RATE(hint) ? sample_rate : 1;
}

double suggestion(const LADSPA_PortRangeHint& range, int sample_rate) {
  const LADSPA_PortRangeHintDescriptor hint = range.HintDescriptor;
  const double lower = range.LowerBound * scale_of(hint, sample_rate);
  const double upper = range.UpperBound * scale_of(hint, sample_rate);
  // Needs both bounds and gives 0 without them. On a logarithmic scale from 1 to 16, a part of
  // 0.25 gives 2 and 0.75 gives 8; a linear one would give 4.75 and 12.25. A lower bound of 0 has
  // minus infinity as its logarithm, which makes the result 0.
  const auto between = [&](double part) {
    if (!LADSPA_IS_HINT_BOUNDED_BELOW(hint) || !LADSPA_IS_HINT_BOUNDED_ABOVE(hint)) return 0.0;
    if (LADSPA_IS_HINT_LOGARITHMIC(hint) && lower >= 0 && upper >= 0) {
      return std::exp((1 - part) * std::log(lower) + part * std::log(upper));
    }
    return (1 - part) * lower + part * upper;
  };
  switch (hint & LADSPA_HINT_DEFAULT_MASK) {
    case LADSPA_HINT_DEFAULT_MINIMUM:
      return lower;
    case LADSPA_HINT_DEFAULT_LOW:
      return between(0.25);
    case LADSPA_HINT_DEFAULT_MIDDLE:
      return between(0.5);
    case LADSPA_HINT_DEFAULT_HIGH:
      return between(0.75);
    case LADSPA_HINT_DEFAULT_MAXIMUM:
      return upper;
    case LADSPA_HINT_DEFAULT_1:
      return 1;
    case LADSPA_HINT_DEFAULT_100:
      return 100;
    case LADSPA_HINT_DEFAULT_440:
      return 440;
    // Also for a port without a default, even when 0 lies outside its bounds.
    default:
      return 0;
  }
}

void ladspa_meta_suggest(Sample* sample, ParameterValue* values, void* custom_data) {
  const LADSPA_Descriptor& descriptor = *static_cast<LadspaEffect*>(custom_data)->descriptor;
  // The sound's own rate, so a suggestion can lie outside the offered range, which is made for
  // 44100 Hz: a maximum of 0.5 is 24000 at 48000 Hz, but the range ends at 22050.
  const int sample_rate = sample_get_sounddata(sample)->format.sample_rate;
  for (unsigned long port = 0; port < descriptor.PortCount; ++port) {
    if (!is_control_input(descriptor.PortDescriptors[port])) continue;
    const LADSPA_PortRangeHint& range = descriptor.PortRangeHints[port];
    *values++ = value_of(type_of(range.HintDescriptor), suggestion(range, sample_rate));
  }
}

Sample* ladspa_meta_apply(Sample* sample, const ParameterValue* values, void* custom_data) {
  const char* const name = static_cast<LadspaEffect*>(custom_data)->descriptor->Name;
  return perform_filter_op(sample, name, ladspa_meta_apply_filter, values, custom_data);
}

// Filter asserts that there are as many audio inputs as outputs, at least one. It calls these
// three functions without a test; `activate`, `deactivate` and `cleanup` it tests itself.
bool is_suitable(const LADSPA_Descriptor& descriptor) {
  const auto* const ports = descriptor.PortDescriptors;
  const auto count = [&](auto is_wanted) {
    return std::count_if(ports, ports + descriptor.PortCount, is_wanted);
  };
  const auto inputs =
      count([](auto port) { return LADSPA_IS_PORT_AUDIO(port) && LADSPA_IS_PORT_INPUT(port); });
  const auto outputs =
      count([](auto port) { return LADSPA_IS_PORT_AUDIO(port) && LADSPA_IS_PORT_OUTPUT(port); });
  return outputs > 0 && inputs == outputs && descriptor.instantiate && descriptor.connect_port &&
         descriptor.run;
}

void describe_parameters(OfferedEffect& effect) {
  const LADSPA_Descriptor& descriptor = *effect.descriptor;
  effect.ranges.reserve(descriptor.PortCount);  // They are pointed to.
  for (unsigned long port = 0; port < descriptor.PortCount; ++port) {
    if (!is_control_input(descriptor.PortDescriptors[port])) continue;
    const LADSPA_PortRangeHint& range = descriptor.PortRangeHints[port];
    const LADSPA_PortRangeHintDescriptor hint = range.HintDescriptor;
    const char* const name = descriptor.PortNames[port];
    const ParameterType type = type_of(hint);
    // Added before the bounds are looked at, so that ports without a range have their place among
    // the parameters, too.
    effect.parameters.push_back({name, name, type, CONSTRAINT_NONE, nullptr});
    const int valid = (LADSPA_IS_HINT_BOUNDED_BELOW(hint) ? ParameterRange::LOWER : 0) |
                      (LADSPA_IS_HINT_BOUNDED_ABOVE(hint) ? ParameterRange::UPPER : 0);
    if (type == PARAMETER_BOOLEAN || valid == 0) continue;
    const double scale = scale_of(hint, usual_sample_rate);
    effect.ranges.push_back({valid,
                             value_of(type, range.LowerBound * scale),
                             value_of(type, range.UpperBound * scale),
                             {}});
    effect.parameters.back().constraint = CONSTRAINT_RANGE;
    // Stays valid because there is space for one range per port, so the vector doesn't grow beyond
    // it.
    effect.parameters.back().range = &effect.ranges.back();
  }
}

Procedure* offer(const LADSPA_Descriptor& descriptor) {
  OfferedEffect& effect = effects.emplace_front();
  effect.descriptor = &descriptor;
  describe_parameters(effect);
  // Comes after `describe_parameters`, since `data()` can change while the vector grows.
  // `custom_data` is cast to the base first, because the functions that get the void pointer cast
  // it back to just that type.
  effect.procedure = {
      .name = descriptor.Name,
      .description = "",
      .author = descriptor.Maker,
      .copyright = descriptor.Copyright,
      .url = "",
      .identifier = "",
      .shortcut_key = 0,
      .shortcut_modifiers = 0,
      .parameter_count = static_cast<int>(effect.parameters.size()),
      .parameters = effect.parameters.data(),
      .suggest = ladspa_meta_suggest,
      .apply = ladspa_meta_apply,
      .custom_data = static_cast<LadspaEffect*>(&effect),
  };
  return &effect.procedure;
}

/// Sorted, so that the editor's menu is the same each time. Opening a pipe could wait for ever.
std::vector<std::string> files_in(const std::string& directory) {
  std::vector<std::string> files;
  std::error_code error;
  // A missing directory sets `error` and gives an empty list; an error on the way ends the list
  // early. Neither is thrown.
  for (std::filesystem::directory_iterator i(directory, error), end; !error && i != end;
       i.increment(error)) {
    std::error_code ignored;
    if (i->is_regular_file(ignored)) files.push_back(i->path());
  }
  std::sort(files.begin(), files.end());
  return files;
}

/// Puts the file's effects at the head of the list.
GList* scan_file(const std::string& path, GList* procedures) {
  // With RTLD_NOW, a library with functions that can't be resolved is refused here and passed
  // over, rather than ending the program at a later call.
  void* const module = dlopen(path.c_str(), RTLD_NOW);
  if (!module) return procedures;
  // Noted before the search for the function, so that a library without it is closed in the end,
  // too.
  modules_list.push_back(module);
  const auto ladspa_descriptor =
      reinterpret_cast<LADSPA_Descriptor_Function>(dlsym(module, "ladspa_descriptor"));
  if (!ladspa_descriptor) return procedures;
  // Effects are numbered from 0 and null ends them; an unsuitable one is just passed over.
  for (unsigned long i = 0; const LADSPA_Descriptor* const found = ladspa_descriptor(i); ++i) {
    if (is_suitable(*found)) procedures = g_list_prepend(procedures, offer(*found));
  }
  return procedures;
}

GList* ladspa_meta_init() {
  // Null is an empty GList. A second scan would offer the effects twice.
  if (ladspa_meta_initialised) return nullptr;
  ladspa_meta_initialised = true;
  const char* const path = std::getenv("LADSPA_PATH");
  std::istringstream directories(path ? path : default_ladspa_path);
  GList* procedures = nullptr;
  for (std::string directory; std::getline(directories, directory, ':');) {
    for (const std::string& file : files_in(directory)) procedures = scan_file(file, procedures);
  }
  // Prepending saves a walk along the list for each effect but leaves it backwards; this restores
  // the order of directories, files and effects.
  return g_list_reverse(procedures);
}

void ladspa_meta_cleanup() {
  // The procedures from `init` end here. They go before the modules, in which their names,
  // descriptors and code lie.
  effects.clear();
  for (void* const module : modules_list) dlclose(module);
  modules_list.clear();
}

}  // namespace

extern "C" {
Plugin plugin = {ladspa_meta_init, ladspa_meta_cleanup};
}
