// The engine's notices on their way from the listener's thread to the GTK thread.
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

using Event =
    std::variant<ErrorEvent, EngineEnabledEvent, EngineDisabledEvent, NewPatchEvent, NewPortEvent,
                 PortRemovalEvent, PatchDestructionEvent, PatchEnabledEvent, PatchDisabledEvent,
                 NewNodeEvent, NodeRemovalEvent, ObjectRenamedEvent, ConnectionEvent,
                 DisconnectionEvent, MetadataUpdateEvent, ControlChangeEvent, NewPluginEvent>;

/// Brings the windows and their models up to date: the only way in which anything that the engine
/// holds changes on the screen. An object that isn't there is reported on standard error.
void execute(const Event& event);

}  // namespace PeloGtk
