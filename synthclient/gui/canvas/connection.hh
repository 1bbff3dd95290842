#pragma once

#include "synthclient/gui/canvas/patch_bay.hh"

namespace PatchBay {

/// The line between two ports, in the colour of the first. PatchBayArea owns it, and enters it in
/// the lists of both ports.
class Connection : public Line {
 public:
  Connection(Group& parent, Port& source, Port& destination)
      : Line(parent, line_colour(source)), source(source), destination(destination) {
    update_location();
  }

  static uint32_t line_colour(const Port& source) { return source.colour() + 0x44444400; }

  /// To be called whenever one of the ports has moved.
  void update_location() { set_ends(source.connection_point(), destination.connection_point()); }
  void hilite(bool on) { set("fill-color-rgba", on ? 0xff0000ff : line_colour(source)); }

  Port& source;
  Port& destination;
};

}  // namespace PatchBay
