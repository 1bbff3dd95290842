/*
 * Turns what the user does on the canvas into requests to the engine, which knows ports by path,
 * and offers a menu for adding modules. The menu's entries open the patch window's dialogs and
 * hand them the place of the click.
 */
#include "synthclient/gui/pelo_patch_bay_area.hh"

#include "synthclient/gui/controller.hh"
#include "synthclient/gui/load_plugin_window.hh"
#include "synthclient/gui/load_subpatch_window.hh"
#include "synthclient/gui/new_subpatch_window.hh"
#include "synthclient/gui/patch_controller.hh"
#include "synthclient/gui/patch_window.hh"
#include "synthclient/gui/pelo_port.hh"

namespace PeloGtk {

namespace {

const std::string& path_of(const PatchBay::Port& port) {
  return static_cast<const PeloPort&>(port).model()->path;
}

}  // namespace

PeloPatchBayArea::PeloPatchBayArea(PatchController& patch) : PatchBayArea(3200, 2400) {
  // Takes a pointer to the dialog's getter and calls it only when the entry is chosen, so building
  // the menu makes no dialog.
  const auto add = [&](const char* label, auto& (PatchWindow::*dialog)()) {
    menu_.items().push_back(Gtk::Menu_Helpers::MenuElem(label, [this, &patch, dialog] {
      auto& window = (patch.window()->*dialog)();
      window.new_module = menu_position_;
      window.show();
    }));
  };
  add("Load Plugin...", &PatchWindow::load_plugin_window);
  add("Load Subpatch...", &PatchWindow::load_subpatch_window);
  add("Create Subpatch...", &PatchWindow::new_subpatch_window);
}

void PeloPatchBayArea::connect(PatchBay::Port& source, PatchBay::Port& destination) {
  program.controller->connect(path_of(source), path_of(destination));
}

void PeloPatchBayArea::disconnect(PatchBay::Port& source, PatchBay::Port& destination) {
  program.controller->disconnect(path_of(source), path_of(destination));
}

void PeloPatchBayArea::show_menu(GdkEventButton* event, PatchBay::Point at) {
  // Stored before the menu opens, because the entries read it later. Fractions are dropped: 412.7
  // becomes 412.
  menu_position_ = {int(at.x), int(at.y)};
  menu_.popup(event->button, event->time);
}

}  // namespace PeloGtk
