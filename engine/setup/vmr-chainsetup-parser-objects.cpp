// The options that put objects into a chain setup.
#include <algorithm>

#include "audioio/audioio-loop.h"
#include "audioio/audioio.h"
#include "audioio/midi-server.h"
#include "audioio/midiio.h"
#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/vmr-audio-format.h"
#include "base/vmr-logger.h"
#include "operators/audiofx.h"
#include "operators/generic-controller.h"
#include "setup/preset.h"
#include "setup/vmr-chainsetup-parser.h"
#include "setup/vmr-chainsetup.h"
#include "setup/vmr-object-factory.h"
#include "setup/vmr-preset-map.h"

namespace {

constexpr char kUnit[] = "vmr-chainsetup-parser";
constexpr MODULE_LOG Log(kUnit);

/// Buffers of a second must fit into memory.
constexpr int kMaxRate = 10'000'000;
/// More than thirty years.
constexpr double kMostSeconds = 1e9;

// The first character isn't looked at, but a yes guarantees two characters, so callers may read
// argu[1] after it.
bool HasLetter(const std::string& argu, char letter) {
  return argu.size() >= 2 && argu[1] == letter;
}

/// None when it can't be found.
std::unique_ptr<PRESET> CreatePreset(const std::string& argu) {
  // Reads argu[2], so the caller must have checked the length; interpret_effect_preset() does, and
  // lets through only 'f' for a file and 'n' for a name in the preset map. A preset from the map
  // is made anew with new_instance(), so the caller owns its own object and the map keeps the
  // other.
  const std::string name = hxu_get_argument(1, argu);
  std::unique_ptr<PRESET> preset;
  if (argu[2] == 'f')
    preset = std::make_unique<FILE_PRESET>(name);
  else if (const VMR_OBJECT* found = VMR_OBJECT_FACTORY::preset_map().object(name))
    preset.reset(dynamic_cast<const PRESET&>(*found).new_instance());
  // A preset that was found but couldn't be parsed counts as missing too, and is destroyed here.
  return preset && preset->is_parsed() ? std::move(preset) : nullptr;
}

}  // namespace

// An option with another letter is left alone, with istatus_rep untouched. The flag is set once
// the option is recognised, before its values are looked at.
void VMR_CHAINSETUP_PARSER::interpret_chains(const std::string& argu) {
  if (!HasLetter(argu, 'a')) return;
  DBC_REQUIRE(csetup_repp->is_enabled() != true, "csetup_repp->is_enabled() != true");
  istatus_rep = true;
  const std::vector<std::string> names = hxu_get_arguments(argu);
  // "all" wins wherever it stands among the names: drums,all selects the chains that there are and
  // adds none called drums.
  if (std::find(names.begin(), names.end(), "all") != names.end()) {
    csetup_repp->select_all_chains();
    Log(VMR_LOGGER::SYSTEM, "Selected all chains.");
    return;
  }
  csetup_repp->select_chains(names);
  csetup_repp->add_new_chains(names);
  STRING_BUILDER message;
  message << "Selected chain ids: ";
  for (const std::string& name : names) message << name << " ";
  Log(VMR_LOGGER::SYSTEM, message);
}

void VMR_CHAINSETUP_PARSER::interpret_audio_format(const std::string& argu) {
  if (!HasLetter(argu, 'f')) return;
  istatus_rep = true;
  const int channels = hxu_string_to_int(hxu_get_argument(2, argu));
  const int rate = hxu_string_to_int(hxu_get_argument(3, argu));
  VMR_AUDIO_FORMAT format;
  format.set_sample_format_string(hxu_get_argument(1, argu));
  // Checked before the default format is set, so a refused option leaves the earlier default in
  // force.
  if (channels < 1 || channels > kMaxChannels || rate < 1 || rate > kMaxRate) {
    fail("Audio format \"" + argu + "\" has an impossible number of channels or sampling rate.");
    return;
  }
  format.set_channels(channels);
  format.set_samples_per_second(rate);
  // Interleaved unless the fourth argument is exactly "n".
  format.set_interleaved_channels(hxu_get_argument(4, argu) != "n");
  // add_object() hands this default to each object as it is added, so the option should stand
  // before the objects that it is meant for.
  csetup_repp->set_default_audio_format(format);
  Log(VMR_LOGGER::OBJECTS,
      "Set active format to (bits/channels/srate/interleave): ", format.format_string(), "/",
      format.channels(), "/", format.samples_per_second(),
      format.interleaved_channels() ? "/i" : "/n");
}

void VMR_CHAINSETUP_PARSER::interpret_audio_objects(const std::string& argu) {
  if (!HasLetter(argu, 'i') && !HasLetter(argu, 'o') && !HasLetter(argu, 'y')) return;
  DBC_REQUIRE(csetup_repp->is_enabled() != true, "csetup_repp->is_enabled() != true");
  if (argu[1] == 'y')
    set_start_position(argu);
  else
    add_audio_object(argu, argu[1] == 'i');
}

void VMR_CHAINSETUP_PARSER::add_audio_object(const std::string& argu, bool input) {
  istatus_rep = true;
  const std::string name = hxu_get_argument(1, argu);
  // An ordinary object is tried first and is owned by made. Only when there is none is a loop
  // device looked for, so at most one of made and loop is set.
  std::unique_ptr<AUDIO_IO> made = VMR_OBJECT_FACTORY::create_audio_object(argu);
  // A loop device stays the chain setup's.
  LOOP_DEVICE* loop = made ? nullptr
                           : VMR_OBJECT_FACTORY::create_loop_device(
                                 argu, input ? AUDIO_IO::io_read : AUDIO_IO::io_write,
                                 csetup_repp->loop_devices_rep);
  // The checks below go through this pointer, whichever kind it is; made gives up its object when
  // it is added.
  const AUDIO_IO* object = loop ? loop : made.get();
  if (!object) {
    fail("Audio object '" + name +
         "' does not match any of the known audio device types or file formats." +
         VMR_CHAINSETUP::unknown_type_advice);
    return;
  }

  // Outputs that can't be updated in place are truncated.
  const int modes = object->supported_io_modes();
  // Updating needs both the setup's open mode and the object's support. If the setup asks for
  // io_readwrite but the object offers just io_write, update is false and the output is added with
  // truncate true.
  const bool update = csetup_repp->output_openmode_rep == AUDIO_IO::io_readwrite &&
                      (modes & AUDIO_IO::io_readwrite) != 0;
  if (input && (modes & AUDIO_IO::io_read) == 0) {
    fail("Audio object '" + name + "' cannot be opened for input.");
    return;
  }
  // An output that will be updated needs no io_write of its own; the mode matters only for one
  // that is to be truncated.
  if (!input && !update && (modes & AUDIO_IO::io_write) == 0) {
    fail("io_write/io_readwrite access modes not supported by output '" + object->name() + "'.");
    return;
  }

  Log(VMR_LOGGER::SYSTEM, "adding file \"", name, "\".");
  if (input)
    loop ? csetup_repp->add_input(loop) : csetup_repp->add_input(std::move(made));
  else
    loop ? csetup_repp->add_output(loop, !update)
         : csetup_repp->add_output(std::move(made), !update);
  // Set only after the object has been added, so a refused one doesn't become the target of a
  // following -y. The list is kept rather than the object, and set_start_position() takes its last
  // entry.
  last_audio_object_list_repp = input ? &csetup_repp->inputs : &csetup_repp->outputs;
}

void VMR_CHAINSETUP_PARSER::set_start_position(const std::string& argu) {
  // Covers a -y ahead of the first object as well as a list that has been emptied since. It
  // returns before istatus_rep is set.
  if (!last_audio_object_list_repp || last_audio_object_list_repp->empty()) {
    Log(VMR_LOGGER::INFO, "ERROR: Non-existant last audio object.");
    return;
  }
  istatus_rep = true;
  AUDIO_IO* object = last_audio_object_list_repp->back();
  // Kept as it is given: which sample that is, depends on a rate that the file may still change.
  const double seconds =
      std::clamp(hxu_string_to_double(hxu_get_argument(1, argu)), 0.0, kMostSeconds);
  // The value lies between 0 and kMostSeconds by now: -3 becomes 0, and 2e9 becomes 1e9. The
  // object and the setup's list of start positions get the same number; both last entries belong
  // together because the lists grow and shrink in step.
  object->seek_position_in_seconds(seconds);
  (last_audio_object_list_repp == &csetup_repp->inputs ? csetup_repp->input_start_pos_rep
                                                       : csetup_repp->output_start_pos_rep)
      .back() = seconds;
  Log(VMR_LOGGER::INFO, "Setting starting position for audio object \"", object->label(),
      "\": ", hxu_number_to_string(seconds, 2), " seconds.");
}

void VMR_CHAINSETUP_PARSER::interpret_manager_option(const std::string& argu) {
  if (!HasLetter(argu, 'G')) return;
  DBC_REQUIRE(csetup_repp->is_enabled() != true, "csetup_repp->is_enabled() != true");
  istatus_rep = true;
  // The first argument names the manager and the rest are joined again: from the arguments x,a,b
  // the manager x gets "a,b". With a name alone it gets an empty string.
  std::vector<std::string> options = hxu_get_arguments(argu);
  const std::string name = hxu_get_argument(1, argu);
  // Erasing from an empty list would be undefined, hence the test.
  if (!options.empty()) options.erase(options.begin());
  csetup_repp->set_manager_option(name, hxu_join_strings(options, ","));
}

void VMR_CHAINSETUP_PARSER::interpret_midi(const std::string& argu) {
  // The length test makes argu[2] readable below. Plain -Mm and -Ms are left without setting
  // istatus_rep.
  if (!HasLetter(argu, 'M') || argu.size() < 3 || argu == "-Mm" || argu == "-Ms") return;
  istatus_rep = true;
  MIDI_SERVER* server = csetup_repp->midi_server_repp;
  const std::string name = hxu_get_argument(1, argu);
  // Only the two MMC options use the number; for the others the argument is ignored or is a device
  // name.
  const int id = hxu_string_to_int(name);
  STRING_BUILDER message;
  if (argu.starts_with("-Mmr")) {
    server->set_mmc_receive_id(id);
    message << "Receiving MMC messages with id  \"" << id << "\".";
  } else if (argu.starts_with("-Mms")) {
    server->add_mmc_send_id(id);
    message << "Adding MMC-send to device id \"" << id << "\".";
  } else if (argu.starts_with("-Msr")) {
    server->set_receive_midi_sync(true);
    message << "Receiving MIDI-sync.";
  } else if (argu.starts_with("-Mss")) {
    server->set_send_midi_sync(true);
    message << "Sending MIDI-sync.";
  } else {
    // Leaves before the shared end: add_midi_device() asks for the MIDI server itself, and only if
    // the device could be used.
    if (argu[2] == 'd') add_midi_device(argu);
    return;
  }
  csetup_repp->midi_server_needed_rep = true;
  Log(VMR_LOGGER::INFO, "MIDI-config: ", message.text());
}

void VMR_CHAINSETUP_PARSER::add_midi_device(const std::string& argu) {
  const std::string name = hxu_get_argument(1, argu);
  Log(VMR_LOGGER::SYSTEM, "MIDI-config: Adding device \"", name, "\".");
  std::unique_ptr<MIDI_IO> device = VMR_OBJECT_FACTORY::create_midi_device(argu);
  // An unknown device, or one that can't both read and write, brings a warning instead of fail(),
  // and the setup goes on without it. The rejected device is destroyed on return.
  if (!device) {
    Log(VMR_LOGGER::INFO, "WARNING: Unknown MIDI-device \"", name, "\".");
  } else if ((device->supported_io_modes() & MIDI_IO::io_readwrite) == 0) {
    Log(VMR_LOGGER::INFO, "WARNING: I/O-mode 'io_readwrite' not supported by MIDI-device ",
        device->name());
  } else {
    // The mode is set while the device is still owned here; the next call moves it into the setup.
    device->set_io_mode(MIDI_IO::io_readwrite);
    csetup_repp->add_midi_device(std::move(device));
    csetup_repp->midi_server_needed_rep = true;
  }
}

// No selected chain is refused just as two are. This only logs and answers; it touches neither
// istatus_rep nor fail(), which is left to the callers.
bool VMR_CHAINSETUP_PARSER::one_chain_is_selected(const char* objects) const {
  if (csetup_repp->selected_chains().size() == 1) return true;
  Log(VMR_LOGGER::INFO, "ERROR: Exactly one chain should be selected when adding ", objects, ".");
  return false;
}

/// What takes the place of a preset or plug-in that can't be found: something in a file's chain
/// setup, nothing and a failure where the user has just typed the name.
std::unique_ptr<PRESET> VMR_CHAINSETUP_PARSER::replace_missing(const std::string& argu,
                                                               const char* kind) {
  // Set in both cases, since the option itself was understood and only the name is unknown.
  istatus_rep = true;
  const std::string problem =
      std::string("Unknown ") + kind + " \"" + hxu_get_argument(1, argu) + "\"";
  if (!reads_file_rep) {
    fail(problem + ".");
    return nullptr;
  }
  Log(VMR_LOGGER::INFO, "WARNING: ", problem, "; audio passes it unchanged.");
  return std::make_unique<MISSING_OPERATOR>(argu);
}

void VMR_CHAINSETUP_PARSER::interpret_chain_operator(const std::string& argu) {
  const std::string keyword = hxu_get_option_keyword(argu);
  // These two keywords go to the LADSPA factory, and only they can end in replace_missing() here;
  // other options may still turn out to be presets.
  const bool is_plugin = keyword == "el" || keyword == "eli";
  std::unique_ptr<CHAIN_OPERATOR> chainop = is_plugin
                                                ? VMR_OBJECT_FACTORY::create_ladspa_plugin(argu)
                                                : VMR_OBJECT_FACTORY::create_chain_operator(argu);
  // Stays null only when the option doesn't come from a file, and then fail() has already been
  // called.
  if (!chainop && is_plugin) chainop = replace_missing(argu, "LADSPA plug-in");
  if (!chainop) {
    // With a plug-in the failure has been reported by now. Anything else is passed on, and
    // interpret_effect_preset() ignores it unless its letter is 'p'.
    if (!is_plugin) interpret_effect_preset(argu);
  } else if (one_chain_is_selected("chain operators")) {
    istatus_rep = true;
    if (!csetup_repp->add_chain_operator(std::move(chainop)))
      fail("The selected chain does not exist.");
  }
}

void VMR_CHAINSETUP_PARSER::interpret_effect_preset(const std::string& argu) {
  if (!HasLetter(argu, 'p')) return;
  Log(VMR_LOGGER::SYSTEM, "Interpreting preset \"", argu, "\".");
  // The length must be known before argu[2] is read, here and in CreatePreset(). The chain is
  // checked first, so a bad selection is logged even for an option that is too short.
  if (!one_chain_is_selected("chain operators") || argu.size() < 3) return;
  istatus_rep = true;
  // An unknown kind fails when the user typed it, but is passed over in a file so that the rest
  // can load.
  if (argu[2] != 'f' && argu[2] != 'n') {
    if (!reads_file_rep) fail("Unknown kind of preset in \"" + argu + "\".");
    return;
  }
  std::unique_ptr<PRESET> preset = CreatePreset(argu);
  if (!preset) preset = replace_missing(argu, "preset");
  // Null means that replace_missing() has already reported the failure.
  if (!preset) return;
  // Parameters count from 1, but argument 1 is the preset's name, so parameter n is argument n +
  // 1: with echo,0.5,3 parameter 1 gets 0.5 and parameter 2 gets 3. A replacement for a missing
  // preset goes through the same loop.
  for (int n = 1; n <= hxu_count_arguments(preset->parameter_names()); ++n)
    preset->set_parameter(n,
                          static_cast<float>(hxu_string_to_double(hxu_get_argument(n + 1, argu))));
  if (!csetup_repp->add_chain_operator(std::move(preset)))
    fail("The selected chain does not exist.");
}

void VMR_CHAINSETUP_PARSER::interpret_controller(const std::string& argu) {
  // Creates no controller and needs no single selected chain; it only changes what later
  // controllers act on.
  if (hxu_get_option_keyword(argu) == "kx") {
    istatus_rep = true;
    csetup_repp->selected_controllers_as_targets();
    Log(VMR_LOGGER::SYSTEM, "Selected controllers as parameter control targets.");
    return;
  }
  std::unique_ptr<GENERIC_CONTROLLER> controller = VMR_OBJECT_FACTORY::create_controller(argu);
  // The null test comes first, so an option that isn't a controller brings no message about the
  // chain selection. Either way istatus_rep stays as it was.
  if (!controller || !one_chain_is_selected("controllers")) return;
  istatus_rep = true;
  if (!csetup_repp->add_controller(std::move(controller)))
    fail("Controller \"" + argu + "\" has no chain operator to control.");
}
