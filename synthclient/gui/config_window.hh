#pragma once

#include <gtkmm/entry.h>
#include <gtkmm/window.h>

#include "synthclient/gui/glade_factory.hh"

namespace PeloGtk {

/// Edits the folders that patch files are looked for in. Made from "config_win", after the settings
/// were read.
class ConfigWindow : public Gtk::Window {
 public:
  ConfigWindow(GtkWindow* cobject, const Description& description);

 private:
  void apply();

  Gtk::Entry& path_;
};

}  // namespace PeloGtk
