#pragma once

#include <memory>
#include <string>

#include "synthclient/library/model.hh"

namespace LibPeloClient {

/// How the library tells a program what happens in the engine. Called on the listener's thread;
/// `error` also on any thread that loads or saves. Each call returns soon and waits for nothing:
/// the next datagram is lost otherwise. Records belong to the receiver, nobody else keeps them.
class ClientHooks {
 public:
  virtual ~ClientHooks() = default;

  /// A refusal of the engine, or what went wrong with a file: for the user's eyes.
  virtual void error(const std::string& text) = 0;
  virtual void engine_enabled() = 0;
  virtual void engine_disabled() = 0;
  virtual void new_patch(std::shared_ptr<PatchModel> patch) = 0;
  /// A port of a patch, or one that came later than its node.
  virtual void new_port(std::shared_ptr<PortModel> port) = 0;
  virtual void port_removal(const std::string& path) = 0;
  virtual void patch_destruction(const std::string& path) = 0;
  virtual void patch_enabled(const std::string& path) = 0;
  virtual void patch_disabled(const std::string& path) = 0;
  /// With its ports.
  virtual void new_node(std::shared_ptr<NodeModel> node) = 0;
  virtual void node_removal(const std::string& path) = 0;
  virtual void object_renamed(const std::string& old_path, const std::string& new_path) = 0;
  virtual void connection(const ConnectionModel& connection) = 0;
  virtual void disconnection(const std::string& source, const std::string& destination) = 0;
  virtual void metadata_update(const MetadataModel& metadata) = 0;
  virtual void control_change(const ControlModel& control) = 0;
  virtual void new_plugin(std::shared_ptr<const PluginModel> plugin) = 0;
};

/// For a program that doesn't care.
class EmptyClientHooks : public ClientHooks {
 public:
  void error(const std::string&) override {}
  void engine_enabled() override {}
  void engine_disabled() override {}
  void new_patch(std::shared_ptr<PatchModel>) override {}
  void new_port(std::shared_ptr<PortModel>) override {}
  void port_removal(const std::string&) override {}
  void patch_destruction(const std::string&) override {}
  void patch_enabled(const std::string&) override {}
  void patch_disabled(const std::string&) override {}
  void new_node(std::shared_ptr<NodeModel>) override {}
  void node_removal(const std::string&) override {}
  void object_renamed(const std::string&, const std::string&) override {}
  void connection(const ConnectionModel&) override {}
  void disconnection(const std::string&, const std::string&) override {}
  void metadata_update(const MetadataModel&) override {}
  void control_change(const ControlModel&) override {}
  void new_plugin(std::shared_ptr<const PluginModel>) override {}
};

}  // namespace LibPeloClient
