/*
 * Connects C++ functions to GTK signals and timers, and keeps the engine's values from being
 * written back to it. The show functions raise a shared flag while they set a control, and
 * handlers from on_change() do nothing during that time, while those from on() still run. Each
 * handler lives on the heap until its signal connection or timer ends.
 */
#include <gtk/gtk.h>

#include <utility>

#include "sampler/ui/widgets.h"

namespace {

bool showing_engine = false;

}  // namespace

void on(void* object, const char* signal, Handler handler) {
  // G_CONNECT_SWAPPED puts the handler first, and the signal's own arguments are ignored.
  const auto call = +[](Handler* called) { (*called)(); };
  const auto free = +[](gpointer called, GClosure*) { delete static_cast<Handler*>(called); };
  g_signal_connect_data(object, signal, G_CALLBACK(call), new Handler(std::move(handler)), free,
                        G_CONNECT_SWAPPED);
}

void on_change(GtkWidget* control, const char* signal, Handler write) {
  on(control, signal, [write = std::move(write)] {
    if (!showing_engine) write();
  });
}

void show_active(GtkWidget* toggle_button, bool active) {
  // A handler from on() may show another control meanwhile. Putting back the old value, not false,
  // keeps the flag up until the outermost call ends.
  const bool before = std::exchange(showing_engine, true);
  gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(toggle_button), active);
  showing_engine = before;
}

void show_item(GtkWidget* option_menu, int item) {
  const bool before = std::exchange(showing_engine, true);
  // GTK moves the chosen item's text into the button and the former one back into the menu, so it
  // must be fetched before the choice changes.
  GtkWidget* const text = gtk_bin_get_child(GTK_BIN(option_menu));
  gtk_option_menu_set_history(GTK_OPTION_MENU(option_menu), item);
  // Back in the menu, it would stay grey if the button was.
  if (text) gtk_widget_set_state(text, GTK_STATE_NORMAL);
  showing_engine = before;
}

void show_text(GtkWidget* label, const std::string& text) {
  // Each new text lays out the whole window.
  if (text != gtk_label_get_text(GTK_LABEL(label))) {
    gtk_label_set_text(GTK_LABEL(label), text.c_str());
  }
}

void follow(GtkWidget* widget, Handler handler) {
  const auto call = +[](gpointer called) -> gboolean {
    (*static_cast<Handler*>(called))();
    return true;
  };
  const auto free = +[](gpointer called) { delete static_cast<Handler*>(called); };
  const guint timer =
      g_timeout_add_full(G_PRIORITY_DEFAULT, 100, call, new Handler(std::move(handler)), free);
  // Removing the timer also deletes its handler, which may point into the widget.
  on(widget, "destroy", [timer] { g_source_remove(timer); });
}

bool is_active(GtkWidget* toggle_button) {
  return gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(toggle_button));
}

void run_long(GtkWidget* window, const std::function<void(const Handler& meanwhile)>& call) {
  // The grab sends input to a widget that ignores it, while timers go on running.
  GtkWidget* const all_input = gtk_invisible_new();
  gtk_grab_add(all_input);
  GdkCursor* const watch = gdk_cursor_new(GDK_WATCH);
  gdk_window_set_cursor(window->window, watch);
  gdk_cursor_unref(watch);
  // This handles what is waiting, the timers of follow() included, and returns without blocking.
  call([] {
    while (gtk_events_pending()) gtk_main_iteration();
  });
  gdk_window_set_cursor(window->window, nullptr);
  gtk_grab_remove(all_input);
  gtk_widget_destroy(all_input);
}
