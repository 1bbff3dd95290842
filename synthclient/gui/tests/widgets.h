#pragma once

#include <gtkmm/container.h>
#include <gtkmm/filechooserdialog.h>
#include <gtkmm/window.h>

#include <string>
#include <vector>

#include "synthclient/gui/canvas/tests/pointer.h"

/// Finds widgets as a user does, by what is in a window, and the way there for the pointer.
namespace widgets {

/// All of a class inside another one, in the order in which they stand there.
template <typename Widget>
std::vector<Widget*> In(Gtk::Widget& outer) {
  std::vector<Widget*> found;
  if (auto* widget = dynamic_cast<Widget*>(&outer)) found.push_back(widget);
  if (auto* container = dynamic_cast<Gtk::Container*>(&outer)) {
    for (Gtk::Widget* child : container->get_children()) {
      for (Widget* widget : In<Widget>(*child)) found.push_back(widget);
    }
  }
  return found;
}

/// A window of this class; null when none is shown.
template <typename Window>
Window* Shown() {
  for (Gtk::Window* window : Gtk::Window::list_toplevels()) {
    auto* found = dynamic_cast<Window*>(window);
    if (found && found->get_visible()) return found;
  }
  return nullptr;
}
template <typename Window>
bool IsShown() {
  return Shown<Window>() != nullptr;
}

/// Whether a file dialog is shown in which this name is entered, or its beginning. The dialog knows
/// the folder later than the name, and can't be answered before.
inline bool IsEntered(const std::string& file) {
  const auto* dialog = Shown<Gtk::FileChooserDialog>();
  return dialog && std::string(dialog->get_filename()).starts_with(file);
}

/// The one that has this name in pelo_gtk.glade, in a window that is shown.
template <typename Widget>
Widget& Named(const std::string& name) {
  for (Gtk::Window* window : Gtk::Window::list_toplevels()) {
    if (!window->get_visible()) continue;
    for (Widget* widget : In<Widget>(*window)) {
      if (widget->get_name() == name) return *widget;
    }
  }
  throw std::runtime_error("no " + name + " is shown");
}

/// The gesture that takes the pointer to a widget: `part` of the way from its left edge to its
/// right one.
inline std::string To(Gtk::Widget& widget, double part = 0.5) {
  int x, y, left, top;
  Gtk::Widget& window = *widget.get_toplevel();
  widget.translate_coordinates(window, int(widget.get_width() * part), widget.get_height() / 2, x,
                               y);
  window.get_window()->get_origin(left, top);
  return " mousemove " + std::to_string(left + x) + " " + std::to_string(top + y) + " ";
}

inline void Click(const std::string& name) {
  pointer::Do(To(Named<Gtk::Widget>(name)) + pointer::kClick);
}

/// Replaces what is in an entry.
inline void Type(Gtk::Widget& entry, const std::string& text) {
  pointer::Do(To(entry, 0.1) + pointer::kClick +
              " key ctrl+a BackSpace type --delay 0 --args 1 -- '" + text + "'");
}

}  // namespace widgets
