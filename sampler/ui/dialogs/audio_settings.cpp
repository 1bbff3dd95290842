// The Audio Settings window: chooses the driver and shows the driver's own panel.

#include <gtk/gtk.h>

#include "sampler/driver/driver.h"
#include "sampler/ui/dialogs/modal_window.h"
#include "sampler/ui/sections.h"
#include "sampler/ui/widgets.h"

namespace {

// Both are set by audio_settings_new, which has to run before audio_settings_open or choose.
// current_settings is the one panel on show.
GtkWidget *window, *current_settings;

// Hides the old panel before the pointer moves on, as nothing else remembers which one was
// visible.
void choose(int driver) {
  gtk_widget_hide(current_settings);
  current_settings = driver_get_widget(driver);
  gtk_widget_show(current_settings);
  driver_start(driver);
}

GtkWidget* row_new(GtkWidget* rows) {
  GtkWidget* const row = gtk_hbox_new(false, 6);
  gtk_box_pack_start(GTK_BOX(rows), row, false, false, 0);
  gtk_widget_show(row);
  return row;
}

GtkWidget* drivers_new() {
  GtkWidget* const buttons = gtk_hbox_new(false, 6);
  gtk_container_set_border_width(GTK_CONTAINER(buttons), 6);
  GtkWidget* first = nullptr;
  for (int driver = 0; driver < driver_get_count(); ++driver) {
    // Later buttons join the group of the first, which GTK makes active from the start. That
    // matches driver 0, whose panel is shown first.
    GtkWidget* const button = gtk_radio_button_new_with_label_from_widget(
        first ? GTK_RADIO_BUTTON(first) : nullptr, driver_get_name(driver));
    if (!first) first = button;
    // GTK emits "toggled" for the button that goes off as well as for the one that goes on; only
    // the latter may start a driver.
    on(button, "toggled", [button, driver] {
      if (is_active(button)) choose(driver);
    });
    gtk_box_pack_start(GTK_BOX(buttons), button, false, false, 0);
  }
  GtkWidget* const frame = gtk_frame_new("Driver");
  gtk_container_add(GTK_CONTAINER(frame), buttons);
  gtk_widget_show_all(frame);
  return frame;
}

}  // namespace

void audio_settings_new(GtkWidget* main_window) {
  window = modal_window_new(main_window, "Audio Settings");
  gtk_window_set_resizable(GTK_WINDOW(window), false);
  GtkWidget* const rows = gtk_vbox_new(false, 6);
  gtk_box_pack_start(GTK_BOX(row_new(rows)), drivers_new(), false, false, 0);

  GtkWidget* const settings = row_new(rows);
  // All panels are packed but not shown. Calling gtk_widget_show_all on the window would reveal
  // them together, so widgets here are shown singly.
  for (int driver = 0; driver < driver_get_count(); ++driver) {
    gtk_box_pack_start(GTK_BOX(settings), driver_get_widget(driver), false, false, 0);
  }
  if (driver_get_count() > 0) {
    current_settings = driver_get_widget(0);
  } else {
    // Stands in for a panel, so that current_settings is never null when the window opens.
    current_settings = gtk_label_new("No drivers available. AIEE!\n");
    gtk_box_pack_start(GTK_BOX(settings), current_settings, false, false, 0);
  }
  gtk_widget_show(current_settings);

  GtkWidget* const status = gtk_label_new(nullptr);
  gtk_label_set_line_wrap(GTK_LABEL(status), true);
  gtk_misc_set_alignment(GTK_MISC(status), 0, 0.5);
  follow(window, [status] { show_text(status, driver_get_status()); });
  gtk_box_pack_start(GTK_BOX(row_new(rows)), status, true, true, 0);
  gtk_widget_show(status);

  GtkWidget* const close = close_button_new(window);
  gtk_box_pack_end(GTK_BOX(row_new(rows)), close, false, false, 0);
  gtk_widget_show(close);
  gtk_widget_show(rows);
  gtk_container_add(GTK_CONTAINER(window), rows);
}

void audio_settings_open() {
  // The panels read their settings anew whenever they are shown.
  g_signal_emit_by_name(current_settings, "show");
  gtk_widget_show(window);
}
