/*
 * Builds the main window and keeps its sections on the same patch. The patch list's "changed"
 * signal leads to cb_patch_changed(), which passes the selected id to the patch, MIDI and channel
 * sections. Sections that alter the order of the patches refresh the list, which sends the id
 * round again. Before the selection or a menu command takes effect, a half-typed number is
 * committed.
 */
#include "sampler/ui/window/main_window.h"

#include <gtk/gtk.h>

#include "sampler/engine/mixer.h"
#include "sampler/engine/patch.h"
#include "sampler/ui/sections.h"
#include "sampler/ui/widgets.h"

namespace {

// Set once by gui_init(); the functions here that use them need it to have run.
GtkWidget *patch_list, *channel_section, *patch_section, *midi_section;

/// A number that the user is still typing counts, too, for the patch that is shown.
void take_typed() {
  GtkWidget* const window = gtk_widget_get_toplevel(patch_list);
  GtkWidget* const focus = gtk_window_get_focus(GTK_WINDOW(window));
  // Activating an entry acts like pressing Enter in it. Spin buttons are entries too, so they are
  // covered.
  if (focus && GTK_IS_ENTRY(focus)) gtk_widget_activate(focus);
}

void cb_patch_changed() {
  // Must come first: the sections still hold the old patch, so the number goes there. The id is
  // read afterwards because committing may itself refresh the list.
  take_typed();
  const int id = patch_list_get_selected_id(patch_list);
  patch_section_set_patch(patch_section, id);
  midi_section_set_patch(midi_section, id);
  channel_section_set_patch(channel_section, id);
}

GtkWidget* menu_bar_new(GtkWidget* window) {
  GtkWidget* const bar = gtk_menu_bar_new();
  const auto add = [bar](const char* title, GtkWidget* menu) {
    GtkWidget* const item = gtk_menu_item_new_with_label(title);
    gtk_menu_item_set_submenu(GTK_MENU_ITEM(item), menu);
    gtk_menu_shell_append(GTK_MENU_SHELL(bar), item);
  };
  add("File", bank_menu_new(window));
  add("Patch", patch_menu_new(window));
  GtkWidget* const settings = gtk_menu_new();
  menu_add(settings, "Audio...", audio_settings_open);
  add("Settings", settings);
  GtkWidget* const help = gtk_menu_new();
  menu_add(help, "Sorry", mixer_flush);
  add("Help", help);
  return bar;
}

}  // namespace

void menu_add(GtkWidget* menu, const char* label, void (*action)()) {
  GtkWidget* const item = gtk_menu_item_new_with_label(label);
  gtk_menu_shell_append(GTK_MENU_SHELL(menu), item);
  // The typed number is committed before the action, so that Save, for example, writes it as well.
  on(item, "activate", [action] {
    take_typed();
    action();
  });
}

GtkWidget* gui_get_patch_list() { return patch_list; }

// The 0 is a row here, not an id, because by_id is false. Without patches the sections get -1.
void gui_refresh() { patch_list_refresh(patch_list, 0, false); }

void gui_init() {
  use_calm_look();
  GtkWidget* const window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
  gtk_window_set_title(GTK_WINDOW(window), "Carvex");
  gtk_window_set_resizable(GTK_WINDOW(window), false);
  gtk_window_set_position(GTK_WINDOW(window), GTK_WIN_POS_CENTER);
  on(window, "destroy", gtk_main_quit);

  GtkWidget* const master_section = master_section_new();
  patch_list = patch_list_new();
  channel_section = channel_section_new();
  patch_section = patch_section_new();
  midi_section = midi_section_new();
  // Connected before the first refresh, which thereby fills the sections.
  on(patch_list, "changed", cb_patch_changed);

  GtkWidget* const left = gtk_vbox_new(false, 6);
  gtk_box_pack_start(GTK_BOX(left), master_section, false, false, 0);
  gtk_box_pack_start(GTK_BOX(left), patch_list, true, true, 0);
  gtk_box_pack_start(GTK_BOX(left), channel_section, false, false, 0);
  GtkWidget* const right = gtk_vbox_new(false, 6);
  gtk_box_pack_start(GTK_BOX(right), patch_section, false, false, 0);
  gtk_box_pack_start(GTK_BOX(right), midi_section, false, false, 0);
  GtkWidget* const columns = gtk_hbox_new(false, 18);
  gtk_container_set_border_width(GTK_CONTAINER(columns), 12);
  gtk_box_pack_start(GTK_BOX(columns), left, true, true, 0);
  gtk_box_pack_start(GTK_BOX(columns), right, true, true, 0);
  GtkWidget* const rows = gtk_vbox_new(false, 0);
  gtk_box_pack_start(GTK_BOX(rows), menu_bar_new(window), false, false, 0);
  gtk_box_pack_start(GTK_BOX(rows), columns, false, false, 0);
  gtk_container_add(GTK_CONTAINER(window), rows);

  // While patch_take_samples() answers true, the list of missing samples has to wait, as more may
  // still be loading.
  follow(window, [] {
    if (!patch_take_samples()) bank_menu_name_missing();
  });

  sample_editor_new(window);
  audio_settings_new(window);
  master_section_refresh(master_section);
  // The patch list must be inside the window by now: its signal runs take_typed(), which treats
  // the list's topmost parent as a window.
  gui_refresh();
  gtk_widget_show_all(window);
  // Comes after showing the window, since a hidden widget can't take the focus.
  gtk_widget_child_focus(patch_list, GTK_DIR_TAB_FORWARD);  // not the master volume
}
