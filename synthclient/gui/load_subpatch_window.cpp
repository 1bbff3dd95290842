/*
 * Turns the dialog's choice of file, name and polyphony into a patch model inside patch_ and hands
 * it to the controller. set_patch has to come first, since load needs the parent.
 */
#include "synthclient/gui/load_subpatch_window.hh"

#include "synthclient/gui/controller.hh"
#include "synthclient/library/patch_writer.hh"

namespace PeloGtk {

LoadSubpatchWindow::LoadSubpatchWindow(GtkFileChooserDialog* cobject,
                                       const Description& description)
    : PatchFileDialog(cobject, description, "load_subpatch_"),
      poly_from_parent_(
          find_widget<Gtk::RadioButton>(description, "load_subpatch_poly_from_parent_radio")) {}

void LoadSubpatchWindow::set_patch(std::shared_ptr<PatchModel> patch,
                                   std::function<ModulePosition()> default_position) {
  patch_ = std::move(patch);
  default_position_ = std::move(default_position);
}

void LoadSubpatchWindow::select_last_file() {
  if (file_.empty()) return;
  set_current_folder(folder_of(file_));  // reads it anew: it may be gone
  select_filename(file_);
}

void LoadSubpatchWindow::load(const std::string& name, uint32_t polyphony) {
  // The base class knows nothing of this third choice and passes 0 for it, as it does for the
  // file's own polyphony.
  if (poly_from_parent_.get_active()) polyphony = patch_->polyphony;
  // Equality with a default-made position means that none was set.
  if (new_module == ModulePosition()) new_module = default_position_();
  // An empty name, passed when the file's own is wanted, leaves a path like "/a/".
  auto patch = std::make_unique<PatchModel>(patch_->path() + "/" + name, polyphony);
  patch->filename = file_ = get_filename();
  patch->parent = patch_;
  patch->x = new_module.x;
  patch->y = new_module.y;
  patch->metadata["module-x"] = std::to_string(new_module.x);
  patch->metadata["module-y"] = std::to_string(new_module.y);
  program.controller->load_patch(std::move(patch));
}

}  // namespace PeloGtk
