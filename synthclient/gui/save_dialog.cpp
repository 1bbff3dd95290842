/*
 * Turns the chooser's answer into one call of save_. A name with no file behind it goes there
 * directly; otherwise a question is shown whose handler runs later from the main loop, so the name
 * waits in filename_ and the chooser stays open.
 */
#include "synthclient/gui/save_dialog.hh"

#include <gtkmm/stock.h>

#include <fstream>

#include "synthclient/gui/path_bar.hh"

namespace PeloGtk {

SaveDialog::SaveDialog(Gtk::Window& parent, const std::string& title, const std::string& extension,
                       std::function<void(const std::string& filename)> save)
    : Gtk::FileChooserDialog(parent, title, Gtk::FILE_CHOOSER_ACTION_SAVE),
      extension_(extension),
      save_(std::move(save)) {
  guard_path_bar(*this);
  set_modal();
  set_current_folder(Glib::get_current_dir());  // one can't save to "recently used"
  add_button(Gtk::Stock::CANCEL, Gtk::RESPONSE_CANCEL);
  add_button(Gtk::Stock::SAVE, Gtk::RESPONSE_OK);
  set_default_response(Gtk::RESPONSE_OK);
}

void SaveDialog::on_response(int response) {
  if (response != Gtk::RESPONSE_OK) {
    hide();
    return;
  }
  filename_ = get_filename();
  // "/tmp/a" becomes "/tmp/a.pelo" if that is the extension. It precedes the look at the disk, so
  // that the name tested is the one saved to.
  if (filename_.size() <= extension_.size() || !filename_.ends_with(extension_)) {
    filename_ += extension_;
  }
  if (!std::ifstream(filename_)) {
    save();
    return;
  }
  const std::string name = Glib::filename_display_name(filename_), reason = objection(filename_);
  question_ = std::make_unique<Gtk::MessageDialog>(
      *this,
      reason.empty() ? "File already exists!  Are you sure you want to overwrite " + name + "?"
                     : name + " can't be replaced now: " + reason,
      false, Gtk::MESSAGE_WARNING, reason.empty() ? Gtk::BUTTONS_YES_NO : Gtk::BUTTONS_OK, true);
  question_->signal_response().connect([this](int answer) {
    question_->hide();
    // After an objection the one button answers OK, not YES, so nothing is saved.
    if (answer == Gtk::RESPONSE_YES) save();
  });
  question_->show();
}

void SaveDialog::save() {
  hide();
  save_(filename_);
}

}  // namespace PeloGtk
