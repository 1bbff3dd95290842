/*
 * Collects a name and a polyphony and asks the controller for a top-level patch. Each change of
 * the name runs name_changed, which decides whether OK can be pressed, so ok_clicked takes the
 * name unchecked.
 */
#include "synthclient/gui/new_patch_window.hh"

#include "synthclient/gui/app.hh"
#include "synthclient/gui/controller.hh"
#include "synthclient/gui/name_check.hh"

namespace PeloGtk {

NewPatchWindow::NewPatchWindow(GtkWindow* cobject, const Description& description)
    : Gtk::Window(cobject),
      name_(find_widget<Gtk::Entry>(description, "new_patch_name_entry")),
      message_(find_widget<Gtk::Label>(description, "new_patch_message_label")),
      polyphony_(find_widget<Gtk::SpinButton>(description, "new_patch_polyphony_spinbutton")),
      ok_(find_widget<Gtk::Button>(description, "new_patch_ok_button")) {
  auto& cancel = find_widget<Gtk::Button>(description, "new_patch_cancel_button");
  name_.signal_changed().connect(sigc::mem_fun(*this, &NewPatchWindow::name_changed));
  cancel.signal_clicked().connect(sigc::mem_fun(*this, &NewPatchWindow::cancel_clicked));
  ok_.signal_clicked().connect(sigc::mem_fun(*this, &NewPatchWindow::ok_clicked));
  signal_show().connect([this] { name_.grab_focus(); });
  // No change signal has come yet that would have disabled it.
  ok_.set_sensitive(false);
}

void NewPatchWindow::name_changed() {
  const std::string name = name_.get_text();
  // A top-level patch's path is its name after a slash: "synth" is looked up as "/synth".
  const bool taken = program.app->patch_controller("/" + name);
  check_name(name, taken ? "A patch already exists with that name." : nullptr, message_, ok_);
}

void NewPatchWindow::cancel_clicked() {
  // Emptying the entry runs name_changed, which disables OK for the next time.
  name_.set_text("");
  hide();
}

void NewPatchWindow::ok_clicked() {
  polyphony_.update();  // what is typed there may not have been taken yet
  program.controller->create_patch(
      std::make_shared<PatchModel>("/" + name_.get_text(), polyphony_.get_value_as_int()));
  name_.set_text("");
  hide();
}

}  // namespace PeloGtk
