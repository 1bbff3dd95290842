// What both sliders have in common: their value, and what steps it.
#pragma once

#include <gdk/gdkkeysyms.h>
#include <gtk/gtk.h>

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

struct SliderRange {
  double value, lower, upper, step;

  /// Keeps it inside the range. Answers whether that changes it.
  bool set(double wanted) {
    wanted = std::clamp(wanted, lower, upper);
    return std::exchange(value, wanted) != wanted;
  }

  /// The value so many steps away, at a multiple of the step: that leads back to round numbers.
  double stepped(int count) const {
    constexpr double kNearly = 0.001;  // The engine's floats miss the multiples by a little.
    const double steps = value / step;
    return step * (count + (count > 0 ? std::floor(steps + kNearly) : std::ceil(steps - kNearly)));
  }
  double scrolled(const GdkEventScroll* event) const {
    const bool up = event->direction == GDK_SCROLL_UP || event->direction == GDK_SCROLL_RIGHT;
    return stepped(up ? 1 : -1);
  }
  /// Nothing for a key that sliders don't use.
  std::optional<double> keyed(const GdkEventKey* event) const {
    if (event->state & (GDK_CONTROL_MASK | GDK_MOD1_MASK)) return {};
    const int page = std::max(1, static_cast<int>((upper - lower) / step / 10));
    switch (event->keyval) {
      case GDK_Right:
      case GDK_KP_Right:
      case GDK_Up:
      case GDK_KP_Up:
        return stepped(1);
      case GDK_Left:
      case GDK_KP_Left:
      case GDK_Down:
      case GDK_KP_Down:
        return stepped(-1);
      case GDK_Page_Up:
      case GDK_KP_Page_Up:
        return stepped(page);
      case GDK_Page_Down:
      case GDK_KP_Page_Down:
        return stepped(-page);
      case GDK_Home:
      case GDK_KP_Home:
        return lower;
      case GDK_End:
      case GDK_KP_End:
        return upper;
      default:
        return {};
    }
  }
};

/// Gives a widget's class the signal "value-changed".
inline void add_value_changed(gpointer type) {
  g_signal_new("value-changed", G_TYPE_FROM_CLASS(type), G_SIGNAL_RUN_LAST, 0, nullptr, nullptr,
               g_cclosure_marshal_VOID__VOID, G_TYPE_NONE, 0);
}
