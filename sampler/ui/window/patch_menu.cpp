/*
 * Adds, duplicates, renames and removes patches from the Patch menu. The commands act on the patch
 * selected in the main window's list, change the engine first and then refresh that list, whose
 * signal updates the sections. If the engine reports an error, it goes to stderr and the list is
 * left alone.
 */
#include <gtk/gtk.h>

#include <algorithm>
#include <cstdio>
#include <optional>
#include <string>

#include "sampler/engine/patch.h"
#include "sampler/ui/widgets.h"
#include "sampler/ui/window/main_window.h"

namespace {

GtkWidget* window;

// Gives -1 when no patch is selected; callers must check before asking the engine.
int selected_id() { return patch_list_get_selected_id(gui_get_patch_list()); }

/// Nothing when the user changes their mind.
std::optional<std::string> ask_name(const char* title, const std::string& initial) {
  GtkWidget* const dialog = gtk_dialog_new_with_buttons(
      title, GTK_WINDOW(window), GtkDialogFlags(GTK_DIALOG_MODAL | GTK_DIALOG_DESTROY_WITH_PARENT),
      GTK_STOCK_OK, GTK_RESPONSE_ACCEPT, GTK_STOCK_CANCEL, GTK_RESPONSE_REJECT, nullptr);
  gtk_container_set_border_width(GTK_CONTAINER(dialog), 6);
  gtk_dialog_set_default_response(GTK_DIALOG(dialog), GTK_RESPONSE_ACCEPT);
  GtkWidget* const entry = gtk_entry_new();
  // Set before the text, so that a longer initial name is cut to 32 characters as well.
  gtk_entry_set_max_length(GTK_ENTRY(entry), 32);
  // Enter in the entry answers like OK, the default response set above.
  gtk_entry_set_activates_default(GTK_ENTRY(entry), true);
  gtk_entry_set_text(GTK_ENTRY(entry), initial.c_str());
  // OK is disabled while the entry is empty, and Enter then can't accept an empty name either.
  on(entry, "changed", [=] {
    gtk_dialog_set_response_sensitive(GTK_DIALOG(dialog), GTK_RESPONSE_ACCEPT,
                                      gtk_entry_get_text_length(GTK_ENTRY(entry)) > 0);
  });
  gtk_box_pack_start(GTK_BOX(gtk_dialog_get_content_area(GTK_DIALOG(dialog))), entry, true, true,
                     6);
  gtk_widget_show(entry);

  std::optional<std::string> name;
  const bool accepted = gtk_dialog_run(GTK_DIALOG(dialog)) == GTK_RESPONSE_ACCEPT;
  // Copied before the dialog is destroyed, because the entry owns the text.
  if (accepted) name = gtk_entry_get_text(GTK_ENTRY(entry));
  gtk_widget_destroy(dialog);
  return name;
}

/// Selects the patch that a command has made, or says why there is none.
void show_new(const char* command, int id) {
  // A negative id is an error code. A new patch is looked up by id, since its row depends on where
  // the engine lists it.
  if (id >= 0) return patch_list_refresh(gui_get_patch_list(), id, true);
  std::fprintf(stderr, "%s: Failed to create a new patch (%s).\n", command, patch_strerror(id));
}

void cb_menu_patch_add() {
  const std::optional<std::string> name = ask_name("Add Patch", "Patch Name");
  if (name) show_new(__func__, patch_create(*name));
}

void cb_menu_patch_duplicate() {
  if (selected_id() >= 0) show_new(__func__, patch_duplicate(selected_id()));
}

void cb_menu_patch_rename() {
  const int id = selected_id();
  if (id < 0) return;
  const std::optional<std::string> name = ask_name("Rename Patch", patch_get_name(id));
  // Cancelling leaves the patch and the list untouched.
  if (!name) return;
  if (const int error = patch_set_name(id, *name); error < 0) {
    std::fprintf(stderr, "cb_menu_patch_rename: Failed to rename patch (%s).\n",
                 patch_strerror(error));
    return;
  }
  // Passes the cursor's row, not the id, hence the false.
  patch_list_refresh(gui_get_patch_list(), patch_list_get_cursor_row(gui_get_patch_list()), false);
}

void cb_menu_patch_remove() {
  const int id = selected_id();
  if (id < 0) return;
  // Read while the list still shows the patch that is about to go.
  const int row = patch_list_get_cursor_row(gui_get_patch_list());
  if (const int error = patch_destroy(id); error < 0) {
    std::fprintf(stderr, "cb_menu_patch_remove: Error removing patch %d (%s).\n", id,
                 patch_strerror(error));
    return;
  }
  // Selects the row above: removing row 3 selects row 2, and removing row 0 selects the new row 0.
  // If that was the last patch, the refresh selects nothing and the sections get -1.
  patch_list_refresh(gui_get_patch_list(), std::max(row - 1, 0), false);
}

}  // namespace

GtkWidget* patch_menu_new(GtkWidget* main_window) {
  // Stored for ask_name(), which makes its dialog belong to this window.
  window = main_window;
  GtkWidget* const menu = gtk_menu_new();
  menu_add(menu, "Add...", cb_menu_patch_add);
  menu_add(menu, "Duplicate", cb_menu_patch_duplicate);
  menu_add(menu, "Rename...", cb_menu_patch_rename);
  menu_add(menu, "Remove", cb_menu_patch_remove);
  return menu;
}
