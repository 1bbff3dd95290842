#pragma once

#include <gtkmm/scrolledwindow.h>
#include <gtkmm/window.h>

#include <cstdint>
#include <memory>

#include "synthclient/gui/control_panel.hh"

namespace PeloGtk {

/// A window with the controls of one node or patch. Its owner shows it, when it has any.
class NodeControlWindow : public Gtk::Window {
 public:
  /// `patch_polyphony`: see ControlPanel::init.
  NodeControlWindow(std::shared_ptr<NodeModel> node, uint32_t patch_polyphony);

  ControlPanel& panel() { return *panel_; }
  /// For whoever has added or removed a control: makes the window as high as its panel, within the
  /// screen.
  void resize_for_controls();

 protected:
  /// Escape closes it: not every window manager gives it a button for that.
  bool on_key_press_event(GdkEventKey* event) override;

 private:
  Gtk::ScrolledWindow scroll_;
  const std::unique_ptr<ControlPanel> panel_;
};

}  // namespace PeloGtk
