/*
 * Links a patch's module on its parent's canvas with the patch's own controller, to which it
 * passes requests for windows. The two point at each other without ownership: the constructor and
 * destructor set and clear module_, and patch_ can be null, so it is tested before use.
 */
#include "synthclient/gui/subpatch_module.hh"

#include <iostream>

#include "synthclient/gui/controller.hh"
#include "synthclient/gui/patch_controller.hh"
#include "synthclient/gui/patch_window.hh"
#include "synthclient/library/patch_reader.hh"
#include "synthclient/library/text.hh"

namespace PeloGtk {

SubpatchModule::SubpatchModule(PatchController& parent, PatchController& patch)
    : PeloModule(parent, patch.model()), patch_(&patch) {
  patch.module_ = this;
}

SubpatchModule::~SubpatchModule() {
  if (patch_) patch_->module_ = nullptr;
}

NodeControlWindow* SubpatchModule::control_window() const {
  return patch_ ? patch_->control_window() : nullptr;
}

void SubpatchModule::metadata_update(const MetadataModel& metadata) {
  // The cast holds because the constructor gave PeloModule the patch's model.
  auto& patch = static_cast<PatchModel&>(*node());
  const std::string file = original_text(metadata.value);
  if (metadata.key == "filename" && !patch.metadata.contains("filename") &&
      file != patch.filename) {
    // Not known here, or somebody else has loaded a patch by the name that this client asked for.
    patch.filename = file;
    patch.file_text = std::make_shared<const std::string>();  // until its digest is told
    // These belonged to the file that was assumed until now.
    patch.author.reset();
    patch.description.reset();
  }
  PeloModule::metadata_update(metadata);
  // Name and digest arrive as separate messages, so it is tried after either.
  if (metadata.key == "filename" || metadata.key == kFileDigest) take_saved_file(patch);
  if (metadata.key == kPartlyLoadedFile && patch_) patch_->window()->show_modules();
}

void SubpatchModule::fill_menu(Gtk::Menu& menu) {
  menu.items().push_back(
      Gtk::Menu_Helpers::MenuElem("Show patch window", [this] { show_patch_window(); }));
  PeloModule::fill_menu(menu);
  // The index counts the item put in above at 0, so it must change with the order of items here or
  // in PeloModule.
  if (node()->parent.expired()) menu.items()[4].set_sensitive(false);  // "Disconnect All"
}

void SubpatchModule::show_patch_window() {
  if (!patch_) {
    std::cerr << "** Unable to find PatchWindow for subpatch!" << std::endl;
    return;
  }
  patch_->window()->show();
  patch_->window()->raise();
}

void SubpatchModule::show_control_window() {
  if (patch_) patch_->show_control_window();
}

void SubpatchModule::menu_destroy() {
  program.controller->destroy_patch(static_cast<PatchModel&>(*node()));
}

}  // namespace PeloGtk
