#pragma once

#include <gtkmm/container.h>

#include <string_view>
#include <vector>

namespace PeloGtk {

/// To be called for each file dialog when it is made. GTK crashes when its path bar is scrolled, by
/// the wheel or by keys on its arrows, before there is a folder in it, and on a slow disk that
/// takes a while.
inline void guard_path_bar(Gtk::Container& outer) {
  const std::vector<Gtk::Widget*> children = outer.get_children();
  if (G_OBJECT_TYPE_NAME(outer.gobj()) == std::string_view("GtkPathBar")) {
    // Only the arrows are there yet. GTK shows them when a path needs them.
    for (Gtk::Widget* arrow : children) arrow->set_child_visible(false);
    outer.signal_scroll_event().connect(
        [&outer, arrows = children.size()](GdkEventScroll*) {
          return outer.get_children().size() == arrows;
        },
        false);
  }
  for (Gtk::Widget* child : children) {
    if (auto* inner = dynamic_cast<Gtk::Container*>(child)) guard_path_bar(*inner);
  }
}

}  // namespace PeloGtk
