#pragma once

#include <gtkmm/button.h>
#include <gtkmm/entry.h>
#include <gtkmm/label.h>
#include <gtkmm/spinbutton.h>
#include <gtkmm/window.h>

#include <functional>
#include <memory>

#include "synthclient/gui/glade_factory.hh"

namespace PeloGtk {

/// Lets the user make an empty patch inside a patch. Made from "new_subpatch_win".
class NewSubpatchWindow : public Gtk::Window {
 public:
  NewSubpatchWindow(GtkWindow* cobject, const Description& description);

  /// Once, before it is shown. `default_position` is asked when `new_module` says none.
  void set_patch(std::shared_ptr<PatchModel> patch,
                 std::function<ModulePosition()> default_position);

  ModulePosition new_module;  ///< where the next subpatch goes

 private:
  void name_changed();
  void ok_clicked();

  Gtk::Entry& name_;
  Gtk::Label& message_;
  Gtk::SpinButton& polyphony_;
  Gtk::Button& ok_;
  std::shared_ptr<PatchModel> patch_;
  std::function<ModulePosition()> default_position_;
};

}  // namespace PeloGtk
