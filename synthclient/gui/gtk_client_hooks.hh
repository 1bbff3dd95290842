/*
 * Turns each callback of the client library into an event of its own type and pushes it on the
 * queue. No widget is touched here, so the callbacks may come from any thread; the effect follows
 * when the event is popped and executed. Only control_change filters what it is given.
 */
#pragma once

#include <mutex>
#include <string>

#include "synthclient/gui/event_queue.hh"
#include "synthclient/library/client_hooks.hh"

namespace PeloGtk {

/// Queues the library's news for the GTK thread.
class GtkClientHooks : public ClientHooks {
 public:
  void error(const std::string& text) override { events.push(ErrorEvent{text}); }
  void engine_enabled() override { events.push(EngineEnabledEvent{}); }
  void engine_disabled() override { events.push(EngineDisabledEvent{}); }
  // The event shares the model instead of copying it: the queue keeps it alive, and a later change
  // by the library would be seen by the windows as well.
  void new_patch(std::shared_ptr<PatchModel> patch) override { events.push(NewPatchEvent{patch}); }
  void new_port(std::shared_ptr<PortModel> port) override { events.push(NewPortEvent{port}); }
  void port_removal(const std::string& path) override { events.push(PortRemovalEvent{path}); }
  void patch_destruction(const std::string& path) override {
    events.push(PatchDestructionEvent{path});
  }
  void patch_enabled(const std::string& path) override { events.push(PatchEnabledEvent{path}); }
  void patch_disabled(const std::string& path) override { events.push(PatchDisabledEvent{path}); }
  void new_node(std::shared_ptr<NodeModel> node) override { events.push(NewNodeEvent{node}); }
  void node_removal(const std::string& path) override { events.push(NodeRemovalEvent{path}); }
  void object_renamed(const std::string& old_path, const std::string& new_path) override {
    events.push(ObjectRenamedEvent{old_path, new_path});
  }
  void connection(const ConnectionModel& connection) override {
    events.push(ConnectionEvent{connection});
  }
  void disconnection(const std::string& source, const std::string& destination) override {
    events.push(DisconnectionEvent{source, destination});
  }
  void metadata_update(const MetadataModel& metadata) override {
    events.push(MetadataUpdateEvent{metadata});
  }
  void control_change(const ControlModel& control) override;
  void new_plugin(std::shared_ptr<const PluginModel> plugin) override {
    events.push(NewPluginEvent{plugin});
  }

  /// Any thread.
  void set_ignored_port(const std::string& path);

  // Public, because the GTK side pops from it, and because events without a hook here, such as
  // NewNameEvent, have to be pushed directly.
  EventQueue events;

 private:
  // Guards ignored_port_, which one thread may set while another compares it in control_change.
  std::mutex ignored_port_mutex_;
  std::string ignored_port_;
};

}  // namespace PeloGtk
