/*
 * Edits one envelope of a patch: the selector picks the parameter, and the sliders, the switch and
 * the amount read and write that parameter's envelope. The handlers look up the patch and the
 * parameter when they run, so one set of controls serves them all. A new patch or a new choice
 * goes through envelope_tab_refresh, which reads the engine back into the controls; nothing is
 * polled here.
 */
#include <gtk/gtk.h>

#include <array>

#include "sampler/engine/patch.h"
#include "sampler/ui/sections.h"
#include "sampler/ui/tabs/amount.h"
#include "sampler/ui/tabs/param_selector.h"
#include "sampler/ui/tabs/tab_table.h"
#include "sampler/ui/widgets.h"

namespace {

struct Stage {
  const char* label;
  // Where the slider stands until the first refresh.
  double initial;
  int (*set)(int id, int type, float value);
  int (*get)(int id, int type, float* value);
};
// The order sets the table rows: stage i goes to row 2 + i, so Release (5) ends up in row 7.
// Another stage would also push down the amount in row 8 and add to the table's row count.
constexpr std::array<Stage, 6> kStages{{
    {"Delay:", 0.1, patch_set_env_delay, patch_get_env_delay},
    {"Attack:", 0.1, patch_set_env_attack, patch_get_env_attack},
    {"Hold:", 0.1, patch_set_env_hold, patch_get_env_hold},
    {"Decay:", 0.1, patch_set_env_decay, patch_get_env_decay},
    {"Sustain:", 0.7, patch_set_env_sustain, patch_get_env_sustain},
    {"Release:", 0.1, patch_set_env_release, patch_get_env_release},
}};

struct EnvelopeTab {
  // Must come first, as GObject takes a pointer to the tab for a pointer to its parent.
  GtkVBox parent;
  int patch;
  GtkWidget* selector;
  GtkWidget* env_on;
  std::array<GtkWidget*, kStages.size()> stages;
  Amount amount;
};
using EnvelopeTabClass = GtkVBoxClass;
G_DEFINE_TYPE(EnvelopeTab, envelope_tab, GTK_TYPE_VBOX)

int param(const EnvelopeTab* tab) { return param_selector_get_param(tab->selector); }

void update_sensitivity(const EnvelopeTab* tab) {
  const bool on = is_active(tab->env_on);
  for (GtkWidget* const stage : tab->stages) gtk_widget_set_sensitive(stage, on);
  gtk_widget_set_sensitive(tab->amount.amount_semitones, on);
  // The volume's envelope has no amount.
  gtk_widget_set_sensitive(tab->amount.amount, on && param(tab) != PATCH_VOLUME);
}

void envelope_tab_refresh(const EnvelopeTab* tab) {
  // Without a patch there is nothing to read, and the controls keep what they show.
  if (tab->patch < 0) return;
  for (size_t i = 0; i < kStages.size(); ++i) {
    float value = 0;
    kStages[i].get(tab->patch, param(tab), &value);
    fan_slider_set_value(tab->stages[i], value);
  }
  float amount = 1;  // which stays for the volume
  patch_get_env_amt(tab->patch, param(tab), &amount);
  amount_set(tab->amount, amount);
  int on = 0;
  patch_get_env_on(tab->patch, param(tab), &on);
  show_active(tab->env_on, on);
}

void envelope_tab_class_init(EnvelopeTabClass*) {}

void envelope_tab_init(EnvelopeTab* tab) {
  tab->patch = -1;
  tab->selector = param_selector_new();
  tab->env_on = check_button_bold_new("Envelope");
  gtk_box_pack_start(GTK_BOX(tab), tab->selector, false, false, 0);
  gtk_box_pack_start(GTK_BOX(tab), vpad_new(6), false, false, 0);

  GtkWidget* const table = tab_table_new(GTK_WIDGET(tab), 9, 4, tab->env_on);
  // Sets the amount in row 8 apart from the stages above it.
  gtk_table_set_row_spacing(GTK_TABLE(table), 7, 6);
  for (size_t i = 0; i < kStages.size(); ++i) {
    GtkWidget* const stage = fan_slider_new(kStages[i].initial, 0, 1, 0.01);
    tab->stages[i] = tab_table_add(table, 2 + static_cast<int>(i), kStages[i].label, stage);
    on_change(stage, "value-changed",
              [=] { kStages[i].set(tab->patch, param(tab), fan_slider_get_value(stage)); });
  }
  tab->amount = amount_add(
      table, 8, 4, [tab](double amount) { patch_set_env_amt(tab->patch, param(tab), amount); });

  on_change(tab->env_on, "toggled",
            [tab] { patch_set_env_on(tab->patch, param(tab), is_active(tab->env_on)); });
  on(tab->env_on, "toggled", [tab] { update_sensitivity(tab); });
  on(tab->selector, "changed", [tab] {
    envelope_tab_refresh(tab);
    // A new patch doesn't need this, since the chosen parameter stays.
    amount_set_param(tab->amount, param(tab));
    // Whether the amount is greyed depends on the parameter, too, so a new choice can change it
    // even when the envelope's switch stays as it was.
    update_sensitivity(tab);
  });
  update_sensitivity(tab);
}

}  // namespace

GtkWidget* envelope_tab_new() { return GTK_WIDGET(g_object_new(envelope_tab_get_type(), nullptr)); }

void envelope_tab_set_patch(GtkWidget* widget, int id) {
  auto* const tab = reinterpret_cast<EnvelopeTab*>(widget);
  tab->patch = id;
  envelope_tab_refresh(tab);
}
