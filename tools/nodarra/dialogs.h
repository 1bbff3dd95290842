// What the windows beside the tree are made of, and the dialogs for raw transactions.
#pragma once

#include <gtk/gtk.h>

#include "tools/nodarra/bus.h"

/// Not shown yet. Its "response" signal comes from the buttons, of which "OK" is the default, and
/// when it is closed.
GtkWidget* makeDialogWindow(const char* title, int height);

/// Read-only and scrolled, in letters of one width. `view` gets the GtkTextView.
GtkWidget* makeScrollText(GtkWidget*& view);

void popup_read_quadlet(raw1394handle_t handle);
void popup_write_quadlet(raw1394handle_t handle);
void popup_read_block(raw1394handle_t handle);
void popup_about();
