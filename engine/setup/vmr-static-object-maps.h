// What the engine knows by keyword. Each function fills one new map.
#pragma once

#include <memory>
#include <string>
#include <vector>

class EFFECT_LADSPA;
class VMR_OBJECT_MAP;
class VMR_PRESET_MAP;

void register_audio_io_rt_objects(VMR_OBJECT_MAP& map);
void register_audio_io_nonrt_objects(VMR_OBJECT_MAP& map);
void register_midi_device_objects(VMR_OBJECT_MAP& map);
void register_chain_operator_objects(VMR_OBJECT_MAP& map);
void register_controller_objects(VMR_OBJECT_MAP& map);
/// Nothing to do: the map knows its presets.
void register_preset_objects(VMR_PRESET_MAP& map);

/// The plug-ins in the directories of $LADSPA_PATH and of the setting "ladspa-plugin-directory", by
/// label or by unique id. Their libraries stay loaded.
void register_ladspa_plugin_objects(VMR_OBJECT_MAP& map);
void register_ladspa_plugin_id_objects(VMR_OBJECT_MAP& map);
/// Empty when the file is no library of plug-ins.
std::vector<std::unique_ptr<EFFECT_LADSPA>> create_ladspa_plugins_from_file(
    const std::string& path);
