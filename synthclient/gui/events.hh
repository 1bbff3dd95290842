// The engine's notices, and what else other threads have to say, on their way to the GTK thread.
#pragma once

#include <memory>
#include <string>
#include <variant>

#include "synthclient/gui/program.hh"

namespace PeloGtk {

struct ErrorEvent {
  std::string text;
};
struct EngineEnabledEvent {};
struct EngineDisabledEvent {};
struct NewPatchEvent {
  std::shared_ptr<PatchModel> patch;
};
struct NewPortEvent {
  std::shared_ptr<PortModel> port;
};
struct PortRemovalEvent {
  std::string path;
};
struct PatchDestructionEvent {
  std::string path;
};
struct PatchEnabledEvent {
  std::string path;
};
struct PatchDisabledEvent {
  std::string path;
};
struct NewNodeEvent {
  std::shared_ptr<NodeModel> node;
};
struct NodeRemovalEvent {
  std::string path;
};
struct ObjectRenamedEvent {
  std::string old_path, new_path;
};
struct ConnectionEvent {
  ConnectionModel connection;
};
struct DisconnectionEvent {
  std::string source, destination;
};
struct MetadataUpdateEvent {
  MetadataModel metadata;
};
struct ControlChangeEvent {
  ControlModel control;
};
struct NewPluginEvent {
  std::shared_ptr<const PluginModel> plugin;
};
/// This client's load of the patch has ended, and a part is missing.
struct IncompletePatchEvent {
  std::string path;
};
/// The patch can't be saved to its file, which has more or is somebody else's by now.
struct NewNameEvent {
  std::string path;
};

using Event = std::variant<ErrorEvent, EngineEnabledEvent, EngineDisabledEvent, NewPatchEvent,
                           NewPortEvent, PortRemovalEvent, PatchDestructionEvent, PatchEnabledEvent,
                           PatchDisabledEvent, NewNodeEvent, NodeRemovalEvent, ObjectRenamedEvent,
                           ConnectionEvent, DisconnectionEvent, MetadataUpdateEvent,
                           ControlChangeEvent, NewPluginEvent, IncompletePatchEvent, NewNameEvent>;

/// Brings the windows and their models up to date: the only way in which anything that the engine
/// holds changes on the screen. An object that isn't there is reported on standard error.
void execute(const Event& event);

}  // namespace PeloGtk
