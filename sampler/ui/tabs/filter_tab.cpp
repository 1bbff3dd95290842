/*
 * Shows a patch's cutoff and resonance and writes them when the user moves a slider. Since MIDI
 * can change them, show reads both again on each tick of follow, and on_change keeps these updates
 * from being written back.
 */
#include <gtk/gtk.h>

#include "sampler/engine/patch.h"
#include "sampler/ui/sections.h"
#include "sampler/ui/tabs/tab_table.h"
#include "sampler/ui/widgets.h"

namespace {

struct FilterTab {
  GtkVBox parent;
  int patch;
  GtkWidget *cutoff, *resonance;
};
using FilterTabClass = GtkVBoxClass;
G_DEFINE_TYPE(FilterTab, filter_tab, GTK_TYPE_VBOX)

void show(const FilterTab* tab) {
  // The tab starts out without a patch, and follow may call this before one is set.
  if (tab->patch < 0) return;
  fan_slider_set_value(tab->cutoff, patch_get_cutoff(tab->patch));
  fan_slider_set_value(tab->resonance, patch_get_resonance(tab->patch));
}

void filter_tab_class_init(FilterTabClass*) {}

void filter_tab_init(FilterTab* tab) {
  tab->patch = -1;
  GtkWidget* const table = tab_table_new(GTK_WIDGET(tab), 4, 4, label_bold_new("Filter"));
  tab->cutoff = tab_table_add(table, 2, "Cutoff:", fan_slider_new(1, 0, 1, 0.01));
  tab->resonance = tab_table_add(table, 3, "Resonance:", fan_slider_new(0, 0, 1, 0.01));

  on_change(tab->cutoff, "value-changed",
            [tab] { patch_set_cutoff(tab->patch, fan_slider_get_value(tab->cutoff)); });
  on_change(tab->resonance, "value-changed",
            [tab] { patch_set_resonance(tab->patch, fan_slider_get_value(tab->resonance)); });
  follow(GTK_WIDGET(tab), [tab] { show(tab); });
}

}  // namespace

GtkWidget* filter_tab_new() { return GTK_WIDGET(g_object_new(filter_tab_get_type(), nullptr)); }

void filter_tab_set_patch(GtkWidget* widget, int id) {
  auto* const tab = reinterpret_cast<FilterTab*>(widget);
  tab->patch = id;
  // Shows the new patch's values at once rather than at the next tick.
  show(tab);
}
