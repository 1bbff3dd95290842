/*
 * Builds a patch model from the chosen file, with the path "/NAME" or, without a name, an empty
 * one, and gives it to the controller.
 */
#include "synthclient/gui/load_patch_window.hh"

#include "synthclient/gui/controller.hh"

namespace PeloGtk {

void LoadPatchWindow::load(const std::string& name, uint32_t polyphony) {
  auto patch = std::make_unique<PatchModel>(name.empty() ? "" : "/" + name, polyphony);
  patch->filename = get_filename();
  program.controller->load_patch(std::move(patch));
}

}  // namespace PeloGtk
