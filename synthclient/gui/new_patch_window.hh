#pragma once

#include <gtkmm/button.h>
#include <gtkmm/entry.h>
#include <gtkmm/label.h>
#include <gtkmm/spinbutton.h>
#include <gtkmm/window.h>

#include "synthclient/gui/glade_factory.hh"

namespace PeloGtk {

/// Lets the user make an empty top-level patch. Made from "new_patch_win".
class NewPatchWindow : public Gtk::Window {
 public:
  NewPatchWindow(GtkWindow* cobject, const Description& description);

 private:
  void name_changed();
  void cancel_clicked();
  void ok_clicked();

  Gtk::Entry& name_;
  Gtk::Label& message_;
  Gtk::SpinButton& polyphony_;
  Gtk::Button& ok_;
};

}  // namespace PeloGtk
