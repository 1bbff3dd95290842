/*
 * Keeps the modules and connections of a canvas and finds them by name. Modules are kept sorted by
 * name; several may share one, and a lookup gives the one that came under it first. The area owns
 * each connection, while the two ports at its ends hold plain pointers to it, so adding and
 * removing have to change all three places together. Zooming is done in two steps: a request only
 * stores the new value, and the next expose event applies it to canvas and modules before anything
 * is drawn.
 */
#include <algorithm>
#include <cmath>
#include <iostream>

#include "synthclient/gui/canvas/connection.hh"

namespace PatchBay {

PatchBayArea::PatchBayArea(double width, double height)
    : Gtk::Layout(GTK_LAYOUT(gnome_canvas_new())),
      width_(width),
      height_(height),
      root_(gnome_canvas_root(gnome_canvas()), {}),
      background_(root_, {width, height}, 0x000000ff) {
  gnome_canvas_set_scroll_region(gnome_canvas(), 0, 0, width, height);
  gnome_canvas_set_center_scroll_region(gnome_canvas(), true);

  port_menu_.items().push_back(Gtk::Menu_Helpers::MenuElem(
      "Disconnect All", sigc::mem_fun(*this, &PatchBayArea::menu_disconnect_all)));
  // The false puts this handler before the canvas's own, so the area sees pointer events first.
  signal_event().connect(sigc::mem_fun(*this, &PatchBayArea::pointer_event), false);
  signal_expose_event().connect(
      [this](GdkEventExpose*) {
        // Runs ahead of the canvas's own expose handler, so the drawing that follows already has
        // the new zoom. Returning false lets that handler go on and draw.
        apply_zoom();
        return false;
      },
      false);
}

// Each port calls back into the area from its destructor, so the modules must go here, while all
// of the area's members still exist.
PatchBayArea::~PatchBayArea() { modules_.clear(); }

// GnomeCanvas counts offsets in pixels; the result is in canvas units. 300 pixels at zoom 2 are
// 150 units.
Point PatchBayArea::scroll_offsets() const {
  int x, y;
  gnome_canvas_get_scroll_offsets(gnome_canvas(), &x, &y);
  const double zoom = gnome_canvas()->pixels_per_unit;
  return {x / zoom, y / zoom};
}

void PatchBayArea::scroll_to(Point offsets) {
  const double zoom = gnome_canvas()->pixels_per_unit;
  gnome_canvas_scroll_to(gnome_canvas(), std::lround(offsets.x * zoom),
                         std::lround(offsets.y * zoom));
}

bool PatchBayArea::has_module_in_view() const {
  const double zoom = gnome_canvas()->pixels_per_unit;
  return std::ranges::any_of(modules_, [&](const auto& entry) {
    const Module& module = *entry.second;
    const Point corner = module.position() - scroll_offsets();
    // The window's size is in pixels and is brought to canvas units: 800 pixels at zoom 2 show 400
    // units. The comparisons are strict, so a module that only touches the edge is out of view.
    return corner.x > -module.width() && corner.x < get_width() / zoom &&
           corner.y > -module.height() && corner.y < get_height() / zoom;
  });
}

void PatchBayArea::set_zoom(float zoom) {
  // Cuts to quarters and keeps at least one: 1.3 becomes 5.2, then 5, then 1.25, while 0.2 and
  // anything negative end at 0.25.
  zoom_ = std::max(0.25f, std::trunc(zoom * 4) / 4);
  queue_draw();
}

void PatchBayArea::apply_zoom() {
  // Every expose event comes through here, so an unchanged zoom must cost nothing. Quarters are
  // exact in binary, which makes the plain comparison of float and double reliable.
  if (zoom_ == gnome_canvas()->pixels_per_unit) return;
  gnome_canvas_set_pixels_per_unit(gnome_canvas(), zoom_);
  for (const auto& [name, module] : modules_) module->zoom(zoom_);
  // Brings the items up to date at once, as the drawing of this same expose event comes next.
  gnome_canvas_update_now(gnome_canvas());
}

void PatchBayArea::add_module(std::unique_ptr<Module> module) {
  const std::string name = module->name();
  modules_.emplace(name, std::move(module));
}

PatchBayArea::Modules::const_iterator PatchBayArea::first_of(const std::string& name) const {
  // lower_bound gives the earliest of several equal names, which find would not promise. It also
  // gives the next greater name when there is no match, hence the check.
  const auto first = modules_.lower_bound(name);
  return first != modules_.end() && first->first == name ? first : modules_.end();
}

Module* PatchBayArea::find_module(const std::string& name) const {
  const auto module = first_of(name);
  return module != modules_.end() ? module->second.get() : nullptr;
}

// Removes one module only; another one of the same name can be found from then on.
void PatchBayArea::remove_module(const std::string& name) {
  const auto module = first_of(name);
  if (module == modules_.end()) {
    std::cerr << "[PatchBayArea::remove_module] Unable to find module!" << std::endl;
    return;
  }
  modules_.erase(module);
}

void PatchBayArea::rename_module(const std::string& old_name, const std::string& new_name) {
  const auto module = first_of(old_name);
  if (module == modules_.end()) {
    std::cerr << "[PatchBayArea::rename_module] Failed to find module " << old_name << std::endl;
    return;
  }
  // A key can't be changed in place. Taking the node out and putting it back leaves the Module at
  // its address, so pointers and references to it stay valid.
  auto entry = modules_.extract(module);
  entry.key() = new_name;
  entry.mapped()->set_name(new_name);
  // Goes behind modules that already have the new name, and so stays hidden from find_module until
  // those are gone.
  modules_.insert(std::move(entry));
}

Port* PatchBayArea::find_port(const std::string& module_name, const std::string& port_name) const {
  const Module* module = find_module(module_name);
  Port* port = module ? module->find_port(port_name) : nullptr;
  if (!port) {
    std::cerr << "[PatchBayArea::find_port] Failed to find port " << module_name << ":" << port_name
              << std::endl;
  }
  return port;
}

Connection* PatchBayArea::get_connection(const Port& a, const Port& b) const {
  for (Connection* connection : a.connections_) {
    // Takes the end that is not a, so two ports count as connected whichever of them is the
    // source.
    const Port& other = &connection->source == &a ? connection->destination : connection->source;
    if (&other == &b) return connection;
  }
  return nullptr;
}

Connection* PatchBayArea::add_connection(Port& source, Port& destination) {
  // Null here means that the ports are already joined, in either direction; nothing is changed or
  // reported.
  if (get_connection(source, destination)) return nullptr;
  connections_.push_back(std::make_unique<Connection>(root_, source, destination));
  Connection* connection = connections_.back().get();
  source.connections_.push_back(connection);
  destination.connections_.push_back(connection);
  return connection;
}

Connection* PatchBayArea::add_connection(const std::string& source_module,
                                         const std::string& source_port,
                                         const std::string& destination_module,
                                         const std::string& destination_port) {
  Port* source = find_port(source_module, source_port);
  // Both ports are looked up before either is tested, so that find_port reports each missing one.
  // The message below names just one, the source if both are missing.
  Port* destination = find_port(destination_module, destination_port);
  if (source && destination) return add_connection(*source, *destination);
  std::cerr << "Unable to find port "
            << (source ? destination_module + ":" + destination_port
                       : source_module + ":" + source_port)
            << " to make connection." << std::endl;
  return nullptr;
}

void PatchBayArea::remove_connection(Connection* connection) {
  // Looks for the address before following it, so null or a connection that the area doesn't hold
  // is ignored.
  const auto found = std::ranges::find(connections_, connection, &std::unique_ptr<Connection>::get);
  if (found == connections_.end()) return;
  // Both ports must forget the connection before the erase below destroys it, as its ends are read
  // from the object itself.
  std::erase(connection->source.connections_, connection);
  std::erase(connection->destination.connections_, connection);
  connections_.erase(found);
}

bool PatchBayArea::remove_connection(const std::string& source_module,
                                     const std::string& source_port,
                                     const std::string& destination_module,
                                     const std::string& destination_port) {
  const Port* destination = find_port(destination_module, destination_port);
  const Port* source = find_port(source_module, source_port);
  Connection* connection = source && destination ? get_connection(*source, *destination) : nullptr;
  if (!connection) {
    std::cerr << "Couldn't find connection." << std::endl;
    return false;
  }
  remove_connection(connection);
  return true;
}

}  // namespace PatchBay
