#pragma once

#include <gtkmm/menu.h>

#include "synthclient/gui/canvas/patch_bay.hh"
#include "synthclient/gui/program.hh"

namespace PeloGtk {

class PatchController;

/// The canvas of one patch. What the user connects there goes to the engine, and is drawn when that
/// has agreed.
class PeloPatchBayArea : public PatchBay::PatchBayArea {
 public:
  explicit PeloPatchBayArea(PatchController& patch);

 private:
  void connect(PatchBay::Port& source, PatchBay::Port& destination) override;
  void disconnect(PatchBay::Port& source, PatchBay::Port& destination) override;
  void show_menu(GdkEventButton* event, PatchBay::Point at) override;

  ModulePosition menu_position_;  // what is added from the menu goes where it was opened
  Gtk::Menu menu_;
};

}  // namespace PeloGtk
