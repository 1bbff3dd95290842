#include "sampler/driver/panel.h"

GtkWidget* panel_new(const char* title) {
  GtkWidget* const panel = gtk_frame_new(title);
  GtkWidget* const rows = gtk_vbox_new(FALSE, 6);
  gtk_container_set_border_width(GTK_CONTAINER(rows), 6);
  gtk_container_add(GTK_CONTAINER(panel), rows);
  gtk_widget_show(rows);
  return panel;
}

void panel_add_row(GtkWidget* panel, std::initializer_list<GtkWidget*> controls) {
  GtkWidget* const row = gtk_hbox_new(FALSE, 6);
  for (GtkWidget* const control : controls) {
    gtk_box_pack_start(GTK_BOX(row), control, FALSE, FALSE, 0);
  }
  gtk_box_pack_start(GTK_BOX(gtk_bin_get_child(GTK_BIN(panel))), row, FALSE, FALSE, 0);
  gtk_widget_show_all(row);
}

GtkWidget* panel_button_new(const char* label, void (*clicked)()) {
  GtkWidget* const button = gtk_button_new_with_label(label);
  g_signal_connect(button, "clicked", G_CALLBACK(clicked), nullptr);
  return button;
}
