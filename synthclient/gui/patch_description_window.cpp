/*
 * Shows a patch's author and description and writes them to its model on Apply. The widgets hold a
 * draft, which Cancel replaces with the model's texts. set_patch has to come before the window is
 * shown, as on_show looks into the patch.
 */
#include "synthclient/gui/patch_description_window.hh"

#include <gtkmm/button.h>

#include "synthclient/library/patch_reader.hh"

namespace PeloGtk {

namespace {

/// A text that was never known and isn't typed stays unknown.
void store(const std::string& text, std::optional<std::string>& stored) {
  // Unknown shows as an empty field, so leaving it empty stores nothing, while emptying a known
  // "abc" stores "".
  if (text != stored.value_or("")) stored = text;
}

}  // namespace

PatchDescriptionWindow::PatchDescriptionWindow(GtkWindow* cobject, const Description& description)
    : Gtk::Window(cobject),
      author_(find_widget<Gtk::Entry>(description, "description_author_entry")),
      description_(find_widget<Gtk::TextView>(description, "description_description_textview")) {
  auto& cancel = find_widget<Gtk::Button>(description, "description_cancel_button");
  auto& apply = find_widget<Gtk::Button>(description, "description_apply_button");
  cancel.signal_clicked().connect([this] {
    show_texts();
    hide();
  });
  apply.signal_clicked().connect([this] {
    store(author_.get_text(), patch_->author);
    store(description_.get_buffer()->get_text(), patch_->description);
  });
}

void PatchDescriptionWindow::set_patch(std::shared_ptr<PatchModel> patch) {
  patch_ = std::move(patch);
  show_texts();
}

void PatchDescriptionWindow::on_show() {
  // One unknown text is enough to read again, before the base class shows the window.
  if (!patch_->author || !patch_->description) {
    read_texts(*patch_);  // another client may have loaded it
    show_texts();
  }
  Gtk::Window::on_show();
}

void PatchDescriptionWindow::show_texts() {
  author_.set_text(patch_->author.value_or(""));
  description_.get_buffer()->set_text(patch_->description.value_or(""));
}

}  // namespace PeloGtk
