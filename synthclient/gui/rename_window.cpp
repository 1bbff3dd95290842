/*
 * Typing runs name_changed, which passes its finding to check_name together with the label and the
 * OK button; OK sends the node's path and the new name to the controller and hides the window.
 * set_module must come before any typing, as name_changed uses patch_ without a null test.
 */
#include "synthclient/gui/rename_window.hh"

#include <iostream>

#include "synthclient/gui/controller.hh"
#include "synthclient/gui/name_check.hh"

namespace PeloGtk {

RenameWindow::RenameWindow(GtkWindow* cobject, const Description& description)
    : Gtk::Window(cobject),
      name_(find_widget<Gtk::Entry>(description, "rename_name_entry")),
      message_(find_widget<Gtk::Label>(description, "rename_message_label")),
      ok_(find_widget<Gtk::Button>(description, "rename_ok_button")) {
  auto& cancel = find_widget<Gtk::Button>(description, "rename_cancel_button");
  name_.signal_changed().connect(sigc::mem_fun(*this, &RenameWindow::name_changed));
  cancel.signal_clicked().connect(sigc::mem_fun(*this, &RenameWindow::cancel_clicked));
  ok_.signal_clicked().connect(sigc::mem_fun(*this, &RenameWindow::ok_clicked));
  // The empty entry sends no signal_changed, so the button has to start out disabled here.
  ok_.set_sensitive(false);
}

void RenameWindow::set_module(std::shared_ptr<const NodeModel> node,
                              std::shared_ptr<const PatchModel> patch) {
  node_ = std::move(node);
  patch_ = std::move(patch);
}

void RenameWindow::name_changed() {
  const std::string name = name_.get_text();
  check_name(name, patch_->get_node(name) ? "An object already exists with that name." : nullptr,
             message_, ok_);
}

void RenameWindow::cancel_clicked() {
  std::cout << "cancel" << std::endl;
  // If there was text, this runs name_changed once more.
  name_.set_text("");
  hide();
}

void RenameWindow::ok_clicked() {
  program.controller->rename(node_->path(), name_.get_text());
  hide();
}

}  // namespace PeloGtk
