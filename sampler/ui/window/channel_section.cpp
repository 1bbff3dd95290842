/*
 * Shows and edits the MIDI channel of the selected patch. The main window hands over the patch's
 * id through channel_section_set_patch(); a move of the slider writes to that patch and refreshes
 * the patch list, which in turn reports back to the section.
 */
#include <gtk/gtk.h>

#include "sampler/engine/patch.h"
#include "sampler/ui/widgets.h"
#include "sampler/ui/window/main_window.h"

namespace {

// GObject allocates this and casts between it and its parent, so the parent must stay the first
// field.
struct ChannelSection {
  GtkVBox parent;
  int patch;
  GtkWidget* channel;
};
using ChannelSectionClass = GtkVBoxClass;
G_DEFINE_TYPE(ChannelSection, channel_section, GTK_TYPE_VBOX)

void channel_section_class_init(ChannelSectionClass*) {}

void channel_section_init(ChannelSection* section) {
  section->patch = -1;
  section->channel = slider_button_new(1, 1, 16, 1, 0);
  GtkWidget* const row = gtk_hbox_new(false, 0);
  gtk_box_pack_start(GTK_BOX(row), gtk_label_new("Channel:"), false, false, 0);
  gtk_box_pack_start(GTK_BOX(row), hpad_new(12), false, false, 0);
  gtk_box_pack_start(GTK_BOX(row), section->channel, true, true, 0);
  gtk_box_pack_start(GTK_BOX(section), row, false, false, 0);
  on_change(section->channel, "value-changed", [section] {
    // The engine counts channels from 0 and the slider from 1: a shown 10 is stored as 9.
    patch_set_channel(section->patch,
                      static_cast<int>(slider_button_get_value(section->channel)) - 1);
    // The patches are listed by channel.
    GtkWidget* const list = gui_get_patch_list();
    patch_list_refresh(list, patch_list_get_selected_id(list), true);
  });
}

}  // namespace

GtkWidget* channel_section_new() {
  return GTK_WIDGET(g_object_new(channel_section_get_type(), nullptr));
}

void channel_section_set_patch(GtkWidget* widget, int id) {
  auto* const section = reinterpret_cast<ChannelSection*>(widget);
  // The id comes before the slider's value, so that a change handler would already write to the
  // new patch.
  section->patch = id;
  gtk_widget_set_sensitive(section->channel, id >= 0);
  if (id >= 0) slider_button_set_value(section->channel, patch_get_channel(id) + 1);
}
