/*
 * Lets the user edit the patch path of the program's settings. Save applies the text, saves the
 * settings and leaves the window open; OK applies it and hides the window without saving; Cancel
 * only hides the window.
 */
#include "synthclient/gui/config_window.hh"

#include <gtkmm/button.h>

#include "synthclient/gui/state_manager.hh"

namespace PeloGtk {

ConfigWindow::ConfigWindow(GtkWindow* cobject, const Description& description)
    : Gtk::Window(cobject), path_(find_widget<Gtk::Entry>(description, "config_path_entry")) {
  path_.set_text(program.settings->patch_path);
  find_widget<Gtk::Button>(description, "config_save_button").signal_clicked().connect([this] {
    apply();
    program.settings->save();
  });
  find_widget<Gtk::Button>(description, "config_cancel_button").signal_clicked().connect([this] {
    hide();
  });
  find_widget<Gtk::Button>(description, "config_ok_button").signal_clicked().connect([this] {
    apply();
    hide();
  });
}

void ConfigWindow::apply() {
  // The new path has to be stored first, as apply_patch_path is not handed it.
  program.settings->patch_path = path_.get_text();
  program.settings->apply_patch_path();
}

}  // namespace PeloGtk
