#pragma once

#include <libgnomecanvas/libgnomecanvas.h>

#include <cstdint>
#include <string>

namespace PatchBay {

/// Canvas units: pixels at zoom 1.
struct Point {
  double x = 0, y = 0;

  Point operator+(Point other) const { return {x + other.x, y + other.y}; }
  Point operator-(Point other) const { return {x - other.x, y - other.y}; }
  bool operator==(const Point&) const = default;
};

class Group;

/// Owns one item of a GNOME canvas, which only shows it: the pointer is PatchBayArea's business.
/// An item stays valid when the canvas or the item's group goes first.
class Item {
 public:
  virtual ~Item();
  Item(const Item&) = delete;
  Item& operator=(const Item&) = delete;

  /// GNOME canvas's name of a property and its value, of just the property's type; and so on.
  /// Colours are 0xRRGGBBAA.
  template <typename... Properties>
  void set(Properties... properties) {
    gnome_canvas_item_set(item_, properties..., nullptr);
  }
  void raise_to_top() { gnome_canvas_item_raise_to_top(item_); }

  GnomeCanvasItem* gobj() const { return item_; }

 protected:
  Item(GnomeCanvasGroup* parent, GType type);
  Item(Group& parent, GType type);

 private:
  GnomeCanvasItem* const item_;
};

class Group : public Item {
 public:
  Group(GnomeCanvasGroup* parent, Point position);
  Group(Group& parent, Point position) : Group(GNOME_CANVAS_GROUP(parent.gobj()), position) {}

  /// Inside its own group.
  Point position() const { return position_; }
  void set_position(Point position);

 private:
  Point position_;
};

/// From its group's position to `corner`.
class Rect : public Item {
 public:
  Rect(Group& parent, Point corner, uint32_t colour);
};

/// One line of text.
class Text : public Item {
 public:
  /// `size` is Pango's, at zoom 1.
  Text(Group& parent, const std::string& text, int size, int weight, uint32_t colour);

  void set_text(const std::string& text);
  void set_centre(Point centre) { set("x", centre.x, "y", centre.y); }
  /// Letters don't grow with the canvas by themselves.
  void zoom(double zoom);

  // At zoom 1, whatever the zoom is: so it has no influence on the layout.
  int width() const { return width_; }
  int height() const { return height_; }

 private:
  const int size_, weight_;
  int width_ = 0, height_ = 0;
};

class Line : public Item {
 public:
  Line(Group& parent, uint32_t colour);
  void set_ends(Point from, Point to);
};

}  // namespace PatchBay
