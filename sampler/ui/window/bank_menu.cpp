#include <gtk/gtk.h>

#include <cstdio>
#include <string>
#include <utility>

#include "sampler/driver/bank.h"
#include "sampler/engine/patch.h"
#include "sampler/ui/sections.h"
#include "sampler/ui/widgets.h"
#include "sampler/ui/window/main_window.h"

namespace {

GtkWidget* window;
std::string bank_filename;  // last read or written, or empty

/// Doesn't wait for the user.
void show_error(GtkWidget* parent, const char* format, const std::string& file) {
  char* const name = g_filename_display_name(file.c_str());
  GtkWidget* const box = gtk_message_dialog_new(
      GTK_WINDOW(parent), GtkDialogFlags(GTK_DIALOG_MODAL | GTK_DIALOG_DESTROY_WITH_PARENT),
      GTK_MESSAGE_ERROR, GTK_BUTTONS_CLOSE, format, name);
  g_free(name);
  g_signal_connect(box, "response", G_CALLBACK(gtk_widget_destroy), nullptr);
  gtk_widget_show(box);
}

bool write_bank(const char* caller, GtkWidget* parent, const std::string& file) {
  if (beef_write(file) >= 0) return true;
  std::fprintf(stderr, "%s: Failed to write file %s\n", caller, file.c_str());
  show_error(parent, "Failed to write file %s\n.", file);
  return false;
}

bool save_bank_as_verify(GtkWidget* dialog, const std::string& file) {
  return write_bank(__func__, dialog, file);
}

int read_bank(GtkWidget* busy, const std::string& file) {
  int result = 0;
  run_long(busy, [&](const Handler& meanwhile) {
    bool listed = false;
    result = beef_read(file, [&] {
      if (!std::exchange(listed, true)) gui_refresh();  // The old patches are gone.
      meanwhile();
    });
  });
  return result;
}

bool open_bank_verify(GtkWidget* dialog, const std::string& file) {
  if (read_bank(dialog, file) == 0) return true;
  std::fprintf(stderr, "%s: Failed to open file %s\n", __func__, file.c_str());
  show_error(dialog, "Failed to open file %s.", file);
  return false;
}

/// Stays open until a file is verified or the user gives up. Answers 0 or -1.
int run_file_dialog(const char* title, bool (*verify)(GtkWidget* dialog, const std::string& file)) {
  GtkWidget* const dialog = gtk_file_selection_new(title);
  gtk_window_set_transient_for(GTK_WINDOW(dialog), GTK_WINDOW(window));
  gtk_window_set_modal(GTK_WINDOW(dialog), true);  // else each run would come in front of the error
  start_choosing(dialog, bank_filename);
  int result = -1;
  while (result != 0 && gtk_dialog_run(GTK_DIALOG(dialog)) == GTK_RESPONSE_OK) {
    const std::string file = gtk_file_selection_get_filename(GTK_FILE_SELECTION(dialog));
    if (!verify(dialog, file)) continue;
    bank_filename = file;
    result = 0;
  }
  gtk_widget_destroy(dialog);
  return result;
}

void new_bank() {
  patch_destroy_all();
  gui_refresh();
}

void open_bank() {
  if (run_file_dialog("Open Bank", open_bank_verify) == 0) gui_refresh();
}

void save_bank_as() { run_file_dialog("Save Bank", save_bank_as_verify); }

void cb_menu_bank_save() {
  bank_filename.empty() ? save_bank_as() : void(write_bank(__func__, window, bank_filename));
}

}  // namespace

void gui_read_bank(const char* file) {
  read_bank(window, file);
  gui_refresh();
}

GtkWidget* bank_menu_new(GtkWidget* main_window) {
  window = main_window;
  GtkWidget* const menu = gtk_menu_new();
  menu_add(menu, "New Bank", new_bank);
  menu_add(menu, "Open Bank...", open_bank);
  menu_add(menu, "Save Bank", cb_menu_bank_save);
  menu_add(menu, "Save Bank As...", save_bank_as);
  gtk_menu_shell_append(GTK_MENU_SHELL(menu), gtk_menu_item_new());
  menu_add(menu, "Quit", gtk_main_quit);
  return menu;
}
