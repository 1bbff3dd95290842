/*
 * Puts a slider and a semitone control into the same table cells, so that a tab can swap one for
 * the other in place. Both stand for the same fraction: the semitones are divided by 48 on the way
 * out and multiplied by it on the way in.
 */
#include "sampler/ui/tabs/amount.h"

#include <gtk/gtk.h>

#include <utility>

#include "sampler/engine/patch.h"
#include "sampler/ui/tabs/tab_table.h"
#include "sampler/ui/widgets.h"

namespace {

constexpr double kSemitones = 48;  // of the amount 1

}  // namespace

Amount amount_add(GtkWidget* table, int row, int right, std::function<void(double)> write) {
  GtkWidget* const amount = fan_slider_new(1, -1, 1, 0.01);
  GtkWidget* const semitones =
      slider_button_new(12, -kSemitones, kSemitones, 0.1, 1, "", "Semitones");
  // Otherwise a show_all on the window would bring up both controls in one cell. amount_set_param
  // shows this one for the pitch.
  gtk_widget_set_no_show_all(semitones, true);
  tab_table_add(table, row, "Amount:", amount, right);
  tab_table_place(table, row, 3, right, semitones);
  on_change(amount, "value-changed", [=] { write(fan_slider_get_value(amount)); });
  on_change(semitones, "value-changed",
            [=] { write(slider_button_get_value(semitones) / kSemitones); });
  return {amount, semitones};
}

void amount_set(const Amount& controls, double amount) {
  // Both are set, whichever is shown: 0.25 gives 12 semitones, and 12 / 48 writes 0.25 again.
  fan_slider_set_value(controls.amount, amount);
  slider_button_set_value(controls.amount_semitones, amount * kSemitones);
}

void amount_set_param(const Amount& controls, int type) {
  gtk_widget_set_visible(controls.amount, type != PATCH_PITCH);
  gtk_widget_set_visible(controls.amount_semitones, type == PATCH_PITCH);
}
