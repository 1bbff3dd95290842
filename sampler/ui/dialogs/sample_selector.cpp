// The file dialog that loads a patch's sample, with a preview and a way back.

#include <gtk/gtk.h>

#include <algorithm>
#include <cstdio>
#include <string>

#include "sampler/engine/mixer.h"
#include "sampler/engine/patch.h"
#include "sampler/ui/sections.h"
#include "sampler/ui/widgets.h"

namespace {

GtkWidget* dialog = nullptr;  // built at its first use
int selector_patch = -1;

/// What Cancel brings back.
struct Saved {
  std::string file;
  PatchPoints points;
};
Saved saved;

std::string chosen_file() { return gtk_file_selection_get_filename(GTK_FILE_SELECTION(dialog)); }

void cb_load() {
  const std::string file = chosen_file();
  int state = 0;
  const bool is_loaded = file == patch_get_sample_name(selector_patch, &state) && state >= 0;
  if (is_loaded && !patch_sample_is_old(selector_patch)) return;
  const PatchPoints points = patch_get_points(selector_patch);
  const int frames = patch_get_frames(selector_patch);
  int error = 0;
  run_long(dialog, [&](const Handler& meanwhile) {
    error = patch_sample_load(selector_patch, file, meanwhile);
  });
  if (error == 0) {
    // An edited file may have another length. What was played whole is whole after Cancel, too.
    const bool was_whole = saved.points == PatchPoints{0, frames - 1, 0, frames - 1};
    if (is_loaded && file == saved.file && was_whole)
      saved.points = patch_get_points(selector_patch);
    return;
  }
  patch_set_points(selector_patch, points);  // The old sample stays as it was.
  std::fprintf(stderr, "cb_load: Failed to load sample %s for patch %d (%s)\n", file.c_str(),
               selector_patch, patch_strerror(error));
  char* const name = g_filename_display_name(file.c_str());
  GtkWidget* const box =
      gtk_message_dialog_new(GTK_WINDOW(dialog), GTK_DIALOG_DESTROY_WITH_PARENT, GTK_MESSAGE_ERROR,
                             GTK_BUTTONS_CLOSE, "Failed to load sample %s", name);
  g_free(name);
  gtk_dialog_run(GTK_DIALOG(box));
  gtk_widget_destroy(box);
}

void revert() {
  if (saved.file == patch_get_sample_name(selector_patch)) {
    // An edited file may be shorter. When the loop is cut off, all that is played is looped.
    const int last = patch_get_frames(selector_patch) - 1;
    PatchPoints points = saved.points;
    points.sample_stop = std::min(points.sample_stop, last);
    if (points.loop_start > last) points.loop_start = points.sample_start;
    patch_set_points(selector_patch, points);
  } else if (saved.file.empty()) {
    patch_sample_unload(selector_patch);
  } else {
    patch_sample_load_later(selector_patch, saved.file, saved.points);
  }
}

void preview() {
  run_long(dialog,
           [](const Handler& meanwhile) { mixer_preview_sample(chosen_file(), meanwhile); });
  g_timeout_add(
      100, [](gpointer) -> gboolean { return mixer_preview_release(); }, nullptr);
}

void build() {
  dialog = gtk_file_selection_new("Load Sample");
  gtk_window_set_modal(GTK_WINDOW(dialog), true);
  gtk_file_selection_hide_fileop_buttons(GTK_FILE_SELECTION(dialog));
  on(GTK_FILE_SELECTION(dialog)->ok_button, "clicked", cb_load);
  on(GTK_FILE_SELECTION(dialog)->cancel_button, "clicked", revert);
  // Escape is the Cancel of the keyboard; without this, it would only close the dialog.
  on(dialog, "close", [] {
    g_signal_stop_emission_by_name(dialog, "close");
    gtk_button_clicked(GTK_BUTTON(GTK_FILE_SELECTION(dialog)->cancel_button));
  });
  on(gtk_dialog_add_button(GTK_DIALOG(dialog), "Load", 0), "clicked", cb_load);
  on(gtk_dialog_add_button(GTK_DIALOG(dialog), "Preview", 0), "clicked", preview);
}

}  // namespace

int sample_selector_run(int patch, GtkWidget* parent) {
  selector_patch = patch;
  saved = {patch_get_sample_name(patch), patch_get_points(patch)};
  const bool is_new = !dialog;
  if (is_new) build();
  start_choosing(dialog, is_new ? saved.file : chosen_file());
  gtk_window_set_transient_for(GTK_WINDOW(dialog), GTK_WINDOW(gtk_widget_get_toplevel(parent)));
  while (gtk_dialog_run(GTK_DIALOG(dialog)) == 0) {
  }
  gtk_widget_hide(dialog);
  mixer_preview_stop();
  saved = {};
  return 0;
}
