/*
 * Wraps the C items of the GNOME canvas in objects that create them in a parent group and take
 * them off the canvas when they go. Group remembers its position to turn absolute places into
 * relative moves. Text keeps two sizes apart: the one shown, which follows the zoom, and the one
 * measured for the layout, which doesn't.
 */
#include "synthclient/gui/canvas/item.hh"

#include <gtkmm/widget.h>

#include <cmath>

namespace PatchBay {

Item::Item(GnomeCanvasGroup* parent, GType type)
    : item_(gnome_canvas_item_new(parent, type, nullptr)) {
  // The group may drop its reference first; this one keeps item_ usable until the destructor.
  g_object_ref(item_);
}

Item::Item(Group& parent, GType type) : Item(GNOME_CANVAS_GROUP(parent.gobj()), type) {}

Item::~Item() {
  // Giving up the reference alone would leave the item on the canvas, since its group still holds
  // one.
  gtk_object_destroy(GTK_OBJECT(item_));
  g_object_unref(item_);
}

Group::Group(GnomeCanvasGroup* parent, Point position) : Item(parent, GNOME_TYPE_CANVAS_GROUP) {
  set_position(position);
}

void Group::set_position(Point position) {
  // Its properties "x" and "y" would change it without a redraw.
  gnome_canvas_item_move(gobj(), position.x - position_.x, position.y - position_.y);
  position_ = position;
}

Rect::Rect(Group& parent, Point corner, uint32_t colour) : Item(parent, GNOME_TYPE_CANVAS_RECT) {
  set("x2", corner.x, "y2", corner.y, "fill-color-rgba", colour);
}

Text::Text(Group& parent, const std::string& text, int size, int weight, uint32_t colour)
    : Item(parent, GNOME_TYPE_CANVAS_TEXT), size_(size), weight_(weight) {
  set("weight", weight, "fill-color-rgba", colour);
  // A text that is made while the canvas is zoomed has the right size at once.
  zoom(gobj()->canvas->pixels_per_unit);
  set_text(text);
}

void Text::set_text(const std::string& text) {
  set("text", text.c_str());
  // Measured with size_, never with the zoomed size: at zoom 1.25 a text of 10000 is shown at
  // 12500 but keeps its width and height.
  const auto layout = Glib::wrap(GTK_WIDGET(gobj()->canvas))->create_pango_layout(text);
  Pango::FontDescription font;
  font.set_size(size_);
  font.set_weight(static_cast<Pango::Weight>(weight_));
  layout->set_font_description(font);
  layout->get_pixel_size(width_, height_);
}

void Text::zoom(double zoom) { set("size", static_cast<int>(std::lround(zoom * size_))); }

Line::Line(Group& parent, uint32_t colour) : Item(parent, GNOME_TYPE_CANVAS_LINE) {
  set("fill-color-rgba", colour, "width-units", 1.0, "cap-style", GDK_CAP_ROUND);
}

void Line::set_ends(Point from, Point to) {
  GnomeCanvasPoints* points = gnome_canvas_points_new(2);
  points->coords[0] = from.x;
  points->coords[1] = from.y;
  points->coords[2] = to.x;
  points->coords[3] = to.y;
  set("points", points);
  gnome_canvas_points_free(points);
}

}  // namespace PatchBay
