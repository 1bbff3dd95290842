// Where the patch lies on the keyboard: a strip with its root note and range, above keys that play
// it.

#include <gtk/gtk.h>
#include <libgnomecanvas/libgnomecanvas.h>

#include <algorithm>
#include <array>

#include "sampler/engine/mixer.h"
#include "sampler/engine/patch.h"
#include "sampler/ui/widgets.h"
#include "sampler/ui/window/main_window.h"

namespace {

// As wide as all the keys together, so that a place on the strip lies above its key.
constexpr int kStripWidth = KEY_COUNT * KEY_WIDTH, kStripHeight = 8;

// GObject allocates this without running C++ constructors, so midi_section_init() has to set the
// fields that mustn't start as zero.
struct MidiSection {
  GtkVBox parent;
  int patch;
  GtkWidget* keyboard;
  GnomeCanvasItem *range_rect, *note_rect;
  GtkWidget* canvas;
  std::array<int, KEY_COUNT> playing;  // the patch that plays each key's note
};
using MidiSectionClass = GtkVBoxClass;
G_DEFINE_TYPE(MidiSection, midi_section, GTK_TYPE_VBOX)

void place(GnomeCanvasItem* rect, int first, int last) {
  // Covers the keys from first to last, both included. If KEY_WIDTH were 8, keys 2 to 4 would span
  // 15 to 39, three keys wide. The values must be doubles, because a variable argument list
  // doesn't convert an int.
  gnome_canvas_item_set(rect, "x1", 1.0 * KEY_WIDTH * first - 1, "x2",
                        1.0 * KEY_WIDTH * last + KEY_WIDTH - 1, nullptr);
}

void set_shown(GnomeCanvasItem* item, bool shown) {
  shown ? gnome_canvas_item_show(item) : gnome_canvas_item_hide(item);
}

/// Left sets the lowest note, middle the root, and right the highest.
void click_strip(const MidiSection* section, int key, guint button) {
  const int id = section->patch;
  int root = patch_get_note(id), lower = patch_get_lower_note(id), upper = patch_get_upper_note(id);
  bool range = patch_get_range(id);
  if (button == 1) lower = key;
  if (button == 2) root = key;
  if (button == 3) upper = key;
  if (button == 1 || button == 3) range = true;
  // Keeps lower <= root <= upper by moving the ends, never the root. With a range of 48 to 72
  // around 60, a left click on 65 gives a lowest note of 60, and a middle click on 80 stretches
  // the highest to 80. Without a range, both ends follow the root.
  lower = range ? std::min(lower, root) : root;
  upper = range ? std::max(upper, root) : root;
  patch_set_note(id, root);
  patch_set_lower_note(id, lower);
  patch_set_upper_note(id, upper);
  // A range that has shrunk to the root alone is switched off again.
  patch_set_range(id, lower != upper);

  // The patches are listed by root note. This also shows the strip anew.
  GtkWidget* const list = gui_get_patch_list();
  patch_list_refresh(list, patch_list_get_selected_id(list), true);
}

gboolean strip_event(GtkWidget*, GdkEvent* event, const MidiSection* section) {
  if (event->type != GDK_BUTTON_PRESS || section->patch < 0) return false;
  // Clamped because the result becomes a note: a position left of the strip counts as key 0, one
  // beyond its right end as the last key.
  const int key = std::clamp(static_cast<int>(event->button.x) / KEY_WIDTH, 0, KEY_COUNT - 1);
  click_strip(section, key, event->button.button);
  return false;
}

void press_key(GtkWidget*, int key, MidiSection* section) {
  // Remembers who plays the note, since another patch may be selected before the key is let go.
  // The note-off then still reaches the patch that started it. With no patch, the -1 makes
  // release_key() do nothing.
  section->playing[key] = section->patch;
  if (section->patch >= 0) mixer_direct_note_on(section->patch, key, 1);
}

void release_key(GtkWidget*, int key, const MidiSection* section) {
  if (section->playing[key] >= 0) mixer_direct_note_off(section->playing[key], key);
}

void midi_section_class_init(MidiSectionClass*) {}

GnomeCanvasItem* add_rect(GnomeCanvas* canvas, double width, guint color, const char* outline) {
  // A null outline draws none. Later items lie above earlier ones, so the order of the calls in
  // strip_new() matters.
  return gnome_canvas_item_new(gnome_canvas_root(canvas), GNOME_TYPE_CANVAS_RECT, "x1", 0.0, "y1",
                               0.0, "x2", width, "y2", 1.0 * kStripHeight, "fill_color_rgba", color,
                               "outline_color", outline, nullptr);
}

GtkWidget* strip_new(MidiSection* section) {
  section->canvas = gnome_canvas_new();
  GnomeCanvas* const canvas = GNOME_CANVAS(section->canvas);
  // The canvas keeps its full width, and the viewport around it does the scrolling.
  gtk_widget_set_size_request(section->canvas, kStripWidth, kStripHeight);
  gnome_canvas_set_scroll_region(canvas, 0, 0, kStripWidth - 1, kStripHeight - 1);
  add_rect(canvas, kStripWidth, 0x888888ff, nullptr);
  section->range_rect = add_rect(canvas, KEY_WIDTH, 0xdd8800ff, "black");
  // Made after the range, so that the root stays visible on top of it.
  section->note_rect = add_rect(canvas, KEY_WIDTH, 0xeecc00ff, "black");
  gnome_canvas_item_hide(section->range_rect);
  gnome_canvas_item_hide(section->note_rect);

  // Four points as x, y pairs: up the left side, along the top and down the right. The bottom
  // stays open towards the keys.
  GnomeCanvasPoints* const frame = gnome_canvas_points_new(4);
  constexpr double kRight = kStripWidth - 1, kBottom = kStripHeight;
  std::ranges::copy(std::array{0.0, kBottom, 0.0, 0.0, kRight, 0.0, kRight, kBottom},
                    frame->coords);
  gnome_canvas_item_new(gnome_canvas_root(canvas), GNOME_TYPE_CANVAS_LINE, "points", frame,
                        "width_units", 1.0, "fill_color_rgba", 0u, nullptr);
  gnome_canvas_points_free(frame);
  g_signal_connect(section->canvas, "event", G_CALLBACK(strip_event), section);
  gtk_widget_set_tooltip_text(section->canvas,
                              "The keys that play the patch\n"
                              "Left click: the lowest\n"
                              "Middle click: the one at the sample's own pitch\n"
                              "Right click: the highest");
  return section->canvas;
}

void midi_section_init(MidiSection* section) {
  section->patch = -1;
  // Zero would pass for a patch's id, so "none" has to be written explicitly.
  section->playing.fill(-1);
  // The viewport, the keyboard and the scrollbar share this adjustment, which keeps the strip and
  // the keys aligned while scrolling.
  GtkAdjustment* const scroll = GTK_ADJUSTMENT(gtk_adjustment_new(0, 0, 0, 0, 0, 0));
  GtkWidget* const viewport = gtk_viewport_new(scroll, nullptr);
  gtk_viewport_set_shadow_type(GTK_VIEWPORT(viewport), GTK_SHADOW_NONE);
  // A width of 0 keeps the long strip from forcing the window to its own width.
  gtk_widget_set_size_request(viewport, 0, kStripHeight);
  gtk_container_add(GTK_CONTAINER(viewport), strip_new(section));
  section->keyboard = keyboard_new(scroll);
  for (GtkWidget* const part :
       {viewport, section->keyboard, vpad_new(3), gtk_hscrollbar_new(scroll)}) {
    gtk_box_pack_start(GTK_BOX(section), part, false, false, 0);
  }
  g_signal_connect(section->keyboard, "key-pressed", G_CALLBACK(press_key), section);
  g_signal_connect(section->keyboard, "key-released", G_CALLBACK(release_key), section);
}

}  // namespace

GtkWidget* midi_section_new() { return GTK_WIDGET(g_object_new(midi_section_get_type(), nullptr)); }

void midi_section_set_patch(GtkWidget* widget, int id) {
  auto* const section = reinterpret_cast<MidiSection*>(widget);
  section->patch = id;
  // With no patch both marks are hidden, and the return below keeps -1 from the engine's getters.
  // The range is hidden as well when the patch has none, leaving just its root.
  set_shown(section->note_rect, id >= 0);
  set_shown(section->range_rect, id >= 0 && patch_get_range(id));
  if (id < 0) return;
  place(section->note_rect, patch_get_note(id), patch_get_note(id));
  place(section->range_rect, patch_get_lower_note(id), patch_get_upper_note(id));
}
