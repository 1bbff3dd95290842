#pragma once

#include <memory>
#include <string>

#include "synthclient/gui/program.hh"

namespace PeloGtk {

class ControlPanel;
class NodeControlWindow;
class PatchWindow;
class PeloModule;
class PeloPatchBayArea;
class SubpatchModule;

/// One patch of the engine on the screen: keeps its model, its canvas and its windows together. Its
/// operations say what the engine has done; they send nothing.
class PatchController : public PeloGtkObject {
 public:
  /// Only the root patch, in which all top-level patches are, has no windows; its canvas is never
  /// shown. `add_subpatch` makes all others.
  PatchController(std::shared_ptr<PatchModel> model, bool with_windows);
  /// Closes the patch's windows. Its module on the parent's canvas stays, as long as that does.
  ~PatchController() override;

  /// Puts a patch into this one, with a module on this canvas; a model without a position gets one.
  /// Neither needs the other afterwards.
  std::unique_ptr<PatchController> add_subpatch(std::shared_ptr<PatchModel> model);

  const std::shared_ptr<PatchModel>& model() const { return model_; }
  PeloPatchBayArea& canvas() const { return *canvas_; }
  /// Null for the root patch.
  PatchWindow* window() const { return window_.get(); }
  /// Null for the root patch.
  NodeControlWindow* control_window() const { return control_window_.get(); }
  /// For the main window, which may put it into a container of its own. Null for the root patch.
  ControlPanel* control_panel() const { return control_panel_.get(); }
  /// Takes the panel out of wherever it is shown.
  void claim_control_panel();
  /// What stands for this patch on its parent's canvas. Null for the root patch, and once the
  /// parent or the module has gone.
  PeloModule* module() const;

  /// The module of a node or patch in this patch, or null.
  PeloModule* find_module(const std::string& name) const;
  /// Near the top left corner of what the canvas shows.
  ModulePosition get_new_module_location() const;

  /// One whose name is there already is a repeated notice, and dropped.
  void add_node(std::shared_ptr<NodeModel> node);
  /// A node or a patch, with its module and its model.
  void remove_node(const std::string& name);
  /// A port of the patch itself.
  void add_port(std::shared_ptr<PortModel> port);
  void remove_port(const std::string& path);
  /// Between ports of nodes and patches in this patch.
  void connection(const ConnectionModel& connection);
  void disconnection(const std::string& source, const std::string& destination);
  /// Of a port or node that has gone: the engine doesn't speak of its cables.
  void remove_connections_of(const std::string& path);

  void set_enabled(bool enabled);
  void set_path(const std::string& new_path);
  void metadata_update(const MetadataModel&) override {}  // its module takes it

  /// The patch window instead, when the patch has no controls.
  void show_control_window();

 private:
  friend SubpatchModule;

  /// After the lines that end at a port have changed.
  void update_connected(const std::string& port_path);

  const std::shared_ptr<PatchModel> model_;
  SubpatchModule* module_ = nullptr;  // whichever of the two goes first clears the other's pointer
  std::unique_ptr<PatchWindow> window_;
  std::unique_ptr<NodeControlWindow> control_window_;
  std::unique_ptr<ControlPanel> control_panel_;
  std::unique_ptr<PeloPatchBayArea> canvas_;  // goes first: see PatchBayArea
};

}  // namespace PeloGtk
