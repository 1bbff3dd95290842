/*
 * Builds the parts that modal dialogs share: a hidden-not-destroyed window centred on its parent,
 * and a Close button wired to that window's Escape key.
 */
#include "sampler/ui/dialogs/modal_window.h"
#include "sampler/ui/widgets.h"

#include <gdk/gdkkeysyms.h>
#include <gtk/gtk.h>

GtkWidget* modal_window_new(GtkWidget* main_window, const char* title) {
  GtkWidget* const window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
  gtk_window_set_title(GTK_WINDOW(window), title);
  gtk_window_set_transient_for(GTK_WINDOW(window), GTK_WINDOW(main_window));
  gtk_window_set_position(GTK_WINDOW(window), GTK_WIN_POS_CENTER_ON_PARENT);
  gtk_window_set_modal(GTK_WINDOW(window), true);
  gtk_container_set_border_width(GTK_CONTAINER(window), 6);
  // GTK would otherwise destroy the window here and leave its callers' pointers dangling.
  g_signal_connect(window, "delete-event", G_CALLBACK(gtk_widget_hide_on_delete), nullptr);
  return window;
}

GtkWidget* close_button_new(GtkWidget* window) {
  GtkWidget* const button = gtk_button_new_from_stock(GTK_STOCK_CLOSE);
  on(button, "clicked", [window] { gtk_widget_hide(window); });
  GtkAccelGroup* const keys = gtk_accel_group_new();
  gtk_window_add_accel_group(GTK_WINDOW(window), keys);
  gtk_widget_add_accelerator(button, "clicked", keys, GDK_Escape, GdkModifierType(0),
                             GtkAccelFlags(0));
  // The window holds its own reference to the group by now, so the one from its creation can go.
  g_object_unref(keys);
  return button;
}
