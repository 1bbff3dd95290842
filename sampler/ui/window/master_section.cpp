/*
 * Offers the mixer's master volume as a slider. Moves of the slider go straight to the mixer,
 * while master_section_refresh() brings the mixer's value back to the slider.
 */
#include <gtk/gtk.h>

#include "sampler/engine/mixer.h"
#include "sampler/ui/widgets.h"
#include "sampler/ui/window/main_window.h"

namespace {

struct MasterSection {
  GtkVBox parent;
  GtkWidget* volume;
};
using MasterSectionClass = GtkVBoxClass;
G_DEFINE_TYPE(MasterSection, master_section, GTK_TYPE_VBOX)

void master_section_class_init(MasterSectionClass*) {}

void master_section_init(MasterSection* section) {
  gtk_box_set_spacing(GTK_BOX(section), 6);
  // The 0.7 is a placeholder that doesn't reach the mixer, because the handler is connected later.
  // gui_init() calls master_section_refresh() to replace it with the real volume.
  section->volume = fan_slider_new(0.7, 0, 1, 0.1);
  GtkWidget* const row = gtk_hbox_new(false, 12);
  gtk_box_pack_start(GTK_BOX(row), label_bold_new("Master"), false, false, 0);
  gtk_box_pack_start(GTK_BOX(row), section->volume, true, true, 0);
  gtk_box_pack_start(GTK_BOX(section), row, false, false, 0);
  gtk_box_pack_start(GTK_BOX(section), vpad_new(3), false, false, 0);
  on_change(section->volume, "value-changed",
            [section] { mixer_set_volume(fan_slider_get_value(section->volume)); });
}

}  // namespace

GtkWidget* master_section_new() {
  return GTK_WIDGET(g_object_new(master_section_get_type(), nullptr));
}

void master_section_refresh(GtkWidget* section) {
  fan_slider_set_value(reinterpret_cast<MasterSection*>(section)->volume, mixer_get_volume());
}
