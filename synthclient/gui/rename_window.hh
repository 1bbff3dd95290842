#pragma once

#include <gtkmm/button.h>
#include <gtkmm/entry.h>
#include <gtkmm/label.h>
#include <gtkmm/window.h>

#include <memory>

#include "synthclient/gui/glade_factory.hh"

namespace PeloGtk {

/// Asks the user for a node's or patch's new name, and the engine to use it. Made from
/// "rename_win", anew for each use; the module owns it, so that it closes when its object goes.
class RenameWindow : public Gtk::Window {
 public:
  RenameWindow(GtkWindow* cobject, const Description& description);

  /// Once, before it is shown. `patch` is the one whose canvas has the module: names in it are
  /// taken.
  void set_module(std::shared_ptr<const NodeModel> node, std::shared_ptr<const PatchModel> patch);

 private:
  void name_changed();
  void cancel_clicked();
  void ok_clicked();

  Gtk::Entry& name_;
  Gtk::Label& message_;
  Gtk::Button& ok_;
  std::shared_ptr<const NodeModel> node_;
  std::shared_ptr<const PatchModel> patch_;
};

}  // namespace PeloGtk
