#pragma once

#include "synthclient/gui/patch_file_dialog.hh"

namespace PeloGtk {

/// Opens a patch file as a new top-level patch. Made from "load_patch_win".
class LoadPatchWindow : public PatchFileDialog {
 public:
  LoadPatchWindow(GtkFileChooserDialog* cobject, const Description& description)
      : PatchFileDialog(cobject, description, "load_patch_") {}

 private:
  void load(const std::string& name, uint32_t polyphony) override;
};

}  // namespace PeloGtk
