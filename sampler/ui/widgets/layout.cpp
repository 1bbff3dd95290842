/*
 * Builds small GTK layout pieces and returns each as a new widget that the caller still has to
 * place and show; only the items of an option menu are shown here. Bold text goes through
 * label_bold_set(), and a section combines a bold title with both kinds of padding.
 * start_choosing() instead prepares a file selection that exists already.
 */
#include <gtk/gtk.h>

#include <filesystem>
#include <string>

#include "sampler/ui/widgets.h"

GtkWidget* label_bold_new(const char* text) {
  GtkWidget* const label = gtk_label_new(nullptr);
  label_bold_set(label, text);
  gtk_misc_set_alignment(GTK_MISC(label), 0, 0.5);
  return label;
}

void label_bold_set(GtkWidget* label, const char* text) {
  // Escaping lets an ampersand or angle bracket in the text appear as itself instead of being read
  // as markup.
  char* const markup = g_markup_printf_escaped("<b>%s</b>", text);
  gtk_label_set_markup(GTK_LABEL(label), markup);
  g_free(markup);
}

GtkWidget* check_button_bold_new(const char* text) {
  GtkWidget* const button = gtk_check_button_new();
  gtk_container_add(GTK_CONTAINER(button), label_bold_new(text));
  return button;
}

GtkWidget* option_menu_new(std::initializer_list<const char*> items) {
  GtkWidget* const menu = gtk_menu_new();
  for (const char* const item : items) {
    gtk_menu_shell_append(GTK_MENU_SHELL(menu), gtk_menu_item_new_with_label(item));
  }
  gtk_widget_show_all(menu);
  GtkWidget* const button = gtk_option_menu_new();
  gtk_option_menu_set_menu(GTK_OPTION_MENU(button), menu);
  return button;
}

GtkWidget* hpad_new(int width) {
  GtkWidget* const pad = gtk_alignment_new(0, 0, 1, 1);
  gtk_widget_set_size_request(pad, width, 0);
  return pad;
}

GtkWidget* vpad_new(int height) {
  GtkWidget* const pad = gtk_alignment_new(0, 0, 1, 1);
  gtk_widget_set_size_request(pad, 0, height);
  return pad;
}

GtkWidget* section_new(const char* title, GtkWidget** content) {
  GtkWidget* const section = gtk_vbox_new(false, 0);
  gtk_box_pack_start(GTK_BOX(section), label_bold_new(title), true, true, 0);
  gtk_box_pack_start(GTK_BOX(section), vpad_new(12), false, false, 0);
  *content = gtk_hbox_new(false, 0);
  gtk_box_pack_start(GTK_BOX(section), *content, true, true, 0);
  // Goes in first, so that whatever the caller packs into *content is indented.
  gtk_box_pack_start(GTK_BOX(*content), hpad_new(18), false, false, 0);
  return section;
}

void start_choosing(GtkWidget* file_selection, const std::string& file) {
  std::filesystem::path path = file;
  std::error_code ignored;
  // When the folder is gone, the name is kept and moved to the home directory: without /old,
  // /old/kick.wav becomes kick.wav there. A bare name has no parent and stays as it is.
  if (path.has_parent_path() && !std::filesystem::is_directory(path.parent_path(), ignored)) {
    path = g_get_home_dir() / path.filename();
  }
  if (std::filesystem::is_directory(path, ignored)) path /= "";  // shows what is in it
  gtk_file_selection_set_filename(GTK_FILE_SELECTION(file_selection), path.c_str());
  gtk_widget_grab_focus(GTK_FILE_SELECTION(file_selection)->selection_entry);
}
