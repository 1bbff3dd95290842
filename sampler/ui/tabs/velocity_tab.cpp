/*
 * Shows one slider per patch parameter for how strongly velocity changes it. A slider that the
 * user moves writes to the current patch at once, and choosing a patch reads its amounts into the
 * sliders without writing them back. No timer follows the engine, so a change from elsewhere shows
 * at the next velocity_tab_set_patch().
 */
#include <gtk/gtk.h>

#include <array>

#include "sampler/engine/patch.h"
#include "sampler/ui/sections.h"
#include "sampler/ui/tabs/tab_table.h"
#include "sampler/ui/widgets.h"

namespace {

struct VelocityTab {
  GtkVBox parent;
  int patch;
  // The index is the parameter's number, which kNames must follow, too.
  std::array<GtkWidget*, PATCH_PARAM_COUNT> amount;
};
using VelocityTabClass = GtkVBoxClass;
G_DEFINE_TYPE(VelocityTab, velocity_tab, GTK_TYPE_VBOX)

void velocity_tab_class_init(VelocityTabClass*) {}

void velocity_tab_init(VelocityTab* tab) {
  constexpr std::array kNames{"Volume:", "Panning:", "Cutoff:", "Resonance:", "Pitch:"};
  tab->patch = -1;
  GtkWidget* const table =
      tab_table_new(GTK_WIDGET(tab), 7, 4, label_bold_new("Velocity Sensitivity"));
  for (int type = 0; type < PATCH_PARAM_COUNT; ++type) {
    GtkWidget* const amount = fan_slider_new(type == PATCH_VOLUME ? 1 : 0, 0, 1, 0.01);
    tab->amount[type] = tab_table_add(table, 2 + type, kNames[type], amount);
    // The handler outlives the loop, so it keeps copies of `type` and `amount`.
    on_change(amount, "value-changed",
              [=] { patch_set_vel_amount(tab->patch, type, fan_slider_get_value(amount)); });
  }
}

}  // namespace

GtkWidget* velocity_tab_new() { return GTK_WIDGET(g_object_new(velocity_tab_get_type(), nullptr)); }

void velocity_tab_set_patch(GtkWidget* widget, int id) {
  auto* const tab = reinterpret_cast<VelocityTab*>(widget);
  tab->patch = id;
  // Without a patch, the sliders keep what they showed last.
  if (id < 0) return;
  for (int type = 0; type < PATCH_PARAM_COUNT; ++type) {
    float value = 0;
    patch_get_vel_amount(id, type, &value);
    fan_slider_set_value(tab->amount[type], value);
  }
}
