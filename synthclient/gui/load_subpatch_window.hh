#pragma once

#include <functional>
#include <memory>

#include "synthclient/gui/patch_file_dialog.hh"

namespace PeloGtk {

/// Lets the user load a patch file into a patch. Made from "load_subpatch_win".
class LoadSubpatchWindow : public PatchFileDialog {
 public:
  LoadSubpatchWindow(GtkFileChooserDialog* cobject, const Description& description);

  /// Once, before it is shown. `default_position` is asked when `new_module` says none.
  void set_patch(std::shared_ptr<PatchModel> patch,
                 std::function<ModulePosition()> default_position);

  /// The one that was loaded last, into whatever patch.
  void select_last_file();

  ModulePosition new_module;  ///< where the next subpatch goes

 private:
  void load(const std::string& name, uint32_t polyphony) override;

  Gtk::RadioButton& poly_from_parent_;
  std::shared_ptr<PatchModel> patch_;
  std::function<ModulePosition()> default_position_;
  static inline std::string file_;  // see select_last_file
};

}  // namespace PeloGtk
