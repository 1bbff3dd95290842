// Draws a patch's sample, and moves its play and loop points.

#include <gtk/gtk.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <string>
#include <utility>
#include <vector>

#include "sampler/engine/patch.h"
#include "sampler/ui/sections.h"
#include "sampler/ui/widgets.h"

namespace {

// GObject allocates this zero-filled and runs no constructors, so the members have to be plain
// data. The parent must stay first, because a pointer to the widget is also used as a pointer to
// this.
struct Waveform {
  GtkWidget parent;
  int interactive;
  int width, height;
  float range_start, range_stop;  // fractions of the sample
  int patch;
  // The sample as of the last expose. It serves for comparison and isn't read through, as the
  // patch may have replaced the sample since.
  const float* drawn;  // the sample
};
using WaveformClass = GtkWidgetClass;
// Defines waveform_get_type and expects waveform_init and waveform_class_init below, under exactly
// these names.
G_DEFINE_TYPE(Waveform, waveform, GTK_TYPE_WIDGET)

/// GLib's check of an argument, with its warning.
bool is_waveform(gconstpointer object, const char* function, const std::string& name) {
  const bool is_one = G_TYPE_CHECK_INSTANCE_TYPE(object, waveform_get_type());
  // Null is reported as "wf != NULL" and an object of another type as "IS_WAVEFORM (wf)".
  const std::string check = object ? "IS_WAVEFORM (" + name + ")" : name + " != NULL";
  if (!is_one) g_return_if_fail_warning(nullptr, function, check.c_str());
  return is_one;
}

// Checks nothing itself, so functions that are handed a widget ask is_waveform first.
Waveform* cast(gpointer object) { return static_cast<Waveform*>(object); }

/// The frames that are shown; the last one isn't.
struct Shown {
  int first, last;
  int count() const { return last - first; }
};
Shown shown_frames(const Waveform* wf) {
  // A negative count is taken as an empty sample. With 1000 frames, the range 0.5 to 0.75 gives
  // the frames from 500 up to, but not including, 750.
  const int frames = std::max(patch_get_frames(wf->patch), 0);
  // Fractions may lie a little above 1.
  const auto frame = [frames](double fraction) {
    return std::min(static_cast<int>(frames * fraction), frames);
  };
  return {frame(wf->range_start), frame(wf->range_stop)};
}

// ---- Drawing

struct Canvas {
  GdkWindow* window;
  GdkGC* gc;
  int width, height;

  void color(double red, double green, double blue) const {
    const GdkColor color{0, static_cast<uint16_t>(red), static_cast<uint16_t>(green),
                         static_cast<uint16_t>(blue)};
    gdk_gc_set_rgb_fg_color(gc, &color);
  }
  void line(int x1, int y1, int x2, int y2) const { gdk_draw_line(window, gc, x1, y1, x2, y2); }
  /// Where a sample value is drawn. Those far outside of -1 to 1 would be too large for X.
  int y(float value) const {
    // Positive values go downwards: at height 64, -1 is row 0, 0 is row 32 and 0.5 is row 48.
    return static_cast<int>((std::clamp(value, -4.0f, 4.0f) + 1) * 0.5 * height);
  }
};

void draw_grid(const Canvas& canvas) {
  // At least 1 each, since both are divided by below and a very low widget would give 0.
  const int middle = std::max(canvas.height / 2, 1), grid = std::max(canvas.height / 8, 1);
  std::vector<GdkPoint> dots;
  for (int x = grid; x < canvas.width; x += grid) dots.push_back({x, 0});
  for (int y = 0; y < canvas.height; ++y) {
    // 1 in the middle row, falling to 0 at the top: with 64 rows, row 16 gets 0.5. The colours are
    // mixed by it, so the picture is brightest in the middle.
    const double v = 1 - static_cast<double>(std::abs(y - middle)) / middle;
    canvas.color(0, 0, (1 - v) * 5000 + v * 20000);
    canvas.line(0, y, canvas.width - 1, y);
    if (y == middle) {
      canvas.color(0, 15000, 30000);
    } else {
      canvas.color(0, (1 - v) * 5000 + v * 10000, (1 - v) * 15000 + v * 30000);
    }
    if (y % grid == 0) {
      canvas.line(0, y, canvas.width - 1, y);
    } else {
      // The same dots are drawn again in each of these rows and add up to vertical lines that take
      // on the shade of the row.
      for (GdkPoint& dot : dots) dot.y = y;
      gdk_draw_points(canvas.window, canvas.gc, dots.data(), static_cast<int>(dots.size()));
    }
  }
}

/// The left side of interleaved frames, brighter between the play points.
struct SampleLine {
  const Canvas& canvas;
  const float* frames;
  PatchPoints points;

  void color(int frame) const {
    // Both play points belong to what is played.
    const bool played = points.sample_start <= frame && frame <= points.sample_stop;
    played ? canvas.color(0, 40000, 60000) : canvas.color(0, 20000, 30000);
  }

  /// A column for each pixel, from the lowest to the highest of its frames, joined to the one
  /// before.
  void draw_columns(const Shown& shown) const {
    float last_min = 0, last_max = 0;
    int64_t rest = 0;  // spreads the frames evenly
    int frame = shown.first;
    for (int x = 0; x < canvas.width; ++x) {
      // Rounds up, then keeps in rest what was handed out too much, in frames times the width. 10
      // frames on 4 pixels give columns of 3, 2, 3 and 2. With more frames than pixels, as draw
      // makes sure, no column is empty.
      const int64_t count = (shown.count() - rest + canvas.width - 1) / canvas.width;
      rest += count * canvas.width - shown.count();
      float min = 2, max = -2;
      for (const int end = frame + static_cast<int>(count); frame < end; ++frame) {
        min = std::min(min, frames[2 * frame]);
        max = std::max(max, frames[2 * frame]);
      }
      // The loop has stepped past the column, so its last frame decides the colour.
      color(frame - 1);
      const int last_x = std::max(x - 1, 0);
      // Only columns whose spans don't meet need joining. A step from 0.5 to -0.5 at height 64
      // gets a line from row 48 to row 16.
      if (max < last_min) {
        canvas.line(last_x, canvas.y(last_min), x, canvas.y(max));
      } else if (last_max < min) {
        canvas.line(last_x, canvas.y(last_max), x, canvas.y(min));
      }
      canvas.line(x, canvas.y(min), x, canvas.y(max));
      last_min = min;
      last_max = max;
    }
  }

  /// A line from frame to frame.
  void draw_frames(const Shown& shown) const {
    int last_x = 0, last_y = canvas.height / 2;
    int rest = 0, frame = shown.first;
    for (int x = 0; x < canvas.width; ++x) {
      // A frame is drawn at the pixel where the sum reaches the width. 2 frames on 5 pixels give
      // sums of 2, 4 and 6, so the first is at pixel 2 and the second at pixel 4, the last one.
      rest += shown.count();
      if (rest < canvas.width) continue;
      rest -= canvas.width;
      const int y = canvas.y(frames[2 * frame]);
      color(frame++);
      canvas.line(last_x, last_y, x, y);
      last_x = x;
      last_y = y;
    }
  }
};

void draw(const Waveform* wf, const Canvas& canvas) {
  draw_grid(canvas);
  const float* const frames = patch_get_sample(wf->patch);
  const Shown shown = shown_frames(wf);
  // Without a sample or a frame to show, the grid stands alone. This also keeps the division by
  // the count in mark from meeting 0.
  if (!frames || shown.count() <= 0) return;
  const PatchPoints points = patch_get_points(wf->patch);
  const SampleLine line{canvas, frames, points};
  canvas.width < shown.count() ? line.draw_columns(shown) : line.draw_frames(shown);

  canvas.color(50000, 30000, 20000);
  const auto mark = [&](int frame) {
    const double x = (frame - shown.first) * (static_cast<double>(canvas.width) / shown.count());
    if (x < 0 || x >= canvas.width) return;  // X would draw what is far outside somewhere inside.
    canvas.line(static_cast<int>(x), 0, static_cast<int>(x), canvas.height - 1);
  };
  // A loop that begins at the first frame shown, or before it, gets no marker there. An end at
  // frame 999 of 1000 does get one, since shown.last is 1000.
  if (shown.first < points.loop_start) mark(points.loop_start);
  if (points.loop_stop < shown.last) mark(points.loop_stop);
}

// ---- The widget

void waveform_realize(GtkWidget* widget) {
  if (!is_waveform(widget, __func__, "widget")) return;
  gtk_widget_set_realized(widget, true);
  GdkWindowAttr attributes{};
  attributes.window_type = GDK_WINDOW_CHILD;
  attributes.wclass = GDK_INPUT_OUTPUT;
  attributes.x = widget->allocation.x;
  attributes.y = widget->allocation.y;
  attributes.width = widget->allocation.width;
  attributes.height = widget->allocation.height;
  attributes.visual = gtk_widget_get_visual(widget);
  attributes.colormap = gtk_widget_get_colormap(widget);
  // The window gets only the events named here; without the button mask, no click would reach
  // waveform_button_press.
  attributes.event_mask = gtk_widget_get_events(widget) | GDK_EXPOSURE_MASK |
                          GDK_POINTER_MOTION_MASK | GDK_POINTER_MOTION_HINT_MASK |
                          GDK_BUTTON_PRESS_MASK | GDK_BUTTON_RELEASE_MASK;
  widget->window = gdk_window_new(gtk_widget_get_parent_window(widget), &attributes,
                                  GDK_WA_X | GDK_WA_Y | GDK_WA_VISUAL | GDK_WA_COLORMAP);
  // GTK finds the widget for an event through this pointer.
  gdk_window_set_user_data(widget->window, widget);
  // Attaching may return another style than the one passed in, so the result has to be kept.
  widget->style = gtk_style_attach(widget->style, widget->window);
  gtk_style_set_background(widget->style, widget->window, GTK_STATE_ACTIVE);
}

void waveform_size_request(GtkWidget* widget, GtkRequisition* size) {
  if (!is_waveform(widget, __func__, "widget")) return;
  *size = {cast(widget)->width, cast(widget)->height};
}

void waveform_size_allocate(GtkWidget* widget, GtkAllocation* allocation) {
  if (!is_waveform(widget, __func__, "widget")) return;
  g_return_if_fail(allocation != NULL);
  widget->allocation = *allocation;
  // The size received replaces the one asked for: waveform_size_request reports it from now on,
  // and waveform_button_press turns pixels into frames with it.
  cast(widget)->width = allocation->width;
  cast(widget)->height = allocation->height;
  // Without a window there is nothing to move yet; waveform_realize will take the allocation
  // stored above.
  if (!gtk_widget_get_realized(widget)) return;
  gdk_window_move_resize(widget->window, allocation->x, allocation->y, allocation->width,
                         allocation->height);
}

gboolean waveform_expose(GtkWidget* widget, GdkEventExpose* event) {
  if (!is_waveform(widget, __func__, "widget")) return false;
  g_return_val_if_fail(event != NULL, false);
  // More exposes of the same batch follow, and the last one draws everything.
  if (event->count > 0) return false;
  Canvas canvas{widget->window, gdk_gc_new(widget->window), 0, 0};
  gdk_drawable_get_size(widget->window, &canvas.width, &canvas.height);
  draw(cast(widget), canvas);
  // The pointer is stored as it is compared, so the extra redraw finds it unchanged and doesn't
  // queue another.
  const float* const sample = patch_get_sample(cast(widget)->patch);
  // Perhaps only a part was exposed, by a dialog that closed. The rest still shows the old sample.
  if (std::exchange(cast(widget)->drawn, sample) != sample) gtk_widget_queue_draw(widget);
  g_object_unref(canvas.gc);
  return false;
}

gboolean waveform_button_press(GtkWidget* widget, GdkEventButton* event) {
  if (!is_waveform(widget, __func__, "widget")) return false;
  g_return_val_if_fail(event != NULL, false);
  const Waveform* const wf = cast(widget);
  if (!wf->interactive) return false;
  // Queueing only marks the widget; the drawing comes later from the main loop and so shows the
  // points set below.
  gtk_widget_queue_draw(widget);
  // GTK reports double and triple clicks as further events besides the plain presses, and those
  // must not set a point again.
  if (event->type != GDK_BUTTON_PRESS) return false;

  const Shown shown = shown_frames(wf);
  // With frames 500 to 750 on 250 pixels, a click at 100 gives 250 / 250 * 100 + 500 = 600.
  const int frame =
      static_cast<int>(static_cast<float>(shown.count()) / wf->width * event->x + shown.first);
  const PatchPoints points = patch_get_points(wf->patch);
  // Any button but the first sets an end.
  const bool is_start = event->button == 1;
  if (event->state & GDK_CONTROL_MASK) {
    // The loop stays inside of what is played.
    if (is_start && frame < points.sample_stop) {
      patch_set_sample_start(wf->patch, frame);
      if (points.loop_start < frame) patch_set_loop_start(wf->patch, frame);
    } else if (!is_start && frame > points.sample_start) {
      patch_set_sample_stop(wf->patch, frame);
      if (frame < points.loop_stop) patch_set_loop_stop(wf->patch, frame);
    }
  } else if (is_start && points.sample_start < frame && frame < points.loop_stop) {
    // The limits themselves are refused: with a play start of 300 and a loop end of 700, only 301
    // to 699 are taken.
    patch_set_loop_start(wf->patch, frame);
  } else if (!is_start && points.loop_start < frame && frame < points.sample_stop) {
    patch_set_loop_stop(wf->patch, frame);
  }
  // Leaves the event to other handlers, such as those of the widget's parents.
  return false;
}

void waveform_class_init(WaveformClass* type) {
  GtkWidgetClass* const widget = GTK_WIDGET_CLASS(type);
  widget->realize = waveform_realize;
  widget->size_request = waveform_size_request;
  widget->size_allocate = waveform_size_allocate;
  widget->button_press_event = waveform_button_press;
  widget->expose_event = waveform_expose;
}

void waveform_init(Waveform* wf) {
  // The rest is zero already, so a new widget shows the whole sample, from 0 to 1.
  wf->range_stop = 1;
  wf->patch = -1;
  // A sample may come long after its patch.
  follow(GTK_WIDGET(wf), [wf] {
    if (patch_get_sample(wf->patch) != wf->drawn) gtk_widget_queue_draw(GTK_WIDGET(wf));
  });
}

}  // namespace

GtkWidget* waveform_new(int patch, int width, int height, bool interactive) {
  auto* const wf = cast(g_object_new(waveform_get_type(), nullptr));
  wf->patch = patch;
  wf->width = width;
  wf->height = height;
  wf->interactive = interactive;
  // The reference is floating, and the container that the widget is put into takes it over.
  return GTK_WIDGET(wf);
}

void waveform_set_patch(GtkWidget* wf, int patch) {
  if (!is_waveform(wf, __func__, "wf")) return;
  cast(wf)->patch = patch;
  // The range is kept, so another patch is shown at the same fractions of its own length.
  gtk_widget_queue_draw(wf);
}

int waveform_get_patch(GtkWidget* wf) {
  return is_waveform(wf, __func__, "wf") ? cast(wf)->patch : -1;
}

void waveform_set_size(GtkWidget* wf, int width, int height) {
  if (!is_waveform(wf, __func__, "wf")) return;
  cast(wf)->width = width;
  cast(wf)->height = height;
  // The resize makes GTK ask for the new size; the allocation that follows may overwrite it with
  // what the container grants.
  gtk_widget_queue_resize(wf);
}

void waveform_get_size(GtkWidget* wf, int* width, int* height) {
  if (!is_waveform(wf, __func__, "wf")) return;
  *width = cast(wf)->width;
  *height = cast(wf)->height;
}

void waveform_set_interactive(GtkWidget* wf, bool interactive) {
  if (!is_waveform(wf, __func__, "wf")) return;
  cast(wf)->interactive = interactive;
  gtk_widget_queue_draw(wf);
}

bool waveform_get_interactive(GtkWidget* wf) {
  return is_waveform(wf, __func__, "wf") && cast(wf)->interactive;
}

void waveform_set_range(GtkWidget* wf, float start, float stop) {
  if (!is_waveform(wf, __func__, "wf")) return;
  const bool start_is_bad = start < 0 || start > 1 || start > stop;
  // A stop above 1 is let through, as sums of start and page size can round to slightly more;
  // shown_frames cuts it to the sample's end. A pair like 0.8 and 0.2 makes both bad and shows
  // everything.
  const bool stop_is_bad = stop < 0 || start > 1 || start > stop;
  cast(wf)->range_start = start_is_bad ? 0 : start;
  cast(wf)->range_stop = stop_is_bad ? 1 : stop;
  gtk_widget_queue_draw(wf);
}

void waveform_get_range(GtkWidget* wf, float* start, float* stop) {
  // Both outputs stay untouched after a failed check, so callers should give them values
  // beforehand.
  if (!is_waveform(wf, __func__, "wf")) return;
  *start = cast(wf)->range_start;
  *stop = cast(wf)->range_stop;
}
