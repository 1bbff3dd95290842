#pragma once

#include <gtkmm/entry.h>
#include <gtkmm/textview.h>
#include <gtkmm/window.h>

#include <memory>

#include "synthclient/gui/glade_factory.hh"

namespace PeloGtk {

/// Edits a patch's author and description, which are saved with it. Made from
/// "patch_description_win".
class PatchDescriptionWindow : public Gtk::Window {
 public:
  PatchDescriptionWindow(GtkWindow* cobject, const Description& description);

  /// Once, before it is shown.
  void set_patch(std::shared_ptr<PatchModel> patch);

 private:
  void on_show() override;
  void show_texts();

  Gtk::Entry& author_;
  Gtk::TextView& description_;
  std::shared_ptr<PatchModel> patch_;
};

}  // namespace PeloGtk
