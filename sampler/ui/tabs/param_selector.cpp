/*
 * Makes a row of toggle buttons act like radio buttons: one is down, and `current` points to it.
 * choose takes the presses and keys before GTK's own handlers do, moves the active state and emits
 * "changed", on which the tabs read the parameter again. The parameter is the button's position in
 * the row, so it needs no field of its own.
 */
#include "sampler/ui/tabs/param_selector.h"

#include <gdk/gdkkeysyms.h>
#include <gtk/gtk.h>

#include <algorithm>
#include <array>

#include "sampler/engine/patch.h"

namespace {

struct ParamSelector {
  GtkHBox parent;
  GtkWidget* current;
  std::array<GtkWidget*, PATCH_PARAM_COUNT> buttons;
};
// Has its own class for the "changed" slot, whose offset is given to g_signal_new.
struct ParamSelectorClass {
  GtkHBoxClass parent_class;
  void (*changed)(ParamSelector*);
};
G_DEFINE_TYPE(ParamSelector, param_selector, GTK_TYPE_HBOX)

bool is_choice(const GdkEvent* event) {
  // Other mouse buttons and other keys, such as Tab, go on to GTK.
  if (event->type == GDK_BUTTON_PRESS) return event->button.button == 1;
  if (event->type != GDK_KEY_PRESS) return false;
  const guint key = event->key.keyval;
  return key == GDK_space || key == GDK_Return || key == GDK_KP_Enter;
}

/// No press gets through to the button, so none ever goes up by itself.
gboolean choose(GtkWidget* button, GdkEvent* event, ParamSelector* selector) {
  if (!is_choice(event)) return false;
  gtk_widget_grab_focus(button);
  // Pressing the active button again is swallowed, but emits nothing.
  if (button == selector->current) return true;
  const auto set = [](GtkWidget* toggled, bool active) {
    gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(toggled), active);
  };
  set(selector->current, false);
  selector->current = button;
  set(button, true);
  GTK_BUTTON(button)->in_button = false;  // The active one doesn't light up under the pointer.
  gtk_button_leave(GTK_BUTTON(button));
  // Comes last, as handlers ask for the parameter, which is found through `current`.
  g_signal_emit_by_name(selector, "changed");
  return true;
}

gboolean enter(GtkWidget* button, GdkEventCrossing*, const ParamSelector* selector) {
  // True stops GTK's own handler, so the active button isn't lit up.
  return button == selector->current;
}

void param_selector_class_init(ParamSelectorClass* type) {
  g_signal_new("changed", G_TYPE_FROM_CLASS(type),
               GSignalFlags(G_SIGNAL_RUN_FIRST | G_SIGNAL_ACTION),
               G_STRUCT_OFFSET(ParamSelectorClass, changed), nullptr, nullptr,
               g_cclosure_marshal_VOID__VOID, G_TYPE_NONE, 0);
}

void param_selector_init(ParamSelector* selector) {
  // In the order of PatchParamType, whose values index the buttons; each parameter needs a name
  // here.
  constexpr std::array kNames{"Vol", "Pan", "Cut", "Res", "Pitch"};
  GtkWidget* const row = gtk_hbox_new(false, 0);
  gtk_box_pack_start(GTK_BOX(selector), row, true, false, 0);
  for (int type = 0; type < PATCH_PARAM_COUNT; ++type) {
    GtkWidget* const button = gtk_toggle_button_new_with_label(kNames[type]);
    gtk_box_pack_start(GTK_BOX(row), button, true, true, 0);
    g_signal_connect(button, "button-press-event", G_CALLBACK(choose), selector);
    g_signal_connect(button, "key-press-event", G_CALLBACK(choose), selector);
    g_signal_connect(button, "enter-notify-event", G_CALLBACK(enter), selector);
    selector->buttons[type] = button;
  }
  selector->current = selector->buttons[PATCH_VOLUME];
  gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(selector->current), true);
}

}  // namespace

GtkWidget* param_selector_new() {
  return GTK_WIDGET(g_object_new(param_selector_get_type(), nullptr));
}

int param_selector_get_param(GtkWidget* widget) {
  const auto* const selector = reinterpret_cast<ParamSelector*>(widget);
  const auto& buttons = selector->buttons;
  // The third button is at index 2, so "Cut" gives 2.
  return static_cast<int>(std::find(buttons.begin(), buttons.end(), selector->current) -
                          buttons.begin());
}
