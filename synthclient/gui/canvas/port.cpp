/*
 * Draws a port as a coloured box with a label inside its module and keeps the lines attached to it
 * up to date. A port's position is relative to its module, so both positions are added to get
 * canvas coordinates.
 */
#include <algorithm>

#include "synthclient/gui/canvas/connection.hh"

namespace PatchBay {

Port::Port(Module& module, const std::string& name, bool is_input, uint32_t colour)
    : Group(module, {}),
      module_(module),
      name_(name),
      is_input_(is_input),
      colour_(colour),
      box_(*this, {}, colour),
      label_(*this, name, 8000, 200, 0xffffffff) {
  box_.set("outline-color-rgba", 0x8899aaff, "width-units", 0.5);
  fit(label_width());
}

// Tells the canvas while name, module and connections can still be read.
Port::~Port() { module_.canvas().port_is_going(*this); }

void Port::set_name(const std::string& name) {
  name_ = name;
  label_.set_text(name);
  module_.resize();
}

void Port::fit(double width) {
  width_ = width;
  box_.set("x2", width, "y2", height());
  // Leaves one unit to the left of the text: a label 30 wide is centred at 16 and covers 1 to 31.
  label_.set_centre({label_.width() / 2.0 + 1, height() / 2});
}

Point Port::connection_point() const {
  return module_.position() + position() + Point{is_input_ ? 0 : width_, height() / 2};
}

void Port::update_connections() {
  for (Connection* connection : connections_) connection->update_location();
}

void Port::hilite(bool on) {
  for (Connection* connection : connections_) {
    connection->hilite(on);
    if (on) connection->raise_to_top();
  }
  // Lightens red, green and blue by 0x33 and leaves alpha alone: 0x3f5885ff becomes 0x728bb8ff. A
  // channel above 0xcc would carry into the one before it.
  box_.set("fill-color-rgba", on ? colour_ + 0x33333300 : colour_);
}

void Port::select() { box_.set("fill-color-rgba", 0xff0000ff); }

double Port::distance(Point point) const {
  const Point at = point - module_.position() - position();
  // Zero inside the box, otherwise the larger of the horizontal and vertical gaps, not their
  // diagonal: 3 to the right and 4 below gives 4.
  return std::max({-at.x, at.x - width_, -at.y, at.y - height(), 0.0});
}

}  // namespace PatchBay
