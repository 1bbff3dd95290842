#pragma once

#include <map>
#include <memory>
#include <string>

class AUDIO_IO;
class CHAIN_OPERATOR;
class GENERIC_CONTROLLER;
class LOOP_DEVICE;
class MIDI_IO;
class OPERATOR;
class VMR_AUDIO_FORMAT;
class VMR_OBJECT_MAP;
class VMR_PRESET_MAP;

/// Turns options into objects and objects into options.
///
/// An option is "-keyword:first,second,..."; a backslash before a comma or colon makes it part of
/// an argument. Every parameter of a new object is set: what the option doesn't give is 0 or empty.
/// Objects that can't be made are answered as none; exceptions of their classes pass through.
namespace VMR_OBJECT_FACTORY {

// The keywords. Each map is filled when it is first asked for, from any thread, and lives until the
// program ends.

VMR_OBJECT_MAP& audio_io_rt_map();
VMR_OBJECT_MAP& audio_io_nonrt_map();
VMR_OBJECT_MAP& midi_device_map();
VMR_OBJECT_MAP& chain_operator_map();
VMR_OBJECT_MAP& controller_map();
VMR_PRESET_MAP& preset_map();
/// LADSPA plug-ins by label and by unique id. The first call loads every installed plug-in.
VMR_OBJECT_MAP& ladspa_plugin_map();
VMR_OBJECT_MAP& ladspa_plugin_id_map();

// New objects; for the control thread only, like all that follows.

/// `arg` is an option or only its arguments. The ending of the first argument, or the whole of it
/// when it has none, finds the kind of object.
std::unique_ptr<AUDIO_IO> create_audio_object(const std::string& arg);
std::unique_ptr<MIDI_IO> create_midi_device(const std::string& arg);
std::unique_ptr<CHAIN_OPERATOR> create_chain_operator(const std::string& argu);
/// "-el:label,..." and "-eli:id,...".
std::unique_ptr<CHAIN_OPERATOR> create_ladspa_plugin(const std::string& argu);
/// Has its source, but no target.
std::unique_ptr<GENERIC_CONTROLLER> create_controller(const std::string& argu);

/// The loop device that "loop,id" names, made when it isn't in the map yet; none for other
/// arguments. `io_mode` is AUDIO_IO::io_read for an input and io_write for an output: the device is
/// told of one more reader or writer.
LOOP_DEVICE* create_loop_device(const std::string& argu, int io_mode,
                                std::map<int, std::unique_ptr<LOOP_DEVICE>>& loop_devices);

// Options as words of a chain setup file (see vmr-option-text.h), written so that reading them
// gives the same object again.

/// "-f:s16_le,2,44100".
std::string audio_object_format_to_option(const VMR_AUDIO_FORMAT* format);
/// " -i:..." or " -o:...", with the blank. Not for loop devices, which are both.
std::string audio_object_to_option(const AUDIO_IO* aiod);
/// The values, joined by commas.
std::string operator_parameters_to_string(const OPERATOR* chainop);
/// These two are empty when the object's kind has no keyword, which is logged.
std::string controller_to_option(const GENERIC_CONTROLLER* ctrl);
std::string chain_operator_to_option(const CHAIN_OPERATOR* chainop);

/// The arguments of an output option for the user's default device.
std::string probe_default_output();

}  // namespace VMR_OBJECT_FACTORY
