// The main window's parts. GTK thread only; -1 stands for no patch.
#pragma once

typedef struct _GtkWidget GtkWidget;

// ---- Sections

GtkWidget* master_section_new();
void master_section_refresh(GtkWidget* section);

GtkWidget* patch_section_new();
void patch_section_set_patch(GtkWidget* section, int id);

GtkWidget* midi_section_new();
void midi_section_set_patch(GtkWidget* section, int id);

GtkWidget* channel_section_new();
void channel_section_set_patch(GtkWidget* section, int id);

// ---- Patch list

/// Emits "changed" after every refresh, and when the user selects another patch.
GtkWidget* patch_list_new();
/// Reads the patches anew. Selects the row with that index; or, by id, that patch or else the
/// first.
void patch_list_refresh(GtkWidget* list, int value, bool by_id);
int patch_list_get_selected_id(GtkWidget* list);
/// The selected patch's row.
int patch_list_get_cursor_row(GtkWidget* list);

/// The main window's.
GtkWidget* gui_get_patch_list();
/// Shows the patches anew after a bank was read, and selects the first.
void gui_refresh();

// ---- Menus

GtkWidget* bank_menu_new(GtkWidget* main_window);
/// Lists the samples of a new bank that can't be loaded, once all others are. Call it then.
void bank_menu_name_missing();
GtkWidget* patch_menu_new(GtkWidget* main_window);
void menu_add(GtkWidget* menu, const char* label, void (*action)());
