#pragma once

#include <gtkmm/menu.h>

#include <memory>
#include <string>

#include "synthclient/gui/canvas/patch_bay.hh"
#include "synthclient/gui/program.hh"

namespace PeloGtk {

class NodeControlWindow;
class PatchController;
class PeloPort;
class RenameWindow;

/// The box of one engine node on its patch's canvas. All modules there are PeloModules, and all
/// their ports PeloPorts.
class PeloModule : public PatchBay::Module, public PeloGtkObject {
 public:
  /// With the node's ports. `patch_controller`: the one whose canvas it is on.
  PeloModule(PatchController& patch_controller, std::shared_ptr<NodeModel> node);
  ~PeloModule() override;

  PatchController& patch_controller() const { return patch_controller_; }
  const std::shared_ptr<NodeModel>& node() const { return node_; }
  /// The first of that name, or null.
  PeloPort* port(const std::string& name) const;
  /// Null when the object has none, or none yet. Its panel has the ports' controls: ports ask for
  /// it here and keep no list of panels.
  virtual NodeControlWindow* control_window() const { return control_window_.get(); }

  /// The engine has added one to the node: it gets its place in the node's record, and a control
  /// where others are shown. One whose name is there already is a repeated notice, and dropped.
  void add_port(std::shared_ptr<PortModel> port);
  /// The engine has removed it: it goes with its record, its control and its cables.
  void remove_port(const std::string& path);
  /// The engine has renamed the object: title, model and the patch's table of nodes follow.
  void rename(const std::string& new_path);

  void metadata_update(const MetadataModel& metadata) override;
  void move_to(PatchBay::Point position) override;
  void store_location() override;
  void on_double_click() override { show_control_window(); }
  void show_menu(GdkEventButton* event) override;

 protected:
  /// Made anew each time that it is shown.
  virtual void fill_menu(Gtk::Menu& menu);

  virtual void show_control_window();
  virtual void menu_destroy();

 private:
  void menu_rename();
  void store_coordinate(const std::string& key, float& stored, float value);

  PatchController& patch_controller_;
  const std::shared_ptr<NodeModel> node_;
  std::unique_ptr<Gtk::Menu> menu_;
  std::unique_ptr<NodeControlWindow> control_window_;
  std::unique_ptr<RenameWindow> rename_window_;
};

}  // namespace PeloGtk
