/*
 * Builds the GTK widget that shows and edits one patch: its name, four controls and a notebook of
 * six tabs. Each of the four controls writes its new value into the engine under the id that the
 * section holds at that moment. patch_section_set_patch goes the other way: it stores the id, then
 * loads the controls from the engine and hands the id on to the tabs. A negative id stands for no
 * patch.
 */
#include <gtk/gtk.h>

#include "sampler/engine/patch.h"
#include "sampler/ui/sections.h"
#include "sampler/ui/widgets.h"
#include "sampler/ui/window/main_window.h"

namespace {

struct PatchSection {
  // Must stay first: GObject uses one pointer for the instance and its parent types.
  GtkVBox parent;
  int patch;
  GtkWidget* name_label;
  GtkWidget *volume, *panning, *pitch, *steps;
  GtkWidget* notebook;
  GtkWidget *sample_tab, *voice_tab, *filter_tab, *velocity_tab, *envelope_tab, *lfo_tab;
};
using PatchSectionClass = GtkVBoxClass;
G_DEFINE_TYPE(PatchSection, patch_section, GTK_TYPE_VBOX)

/// What MIDI changes, too.
void show_volume_and_panning(const PatchSection* section) {
  // The callback given to follow has no check of its own, so this keeps -1 from reaching the
  // engine.
  if (section->patch < 0) return;
  fan_slider_set_value(section->volume, patch_get_volume(section->patch));
  fan_slider_set_value(section->panning, patch_get_panning(section->patch));
}

// Leaves the column between label and control free for a gap: with column 5 the label is in 5, the
// gap in 6 and the control in 7.
GtkWidget* add(GtkWidget* table, int row, int column, const char* label, GtkWidget* control) {
  GtkWidget* const text = gtk_label_new(label);
  gtk_misc_set_alignment(GTK_MISC(text), 0, 0.5);
  gtk_table_attach(GTK_TABLE(table), text, column, column + 1, row, row + 1, GTK_FILL, GTK_FILL, 0,
                   0);
  gtk_table_attach_defaults(GTK_TABLE(table), control, column + 2, column + 3, row, row + 1);
  return control;
}

void patch_section_class_init(PatchSectionClass*) {}

void patch_section_init(PatchSection* section) {
  // GObject hands over zeroed memory, and 0 would count as a patch here.
  section->patch = -1;
  GtkWidget* const table = gtk_table_new(4, 8, false);
  gtk_box_pack_start(GTK_BOX(section), table, true, true, 0);
  section->name_label = label_bold_new("Empty Bank");
  gtk_misc_set_alignment(GTK_MISC(section->name_label), 0, 0);
  gtk_table_attach(GTK_TABLE(table), section->name_label, 0, 7, 0, 1, GTK_FILL, GTK_FILL, 0, 0);
  // A table column has one width for all rows, so a single pad sets the gap for the whole column.
  const auto pad = [table](int column, int row, int width) {
    gtk_table_attach(GTK_TABLE(table), hpad_new(width), column, column + 1, row, row + 1, GTK_FILL,
                     GTK_FILL, 0, 0);
  };
  pad(0, 0, 18);
  pad(2, 0, 12);
  pad(4, 1, 18);
  pad(6, 1, 12);
  for (const int row : {0, 2}) gtk_table_set_row_spacing(GTK_TABLE(table), row, 12);

  section->volume = add(table, 1, 1, "Volume:", fan_slider_new(0.7, 0, 1, 0.1));
  section->panning = add(table, 2, 1, "Panning:", fan_slider_new(0, -1, 1, 0.1));
  section->pitch = add(table, 1, 5, "Pitch:", fan_slider_new(0, -1, 1, 0.1));
  section->steps = add(table, 2, 5, "Steps:", slider_button_new(2, 0, 48, 1, 0));
  // The handlers read section->patch when they run, so they needn't be connected again for another
  // patch.
  on_change(section->volume, "value-changed",
            [section] { patch_set_volume(section->patch, fan_slider_get_value(section->volume)); });
  on_change(section->panning, "value-changed", [section] {
    patch_set_panning(section->patch, fan_slider_get_value(section->panning));
  });
  on_change(section->pitch, "value-changed",
            [section] { patch_set_pitch(section->patch, fan_slider_get_value(section->pitch)); });
  on_change(section->steps, "value-changed", [section] {
    patch_set_pitch_steps(section->patch,
                          static_cast<int>(slider_button_get_value(section->steps)));
  });

  section->notebook = gtk_notebook_new();
  gtk_table_attach_defaults(GTK_TABLE(table), section->notebook, 0, 8, 3, 4);
  const auto page = [section](const char* name, GtkWidget* tab) {
    GtkWidget* const label = gtk_label_new(name);
    gtk_misc_set_padding(GTK_MISC(label), 6, 2);
    gtk_notebook_append_page(GTK_NOTEBOOK(section->notebook), tab, label);
    return tab;
  };
  section->sample_tab = page("SMP", sample_tab_new());
  section->voice_tab = page("VOICE", voice_tab_new());
  section->filter_tab = page("FILT", filter_tab_new());
  section->velocity_tab = page("VEL", velocity_tab_new());
  section->envelope_tab = page("ENV", envelope_tab_new());
  section->lfo_tab = page("LFO", lfo_tab_new());

  // Pitch and steps aren't refreshed here, only when a patch is set.
  follow(GTK_WIDGET(section), [section] { show_volume_and_panning(section); });
}

}  // namespace

GtkWidget* patch_section_new() {
  return GTK_WIDGET(g_object_new(patch_section_get_type(), nullptr));
}

void patch_section_set_patch(GtkWidget* widget, int id) {
  auto* const section = reinterpret_cast<PatchSection*>(widget);
  // Comes before the values are loaded: if setting one emits "value-changed", the handler must
  // write to the new patch, not put the new patch's value into the old one.
  section->patch = id;
  for (GtkWidget* const control :
       {section->volume, section->panning, section->pitch, section->steps, section->notebook}) {
    gtk_widget_set_sensitive(control, id >= 0);
  }
  label_bold_set(section->name_label, id < 0 ? "Empty Bank" : patch_get_name(id).c_str());
  if (id >= 0) {
    show_volume_and_panning(section);
    fan_slider_set_value(section->pitch, patch_get_pitch(id));
    slider_button_set_value(section->steps, patch_get_pitch_steps(id));
  }
  // The tabs get a negative id as well and have to deal with it themselves.
  sample_tab_set_patch(section->sample_tab, id);
  voice_tab_set_patch(section->voice_tab, id);
  filter_tab_set_patch(section->filter_tab, id);
  velocity_tab_set_patch(section->velocity_tab, id);
  envelope_tab_set_patch(section->envelope_tab, id);
  lfo_tab_set_patch(section->lfo_tab, id);
}
