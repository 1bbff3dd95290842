// Lists of everything that can be asked for.
#include "audioio/audioio.h"
#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/vmr-logger.h"
#include "control/vmr-control.h"
#include "operators/audiofx_ladspa.h"
#include "operators/generic-controller.h"
#include "setup/preset.h"
#include "setup/vmr-object-factory.h"
#include "setup/vmr-preset-map.h"

namespace {

constexpr char kUnit[] = "vmr-control";
constexpr MODULE_LOG Log(kUnit);

// The title goes to the log and stays out of the last string, so whoever reads the last value gets
// the list alone.
void LogTitle(const char* title) { Log(VMR_LOGGER::INFO, title); }

/// A numbered line for each object of that class: its name and what `rest` answers for it.
template <typename Class, typename Rest>
std::string List(VMR_OBJECT_MAP& map, Rest rest) {
  std::string text;
  int number = 0;
  // The number rises only for an object that passes the cast, so a keyword that is skipped leaves
  // no gap in the numbering.
  for (const std::string& keyword : map.registered_objects())
    if (const auto* object = dynamic_cast<const Class*>(map.object(keyword)))
      text +=
          hxu_number_to_string(++number) + ". " + object->name() + rest(*object, keyword) + "\n";
  return text;
}

// Names that split into a and b give ":a,b" when `before` is ":". Without names the answer is
// empty and `before` is dropped too, so no colon is left hanging.
std::string ParameterNames(const std::string& names, const char* before) {
  const std::vector<std::string> parameters = hxu_get_arguments(names);
  return parameters.empty() ? "" : before + hxu_join_strings(parameters, ",");
}

template <typename Class>
std::string ListByOption(VMR_OBJECT_MAP& map, const char* option) {
  // An object under the keyword k with the parameters a and b becomes "1. Name, -k:a,b" when
  // `option` is "-".
  return List<Class>(map, [&](const Class& object, const std::string& keyword) {
    return std::string(", ") + option + keyword + ParameterNames(object.parameter_names(), ":");
  });
}

std::string ListAudioObjects(VMR_OBJECT_MAP& map) {
  std::string text;
  int number = 0;
  for (const std::string& keyword : map.registered_objects()) {
    const auto* object = dynamic_cast<const AUDIO_IO*>(map.object_expr(keyword));
    DBC_CHECK(object != nullptr, "q != 0");
    // The object is dereferenced below, so a keyword that yields no AUDIO_IO gets neither a line
    // nor a number.
    if (!object) continue;
    text += hxu_number_to_string(++number) + ". " + object->name() +
            ", regex: " + map.keyword_to_expr(keyword) + ", params" +
            ParameterNames(object->parameter_names(), ": ") + "\n";
  }
  return text;
}

}  // namespace

// Both lists count from 1. The first ends with a line end already, so the extra one makes an empty
// line between them.
void VMR_CONTROL::list_registered_audio_objects() {
  LogTitle("Registered audio object types:\n");
  set_last_string(ListAudioObjects(VMR_OBJECT_FACTORY::audio_io_nonrt_map()) + "\n" +
                  ListAudioObjects(VMR_OBJECT_FACTORY::audio_io_rt_map()));
}

void VMR_CONTROL::list_registered_chain_operators() {
  LogTitle("Registered chain operators:\n");
  set_last_string(ListByOption<CHAIN_OPERATOR>(VMR_OBJECT_FACTORY::chain_operator_map(), "-"));
}

void VMR_CONTROL::list_registered_controllers() {
  LogTitle("Registered controllers:\n");
  set_last_string(ListByOption<GENERIC_CONTROLLER>(VMR_OBJECT_FACTORY::controller_map(), "-"));
}

// The option already holds a colon, so a preset k with the parameters a and b is shown as
// "-pn:k:a,b".
void VMR_CONTROL::list_registered_presets() {
  LogTitle("Registered effect presets:\n");
  set_last_string(ListByOption<PRESET>(VMR_OBJECT_FACTORY::preset_map(), "-pn:"));
}

void VMR_CONTROL::list_registered_ladspa_plugins() {
  LogTitle("Registered LADSPA plugins:\n");
  // The option is built from the plugin's label and not from its keyword. Each parameter name gets
  // single quotes, as in "-el:label,'a','b'", which keeps names with blanks or commas readable as
  // one.
  set_last_string(List<EFFECT_LADSPA>(
      VMR_OBJECT_FACTORY::ladspa_plugin_map(), [](const EFFECT_LADSPA& plugin, const std::string&) {
        std::vector<std::string> names = hxu_get_arguments(plugin.parameter_names());
        for (std::string& name : names) name = "'" + name + "'";
        return "\n\t-el:" + plugin.label() + "," + hxu_join_strings(names, ",");
      }));
}

// A line starts with four fields: keyword, name, description and parameter count. Eleven more
// follow for each parameter, so an object with two parameters has 4 + 2 * 11 = 26 fields. A reader
// finds them by position, so a new field in the middle would shift the rest.
void VMR_CONTROL::map_description_list(VMR_OBJECT_MAP& map) {
  std::string text;
  for (const std::string& keyword : map.registered_objects()) {
    const auto* object = dynamic_cast<const OPERATOR*>(map.object(keyword));
    if (!object) continue;
    const std::vector<std::string> names = hxu_get_arguments(object->parameter_names());
    std::vector<std::string> fields = {keyword, object->name(), object->description(),
                                       hxu_number_to_string(names.size())};
    for (size_t n = 0; n < names.size(); ++n) {
      OPERATOR::PARAMETER_INFO info;
      // Parameters count from 1 here, while `names` counts from 0.
      object->describe_parameter(static_cast<int>(n) + 1, &info);
      fields.insert(
          fields.end(),
          {names[n], info.description, float_to_string(info.default_value),
           "above=" + hxu_number_to_string(info.bounded_above),
           "upper=" + float_to_string(info.upper_bound),
           "below=" + hxu_number_to_string(info.bounded_below),
           "lower=" + float_to_string(info.lower_bound), hxu_number_to_string(info.toggled),
           hxu_number_to_string(info.integer), hxu_number_to_string(info.logarithmic),
           "output=" + hxu_number_to_string(info.output)});
    }
    // The comma separates the fields, so it must be gone from their texts before they are joined:
    // "gain, left" becomes "gain_ left".
    for (std::string& field : fields) field = hxu_replace_char(field, ',', '_');
    text += hxu_join_strings(fields, ",") + "\n";
  }
  set_last_string(text);
}
