// A slider that is set like any other while the pointer is on it. The further the pointer is
// dragged away above or below, the finer it moves: a fan between the two shows the steps grow.

#include <gtk/gtk.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <utility>

#include "sampler/ui/widgets.h"
#include "sampler/ui/widgets/slider_range.h"

namespace {

constexpr int kWidth = 128, kHeight = 24;
constexpr int kTrough = 8, kHandleHeight = 20;  // pixels from top to bottom
constexpr int kHandle = 10;                     // and from left to right
constexpr int kReach = 12;      // pixels beside the slider that still count as on it
constexpr double kHalved = 30;  // pixels away from there, steps are half as large

struct FanSlider {
  GtkDrawingArea parent;
  SliderRange range;

  bool dragged;
  double pointed;  // the value under the pointer, which may lie outside of the range
  double x, y;     // where the pointer was last

  GdkWindow* fan;      // null while it is closed
  GdkRectangle place;  // of the fan, in the slider's pixels
};
using FanSliderClass = GtkDrawingAreaClass;
G_DEFINE_TYPE(FanSlider, fan_slider, GTK_TYPE_DRAWING_AREA)

FanSlider* cast(gpointer object) {
  return G_TYPE_CHECK_INSTANCE_CAST(object, fan_slider_get_type(), FanSlider);
}

/// The value's distance between two pixels.
double per_pixel(const FanSlider* slider) {
  const int width = GTK_WIDGET(slider)->allocation.width - kHandle;
  return (slider->range.upper - slider->range.lower) / std::max(width - 1, 1);
}

/// Where the middle of the handle is for a value.
double x_of(const FanSlider* slider, double value) {
  return kHandle / 2.0 + (value - slider->range.lower) / per_pixel(slider);
}
double handle_x(const FanSlider* slider) { return x_of(slider, slider->range.value); }

/// Pixels between the slider and the pointer; negative above it.
double distance(const FanSlider* slider) {
  const double below = slider->y - GTK_WIDGET(slider)->allocation.height - kReach;
  return below > 0 ? below : std::min(slider->y + kReach, 0.0);
}

double fineness(const FanSlider* slider) { return 1 + std::abs(distance(slider)) / kHalved; }

/// From the slider's edge to the pointer, in the slider's pixels.
struct Fan {
  double near_x, near_y, far_x, far_y;
  double half_width;  // at the pointer
  std::array<GdkPoint, 4> corners() const {
    const auto point = [](double x, double y) {
      return GdkPoint{static_cast<int>(x), static_cast<int>(y)};
    };
    return {point(near_x - kHandle / 2, near_y), point(near_x + kHandle / 2, near_y),
            point(far_x + half_width, far_y), point(far_x - half_width, far_y)};
  }
};
Fan fan_of(const FanSlider* slider) {
  const double away = distance(slider);
  const double edge = away > 0 ? GTK_WIDGET(slider)->allocation.height : 0;
  return {handle_x(slider), edge, slider->x, slider->y, kHandle + std::abs(away) / 3};
}

// ---- Drawing

/// A box with round corners.
void fill_box(cairo_t* cairo, const GdkColor& color, double x, double y, double width,
              double height) {
  constexpr double kRadius = 1.5;
  gdk_cairo_set_source_color(cairo, &color);
  cairo_set_line_width(cairo, 2 * kRadius);
  cairo_set_line_join(cairo, CAIRO_LINE_JOIN_ROUND);
  cairo_rectangle(cairo, x + kRadius, y + kRadius, width - 2 * kRadius, height - 2 * kRadius);
  cairo_fill_preserve(cairo);
  cairo_stroke(cairo);
}

void draw_slider(FanSlider* slider, cairo_t* cairo) {
  GtkWidget* const widget = GTK_WIDGET(slider);
  const GtkStyle* const style = widget->style;
  const int width = widget->allocation.width, height = widget->allocation.height;
  const bool sensitive = gtk_widget_is_sensitive(widget);
  const GtkStateType state = sensitive ? GTK_STATE_NORMAL : GTK_STATE_INSENSITIVE;
  const bool has_focus = gtk_widget_has_focus(widget);
  const GdkColor& chosen = style->bg[GTK_STATE_SELECTED];

  const int top = (height - kTrough) / 2;
  fill_box(cairo, style->dark[state], 0, top, width, kTrough);
  fill_box(cairo, style->base[state], 1, top + 1, width - 2, kTrough - 2);
  const double x = std::round(handle_x(slider));
  // From the value that changes nothing: the left end, or the middle of -1 to 1.
  const double zero = std::clamp(0.0, slider->range.lower, slider->range.upper);
  const double from = zero > slider->range.lower ? std::round(x_of(slider, zero)) : 1;
  if (sensitive && x != from) {
    fill_box(cairo, chosen, std::min(x, from), top + 1, std::abs(x - from), kTrough - 2);
  }

  const double left = x - kHandle / 2.0;
  const int up = (height - kHandleHeight) / 2;
  const GdkColor& edge = has_focus ? chosen : style->text_aa[state];
  fill_box(cairo, edge, left, up, kHandle, kHandleHeight);
  fill_box(cairo, style->light[state], left + 1, up + 1, kHandle - 2, kHandleHeight - 2);
  fill_box(cairo, edge, x - 1.5, up + 5, 3, kHandleHeight - 10);
}

void draw_fan(FanSlider* slider, cairo_t* cairo) {
  const GtkStyle* const style = GTK_WIDGET(slider)->style;
  const Fan fan = fan_of(slider);
  cairo_translate(cairo, -slider->place.x, -slider->place.y);
  gdk_cairo_set_source_color(cairo, &style->base[GTK_STATE_NORMAL]);
  cairo_paint(cairo);

  // Lines that are as close as these on the slider lie that far apart under the pointer.
  constexpr double kNear = 4;
  const double far = kNear * fineness(slider);
  const double first = std::fmod(fan.near_x, kNear) / kNear;
  cairo_set_line_width(cairo, 1);
  gdk_cairo_set_source_color(cairo, &style->bg[GTK_STATE_NORMAL]);
  for (double line = first - std::ceil(fan.half_width / far); line * far < fan.half_width; ++line) {
    cairo_move_to(cairo, fan.near_x + line * kNear, fan.near_y);
    cairo_line_to(cairo, fan.far_x + line * far, fan.far_y);
  }
  cairo_stroke(cairo);

  cairo_set_line_width(cairo, 2);
  gdk_cairo_set_source_color(cairo, &style->bg[GTK_STATE_SELECTED]);
  cairo_move_to(cairo, fan.near_x, fan.near_y);
  cairo_line_to(cairo, fan.far_x, fan.far_y);
  cairo_stroke(cairo);
  for (const GdkPoint& corner : fan.corners()) cairo_line_to(cairo, corner.x, corner.y);
  cairo_close_path(cairo);
  gdk_cairo_set_source_color(cairo, &style->fg[GTK_STATE_NORMAL]);
  cairo_stroke(cairo);
}

gboolean expose(GtkWidget* widget, GdkEventExpose* event) {
  FanSlider* const slider = cast(widget);
  cairo_t* const cairo = gdk_cairo_create(event->window);
  gdk_cairo_region(cairo, event->region);
  cairo_clip(cairo);
  event->window == slider->fan ? draw_fan(slider, cairo) : draw_slider(slider, cairo);
  cairo_destroy(cairo);
  return false;
}

// ---- The fan

void close_fan(FanSlider* slider) {
  if (!slider->fan) return;
  gdk_window_set_user_data(slider->fan, nullptr);
  gdk_window_destroy(std::exchange(slider->fan, nullptr));
}

void show_fan(FanSlider* slider) {
  if (distance(slider) == 0) return close_fan(slider);
  GtkWidget* const widget = GTK_WIDGET(slider);
  if (!slider->fan) {
    GdkWindowAttr attributes{};
    attributes.window_type = GDK_WINDOW_TEMP;
    attributes.wclass = GDK_INPUT_OUTPUT;
    attributes.event_mask = GDK_EXPOSURE_MASK;
    attributes.width = attributes.height = 1;
    slider->fan = gdk_window_new(gtk_widget_get_root_window(widget), &attributes, 0);
    gdk_window_set_user_data(slider->fan, slider);
  }
  const std::array<GdkPoint, 4> corners = fan_of(slider).corners();
  GdkRegion* const shape = gdk_region_polygon(corners.data(), corners.size(), GDK_WINDING_RULE);
  gdk_region_get_clipbox(shape, &slider->place);
  const auto& [left, top, width, height] = slider->place;
  int x, y;
  gdk_window_get_origin(widget->window, &x, &y);
  gdk_window_move_resize(slider->fan, x + left, y + top, width, height);
  gdk_window_shape_combine_region(slider->fan, shape, -left, -top);
  gdk_region_destroy(shape);
  gdk_window_invalidate_rect(slider->fan, nullptr, false);
  gdk_window_show(slider->fan);
}

// ---- Setting

void change(FanSlider* slider, double value) {
  if (!slider->range.set(value)) return;
  gtk_widget_queue_draw(GTK_WIDGET(slider));
  g_signal_emit_by_name(slider, "value-changed");
}

void drag_to(FanSlider* slider, double x, double y) {
  const double moved = x - slider->x;
  slider->x = x;
  slider->y = y;
  const double size = per_pixel(slider), fine = fineness(slider);
  slider->pointed += moved * size / fine;
  if (fine > 1) {
    slider->pointed = std::clamp(slider->pointed, slider->range.lower, slider->range.upper);
    change(slider, slider->pointed);
  } else {
    // The middle must be easy to find again.
    change(slider, std::abs(slider->pointed) < 0.6 * size ? 0 : slider->pointed);
  }
  show_fan(slider);
}

gboolean button_press(GtkWidget* widget, GdkEventButton* event) {
  FanSlider* const slider = cast(widget);
  if (event->button != 1 || event->type != GDK_BUTTON_PRESS) return event->button == 1;
  gtk_widget_grab_focus(widget);
  slider->dragged = true;
  slider->pointed = slider->range.value;
  slider->x = handle_x(slider);
  slider->y = event->y;
  // Whoever takes the handle takes it as it is; elsewhere it jumps to the pointer.
  if (std::abs(event->x - slider->x) <= kHandle) slider->x = event->x;
  drag_to(slider, event->x, event->y);
  return true;
}

void drop(FanSlider* slider) {
  slider->dragged = false;
  close_fan(slider);
}

gboolean button_release(GtkWidget* widget, GdkEventButton* event) {
  FanSlider* const slider = cast(widget);
  if (event->button != 1) return false;
  // GDK drops the move that leaves the slider's window, which may have been the last.
  if (slider->dragged) drag_to(slider, event->x, event->y);
  drop(slider);
  return true;
}

gboolean motion(GtkWidget* widget, GdkEventMotion* event) {
  FanSlider* const slider = cast(widget);
  if (slider->dragged) drag_to(slider, event->x, event->y);
  return true;
}

gboolean scroll(GtkWidget* widget, GdkEventScroll* event) {
  FanSlider* const slider = cast(widget);
  if (!slider->dragged) change(slider, slider->range.scrolled(event));
  return true;
}

gboolean key_press(GtkWidget* widget, GdkEventKey* event) {
  FanSlider* const slider = cast(widget);
  const std::optional<double> value = slider->range.keyed(event);
  if (!value || slider->dragged) return false;
  change(slider, *value);
  return true;
}

// Whatever takes the pointer away ends the drag.
gboolean grab_broken(GtkWidget* widget, GdkEventGrabBroken*) {
  drop(cast(widget));
  return false;
}
void unmap(GtkWidget* widget) {
  drop(cast(widget));
  GTK_WIDGET_CLASS(fan_slider_parent_class)->unmap(widget);
}
void state_changed(GtkWidget* widget, GtkStateType) {
  if (!gtk_widget_is_sensitive(widget)) drop(cast(widget));
}

void size_request(GtkWidget*, GtkRequisition* size) { *size = {kWidth, kHeight}; }

void fan_slider_class_init(FanSliderClass* type) {
  GtkWidgetClass* const widget = GTK_WIDGET_CLASS(type);
  widget->size_request = size_request;
  widget->expose_event = expose;
  widget->button_press_event = button_press;
  widget->button_release_event = button_release;
  widget->motion_notify_event = motion;
  widget->scroll_event = scroll;
  widget->key_press_event = key_press;
  widget->grab_broken_event = grab_broken;
  widget->unmap = unmap;
  widget->state_changed = state_changed;
  add_value_changed(type);
}

void fan_slider_init(FanSlider* slider) {
  GtkWidget* const widget = GTK_WIDGET(slider);
  gtk_widget_set_can_focus(widget, true);
  gtk_widget_add_events(widget, GDK_BUTTON_PRESS_MASK | GDK_BUTTON_RELEASE_MASK |
                                    GDK_BUTTON_MOTION_MASK | GDK_SCROLL_MASK | GDK_KEY_PRESS_MASK);
}

}  // namespace

GtkWidget* fan_slider_new(double value, double lower, double upper, double step) {
  FanSlider* const slider = cast(g_object_new(fan_slider_get_type(), nullptr));
  slider->range = {value, lower, upper, step};
  return GTK_WIDGET(slider);
}

void fan_slider_set_value(GtkWidget* slider, double value) {
  if (!cast(slider)->dragged && cast(slider)->range.set(value)) gtk_widget_queue_draw(slider);
}

double fan_slider_get_value(GtkWidget* slider) { return cast(slider)->range.value; }
