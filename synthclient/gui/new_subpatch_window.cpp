/*
 * Collects a name and a polyphony and asks the controller for an empty patch inside patch_. The
 * name is checked at every change, and again when the window appears or regains the focus, as the
 * patch's nodes may have changed meanwhile. set_patch has to come first: showing the window
 * already uses patch_.
 */
#include "synthclient/gui/new_subpatch_window.hh"

#include "synthclient/gui/controller.hh"
#include "synthclient/gui/name_check.hh"

namespace PeloGtk {

NewSubpatchWindow::NewSubpatchWindow(GtkWindow* cobject, const Description& description)
    : Gtk::Window(cobject),
      name_(find_widget<Gtk::Entry>(description, "new_subpatch_name_entry")),
      message_(find_widget<Gtk::Label>(description, "new_subpatch_message_label")),
      polyphony_(find_widget<Gtk::SpinButton>(description, "new_subpatch_polyphony_spinbutton")),
      ok_(find_widget<Gtk::Button>(description, "new_subpatch_ok_button")) {
  auto& cancel = find_widget<Gtk::Button>(description, "new_subpatch_cancel_button");
  name_.signal_changed().connect(sigc::mem_fun(*this, &NewSubpatchWindow::name_changed));
  ok_.signal_clicked().connect(sigc::mem_fun(*this, &NewSubpatchWindow::ok_clicked));
  cancel.signal_clicked().connect([this] { hide(); });
  signal_show().connect([this] {
    name_changed();  // the last subpatch may have that name now
    name_.grab_focus();
  });
  signal_focus_in_event().connect(
      [this](GdkEventFocus*) {
        name_changed();  // or he comes back from destroying the one that had it
        // False lets the event go on to GTK's own handler, which this one precedes.
        return false;
      },
      false);
  ok_.set_sensitive(false);
}

void NewSubpatchWindow::set_patch(std::shared_ptr<PatchModel> patch,
                                  std::function<ModulePosition()> default_position) {
  patch_ = std::move(patch);
  default_position_ = std::move(default_position);
}

void NewSubpatchWindow::name_changed() {
  const std::string name = name_.get_text();
  // Subpatches are kept among the nodes, so one lookup covers both.
  check_name(name, patch_->get_node(name) ? "An object already exists with that name." : nullptr,
             message_, ok_);
}

void NewSubpatchWindow::ok_clicked() {
  polyphony_.update();  // what is typed there may not have been taken yet
  // Equality with a default-made position means that none was set.
  if (new_module == ModulePosition()) new_module = default_position_();
  // Parent "/a" and name "b" give "/a/b".
  auto patch = std::make_shared<PatchModel>(patch_->path() + "/" + name_.get_text(),
                                            polyphony_.get_value_as_int());
  patch->parent = patch_;
  patch->x = new_module.x;
  patch->y = new_module.y;
  // The model is given away here, so its parent and position are filled in before.
  program.controller->create_patch(std::move(patch));
  hide();
}

}  // namespace PeloGtk
