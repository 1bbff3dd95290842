// What PatchBayArea does with the pointer. While a button is held, X sends everything to the window
// where it was pressed: no gesture needs a grab of its own.
#include <gdkmm/cursor.h>

#include <algorithm>
#include <utility>

#include "synthclient/gui/canvas/connection.hh"

namespace PatchBay {

Module* PatchBayArea::get_module_at(Point point) const {
  Module* top = nullptr;
  for (const auto& [name, module] : modules_) {
    // Modules are visited by name, which says nothing about what covers what, so the layers have
    // to be compared.
    if (module->contains(point) && (!top || module->layer_ > top->layer_)) top = module.get();
  }
  return top;
}

Port* PatchBayArea::get_port_at(Point point) const {
  constexpr double kReach = 6;  // pixels
  // Ports share the gaps between them. Beside the module nothing else wants the pointer.
  const Module* inside = get_module_at(point);
  // The limit is in canvas units: beside a module, 6 pixels are 3 units at zoom 2. Inside one it
  // is 1 unit at any zoom.
  double nearest = inside ? 1 : kReach / gnome_canvas()->pixels_per_unit;
  Port* found = nullptr;
  for (const auto& [name, module] : modules_) {
    if (inside && inside != module.get()) continue;
    for (const auto& port : module->ports()) {
      const double distance = port->distance(point);
      // Of two ports at the same distance, the later one wins.
      if (distance > nearest) continue;
      nearest = distance;
      found = port.get();
    }
  }
  return found;
}

bool PatchBayArea::pointer_event(GdkEvent* event) {
  Point at;
  if (gdk_event_get_coords(event, &at.x, &at.y)) {
    // From here on all positions are in canvas units, so scrolling and zoom need no further care
    // in the gestures.
    gnome_canvas_window_to_world(gnome_canvas(), at.x, at.y, &at.x, &at.y);
  }
  switch (event->type) {
    case GDK_BUTTON_PRESS:
      // In a press event, the state has the buttons that were down just before it, so the press of
      // button 1 itself gets past this test.
      if (event->button.state & GDK_BUTTON1_MASK) return true;  // one gesture at a time
      abandon_gesture();
      [[fallthrough]];
    case GDK_2BUTTON_PRESS:
      // GTK reports a double click after the plain press of its second click. That press may have
      // begun a drag already, which the release then ends.
      button_pressed(&event->button, at);
      return true;
    case GDK_MOTION_NOTIFY:
      // Motion without button 1 means that its release went elsewhere. Without this, the module or
      // line would go on following the pointer.
      if (!(event->motion.state & GDK_BUTTON1_MASK)) abandon_gesture();
      pointer_moved(at);
      return true;
    case GDK_BUTTON_RELEASE:
      if (event->button.button == 1) button_released(at);
      return true;
    case GDK_LEAVE_NOTIFY:
      if (!pressed_port_ && !dragged_line_) hover(nullptr);
      return false;
    default:
      return false;
  }
}

void PatchBayArea::button_pressed(GdkEventButton* event, Point at) {
  Port* port = get_port_at(at);
  // The port is asked first: it may be hit from just outside its module, where get_module_at finds
  // nothing.
  Module* module = port ? &port->module() : get_module_at(at);
  if (event->type == GDK_2BUTTON_PRESS || event->button == 2) {
    if (module) module->on_double_click();
  } else if (event->button == 1) {
    if (port) {
      pressed_port_ = port;
    } else if (module) {
      dragged_module_ = module;
      // Pressed at (120, 50), a module at (100, 40) has the grip (20, 10). With the pointer at
      // (150, 70), its corner goes to (130, 60).
      grip_ = at - module->position();
      get_bin_window()->set_cursor(Gdk::Cursor(Gdk::FLEUR));
    }
  } else if (event->button == 3) {
    if (port) {
      menu_port_ = port;
      port_menu_.popup(event->button, event->time);
    } else if (module) {
      module->show_menu(event);
    } else {
      show_menu(event, at);
    }
  }
}

void PatchBayArea::pointer_moved(Point at) {
  // The drag calls Module's own move_to, past any override; subclasses hear of the result through
  // store_location, at the end. The outer max wins when a module is larger than the canvas: its
  // corner then stays at 1.
  if (dragged_module_) {
    const Point corner = at - grip_;
    if (corner == dragged_module_->position()) return;
    // Outside the canvas nobody could get it back.
    dragged_module_->Module::move_to(
        {std::max(1.0, std::min(corner.x, width_ - dragged_module_->width())),
         std::max(1.0, std::min(corner.y, height_ - dragged_module_->height()))});
    return;
  }
  Port* port = get_port_at(at);
  if (pressed_port_ && port != pressed_port_) {
    // A starting port left over from a line dropped on nothing is forgotten. One that was clicked
    // is also selected and survives: if the new line returns to its own port, drop_line makes that
    // a click, which connects the two.
    if (!selected_port_) connect_from_port_ = nullptr;
    dragged_from_ = std::exchange(pressed_port_, nullptr);
    hovered_port_ = nullptr;  // it stays bright
    dragged_line_ = std::make_unique<Line>(root_, Connection::line_colour(*dragged_from_));
    dragged_line_->set("line-style", GDK_LINE_DOUBLE_DASH, "last-arrowhead", true, "arrow-shape-a",
                       7.5, "arrow-shape-b", 10.0, "arrow-shape-c", 2.5);
    get_bin_window()->set_cursor(Gdk::Cursor(Gdk::TOP_TEE));
  }
  if (dragged_line_) {
    if (port == dragged_from_) port = nullptr;
    dragged_line_->set_ends(dragged_from_->connection_point(),
                            port ? port->connection_point() : at);
  } else if (Module* module = get_module_at(at); module && module->layer_ != layers_) {
    // The layer test before this spares the canvas a raise at every motion over the module that is
    // on top already.
    module->raise();
  }
  hover(port);
}

void PatchBayArea::button_released(Point at) {
  // The last stretch counts, too: a press that has left its port becomes a line here, before the
  // branches below decide between drop and click.
  pointer_moved(at);
  if (dragged_module_) {
    drop_module();
  } else if (dragged_line_) {
    drop_line(get_port_at(at));
  } else if (pressed_port_) {
    click(*std::exchange(pressed_port_, nullptr));
  }
}

void PatchBayArea::abandon_gesture() {
  if (dragged_module_) drop_module();
  // This is the same as a drop on nothing, so the port remains the start for the next click.
  if (dragged_line_) drop_line(nullptr);
  pressed_port_ = nullptr;
}

void PatchBayArea::drop_module() {
  get_bin_window()->set_cursor();
  // The pointer is cleared first, so whatever store_location sets off finds no drag going on.
  std::exchange(dragged_module_, nullptr)->store_location();
}

void PatchBayArea::drop_line(Port* target) {
  // Taken before end_line, which clears dragged_from_.
  Port& from = *dragged_from_;
  end_line();
  if (target == &from) {
    click(from);
    return;
  }
  set_selected_port(nullptr);
  if (target) {
    connect_from_port_ = nullptr;
    toggle_connection(from, *target);
  } else {
    connect_from_port_ = &from;
    from.hilite(false);
  }
}

void PatchBayArea::end_line() {
  get_bin_window()->set_cursor();
  hover(nullptr);
  dragged_line_.reset();
  dragged_from_ = nullptr;
}

// The first click selects a port, the second joins it to another or parts them. A second click on
// the same port just deselects it, as toggle_connection refuses two ports of the same direction.
void PatchBayArea::click(Port& port) {
  if (Port* from = std::exchange(connect_from_port_, nullptr)) {
    set_selected_port(nullptr);
    toggle_connection(port, *from);
  } else {
    set_selected_port(&port);
    connect_from_port_ = &port;
  }
}

void PatchBayArea::toggle_connection(Port& a, Port& b) {
  a.hilite(false);
  b.hilite(false);
  if (a.is_input() == b.is_input()) return;
  Port& source = a.is_input() ? b : a;
  Port& destination = a.is_input() ? a : b;
  if (get_connection(source, destination)) {
    disconnect(source, destination);
  } else {
    connect(source, destination);
  }
}

void PatchBayArea::menu_disconnect_all() {
  // The loop runs over a copy, because disconnecting may take lines out of the port's own list.
  for (Connection* connection : std::vector(menu_port_->connections())) {
    disconnect(connection->source, connection->destination);
  }
  connect_from_port_ = nullptr;
  set_selected_port(nullptr);
}

void PatchBayArea::hover(Port* port) {
  if (port == hovered_port_) return;
  // The selected port is left alone, or it would lose its red when the pointer passes over it.
  if (hovered_port_ && hovered_port_ != selected_port_) hovered_port_->hilite(false);
  if (port && port != selected_port_) port->hilite(true);
  hovered_port_ = port;
}

void PatchBayArea::set_selected_port(Port* port) {
  if (selected_port_) selected_port_->hilite(false);
  selected_port_ = port;
  if (port) port->select();
}

void PatchBayArea::port_is_going(Port& port) {
  while (!port.connections_.empty()) remove_connection(port.connections_.back());
  if (dragged_from_ == &port) end_line();
  // An open menu would otherwise call menu_disconnect_all with menu_port_ null.
  if (menu_port_ == &port) port_menu_.popdown();
  for (Port** pointer :
       {&hovered_port_, &pressed_port_, &connect_from_port_, &selected_port_, &menu_port_}) {
    if (*pointer == &port) *pointer = nullptr;
  }
}

void PatchBayArea::module_is_going(Module& module) {
  if (dragged_module_ != &module) return;
  // drop_module won't do here: it would call store_location on a module that is being destroyed.
  dragged_module_ = nullptr;
  get_bin_window()->set_cursor();
}

}  // namespace PatchBay
