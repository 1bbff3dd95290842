/*
 * Makes audio objects, MIDI devices, chain operators and controllers from option texts, and writes
 * such objects back as options. On the way in, the keyword or first argument finds a prototype in
 * one of the maps, new_instance() makes a fresh object, and the remaining text sets its parameters
 * by number. On the way out, the object's name finds the keyword again and its current parameter
 * values follow. The maps are shared by the whole program and filled on demand; loop devices are
 * kept in a map of the caller instead.
 */
#include "setup/vmr-object-factory.h"

#include <jack/jack.h>
#include <unistd.h>

#include <type_traits>

#include "audioio/audioio-loop.h"
#include "audioio/audioio.h"
#include "audioio/midiio.h"
#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/vmr-logger.h"
#include "base/vmr-resources.h"
#include "operators/audiofx_ladspa.h"
#include "operators/generic-controller.h"
#include "setup/vmr-object-map.h"
#include "setup/vmr-option-text.h"
#include "setup/vmr-preset-map.h"
#include "setup/vmr-static-object-maps.h"

namespace {

constexpr char kUnit[] = "vmr-object-factory";
constexpr MODULE_LOG Log(kUnit);

/// Filled at the first call and never freed: objects that live to the program's end may use a
/// plug-in or a prototype.
template <auto fill, typename Map = VMR_OBJECT_MAP>
Map& Filled() {
  // `fill` is a template argument, so each fill function has a static map of its own. The language
  // runs the initialiser once even when several threads arrive together. If `fill` throws, the
  // unique_ptr frees the half-filled map and the next call starts anew.
  static Map& map = []() -> Map& {
    auto made = std::make_unique<Map>();
    fill(*made);
    return *made.release();
  }();
  return map;
}

template <typename T>
T ToValue(const std::string& text) {
  if constexpr (std::is_same_v<T, float>)
    return static_cast<float>(hxu_string_to_double(text));
  else
    return text;
}

/// Parameter 1 gets argument `first`, and so on. A proxy has more parameters once the first ones
/// have told its child.
template <typename T>
void SetParameters(DYNAMIC_PARAMETERS<T>& object, const std::string& option, int first = 1) {
  // The count is asked again in each round, because setting a parameter can add more; a count
  // taken before the loop would leave those unset. With `first` = 2, parameter 1 gets argument 1 +
  // 2 - 1 = 2.
  for (int n = 1; n <= hxu_count_arguments(object.parameter_names()); ++n)
    object.set_parameter(n, ToValue<T>(hxu_get_argument(n + first - 1, option)));
}

// Reads the values in parameter order, the order in which SetParameters() takes them, so the
// joined list can be read back.
template <typename T>
std::vector<std::string> Parameters(const DYNAMIC_PARAMETERS<T>& object,
                                    std::string (*to_text)(T)) {
  std::vector<std::string> values;
  const int count = hxu_count_arguments(object.parameter_names());
  for (int n = 1; n <= count; ++n) values.push_back(to_text(object.get_parameter(n)));
  return values;
}

void SetOperatorParameters(OPERATOR& object, const std::string& option, int first = 1) {
  SetParameters(object, option, first);
  STRING_BUILDER text;
  text << "Setting parameters: ";
  // Names and values are read back from the object after setting, so the log shows what it made of
  // the option. Names count from 0 here, parameters from 1.
  const std::vector<std::string> names = hxu_get_arguments(object.parameter_names());
  for (size_t n = 0; n < names.size(); ++n)
    text << (n > 0 ? ", " : "") << names[n] << " = "
         << object.get_parameter(static_cast<int>(n) + 1);
  Log(VMR_LOGGER::OBJECTS, text);
}

template <typename Class>
std::unique_ptr<Class> CreateObject(const VMR_OBJECT* prototype, const std::string& option) {
  // The cast gives null both for a null prototype, when the look-up found nothing, and for one of
  // another class; either way the caller gets none.
  const auto* original = dynamic_cast<const Class*>(prototype);
  if (!original) return nullptr;
  // Owned from the start, so an exception from set_parameter() doesn't leak the new object.
  std::unique_ptr<Class> object(original->new_instance());
  Log(VMR_LOGGER::OBJECTS, "Object \"", option, "\" created, type \"", object->name(), "\". Has ",
      hxu_count_arguments(object->parameter_names()), " parameter(s).");
  SetParameters(*object, option);
  return object;
}

/// `keyword` and values, as one word of a file.
std::string OperatorOption(const std::string& keyword, const OPERATOR* object) {
  // A keyword that brings its first argument along goes on with a comma: "eli:1043" and 0.5 give
  // "-eli:1043,0.50", while "ea" and 100 give "-ea:100.00". Without parameters the keyword stands
  // alone.
  std::string option = "-" + keyword;
  if (object->number_of_params() > 0)
    option += (keyword.find(':') == keyword.npos ? ":" : ",") +
              VMR_OBJECT_FACTORY::operator_parameters_to_string(object);
  return vmr_option_word(option);
}

// The answer repeats the requirement, so that callers can still return none if DBC_REQUIRE lets
// the program go on.
bool IsOption(const std::string& argu) {
  DBC_REQUIRE(!argu.empty(), "argu.size() > 0");
  DBC_REQUIRE(argu.starts_with('-'), "argu[0] == '-'");
  return argu.starts_with('-');
}

}  // namespace

namespace VMR_OBJECT_FACTORY {

VMR_OBJECT_MAP& audio_io_rt_map() { return Filled<register_audio_io_rt_objects>(); }
VMR_OBJECT_MAP& audio_io_nonrt_map() { return Filled<register_audio_io_nonrt_objects>(); }
VMR_OBJECT_MAP& midi_device_map() { return Filled<register_midi_device_objects>(); }
VMR_OBJECT_MAP& chain_operator_map() { return Filled<register_chain_operator_objects>(); }
VMR_OBJECT_MAP& controller_map() { return Filled<register_controller_objects>(); }
VMR_PRESET_MAP& preset_map() { return Filled<register_preset_objects, VMR_PRESET_MAP>(); }
VMR_OBJECT_MAP& ladspa_plugin_map() { return Filled<register_ladspa_plugin_objects>(); }
VMR_OBJECT_MAP& ladspa_plugin_id_map() { return Filled<register_ladspa_plugin_id_objects>(); }

std::unique_ptr<AUDIO_IO> create_audio_object(const std::string& arg) {
  DBC_REQUIRE(!arg.empty(), "arg.empty() != true");
  std::string kind = hxu_get_argument(1, arg);
  // Only the look-up uses the ending: "take.1.wav" is looked up as ".wav", "alsa" as it is. The
  // object itself gets the whole `arg`, so its first parameter is still "take.1.wav".
  if (const size_t dot = kind.rfind('.'); dot != kind.npos) kind.erase(0, dot);
  // The real-time map is asked first, so a text that matches in both maps becomes a real-time
  // device.
  if (auto device = CreateObject<AUDIO_IO>(audio_io_rt_map().object_expr(kind), arg)) return device;
  return CreateObject<AUDIO_IO>(audio_io_nonrt_map().object_expr(kind), arg);
}

std::unique_ptr<MIDI_IO> create_midi_device(const std::string& arg) {
  DBC_REQUIRE(!arg.empty(), "arg.empty() != true");
  return CreateObject<MIDI_IO>(midi_device_map().object_expr(hxu_get_argument(1, arg)), arg);
}

LOOP_DEVICE* create_loop_device(const std::string& argu, int io_mode,
                                std::map<int, std::unique_ptr<LOOP_DEVICE>>& loop_devices) {
  DBC_REQUIRE(!argu.empty(), "argu.empty() != true");
  if (hxu_get_argument(1, argu) != "loop") return nullptr;
  const int id = hxu_string_to_int(hxu_get_argument(2, argu));
  // A new id gets an empty slot here, filled on the next line; a known id gives the device made
  // before. Thus an input "loop,1" and an output "loop,1" share one device. The caller's map owns
  // it, and the returned pointer is valid as long as its entry.
  std::unique_ptr<LOOP_DEVICE>& device = loop_devices[id];
  if (!device) device = std::make_unique<LOOP_DEVICE>(id);
  if (io_mode == AUDIO_IO::io_read)
    device->register_input();
  else
    device->register_output();
  return device.get();
}

std::unique_ptr<CHAIN_OPERATOR> create_chain_operator(const std::string& argu) {
  if (!IsOption(argu)) return nullptr;
  // Looked up by exact keyword, not by expression, so the case of the letters matters here.
  const auto* prototype = dynamic_cast<const CHAIN_OPERATOR*>(
      chain_operator_map().object(hxu_get_option_keyword(argu)));
  if (!prototype) return nullptr;
  std::unique_ptr<CHAIN_OPERATOR> chainop(prototype->new_instance());
  Log(VMR_LOGGER::OBJECTS, "Creating chain operator \"", chainop->name(), "\"");
  SetOperatorParameters(*chainop, argu);
  return chainop;
}

std::unique_ptr<CHAIN_OPERATOR> create_ladspa_plugin(const std::string& argu) {
  if (!IsOption(argu)) return nullptr;
  const std::string keyword = hxu_get_option_keyword(argu);
  // Checked before a map is asked for, since the first use of either map opens all plug-in files;
  // other options don't cause that.
  if (keyword != "el" && keyword != "eli") return nullptr;
  const std::string wanted = hxu_get_argument(1, argu);
  VMR_OBJECT_MAP& map = keyword == "el" ? ladspa_plugin_map() : ladspa_plugin_id_map();
  const auto* prototype = dynamic_cast<const CHAIN_OPERATOR*>(map.object(wanted));
  if (!prototype) {
    Log(VMR_LOGGER::INFO, "ERROR: Unable to find LADSPA plugin \"", wanted, "\"");
    return nullptr;
  }
  std::unique_ptr<CHAIN_OPERATOR> plugin(prototype->new_instance());
  Log(VMR_LOGGER::OBJECTS, "Creating LADSPA-plugin \"", plugin->name(), "\"");
  // Argument 1 named the plug-in, so its parameters begin with argument 2: in "-eli:1043,0.5"
  // parameter 1 becomes 0.5.
  SetOperatorParameters(*plugin, argu, 2);
  return plugin;
}

std::unique_ptr<GENERIC_CONTROLLER> create_controller(const std::string& argu) {
  if (!IsOption(argu)) return nullptr;
  const auto* prototype = dynamic_cast<const GENERIC_CONTROLLER*>(
      controller_map().object(hxu_get_option_keyword(argu)));
  if (!prototype) return nullptr;
  std::unique_ptr<GENERIC_CONTROLLER> controller(prototype->new_instance());
  // The new controller gets a source of its own, made from the prototype's, so that two
  // controllers don't share one. It is in place before the parameters are set.
  if (prototype->source())
    controller->assign_source(
        std::unique_ptr<CONTROLLER_SOURCE>(prototype->source()->new_instance()));
  Log(VMR_LOGGER::OBJECTS, "Creating controller source \"", controller->name(), "\"");
  SetOperatorParameters(*controller, argu);
  return controller;
}

std::string audio_object_format_to_option(const VMR_AUDIO_FORMAT* format) {
  return (STRING_BUILDER() << "-f:" << format->format_string() << "," << format->channels() << ","
                           << format->samples_per_second())
      .text();
}

std::string audio_object_to_option(const AUDIO_IO* aiod) {
  // Two layers of escaping, undone in turn by the file's reader and the option's: the name
  // "a,b.wav" becomes "a\,b.wav" as an argument and "a\\,b.wav" in the file.
  const std::vector<std::string> values =
      Parameters<std::string>(*aiod, [](std::string text) { return vmr_option_argument(text); });
  const char* option = aiod->io_mode() == AUDIO_IO::io_read ? "-i:" : "-o:";
  return " " + vmr_option_word(option + hxu_join_strings(values, ","));
}

std::string operator_parameters_to_string(const OPERATOR* chainop) {
  return hxu_join_strings(Parameters<float>(*chainop, vmr_option_number), ",");
}

std::string controller_to_option(const GENERIC_CONTROLLER* ctrl) {
  const std::string keyword = controller_map().object_identifier(ctrl);
  if (!keyword.empty()) return OperatorOption(keyword, ctrl);
  Log(VMR_LOGGER::ERROR, "Unable to save controller \"", ctrl->name(), "\".");
  return "";
}

std::string chain_operator_to_option(const CHAIN_OPERATOR* chainop) {
  // A plug-in carries its unique id, so it can be written without the plug-in maps, and saving
  // doesn't load them. The other operators are found by name, first among the built-in keywords
  // and then among the presets.
  if (const auto* plugin = dynamic_cast<const EFFECT_LADSPA*>(chainop))
    return OperatorOption("eli:" + hxu_number_to_string(plugin->unique_number()), chainop);
  std::string keyword = chain_operator_map().object_identifier(chainop);
  if (keyword.empty()) keyword = preset_map().object_identifier(chainop);
  if (!keyword.empty()) return OperatorOption(keyword, chainop);
  Log(VMR_LOGGER::ERROR, "Unable to save chain operator \"", chainop->name(), "\".");
  return "";
}

std::string probe_default_output() {
  const std::string output = VMR_RESOURCES().resource("default-output");
  // Any setting but "autodetect" is taken as it stands, without a test that the device works.
  if (output != "autodetect") return output;

  // The process id keeps the names of two programs that probe at the same time apart.
  const std::string client_name = "volmira-autodetect-" + hxu_number_to_string(getpid());
  // With JackNoStartServer the call fails when no server runs instead of starting one, so a client
  // means that JACK is in use. It was opened just for this test and is closed at once.
  if (jack_client_t* client = jack_client_open(client_name.c_str(), JackNoStartServer, nullptr)) {
    jack_client_close(client);
    return "jack_alsa";
  }
  // Asks whether this kind of device is registered; the device itself isn't opened.
  if (audio_io_rt_map().object("alsa")) return "alsa,default";
  if (audio_io_rt_map().object("/dev/dsp")) return "/dev/dsp";
  Log(VMR_LOGGER::INFO, "WARNING: No default output available. Using 'rtnull' as a fallback.");
  return "rtnull";
}

}  // namespace VMR_OBJECT_FACTORY
