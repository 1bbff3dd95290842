/*
 * Empties, reads and writes banks from the File menu, and later lists the samples that failed to
 * load. Open and Save As share one file dialog loop and differ in the verify function they give
 * it; the chosen path becomes bank_filename once that function succeeds. Save writes straight to
 * that path, or turns into Save As while it has no file name. A successful read also sets
 * names_missing, which bank_menu_name_missing() later turns into a single list. Call
 * bank_menu_new() first, since the dialogs take their parent from the window it stores.
 */
#include <gtk/gtk.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <string>
#include <utility>

#include "sampler/driver/bank.h"
#include "sampler/engine/patch.h"
#include "sampler/ui/sections.h"
#include "sampler/ui/widgets.h"
#include "sampler/ui/window/main_window.h"

namespace {

GtkWidget* window;
std::filesystem::path bank_filename;  // last read or written; a new bank has only its folder

bool names_missing = false;  // as soon as the bank's samples are there

// File names needn't be UTF-8 but GTK's text must be, so messages show this converted copy. Don't
// open a file by it, as the conversion can change bytes.
std::string display_name(const std::string& file) {
  char* const name = g_filename_display_name(file.c_str());
  const std::string result = name;
  g_free(name);
  return result;
}

/// Doesn't wait for the user.
void show_error(GtkWidget* parent, const char* format, const std::string& file) {
  // The box goes away with its parent, so closing a file dialog also closes an error that is still
  // open above it. The format needs exactly one %s, for the name.
  GtkWidget* const box = gtk_message_dialog_new(
      GTK_WINDOW(parent), GtkDialogFlags(GTK_DIALOG_MODAL | GTK_DIALOG_DESTROY_WITH_PARENT),
      GTK_MESSAGE_ERROR, GTK_BUTTONS_CLOSE, format, display_name(file).c_str());
  g_signal_connect(box, "response", G_CALLBACK(gtk_widget_destroy), nullptr);
  gtk_widget_show(box);
}

bool write_bank(const char* caller, GtkWidget* parent, const std::string& file) {
  if (beef_write(file) >= 0) return true;
  std::fprintf(stderr, "%s: Failed to write file %s\n", caller, file.c_str());
  show_error(parent, "Failed to write file %s\n.", file);
  return false;
}

/// Whether another bank may go that has this name. The present one may always.
bool may_replace(GtkWidget* parent, const std::string& file) {
  std::error_code ignored;
  // Compares the files themselves, so another spelling of the path still counts as the present
  // bank. If a path leads nowhere, this overload answers false instead of throwing, and
  // beef_is_bank() decides whether to ask.
  if (std::filesystem::equivalent(file, bank_filename, ignored) || !beef_is_bank(file)) return true;
  GtkWidget* const box =
      gtk_message_dialog_new(GTK_WINDOW(parent), GTK_DIALOG_MODAL, GTK_MESSAGE_QUESTION,
                             GTK_BUTTONS_NONE, "Replace the bank %s?", display_name(file).c_str());
  gtk_dialog_add_buttons(GTK_DIALOG(box), GTK_STOCK_CANCEL, GTK_RESPONSE_REJECT, "Replace",
                         GTK_RESPONSE_ACCEPT, nullptr);
  // Closing the box without a choice gives another response and so counts as a refusal.
  const bool accepted = gtk_dialog_run(GTK_DIALOG(box)) == GTK_RESPONSE_ACCEPT;
  gtk_widget_destroy(box);
  return accepted;
}

bool save_bank_as_verify(GtkWidget* dialog, const std::string& file) {
  // A refusal skips the write and, like a failed write, sends the user back to the file dialog.
  return may_replace(dialog, file) && write_bank(__func__, dialog, file);
}

bool open_bank_verify(GtkWidget* dialog, const std::string& file) {
  if (beef_read(file) == 0) {
    // Set after a successful read alone, so a failed one announces no missing samples.
    names_missing = true;
    return true;
  }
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
  // A false answer from verify runs the same dialog again. Cancelling or closing it leaves the
  // loop with -1 and bank_filename as it was.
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
  // For example, /banks/a.beef becomes /banks/. Save then finds no file name and asks for one, and
  // the dialog is still handed the old folder.
  bank_filename.remove_filename();  // The old bank stays as it was saved.
  gui_refresh();
}

void open_bank() {
  if (run_file_dialog("Open Bank", open_bank_verify) == 0) gui_refresh();
}

void save_bank_as() { run_file_dialog("Save Bank", save_bank_as_verify); }

void cb_menu_bank_save() {
  bank_filename.has_filename() ? void(write_bank(__func__, window, bank_filename)) : save_bank_as();
}

}  // namespace

void gui_read_bank(const char* file) {
  // Needs gui_init() first, because the refresh works on its patch list. That refresh follows a
  // failed read too, so the list matches what the engine then holds.
  open_bank_verify(window, file);
  gui_refresh();
}

void bank_menu_name_missing() {
  // Clears the flag while testing it, so a bank is reported at most once and further calls return
  // at once.
  if (!std::exchange(names_missing, false)) return;
  std::string names;
  for (const int id : patch_dump()) {
    int state = 0;
    const std::string file = patch_get_sample_name(id, &state);
    if (state >= 0) continue;
    // If the file can't be read, errno tells why and is fetched before another call can change it.
    // If it can, the fault lies elsewhere and the engine's own error is shown. A lost kick.wav
    // might give "kick.wav (No such file or directory)".
    const bool is_there = access(file.c_str(), R_OK) == 0;
    const char* const reason = is_there ? patch_strerror(state) : g_strerror(errno);
    names += display_name(file) + " (" + reason + ")\n";
  }
  if (names.empty()) return;
  GtkWidget* const box = gtk_dialog_new_with_buttons("Missing Samples", GTK_WINDOW(window),
                                                     GTK_DIALOG_DESTROY_WITH_PARENT,
                                                     GTK_STOCK_CLOSE, GTK_RESPONSE_CLOSE, nullptr);
  GtkWidget* const list = gtk_scrolled_window_new(nullptr, nullptr);
  gtk_widget_set_size_request(list, 600, 200);
  GtkWidget* const label = gtk_label_new(names.c_str());
  gtk_label_set_selectable(GTK_LABEL(label), true);
  gtk_misc_set_alignment(GTK_MISC(label), 0, 0);
  gtk_scrolled_window_add_with_viewport(GTK_SCROLLED_WINDOW(list), label);
  GtkWidget* const rows = gtk_dialog_get_content_area(GTK_DIALOG(box));
  gtk_box_pack_start(GTK_BOX(rows), label_bold_new("These samples can't be loaded:"), false, false,
                     6);
  gtk_box_pack_start(GTK_BOX(rows), list, true, true, 0);
  gtk_container_set_border_width(GTK_CONTAINER(box), 6);
  // Nothing waits for this box, so the user can go on working while it is open.
  g_signal_connect(box, "response", G_CALLBACK(gtk_widget_destroy), nullptr);
  gtk_widget_show_all(box);
}

GtkWidget* bank_menu_new(GtkWidget* main_window) {
  window = main_window;
  GtkWidget* const menu = gtk_menu_new();
  menu_add(menu, "New Bank", new_bank);
  menu_add(menu, "Open Bank...", open_bank);
  menu_add(menu, "Save Bank", cb_menu_bank_save);
  menu_add(menu, "Save Bank As...", save_bank_as);
  // An item without a label is drawn as a separator.
  gtk_menu_shell_append(GTK_MENU_SHELL(menu), gtk_menu_item_new());
  menu_add(menu, "Quit", gtk_main_quit);
  return menu;
}
