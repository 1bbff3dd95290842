// What the drivers' settings panels are made of: a titled frame with rows of controls.
#pragma once

#include <gtk/gtk.h>

#include <initializer_list>

/// Stays hidden until it is wanted.
GtkWidget* panel_new(const char* title);
void panel_add_row(GtkWidget* panel, std::initializer_list<GtkWidget*> controls);
GtkWidget* panel_button_new(const char* label, void (*clicked)());
