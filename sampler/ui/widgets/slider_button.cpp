// A number on a button. Dragging the button counts up (to the right or upwards) and down; a click
// turns it into an entry.

#include <gtk/gtk.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>
#include <string>
#include <utility>

#include "basics/number_text.h"
#include "sampler/ui/widgets.h"
#include "sampler/ui/widgets/slider_range.h"

namespace {

// The first 20 pixels don't count either: drag_to() subtracts them, so the value starts to move
// from where it was instead of jumping.
constexpr int kThreshold = 20;  // pixels that turn a press into a drag
// A drag over so many pixels takes the whole range, but each step at least 1 and at most 8.
constexpr int kDragWidth = 400, kMaxStepWidth = 8;

struct SliderButton {
  // Must stay the first member, since GObject treats a pointer to the slider as a pointer to its
  // parent type.
  GtkHBox parent;
  GtkWidget *button, *number;  // the number is the label in the button
  GtkWidget* entry;            // in the button's place while the user types
  SliderRange range;
  int digits;

  bool typing;
  bool pressed, dragged;
  guint32 press_time;
  double press_at;          // pixels to the right and upwards
  // Each movement is counted from this copy rather than from the current value, so dragging back
  // leads to the old number again.
  SliderRange press_range;  // as it was then
};
using SliderButtonClass = GtkHBoxClass;
G_DEFINE_TYPE(SliderButton, slider_button, GTK_TYPE_HBOX)

SliderButton* cast(gpointer object) {
  return G_TYPE_CHECK_INSTANCE_CAST(object, slider_button_get_type(), SliderButton);
}

std::string text_of(const SliderButton* slider, double value) {
  return NumberText(value, slider->digits);
}

// Changes the value and its label without a signal. The label is left alone when the clamped value
// is the one already there.
bool set(SliderButton* slider, double value) {
  if (!slider->range.set(value)) return false;
  gtk_label_set_text(GTK_LABEL(slider->number), text_of(slider, slider->range.value).c_str());
  return true;
}

// For what the user does: listeners hear of it only if the value really moves, so a step beyond
// the limit stays silent.
void change(SliderButton* slider, double value) {
  if (set(slider, value)) g_signal_emit_by_name(slider, "value-changed");
}

// ---- Typing

void start_typing(SliderButton* slider) {
  slider->typing = true;
  gtk_entry_set_text(GTK_ENTRY(slider->entry), text_of(slider, slider->range.value).c_str());
  // Read while the button is still visible. The entry asks for the same size, so the layout around
  // it stays put.
  const GtkRequisition& size = slider->button->requisition;
  gtk_widget_set_size_request(slider->entry, size.width, size.height);
  gtk_widget_hide(slider->button);
  gtk_widget_show(slider->entry);
  gtk_widget_grab_focus(slider->entry);  // This selects the text.
}

void stop_typing(SliderButton* slider) {
  // The flag falls before the focus moves, because hiding the entry or moving the focus can bring
  // a focus-out event. That leads to take_typed(), which then finds nothing to do; otherwise
  // Escape would accept the text after all.
  if (!std::exchange(slider->typing, false)) return;
  gtk_widget_show(slider->button);
  // Only if the entry still has the window's focus: when the user has gone on to another control,
  // that one keeps it.
  if (gtk_widget_is_focus(slider->entry)) gtk_widget_grab_focus(slider->button);
  gtk_widget_hide(slider->entry);
}

// Ends the typing and accepts the text if it is a number. Text that can't be read leaves the old
// value. With one digit and limits of -48 and 48, "2,5" gives 2.5, "-3.25" gives -3.2 and "1000"
// gives 48.
void take_typed(SliderButton* slider) {
  if (!slider->typing) return;
  std::string text = gtk_entry_get_text(GTK_ENTRY(slider->entry));
  stop_typing(slider);
  std::replace(text.begin(), text.end(), ',', '.');
  const std::optional<double> value = ReadNumber<double>(text);
  // No finer than what is shown.
  if (value) change(slider, *ReadNumber<double>(text_of(slider, *value)));
}

gboolean entry_focus_out(SliderButton* slider) {
  take_typed(slider);
  // The entry's own handler has to see the event too.
  return false;
}

gboolean entry_key_press(GtkWidget*, GdkEventKey* event, SliderButton* slider) {
  switch (event->keyval) {
    case GDK_Escape:
      // Without take_typed(), so the old value stays.
      stop_typing(slider);
      return true;
    // The entry has no use for these: they would lead to the next control and change that one.
    case GDK_Up:
    case GDK_KP_Up:
    case GDK_Down:
    case GDK_KP_Down:
      take_typed(slider);
      // The button's key_press() steps from the number just taken: after typing 7 with a step of
      // 0.1, Down gives 6.9.
      return gtk_widget_event(slider->button, reinterpret_cast<GdkEvent*>(event));
    default:
      return false;
  }
}

/// The second half lands in the entry, where it would take the selection away.
bool is_double_click(const SliderButton* slider, const GdkEventButton* event) {
  constexpr int kFarthest = 10;  // pixels
  // Rightward and upward movement add up, as in a drag: 6 pixels right and 6 up make 12, which is
  // too far.
  const double way = event->x_root - event->y_root - slider->press_at;
  // Both times are unsigned, so the difference stays right even when the event clock wraps around
  // to 0.
  return event->time - slider->press_time < DOUBLE_CLICK && std::abs(way) < kFarthest;
}

/// The entry's menu would take the focus, which ends the typing.
gboolean entry_button_press(GtkWidget*, GdkEventButton* event, SliderButton* slider) {
  return event->button == 3 || is_double_click(slider, event);
}

// ---- Keys and wheel

gboolean key_press(GtkWidget*, GdkEventKey* event, SliderButton* slider) {
  // Stepping keys come first and are used up even at a limit, where GTK would otherwise move the
  // focus with the arrows.
  if (const std::optional<double> value = slider->range.keyed(event)) {
    change(slider, *value);
    return true;
  }
  const uint32_t character = gdk_keyval_to_unicode(event->keyval);
  // strchr() would find character 0 at the end of the string, and it narrows its argument to a
  // char: without the limit of 128, U+0130 would pass for the digit 0.
  const bool is_number = character && character < 128 && std::strchr("0123456789-.,", character);
  const bool is_click =
      event->keyval == GDK_Return || event->keyval == GDK_KP_Enter || event->keyval == GDK_space;
  // Tab and the like are left to GTK.
  if (!is_number && !is_click) return false;
  start_typing(slider);
  // The selected text gives way to the new one.
  if (is_number) gtk_widget_event(slider->entry, reinterpret_cast<GdkEvent*>(event));
  return true;
}

gboolean scroll(GtkWidget*, GdkEventScroll* event, SliderButton* slider) {
  change(slider, slider->range.scrolled(event));
  // Handled even at a limit, so that a scrolling area around the slider doesn't move instead.
  return true;
}

// ---- Dragging

gboolean button_press(GtkWidget*, GdkEventButton* event, SliderButton* slider) {
  // GTK sends an extra event of another type for a double click; that one must not start a new
  // press.
  if (event->button != 1 || event->type != GDK_BUTTON_PRESS) return false;
  slider->pressed = true;
  slider->dragged = false;
  slider->press_time = event->time;
  // Screen coordinates grow downwards, hence the minus. They also don't depend on where the button
  // lies in its window.
  slider->press_at = event->x_root - event->y_root;
  slider->press_range = slider->range;
  // GtkButton needs the press as well, or it would never report "clicked".
  return false;
}

// With limits of -48 and 48 and a step of 0.1, a step would be 0.4 pixels wide and is raised to 1.
// Moving 30 pixels leaves 10 beyond the threshold, so 12 becomes 13. From 0 to 100 in steps of 1,
// a step takes 4 pixels.
void drag_to(SliderButton* slider, double at) {
  if (!slider->pressed) return;
  const double way = at - slider->press_at;
  const double beyond = std::max(std::abs(way) - kThreshold, 0.0);
  // Stays set until the next press, even if the pointer returns to its start, so that such a drag
  // doesn't end as a click.
  if (beyond > 0) slider->dragged = true;
  if (!slider->dragged) return;
  const auto& [value, lower, upper, step] = slider->press_range;
  const double step_width =
      std::clamp(kDragWidth * step / (upper - lower), 1.0, 1.0 * kMaxStepWidth);
  const int count = static_cast<int>(beyond / step_width);
  // Without a step the exact old value returns; stepped() would round it to a multiple.
  change(slider, count == 0 ? value : slider->press_range.stepped(way > 0 ? count : -count));
}

gboolean motion(GtkWidget*, GdkEventMotion* event, SliderButton* slider) {
  drag_to(slider, event->x_root - event->y_root);
  return false;
}

gboolean button_release(GtkWidget*, GdkEventButton* event, SliderButton* slider) {
  drag_to(slider, event->x_root - event->y_root);
  // Only this flag falls. GtkButton emits "clicked" after this handler, and click() still has to
  // know whether there was a drag.
  slider->pressed = false;
  return false;
}

/// Whatever takes the pointer away ends the drag.
gboolean stop_dragging(SliderButton* slider) {
  slider->pressed = false;
  return false;
}
void state_changed(SliderButton* slider) {
  // The state also changes when the pointer enters or the button goes down, which must not end a
  // drag.
  if (!gtk_widget_is_sensitive(slider->button)) stop_dragging(slider);
}

void click(SliderButton* slider) {
  if (!slider->dragged) start_typing(slider);
}

void slider_button_class_init(SliderButtonClass* type) { add_value_changed(type); }

// Makes what doesn't depend on the arguments. The number's label is still missing afterwards and
// comes from slider_button_new(), so a slider has to be created there.
void slider_button_init(SliderButton* slider) {
  slider->button = gtk_button_new();
  gtk_widget_add_events(slider->button, GDK_BUTTON_MOTION_MASK | GDK_SCROLL_MASK);
  slider->entry = gtk_entry_new();
  gtk_entry_set_width_chars(GTK_ENTRY(slider->entry), 1);
  gtk_entry_set_alignment(GTK_ENTRY(slider->entry), 0.5);
  // Otherwise gtk_widget_show_all() on the window would put the entry next to the button.
  gtk_widget_set_no_show_all(slider->entry, true);
  gtk_box_pack_start(GTK_BOX(slider), slider->button, true, true, 0);
  gtk_box_pack_start(GTK_BOX(slider), slider->entry, true, true, 0);

  g_signal_connect(slider->button, "button-press-event", G_CALLBACK(button_press), slider);
  g_signal_connect(slider->button, "motion-notify-event", G_CALLBACK(motion), slider);
  g_signal_connect(slider->button, "button-release-event", G_CALLBACK(button_release), slider);
  // Swapped, the slider arrives as the first argument, so one handler fits signals with different
  // parameters.
  g_signal_connect_swapped(slider->button, "grab-broken-event", G_CALLBACK(stop_dragging), slider);
  g_signal_connect_swapped(slider->button, "unmap", G_CALLBACK(stop_dragging), slider);
  g_signal_connect_swapped(slider->button, "state-changed", G_CALLBACK(state_changed), slider);
  g_signal_connect(slider->button, "scroll-event", G_CALLBACK(scroll), slider);
  g_signal_connect(slider->button, "key-press-event", G_CALLBACK(key_press), slider);
  g_signal_connect_swapped(slider->button, "clicked", G_CALLBACK(click), slider);

  g_signal_connect(slider->entry, "key-press-event", G_CALLBACK(entry_key_press), slider);
  g_signal_connect(slider->entry, "button-press-event", G_CALLBACK(entry_button_press), slider);
  g_signal_connect_swapped(slider->entry, "activate", G_CALLBACK(take_typed), slider);
  g_signal_connect_swapped(slider->entry, "focus-out-event", G_CALLBACK(entry_focus_out), slider);
}

}  // namespace

GtkWidget* slider_button_new(double value, double lower, double upper, double step, int digits,
                             const char* prefix, const char* suffix) {
  SliderButton* const slider = cast(g_object_new(slider_button_get_type(), nullptr));
  // Stored as given, without the clamping of set(), so the value has to lie within the limits. The
  // step must not be 0, since stepping divides by it.
  slider->range = {value, lower, upper, step};
  slider->digits = digits;

  GtkWidget* const texts = gtk_hbox_new(false, 4);
  slider->number = gtk_label_new(text_of(slider, value).c_str());
  // As wide as the longest number, so that nothing moves while it counts.
  const size_t width = std::max(text_of(slider, lower).size(), text_of(slider, upper).size());
  gtk_label_set_width_chars(GTK_LABEL(slider->number), static_cast<int>(width));
  // An empty string means no prefix; a null pointer is not allowed, since it is read here.
  if (*prefix) gtk_box_pack_start(GTK_BOX(texts), gtk_label_new(prefix), false, false, 0);
  gtk_box_pack_start(GTK_BOX(texts), slider->number, false, false, 0);
  if (*suffix) gtk_box_pack_start(GTK_BOX(texts), gtk_label_new(suffix), false, false, 0);
  // Keeps the texts together in the middle at their natural size, however wide the button gets.
  GtkWidget* const middle = gtk_alignment_new(0.5, 0.5, 0, 0);
  gtk_container_add(GTK_CONTAINER(middle), texts);
  gtk_container_add(GTK_CONTAINER(slider->button), middle);
  gtk_widget_show_all(slider->button);
  return GTK_WIDGET(slider);
}

// For the program: it emits no signal, and text that is being typed is dropped. While the user
// drags, the call has no effect; a press that hasn't become a drag doesn't block it.
void slider_button_set_value(GtkWidget* button, double value) {
  SliderButton* const slider = cast(button);
  if (slider->pressed && slider->dragged) return;
  stop_typing(slider);
  set(slider, value);
}

double slider_button_get_value(GtkWidget* button) { return cast(button)->range.value; }
