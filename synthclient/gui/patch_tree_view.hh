#pragma once

#include <gtkmm/treeview.h>

#include <functional>

#include "synthclient/gui/glade_factory.hh"

namespace PeloGtk {

/// The main window's tree of patches. Made from "main_patches_treeview".
class PatchTreeView : public Gtk::TreeView {
 public:
  PatchTreeView(GtkTreeView* cobject, const Description&) : Gtk::TreeView(cobject) {
    signal_popup_menu().connect([this] {
      GdkEventButton no_button{};
      no_button.time = gtk_get_current_event_time();
      show_menu(&no_button);
      return true;
    });
  }

  /// Called when the user asks for a menu, by mouse or keyboard. The row is selected by then.
  std::function<void(GdkEventButton*)> show_menu;

 private:
  bool on_button_press_event(GdkEventButton* event) override {
    const bool handled = Gtk::TreeView::on_button_press_event(event);
    if (event->type == GDK_BUTTON_PRESS && event->button == 3) show_menu(event);
    return handled;
  }
};

}  // namespace PeloGtk
