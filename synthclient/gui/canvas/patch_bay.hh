// A canvas on which modules with ports are dragged about and connected. It knows nothing of what
// they stand for: gestures become calls of `connect` and `disconnect`, and lines are drawn and
// removed only by the canvas's user.
//
// The area owns its modules and lines, a module its ports. Any of them may be removed at any time,
// also in the middle of a gesture. GTK thread only.
#pragma once

#include <gtkmm/layout.h>
#include <gtkmm/menu.h>

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "synthclient/gui/canvas/item.hh"

namespace PatchBay {

class Connection;
class Module;
class PatchBayArea;

/// The labelled box of one input or output.
class Port : public Group {
 public:
  Port(Module& module, const std::string& name, bool is_input, uint32_t colour);
  /// Its lines go, too, and any gesture that it is part of.
  ~Port() override;

  Module& module() const { return module_; }
  const std::string& name() const { return name_; }
  bool is_input() const { return is_input_; }
  uint32_t colour() const { return colour_; }
  /// The lines that end here. They belong to the area.
  const std::vector<Connection*>& connections() const { return connections_; }

  /// Lays out the module, too.
  virtual void set_name(const std::string& name);

  double width() const { return width_; }
  double height() const { return label_.height(); }
  /// Where lines end, in the canvas's units.
  Point connection_point() const;

  /// Brightens the port, and shows its lines in red above all others.
  void hilite(bool on);
  /// Shows that the next click on another port connects the two.
  void select();

 private:
  friend PatchBayArea;
  friend Module;

  double label_width() const { return label_.width() + 4; }
  /// All boxes on one side of a module are equally wide.
  void fit(double width);
  void update_connections();
  /// From the box to a point of the canvas, along the longer axis; 0 inside.
  double distance(Point point) const;

  Module& module_;
  std::string name_;
  const bool is_input_;
  const uint32_t colour_;
  std::vector<Connection*> connections_;
  double width_ = 0;
  Rect box_;
  Text label_;
};

/// The box of one node: its name, and a row for each port.
class Module : public Group {
 public:
  /// `canvas` draws it from now on, and owns it from `add_module` on.
  Module(PatchBayArea& canvas, const std::string& name, Point position);
  ~Module() override;

  PatchBayArea& canvas() const { return canvas_; }
  const std::string& name() const { return name_; }
  const std::vector<std::unique_ptr<Port>>& ports() const { return ports_; }
  /// The first of that name, or null.
  Port* find_port(const std::string& name) const;

  /// Adds it below the others. Whoever adds several ports lays out once, with the last one or by
  /// `resize`.
  void append_port(std::unique_ptr<Port> port, bool resize);
  /// Removes every port of that name, with its lines.
  void remove_port(const std::string& name, bool resize);
  /// Lays out title and ports.
  void resize();
  void set_outline(uint32_t colour, double width);

  double width() const { return width_; }
  double height() const { return height_; }
  virtual void move_to(Point position);

  // What the user does with it.

  /// A drag has ended; the module is where `position` says.
  virtual void store_location() {}
  /// Also a click with the middle button.
  virtual void on_double_click() {}
  virtual void show_menu(GdkEventButton*) {}

 private:
  friend PatchBayArea;

  void set_name(const std::string& name);
  void zoom(double zoom);
  /// Above the others, lines included.
  void raise();
  bool contains(Point point) const;
  void update_connections();

  PatchBayArea& canvas_;
  std::string name_;
  double width_ = 0, height_ = 0;
  unsigned layer_ = 0;  // of two modules, the one with the greater number covers the other
  Rect box_;
  Text title_;
  std::vector<std::unique_ptr<Port>> ports_;
};

/// It must go before the container that shows it: GTK would destroy it with that.
class PatchBayArea : public Gtk::Layout {
 public:
  PatchBayArea(double width, double height);
  ~PatchBayArea() override;

  double width() const { return width_; }
  double height() const { return height_; }
  /// The units that are scrolled out of view at the top left.
  Point scroll_offsets() const;
  void scroll_to(Point offsets);
  /// Whether the user sees one, or a part of it.
  bool has_module_in_view() const;
  /// In steps of a quarter, at least one. Shown with the next redraw.
  void set_zoom(float zoom);

  /// Modules may be built and added at any zoom. When another has the name already, this one is
  /// found by it only after that one has gone.
  void add_module(std::unique_ptr<Module> module);
  Module* find_module(const std::string& name) const;
  void remove_module(const std::string& name);
  void rename_module(const std::string& old_name, const std::string& new_name);

  /// Null, and a message, when there is none.
  Port* find_port(const std::string& module_name, const std::string& port_name) const;

  /// Draws a line, unless there is one between the two. Null when there is.
  Connection* add_connection(Port& source, Port& destination);
  Connection* add_connection(const std::string& source_module, const std::string& source_port,
                             const std::string& destination_module,
                             const std::string& destination_port);
  /// Does nothing when it has gone already.
  void remove_connection(Connection* connection);
  bool remove_connection(const std::string& source_module, const std::string& source_port,
                         const std::string& destination_module,
                         const std::string& destination_port);

 protected:
  /// The user joins or parts two ports: an output and an input, in this order.
  virtual void connect(Port& source, Port& destination) = 0;
  virtual void disconnect(Port& source, Port& destination) = 0;

  /// A click with the right button where no module is.
  virtual void show_menu(GdkEventButton*, Point) {}

 private:
  friend Port;
  friend Module;

  // ~Port and ~Module call these, so nobody can forget to. They end a gesture that began at it or
  // points to it, and clear every other pointer to it.

  void port_is_going(Port& port);
  void module_is_going(Module& module);

  using Modules = std::multimap<std::string, std::unique_ptr<Module>>;  // by name

  GnomeCanvas* gnome_canvas() const { return GNOME_CANVAS(gobj()); }
  Modules::const_iterator first_of(const std::string& name) const;
  /// In either direction.
  Connection* get_connection(const Port& a, const Port& b) const;
  void apply_zoom();

  // What the user does: gestures.cpp.

  Module* get_module_at(Point point) const;
  /// Also one that the pointer misses by a few pixels, if it hits nothing else.
  Port* get_port_at(Point point) const;

  bool pointer_event(GdkEvent* event);
  void button_pressed(GdkEventButton* event, Point at);
  void pointer_moved(Point at);
  void button_released(Point at);
  /// When another window, such as a dialog that came up, got the button's release.
  void abandon_gesture();

  void drop_module();
  /// On a port, or nowhere.
  void drop_line(Port* target);
  void end_line();
  void click(Port& port);
  void toggle_connection(Port& a, Port& b);
  void menu_disconnect_all();
  void hover(Port* port);
  void set_selected_port(Port* port);

  const double width_, height_;
  float zoom_ = 1;  // as asked for; the GNOME canvas knows the one that is shown
  Group root_;
  Rect background_;
  Modules modules_;
  std::vector<std::unique_ptr<Connection>> connections_;
  unsigned layers_ = 0;
  Gtk::Menu port_menu_;

  // The gesture that is going on, if any; there is one pointer only.

  Port* hovered_port_ = nullptr;
  Port* pressed_port_ = nullptr;       // button 1 went down there, and the pointer is still there
  Port* connect_from_port_ = nullptr;  // what the next click on a port is connected to
  Port* selected_port_ = nullptr;      // the same, if it was clicked: it is red
  Port* menu_port_ = nullptr;
  Port* dragged_from_ = nullptr;
  std::unique_ptr<Line> dragged_line_;
  Module* dragged_module_ = nullptr;
  Point grip_;  // where it is held, from its top left corner
};

}  // namespace PatchBay
