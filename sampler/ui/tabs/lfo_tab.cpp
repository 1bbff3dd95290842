/*
 * Edits one LFO of a patch: the selector picks the parameter, and the controls read and write its
 * settings. The handlers look up the patch and the parameter when they run, so they need no
 * reconnecting when either changes. lfo_tab_refresh goes the other way and fills the controls from
 * the engine, for a new patch or a new parameter. The rate is either a free speed or a number of
 * beats, and two radio buttons choose between them.
 */
#include <gtk/gtk.h>

#include "sampler/engine/patch.h"
#include "sampler/ui/sections.h"
#include "sampler/ui/tabs/amount.h"
#include "sampler/ui/tabs/param_selector.h"
#include "sampler/ui/tabs/tab_table.h"
#include "sampler/ui/widgets.h"

namespace {

struct LfoTab {
  GtkVBox parent;
  int patch;
  GtkWidget* selector;
  GtkWidget* shape;
  GtkWidget* lfo_on;
  GtkWidget *speed_radio, *beats_radio;
  GtkWidget* beats;
  GtkWidget *global, *positive;
  GtkWidget *speed, *delay, *attack;
  Amount amount;
};
using LfoTabClass = GtkVBoxClass;
G_DEFINE_TYPE(LfoTab, lfo_tab, GTK_TYPE_VBOX)

int param(const LfoTab* tab) { return param_selector_get_param(tab->selector); }

// With the LFO on and the beats chosen, the beats are enabled and the speed is greyed; with the
// LFO off, both are greyed.
void update_sensitivity(const LfoTab* tab) {
  const bool on = is_active(tab->lfo_on), sync = is_active(tab->beats_radio);
  // The switch itself isn't listed, or an LFO that is off could not be turned on here.
  for (GtkWidget* const control :
       {tab->shape, tab->speed_radio, tab->beats_radio, tab->global, tab->positive, tab->delay,
        tab->attack, tab->amount.amount, tab->amount.amount_semitones}) {
    gtk_widget_set_sensitive(control, on);
  }
  gtk_widget_set_sensitive(tab->speed, on && !sync);
  gtk_widget_set_sensitive(tab->beats, on && sync);
}

/// One setting of the parameter's LFO.
template <typename T>
T get(const LfoTab* tab, int (*getter)(int id, int type, T* value)) {
  // T follows from the getter's last parameter. The value starts at zero in case the getter leaves
  // it alone.
  T value{};
  getter(tab->patch, param(tab), &value);
  return value;
}

void lfo_tab_refresh(const LfoTab* tab) {
  if (tab->patch < 0) return;
  fan_slider_set_value(tab->speed, get(tab, patch_get_lfo_freq));
  fan_slider_set_value(tab->delay, get(tab, patch_get_lfo_delay));
  fan_slider_set_value(tab->attack, get(tab, patch_get_lfo_attack));
  slider_button_set_value(tab->beats, get(tab, patch_get_lfo_beats));
  amount_set(tab->amount, get(tab, patch_get_lfo_amt));
  const bool sync = get(tab, patch_get_lfo_sync);
  // Only the chosen one is switched on, and the group releases the other. Switching off the active
  // one would do nothing, as a radio group keeps one active.
  show_active(sync ? tab->beats_radio : tab->speed_radio, true);
  show_active(tab->global, get(tab, patch_get_lfo_global));
  show_active(tab->positive, get(tab, patch_get_lfo_positive));
  show_item(tab->shape, get(tab, patch_get_lfo_shape));
  show_active(tab->lfo_on, get(tab, patch_get_lfo_on));
}

void lfo_tab_class_init(LfoTabClass*) {}

void lfo_tab_init(LfoTab* tab) {
  tab->patch = -1;
  tab->selector = param_selector_new();
  tab->lfo_on = check_button_bold_new("LFO");
  gtk_box_pack_start(GTK_BOX(tab), tab->selector, false, false, 0);
  gtk_box_pack_start(GTK_BOX(tab), vpad_new(6), false, false, 0);

  // Rows 5 and 6 stay empty, and column 2, elsewhere just a gap, also holds the radio buttons.
  GtkWidget* const table = tab_table_new(GTK_WIDGET(tab), 10, 5, tab->lfo_on);
  for (const int row : {2, 4, 8}) gtk_table_set_row_spacing(GTK_TABLE(table), row, 6);
  // Parts the delay and attack sliders from the check boxes beside them.
  gtk_table_set_col_spacing(GTK_TABLE(table), 3, 12);
  tab->shape =
      tab_table_add(table, 2, "Shape:", option_menu_new({"Sine", "Triangle", "Saw", "Square"}), 5);
  tab->speed = tab_table_add(table, 3, "Speed:", fan_slider_new(5, 0, 20, 0.1), 5);
  tab->speed_radio = tab_table_place(table, 3, 2, 3, gtk_radio_button_new(nullptr));
  tab->beats_radio = tab_table_place(
      table, 4, 2, 3, gtk_radio_button_new_from_widget(GTK_RADIO_BUTTON(tab->speed_radio)));
  tab->beats =
      tab_table_place(table, 4, 3, 5, slider_button_new(1, 0.25, 32, 0.25, 2, "", "Beats"));
  tab->delay = tab_table_add(table, 7, "Delay:", fan_slider_new(0.1, 0, 1, 0.01));
  tab->global = tab_table_place(table, 7, 4, 5, gtk_check_button_new_with_label("Global"));
  tab->attack = tab_table_add(table, 8, "Attack:", fan_slider_new(0.1, 0, 1, 0.01));
  tab->positive = tab_table_place(table, 8, 4, 5, gtk_check_button_new_with_label("Positive"));
  tab->amount = amount_add(
      table, 9, 5, [tab](double amount) { patch_set_lfo_amt(tab->patch, param(tab), amount); });

  // The inner handler copies the slider and the setter, as these parameters are gone by the time
  // it runs.
  const auto write_slider = [tab](GtkWidget* slider, int (*set)(int, int, float)) {
    on_change(slider, "value-changed",
              [=] { set(tab->patch, param(tab), fan_slider_get_value(slider)); });
  };
  write_slider(tab->speed, patch_set_lfo_freq);
  write_slider(tab->delay, patch_set_lfo_delay);
  write_slider(tab->attack, patch_set_lfo_attack);
  on_change(tab->beats, "value-changed", [tab] {
    patch_set_lfo_beats(tab->patch, param(tab), slider_button_get_value(tab->beats));
  });
  on_change(tab->shape, "changed", [tab] {
    patch_set_lfo_shape(tab->patch, param(tab),
                        gtk_option_menu_get_history(GTK_OPTION_MENU(tab->shape)));
  });
  const auto write_flag = [tab](GtkWidget* button, int (*set)(int, int, int)) {
    on_change(button, "toggled", [=] { set(tab->patch, param(tab), is_active(button)); });
  };
  write_flag(tab->lfo_on, patch_set_lfo_on);
  // One handler is enough for the pair: choosing the speed switches this button off, which toggles
  // it, too, and writes 0.
  write_flag(tab->beats_radio, patch_set_lfo_sync);
  write_flag(tab->global, patch_set_lfo_global);
  write_flag(tab->positive, patch_set_lfo_positive);

  on(tab->lfo_on, "toggled", [tab] { update_sensitivity(tab); });
  on(tab->beats_radio, "toggled", [tab] { update_sensitivity(tab); });
  on(tab->selector, "changed", [tab] {
    lfo_tab_refresh(tab);
    // Swaps the slider for the semitones, or back, after the refresh has set both.
    amount_set_param(tab->amount, param(tab));
  });
  // No "toggled" has come yet, so the first state is set by hand.
  update_sensitivity(tab);
}

}  // namespace

GtkWidget* lfo_tab_new() { return GTK_WIDGET(g_object_new(lfo_tab_get_type(), nullptr)); }

void lfo_tab_set_patch(GtkWidget* widget, int id) {
  auto* const tab = reinterpret_cast<LfoTab*>(widget);
  tab->patch = id;
  lfo_tab_refresh(tab);
}
