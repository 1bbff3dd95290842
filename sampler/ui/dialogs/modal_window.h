// The windows above the main one: built once, and hidden while they aren't used.
#pragma once

typedef struct _GtkWidget GtkWidget;

/// Closing it only hides it.
GtkWidget* modal_window_new(GtkWidget* main_window, const char* title);

/// The window's stock Close button, which Escape presses, too.
GtkWidget* close_button_new(GtkWidget* window);
