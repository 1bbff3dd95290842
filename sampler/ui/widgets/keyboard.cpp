// Piano keys on the screen. Each semitone has the same width, so that whatever is drawn above the
// keys can use it, too: black keys fill theirs, and white ones spread below them.

#include <gdk/gdkkeysyms.h>
#include <gtk/gtk.h>

#include <algorithm>
#include <array>
#include <string>
#include <utility>

#include "sampler/ui/widgets.h"

namespace {

// Below the black keys, 24 pixels are left to the white ones alone.
constexpr int kHeight = 64, kBlackHeight = 40;
constexpr int kMiddleC = 60, kOctave = 12;

/// Who holds a key down.
enum Hand { MOUSE, KEYS, HANDS };

struct Keyboard {
  GtkDrawingArea parent;
  GtkAdjustment* adjustment;
  // A hand is the index. A mouse button and Space can hold different keys at the same time.
  std::array<int, HANDS> held;  // their keys, or -1
  int cursor;                   // the key that Space plays
};
using KeyboardClass = GtkDrawingAreaClass;
G_DEFINE_TYPE(Keyboard, keyboard, GTK_TYPE_DRAWING_AREA)

Keyboard* cast(gpointer object) {
  return G_TYPE_CHECK_INSTANCE_CAST(object, keyboard_get_type(), Keyboard);
}

// Bit n stands for the nth semitone above C, counted from the right: 61 % 12 is 1, whose bit is
// set, and 60 gives bit 0, which isn't. The key must not be negative.
bool is_black(int key) { return 0b010101001010 >> (key % 12) & 1; }

/// A white key's sides, below the black ones.
int left_side(int key) {
  // Each white key takes half of a black neighbour's width. D (62) follows a black key and starts
  // at 62 * 13 - 6 = 800; C (60) follows a white one and starts at 780. Key 0 has no neighbour to
  // ask about.
  return key * KEY_WIDTH - (key > 0 && is_black(key - 1) ? KEY_WIDTH / 2 : 0);
}
// It ends where the next white key starts, so there are neither gaps nor overlaps: C (60) reaches
// to 800. For the last key, 127, the next would be 129, beyond the keyboard, hence the limit of
// 1664.
int right_side(int key) {
  const int next = key + (is_black(key + 1) ? 2 : 1);
  return std::min(left_side(next), KEY_COUNT * KEY_WIDTH);
}

int scrolled(const Keyboard* keyboard) {
  return static_cast<int>(gtk_adjustment_get_value(keyboard->adjustment));
}

/// The key under the pointer, or -1.
int key_at(const Keyboard* keyboard, double x, double y) {
  const GtkAllocation& size = GTK_WIDGET(keyboard)->allocation;
  if (x < 0 || x >= size.width || y < 0 || y >= size.height) return -1;
  // From here on, pixels count from the left end of key 0, not from the widget's edge.
  const int at = static_cast<int>(x) + scrolled(keyboard);
  const int key = at / KEY_WIDTH;
  // A widget wider than all keys has empty space at the right.
  if (key >= KEY_COUNT) return -1;
  if (!is_black(key) || y < kBlackHeight) return key;
  // Below a black key, its column is split between the white neighbours. Under 61, which spans 793
  // to 805, pixel 799 belongs to 60 and pixel 800 to 62. Both neighbours exist, as the outermost
  // keys are white.
  return at < left_side(key + 1) ? key - 1 : key + 1;
}

// ---- Playing

/// Each hand holds one key at most, and -1 is none. A key that both hold sounds once.
void hold(Keyboard* keyboard, Hand hand, int key) {
  // The new key is stored before any signal, so handlers already see it. If the mouse and Space
  // both hold 60, the first to let go is silent and the second sends "key-released".
  const int before = std::exchange(keyboard->held[hand], key);
  const int other = keyboard->held[hand == MOUSE ? KEYS : MOUSE];
  // Motion within one key ends up here and doesn't strike it again.
  if (before == key) return;
  // The old note ends before the new one starts.
  if (before >= 0 && before != other) g_signal_emit_by_name(keyboard, "key-released", before);
  if (key >= 0 && key != other) g_signal_emit_by_name(keyboard, "key-pressed", key);
  gtk_widget_queue_draw(GTK_WIDGET(keyboard));
}

void release_all(Keyboard* keyboard) {
  hold(keyboard, MOUSE, -1);
  hold(keyboard, KEYS, -1);
}

gboolean button_press(GtkWidget* widget, GdkEventButton* event) {
  Keyboard* const keyboard = cast(widget);
  // GTK reports a double click as an extra event after the two presses, which have already played.
  if (event->button != 1 || event->type != GDK_BUTTON_PRESS) return false;
  gtk_widget_grab_focus(widget);
  const int key = key_at(keyboard, event->x, event->y);
  // Space and the arrows go on from the key that was clicked last.
  if (key >= 0) keyboard->cursor = key;
  hold(keyboard, MOUSE, key);
  return true;
}

gboolean button_release(GtkWidget* widget, GdkEventButton* event) {
  if (event->button != 1) return false;
  hold(cast(widget), MOUSE, -1);
  return true;
}

/// A pressed button plays every key that it passes.
gboolean motion(GtkWidget* widget, GdkEventMotion* event) {
  // Motion also arrives while other buttons are down. Off the keys, key_at() gives -1, which
  // releases the note.
  if (event->state & GDK_BUTTON1_MASK) {
    hold(cast(widget), MOUSE, key_at(cast(widget), event->x, event->y));
  }
  return true;
}

gboolean leave(GtkWidget* widget, GdkEventCrossing*) {
  // No motion may follow outside of the window. If the pointer comes back with the button down,
  // motion() plays again.
  hold(cast(widget), MOUSE, -1);
  return false;
}

gboolean scroll(GtkWidget* widget, GdkEventScroll* event) {
  GtkAdjustment* const adjustment = cast(widget)->adjustment;
  const bool left = event->direction == GDK_SCROLL_UP || event->direction == GDK_SCROLL_LEFT;
  // One notch is an octave, 12 * 13 = 156 pixels.
  const double wanted = adjustment->value + (left ? -1 : 1) * kOctave * KEY_WIDTH;
  gtk_adjustment_set_value(adjustment,
                           std::clamp(wanted, 0.0, adjustment->upper - adjustment->page_size));
  return true;
}

gboolean key_press(GtkWidget* widget, GdkEventKey* event) {
  Keyboard* const keyboard = cast(widget);
  // Combinations with Control or Alt are left for shortcuts.
  if (event->state & (GDK_CONTROL_MASK | GDK_MOD1_MASK)) return false;
  int step = 0;
  switch (event->keyval) {
    case GDK_space:
      hold(keyboard, KEYS, keyboard->cursor);
      return true;
    case GDK_Left:
      step = -1;
      break;
    case GDK_Right:
      step = 1;
      break;
    case GDK_Down:
      step = -kOctave;
      break;
    case GDK_Up:
      step = kOctave;
      break;
    default:
      return false;
  }
  const int key = keyboard->cursor + step;
  // The cursor stays where it is rather than stopping at the edge: from 120, Up would lead to 132.
  // The key still counts as handled, or GTK would use the arrow to move the focus.
  if (key < 0 || key >= KEY_COUNT) return true;
  keyboard->cursor = key;
  // While Space is down, the arrows carry the sounding note along.
  if (keyboard->held[KEYS] >= 0) hold(keyboard, KEYS, key);
  // Scrolls just enough to show the key with a neighbour on both sides: for 60, pixels 767 to 806.
  // GTK limits this to the adjustment's range.
  gtk_adjustment_clamp_page(keyboard->adjustment, (key - 1) * KEY_WIDTH, (key + 2) * KEY_WIDTH);
  gtk_widget_queue_draw(widget);
  return true;
}

gboolean key_release(GtkWidget* widget, GdkEventKey* event) {
  if (event->keyval != GDK_space) return false;
  hold(cast(widget), KEYS, -1);
  return true;
}

gboolean focus_out(GtkWidget* widget, GdkEventFocus* event) {
  // The release of Space will go to another widget, so the note would hang. The mouse's key
  // doesn't depend on the focus.
  hold(cast(widget), KEYS, -1);
  return GTK_WIDGET_CLASS(keyboard_parent_class)->focus_out_event(widget, event);
}
gboolean grab_broken(GtkWidget* widget, GdkEventGrabBroken*) {
  // The button's release may never arrive once something else has the pointer.
  release_all(cast(widget));
  return false;
}
void unmap(GtkWidget* widget) {
  // A hidden keyboard gets no more releases, so the notes end first.
  release_all(cast(widget));
  GTK_WIDGET_CLASS(keyboard_parent_class)->unmap(widget);
}
void state_changed(GtkWidget* widget, GtkStateType) {
  // An insensitive widget gets no input, releases included.
  if (!gtk_widget_is_sensitive(widget)) release_all(cast(widget));
}

// ---- Drawing

void fill(cairo_t* cairo, const GdkColor& color, int x, int y, int width, int height) {
  gdk_cairo_set_source_color(cairo, &color);
  cairo_rectangle(cairo, x, y, width, height);
  cairo_fill(cairo);
}

void draw_key(GtkWidget* widget, cairo_t* cairo, int key) {
  constexpr GdkColor kInk{0, 0x2200, 0x2200, 0x2200}, kWhite{0, 0xfc00, 0xfc00, 0xfa00},
      kGrey{0, 0x8800, 0x8800, 0x8800};
  const auto& held = cast(widget)->held;
  const bool is_held = key == held[MOUSE] || key == held[KEYS];
  const GdkColor& played = widget->style->bg[GTK_STATE_SELECTED];
  const bool has_cursor = gtk_widget_has_focus(widget) && key == cast(widget)->cursor;

  const int height = widget->allocation.height;
  int x = key * KEY_WIDTH, width = KEY_WIDTH, bottom = kBlackHeight;
  if (is_black(key)) {
    fill(cairo, kInk, x, 0, width, bottom);
    // One pixel of ink stays at both sides and at the bottom, so that neighbours remain distinct.
    if (is_held) fill(cairo, played, x + 1, 0, width - 2, bottom - 1);
  } else {
    x = left_side(key);
    width = right_side(key) - x;
    bottom = height;
    fill(cairo, kGrey, x, 0, width, bottom);
    // The grey below shows through as a line at the right and at the bottom.
    fill(cairo, is_held ? played : kWhite, x, 0, width - 1, bottom - 1);
    if (key % kOctave == 0) {
      PangoLayout* const name =
          gtk_widget_create_pango_layout(widget, ("C" + std::to_string(key / kOctave - 1)).c_str());
      int w, h;
      pango_layout_get_pixel_size(name, &w, &h);
      cairo_move_to(cairo, x + (width - w) / 2, bottom - h - 2);
      gdk_cairo_set_source_color(cairo, &kInk);
      pango_cairo_show_layout(cairo, name);
      g_object_unref(name);
    }
  }
  if (has_cursor) {
    gdk_cairo_set_source_color(cairo, &played);
    cairo_set_line_width(cairo, 2);
    cairo_rectangle(cairo, x + 2, 1, width - 5, bottom - 4);
    cairo_stroke(cairo);
  }
}

gboolean expose(GtkWidget* widget, GdkEventExpose* event) {
  cairo_t* const cairo = gdk_cairo_create(event->window);
  gdk_cairo_region(cairo, event->region);
  cairo_clip(cairo);
  const int left = scrolled(cast(widget));
  cairo_translate(cairo, -left, 0);
  // One more column on each side, since a white key reaches into the columns of its black
  // neighbours.
  const int first = std::max(left / KEY_WIDTH - 1, 0);
  const int last = std::min((left + widget->allocation.width) / KEY_WIDTH + 1, KEY_COUNT - 1);
  // White keys are filled up to the top, also where black ones lie, so the black ones must come
  // second.
  for (const bool black : {false, true}) {
    for (int key = first; key <= last; ++key) {
      if (is_black(key) == black) draw_key(widget, cairo, key);
    }
  }
  cairo_destroy(cairo);
  return false;
}

// ---- Life

void size_request(GtkWidget*, GtkRequisition* size) { *size = {2 * kOctave * KEY_WIDTH, kHeight}; }

/// The range has the keyboard's width, so that a page is what is seen.
void size_allocate(GtkWidget* widget, GtkAllocation* size) {
  GTK_WIDGET_CLASS(keyboard_parent_class)->size_allocate(widget, size);
  // If the widget is wider than the 1664 pixels of all keys, the page fills the whole range and
  // the value can only be 0. At the requested 312, it goes up to 1352.
  const double upper = std::max(KEY_COUNT * KEY_WIDTH, size->width);
  GtkAdjustment* const adjustment = cast(widget)->adjustment;
  gtk_adjustment_configure(adjustment, std::clamp(adjustment->value, 0.0, upper - size->width), 0,
                           upper, KEY_WIDTH, kOctave * KEY_WIDTH, size->width);
}

void keyboard_class_init(KeyboardClass* type) {
  GtkWidgetClass* const widget = GTK_WIDGET_CLASS(type);
  widget->size_request = size_request;
  widget->size_allocate = size_allocate;
  widget->expose_event = expose;
  widget->button_press_event = button_press;
  widget->button_release_event = button_release;
  widget->motion_notify_event = motion;
  widget->leave_notify_event = leave;
  widget->scroll_event = scroll;
  widget->key_press_event = key_press;
  widget->key_release_event = key_release;
  widget->focus_out_event = focus_out;
  widget->grab_broken_event = grab_broken;
  widget->unmap = unmap;
  widget->state_changed = state_changed;
  for (const char* signal : {"key-pressed", "key-released"}) {
    g_signal_new(signal, G_TYPE_FROM_CLASS(type), G_SIGNAL_RUN_LAST, 0, nullptr, nullptr,
                 g_cclosure_marshal_VOID__INT, G_TYPE_NONE, 1, G_TYPE_INT);
  }
}

void keyboard_init(Keyboard* keyboard) {
  // GObject clears the memory without running constructors, and 0 would be a held key.
  keyboard->held = {-1, -1};
  keyboard->cursor = kMiddleC;
  GtkWidget* const widget = GTK_WIDGET(keyboard);
  gtk_widget_set_can_focus(widget, true);
  gtk_widget_add_events(widget, GDK_BUTTON_PRESS_MASK | GDK_BUTTON_RELEASE_MASK |
                                    GDK_BUTTON_MOTION_MASK | GDK_LEAVE_NOTIFY_MASK |
                                    GDK_SCROLL_MASK | GDK_KEY_PRESS_MASK | GDK_KEY_RELEASE_MASK);
}

}  // namespace

GtkWidget* keyboard_new(GtkAdjustment* adjustment) {
  Keyboard* const keyboard = cast(g_object_new(keyboard_get_type(), nullptr));
  keyboard->adjustment = adjustment;
  // The keyboard takes a reference of its own, which is dropped with it, so the plain pointer
  // stays valid even if nobody else keeps the adjustment.
  g_object_set_data_full(G_OBJECT(keyboard), "adjustment", g_object_ref_sink(adjustment),
                         g_object_unref);
  // Most music is played around the middle.
  gtk_adjustment_configure(adjustment, (kMiddleC - 2 * kOctave) * KEY_WIDTH, 0,
                           KEY_COUNT * KEY_WIDTH, 0, 0, 0);
  // The adjustment may outlive the keyboard; connected this way, the handler goes when the
  // keyboard does.
  g_signal_connect_object(adjustment, "value-changed", G_CALLBACK(gtk_widget_queue_draw), keyboard,
                          G_CONNECT_SWAPPED);
  return GTK_WIDGET(keyboard);
}
