/*
 * Lays out and moves a box that has a title and, below it, one row for each port, inputs at the
 * left and outputs at the right. resize works out all sizes and places from the texts, then lets
 * the lines follow; adding, removing or renaming can lead there. move_to shifts the whole group,
 * so it has just the lines to update.
 */
#include <algorithm>

#include "synthclient/gui/canvas/connection.hh"

namespace PatchBay {

Module::Module(PatchBayArea& canvas, const std::string& name, Point position)
    : Group(canvas.root_, position),
      canvas_(canvas),
      name_(name),
      box_(*this, {}, 0x1f2a3cff),
      title_(*this, name, 10000, 400, 0xddeeffff) {
  box_.set("join-style", GDK_JOIN_ROUND);
  set_outline(0x8899aaff, 1);
  raise();
  resize();
}

Module::~Module() { canvas_.module_is_going(*this); }

Port* Module::find_port(const std::string& name) const {
  for (const auto& port : ports_) {
    if (port->name() == name) return port.get();
  }
  return nullptr;
}

void Module::append_port(std::unique_ptr<Port> port, bool resize) {
  ports_.push_back(std::move(port));
  if (resize) this->resize();
}

void Module::remove_port(const std::string& name, bool resize) {
  std::erase_if(ports_, [&](const auto& port) { return port->name() == name; });
  if (resize) this->resize();
}

void Module::set_name(const std::string& name) {
  name_ = name;
  title_.set_text(name);
  resize();
}

void Module::resize() {
  double inputs = 0, outputs = 0;  // the widths of the two columns
  for (const auto& port : ports_) {
    double& column = port->is_input() ? inputs : outputs;
    column = std::max(column, port->label_width());
  }
  // With a title of 50, inputs of 30 and outputs of 40, the width is max(56, 35, 45) = 56, and
  // outputs start at 16. The columns may overlap, as no two ports share a row.
  width_ = std::max({title_.width() + 6.0, inputs + 5, outputs + 5});
  height_ = title_.height() + 2;
  for (const auto& port : ports_) {
    port->fit(port->is_input() ? inputs : outputs);
    port->set_position({port->is_input() ? 0 : width_ - outputs, height_});
    // A title 14 high and two ports of 12 give rows at 16 and 30, and a box 44 high.
    height_ += port->height() + 2;
  }
  box_.set("x2", width_, "y2", height_);
  title_.set_centre({width_ / 2, title_.height() / 2.0});
  // Comes last, because the ends of the lines depend on the places and widths set above.
  update_connections();
}

void Module::update_connections() {
  for (const auto& port : ports_) port->update_connections();
}

void Module::set_outline(uint32_t colour, double width) {
  box_.set("outline-color-rgba", colour, "width-units", width);
}

void Module::move_to(Point position) {
  set_position(position);
  update_connections();
}

void Module::zoom(double zoom) {
  title_.zoom(zoom);
  // No new layout is needed, for texts are measured at zoom 1.
  for (const auto& port : ports_) port->label_.zoom(zoom);
}

void Module::raise() {
  // The newest number is the greatest, so a module is on top exactly when its layer_ equals the
  // canvas's layers_; pointer_moved relies on that.
  layer_ = ++canvas_.layers_;
  raise_to_top();
  for (const auto& port : ports_) {
    for (Connection* connection : port->connections()) connection->raise_to_top();
  }
}

bool Module::contains(Point point) const {
  const Point at = point - position();
  return at.x >= 0 && at.x < width_ && at.y >= 0 && at.y < height_;
}

}  // namespace PatchBay
