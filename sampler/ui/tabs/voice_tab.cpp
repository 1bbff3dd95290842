/*
 * Edits how a patch's voices cut each other, whether it plays one note at a time, and its
 * portamento. Controls write to the current patch when the user changes them, and
 * voice_tab_set_patch() fills them from it. Portamento can change from outside as well, so a timer
 * reads it again for as long as the tab lives. Legato and the time can be used only while the
 * switch that they depend on is on.
 */
#include <gtk/gtk.h>

#include "sampler/engine/patch.h"
#include "sampler/ui/sections.h"
#include "sampler/ui/tabs/tab_table.h"
#include "sampler/ui/widgets.h"

namespace {

struct VoiceTab {
  GtkVBox parent;
  int patch;
  GtkWidget *cut, *cut_by;
  GtkWidget* portamento_time;
  GtkWidget *monophonic, *legato;
  GtkWidget* portamento;
};
using VoiceTabClass = GtkVBoxClass;
G_DEFINE_TYPE(VoiceTab, voice_tab, GTK_TYPE_VBOX)

/// What MIDI changes, too.
void show_portamento(const VoiceTab* tab) {
  // The timer already runs before the tab has a patch.
  if (tab->patch < 0) return;
  // If this flips the button, its "toggled" also runs `enable`, so the time slider becomes usable
  // when MIDI turns portamento on.
  show_active(tab->portamento, patch_get_portamento(tab->patch));
  fan_slider_set_value(tab->portamento_time, patch_get_portamento_time(tab->patch));
}

void voice_tab_class_init(VoiceTabClass*) {}

void voice_tab_init(VoiceTab* tab) {
  tab->patch = -1;
  GtkWidget* const table = tab_table_new(GTK_WIDGET(tab), 8, 6, label_bold_new("Voice"));
  gtk_table_set_row_spacing(GTK_TABLE(table), 2, 6);
  tab->cut = tab_table_place(table, 2, 1, 4, slider_button_new(0, 0, 99, 1, 0, "Cut:"));
  tab->cut_by = tab_table_place(table, 3, 1, 4, slider_button_new(0, 0, 99, 1, 0, "Cut by:"));
  tab_table_place(table, 1, 4, 5, hpad_new(18));
  tab->monophonic = tab_table_place(table, 2, 5, 6, gtk_check_button_new_with_label("Monophonic"));
  tab->legato = tab_table_place(table, 3, 5, 6, gtk_check_button_new_with_label("Legato"));
  tab_table_place(table, 4, 0, 1, vpad_new(18));
  tab->portamento = tab_table_place(table, 5, 0, 6, check_button_bold_new("Portamento"));
  tab_table_place(table, 6, 1, 2, vpad_new(12));
  // The engine may hold a time above 0.25. It stays until the user moves the slider.
  tab->portamento_time = tab_table_add(table, 7, "Time:", fan_slider_new(0.05, 0, 0.25, 0.01));

  on_change(tab->cut, "value-changed", [tab] {
    patch_set_cut(tab->patch, static_cast<int>(slider_button_get_value(tab->cut)));
  });
  on_change(tab->cut_by, "value-changed", [tab] {
    patch_set_cut_by(tab->patch, static_cast<int>(slider_button_get_value(tab->cut_by)));
  });
  on_change(tab->monophonic, "toggled",
            [tab] { patch_set_monophonic(tab->patch, is_active(tab->monophonic)); });
  on_change(tab->legato, "toggled",
            [tab] { patch_set_legato(tab->patch, is_active(tab->legato)); });
  on_change(tab->portamento, "toggled",
            [tab] { patch_set_portamento(tab->patch, is_active(tab->portamento)); });
  on_change(tab->portamento_time, "value-changed", [tab] {
    patch_set_portamento_time(tab->patch, fan_slider_get_value(tab->portamento_time));
  });

  const auto enable = [tab] {
    gtk_widget_set_sensitive(tab->legato, is_active(tab->monophonic));
    gtk_widget_set_sensitive(tab->portamento_time, is_active(tab->portamento));
  };
  // Both switches start off and have sent no signal yet, so the first state has to be set by hand.
  enable();
  // This takes on() and not on_change(), as it must also run when a patch is shown; on_change()
  // would leave the controls as the last patch had them.
  on(tab->monophonic, "toggled", enable);
  on(tab->portamento, "toggled", enable);
  follow(GTK_WIDGET(tab), [tab] { show_portamento(tab); });
}

}  // namespace

GtkWidget* voice_tab_new() { return GTK_WIDGET(g_object_new(voice_tab_get_type(), nullptr)); }

void voice_tab_set_patch(GtkWidget* widget, int id) {
  auto* const tab = reinterpret_cast<VoiceTab*>(widget);
  // It comes before the controls, because show_portamento() takes the patch from the tab.
  tab->patch = id;
  if (id < 0) return;
  slider_button_set_value(tab->cut, patch_get_cut(id));
  slider_button_set_value(tab->cut_by, patch_get_cut_by(id));
  show_active(tab->monophonic, patch_get_monophonic(id));
  show_active(tab->legato, patch_get_legato(id));
  // Shown at once, rather than up to 100 ms later by the timer.
  show_portamento(tab);
}
