// The Edit Sample window: a patch's play and loop points on a large waveform.

#include <gtk/gtk.h>

#include <algorithm>
#include <utility>

#include "basics/own_files.h"
#include "sampler/engine/mixer.h"
#include "sampler/engine/patch.h"
#include "sampler/ui/dialogs/modal_window.h"
#include "sampler/ui/sections.h"
#include "sampler/ui/widgets.h"

namespace {

// sample_editor_new sets these once and sample_editor_open reuses them for whichever patch, so the
// first must have run before the second.
GtkWidget *window, *waveform, *scrollbar;

int edited_patch = -1;
PatchPoints saved;  // as they were when the window was opened
guint32 opened_at;  // the time of the click that did it

// The buttons that change points go through here, because a change of the patch alone doesn't
// queue a redraw of the waveform.
void set_points(const PatchPoints& points) {
  patch_set_points(edited_patch, points);
  gtk_widget_queue_draw(waveform);
}

void clear_play_points() {
  PatchPoints points = patch_get_points(edited_patch);
  points.sample_start = 0;
  // Stop points are inclusive, so 10000 frames end at 9999. The loop stays: 100, 900, 200, 800
  // becomes 0, 9999, 200, 800.
  points.sample_stop = patch_get_frames(edited_patch) - 1;
  set_points(points);
}

// Loops all that is played, which need not be the whole sample: play points of 100 and 900 give a
// loop from 100 to 900.
void clear_loop_points() {
  const PatchPoints points = patch_get_points(edited_patch);
  set_points({points.sample_start, points.sample_stop, points.sample_start, points.sample_stop});
}

void play() { mixer_direct_note_on(edited_patch, patch_get_note(edited_patch), 1); }
void stop() { mixer_direct_note_off(edited_patch, patch_get_note(edited_patch)); }

/// A double click on the small waveform opens the window, and its second half comes here.
gboolean is_double_click(GtkWidget*, const GdkEventButton* event) {
  // Returning true ends the emission before the waveform's own press handler runs, so the click
  // moves no loop point. The subtraction is unsigned and stays right when the millisecond clock
  // wraps around.
  return event->time - opened_at < DOUBLE_CLICK;
}

void show_range() {
  const GtkAdjustment* const scroll = gtk_range_get_adjustment(GTK_RANGE(scrollbar));
  waveform_set_range(waveform, scroll->value, scroll->value + scroll->page_size);
}

/// Keeps the view's start in place, as far as the end allows.
void set_zoom(int zoom) {
  GtkAdjustment* const scroll = gtk_range_get_adjustment(GTK_RANGE(scrollbar));
  // The scrollbar counts in fractions of the sample: zoom 4 makes a quarter of it visible. The
  // clamp also keeps a zoom of 0 from dividing by zero.
  const double visible = 1.0 / std::clamp(zoom, 1, 100);
  // With the view at 0.75 and the zoom going from 4 to 2, half is visible, so the start moves back
  // to 0.5.
  gtk_adjustment_configure(scroll, std::min(scroll->value, 1 - visible), 0, 1, visible / 10,
                           visible, visible);
  // The adjustment reports "value-changed" only if the start moved. When just the page size
  // changes, the waveform has to be told here.
  show_range();
}

void add(GtkWidget* row, GtkWidget* widget) {
  gtk_box_pack_start(GTK_BOX(row), widget, false, false, 0);
}

void add_button(GtkWidget* row, GtkWidget* button, Handler clicked) {
  on(button, "clicked", std::move(clicked));
  add(row, button);
}

/// What follows stands at the row's right end.
void add_gap(GtkWidget* row) { gtk_box_pack_start(GTK_BOX(row), hpad_new(0), true, true, 0); }

GtkWidget* image_button_new(const std::string& name) {
  GtkWidget* const button = gtk_button_new();
  const std::string file = OwnFile("share/carvex/pixmaps/" + name + ".png");
  gtk_container_add(GTK_CONTAINER(button), gtk_image_new_from_file(file.c_str()));
  return button;
}

}  // namespace

void sample_editor_new(GtkWidget* main_window) {
  window = modal_window_new(main_window, "Edit Sample");
  // Close, Escape and the title bar all end in "hide", so a note that still sounds is stopped
  // whichever way is taken. The main window is redrawn as its own view of the points may be out of
  // date.
  on(window, "hide", [main_window] {
    stop();
    gtk_widget_queue_draw(main_window);
  });

  GtkWidget* const tools = gtk_hbox_new(false, 6);
  add_button(tools, image_button_new("play"), play);
  add_button(tools, image_button_new("stop"), stop);
  add_gap(tools);
  add(tools, gtk_label_new("Clear Points:"));
  add_button(tools, gtk_button_new_with_label("Play"), clear_play_points);
  add_button(tools, gtk_button_new_with_label("Loop"), clear_loop_points);

  waveform = waveform_new(-1, 512, 256, true);
  gtk_widget_set_tooltip_text(waveform,
                              "Left click: where the loop begins\n"
                              "Right click: where the loop ends\n"
                              "With Ctrl: where the sound begins and ends");
  g_signal_connect(waveform, "button-press-event", G_CALLBACK(is_double_click), nullptr);
  scrollbar = gtk_hscrollbar_new(GTK_ADJUSTMENT(gtk_adjustment_new(0, 0, 1, 0, 0, 1)));
  on(scrollbar, "value-changed", show_range);

  GtkWidget* const bottom = gtk_hbox_new(false, 6);
  add(bottom, gtk_label_new("Zoom:"));
  GtkObject* const zoom = gtk_adjustment_new(1, 1, 100, 1, 5, 0);
  GtkWidget* const spin = gtk_spin_button_new(GTK_ADJUSTMENT(zoom), 1, 2);
  // The field shows two decimals but the zoom is cut to a whole number, so 2.75 works as 2.
  on(spin, "value-changed",
     [spin] { set_zoom(static_cast<int>(gtk_spin_button_get_value(GTK_SPIN_BUTTON(spin)))); });
  add(bottom, spin);
  add_gap(bottom);
  // Brings back the points from the window's opening, whether buttons or clicks on the waveform
  // changed them since.
  add_button(bottom, gtk_button_new_with_label("Reset"), [] { set_points(saved); });
  add(bottom, close_button_new(window));

  GtkWidget* const rows = gtk_vbox_new(false, 6);
  gtk_box_pack_start(GTK_BOX(rows), tools, false, false, 0);
  gtk_box_pack_start(GTK_BOX(rows), waveform, true, true, 0);
  gtk_box_pack_start(GTK_BOX(rows), scrollbar, false, false, 0);
  gtk_box_pack_start(GTK_BOX(rows), bottom, false, false, 0);
  gtk_container_add(GTK_CONTAINER(window), rows);
  gtk_widget_show_all(rows);

  // The waveform asks for the size that it got last, which would keep the window from shrinking.
  GtkRequisition size;
  // This has to be asked before the window is first shown, while the waveform still requests its
  // initial 512 by 256.
  gtk_widget_size_request(window, &size);
  GdkGeometry smallest{};
  smallest.min_width = size.width;
  smallest.min_height = size.height;
  gtk_window_set_geometry_hints(GTK_WINDOW(window), nullptr, &smallest, GDK_HINT_MIN_SIZE);
}

void sample_editor_open(int patch) {
  edited_patch = patch;
  saved = patch_get_points(patch);
  // This gives the time of the event being handled, so the function has to be called from within
  // the click's handler for is_double_click to work.
  opened_at = gtk_get_current_event_time();
  // The range isn't touched: zoom and scroll position carry over from the patch edited before.
  waveform_set_patch(waveform, patch);
  gtk_widget_show(window);
}
