#pragma once

#include "synthclient/gui/pelo_module.hh"

namespace PeloGtk {

/// Stands for a patch on the canvas of the one that it is in, and has the patch's control window.
class SubpatchModule : public PeloModule {
 public:
  /// `parent`: the one whose canvas it is on.
  SubpatchModule(PatchController& parent, PatchController& patch);
  ~SubpatchModule() override;

  NodeControlWindow* control_window() const override;
  /// Also takes the patch's file name, unless it has one.
  void metadata_update(const MetadataModel& metadata) override;

 protected:
  void fill_menu(Gtk::Menu& menu) override;
  /// The patch window instead, when the patch has no controls.
  void show_control_window() override;
  void menu_destroy() override;

 private:
  friend PatchController;

  void show_patch_window();

  PatchController* patch_;  // null when it has gone
};

}  // namespace PeloGtk
