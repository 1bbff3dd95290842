/*
 * Shows a patch's sample and how it is played: a button with the file's name loads another, the
 * waveform opens the editor, and a menu and a check box make up the play mode. The mode is one set
 * of bits spread over two controls, so a change of either writes both. The file label is read
 * again regularly, so that its mark follows the sample's state; the play mode is read only with a
 * new patch.
 */
#include <gtk/gtk.h>

#include <array>
#include <string>

#include "basics/own_files.h"
#include "sampler/engine/patch.h"
#include "sampler/ui/sections.h"
#include "sampler/ui/widgets.h"

namespace {

struct SampleTab {
  GtkVBox parent;
  int patch;
  GtkWidget* waveform;
  GtkWidget* play_mode;
  GtkWidget* file_label;
  GtkWidget* load_button;
  GtkWidget* reverse;
};
using SampleTabClass = GtkVBoxClass;
G_DEFINE_TYPE(SampleTab, sample_tab, GTK_TYPE_VBOX)

/// As the option menu lists them.
constexpr std::array<int, 4> kPlayModes{PATCH_PLAY_SINGLESHOT, PATCH_PLAY_TRIM, PATCH_PLAY_LOOP,
                                        PATCH_PLAY_LOOP | PATCH_PLAY_PINGPONG};

// Reads both controls, so Ping Pong with Reverse on writes the loop, ping-pong and reverse bits
// together.
void sample_tab_set_play_mode(const SampleTab* tab) {
  const int mode = kPlayModes[gtk_option_menu_get_history(GTK_OPTION_MENU(tab->play_mode))];
  patch_set_play_mode(tab->patch,
                      mode | (is_active(tab->reverse) ? PATCH_PLAY_REVERSE : PATCH_PLAY_FORWARD));
}

// The way back from a mode to its place in kPlayModes, whatever its direction.
int item_of(int mode) {
  if (mode & PATCH_PLAY_TRIM) return 1;
  // Ping Pong has the loop bit, too, so it must be tested before the loop, or it would show as
  // item 2.
  if (mode & PATCH_PLAY_PINGPONG) return 3;
  return mode & PATCH_PLAY_LOOP ? 2 : 0;
}

void sample_tab_update_file_label(const SampleTab* tab) {
  int state = 0;
  const std::string path = patch_get_sample_name(tab->patch, &state);
  if (path.empty()) return show_text(tab->file_label, "Load Sample");
  char* const name = g_filename_display_basename(path.c_str());
  // While kick.wav is being loaded, the label reads "kick.wav (loading)"; any state other than
  // that and 0 counts as missing.
  const char* const mark = state == 0                     ? ""
                           : state == PATCH_SAMPLE_COMING ? " (loading)"
                                                          : " (missing)";
  show_text(tab->file_label, std::string(name) + mark);
  // GLib allocates the name and leaves it to the caller, who may free it once the label's text has
  // been built from it.
  g_free(name);
}

void choose_sample(const SampleTab* tab) {
  sample_selector_run(tab->patch, GTK_WIDGET(tab));
  // Doesn't wait for the next tick of follow. It is right after Cancel, too, as the name is read
  // from the patch.
  sample_tab_update_file_label(tab);
}

gboolean press_waveform(GtkWidget* waveform, GdkEventButton* event, const SampleTab* tab) {
  if (event->button == 1) sample_editor_open(tab->patch);
  gtk_widget_queue_draw(waveform);
  // Lets the press go on up to the tab, where keep_press ends it.
  return false;
}

/// The notebook around the tab would take a press for its own, too, and ignore all others until the
/// button is released. The editor gets that release.
gboolean keep_press(GtkWidget*, GdkEventButton*) { return true; }

GtkWidget* load_button_new(GtkWidget* file_label) {
  GtkWidget* const row = gtk_hbox_new(false, 0);
  gtk_misc_set_alignment(GTK_MISC(file_label), 0, 0.5);
  // A long name loses its middle, so its start and a mark like "(missing)" at the end stay in
  // view.
  gtk_label_set_ellipsize(GTK_LABEL(file_label), PANGO_ELLIPSIZE_MIDDLE);
  gtk_box_pack_start(GTK_BOX(row), file_label, true, true, 0);
  gtk_box_pack_start(GTK_BOX(row), gtk_vseparator_new(), false, false, 6);
  gtk_box_pack_start(GTK_BOX(row),
                     gtk_image_new_from_file(OwnFile("share/carvex/pixmaps/open.png").c_str()),
                     false, false, 0);
  GtkWidget* const button = gtk_button_new();
  gtk_container_add(GTK_CONTAINER(button), row);
  return button;
}

void sample_tab_class_init(SampleTabClass*) {}

void sample_tab_init(SampleTab* tab) {
  tab->patch = -1;
  gtk_container_set_border_width(GTK_CONTAINER(tab), 12);
  GtkWidget *sample, *playback;
  gtk_box_pack_start(GTK_BOX(tab), section_new("Sample", &sample), false, false, 0);
  gtk_box_pack_start(GTK_BOX(tab), vpad_new(18), false, false, 0);
  gtk_box_pack_start(GTK_BOX(tab), section_new("Playback", &playback), false, false, 0);

  tab->file_label = gtk_label_new("Load File");
  tab->load_button = load_button_new(tab->file_label);
  tab->waveform = waveform_new(-1, 256, 64, false);
  gtk_widget_set_tooltip_text(tab->waveform, "Click: edit what is played");
  GtkWidget* const rows = gtk_vbox_new(false, 6);
  gtk_box_pack_start(GTK_BOX(rows), tab->load_button, true, true, 0);
  gtk_box_pack_start(GTK_BOX(rows), tab->waveform, true, true, 0);
  gtk_box_pack_start(GTK_BOX(sample), rows, true, true, 0);

  // The order must match kPlayModes and item_of.
  tab->play_mode = option_menu_new({"Single Shot", "Trim", "Loop", "Ping Pong"});
  tab->reverse = gtk_check_button_new_with_label("Reverse");
  gtk_box_pack_start(GTK_BOX(playback), tab->play_mode, true, true, 0);
  gtk_box_pack_start(GTK_BOX(playback), hpad_new(6), false, false, 0);
  gtk_box_pack_start(GTK_BOX(playback), tab->reverse, true, true, 0);

  on(tab->load_button, "clicked", [tab] { choose_sample(tab); });
  g_signal_connect(tab->waveform, "button-press-event", G_CALLBACK(press_waveform), tab);
  g_signal_connect(tab, "button-press-event", G_CALLBACK(keep_press), nullptr);
  on_change(tab->play_mode, "changed", [tab] { sample_tab_set_play_mode(tab); });
  on_change(tab->reverse, "toggled", [tab] { sample_tab_set_play_mode(tab); });
  follow(GTK_WIDGET(tab), [tab] {
    if (tab->patch >= 0) sample_tab_update_file_label(tab);
  });
}

}  // namespace

GtkWidget* sample_tab_new() { return GTK_WIDGET(g_object_new(sample_tab_get_type(), nullptr)); }

void sample_tab_set_patch(GtkWidget* widget, int id) {
  auto* const tab = reinterpret_cast<SampleTab*>(widget);
  tab->patch = id;
  waveform_set_patch(tab->waveform, id);
  sample_tab_update_file_label(tab);
  // Without a patch there is no mode to read, so the playback controls keep their state.
  if (id < 0) return;
  const int mode = patch_get_play_mode(id);
  // on_change leaves these two updates out. Otherwise the first could write the new patch's
  // direction together with the menu's old item.
  show_active(tab->reverse, mode & PATCH_PLAY_REVERSE);
  show_item(tab->play_mode, item_of(mode));
}
