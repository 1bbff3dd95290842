/*
 * Hands GTK a fallback style sheet with thin edges, grey surfaces, a blue selection and scrollbars
 * without steppers. Menu items match both rules at the end: they keep the colours of the first,
 * while the second raises their ythickness from 1 to 4.
 */
#include <gtk/gtk.h>

#include "sampler/ui/widgets.h"

void use_calm_look() {
  // At the lowest priority: whatever the user's own theme says comes first.
  gtk_rc_parse_string(R"(
    style "calm" {
      xthickness = 1
      ythickness = 1
      bg[NORMAL] = "#e8e8e6"
      bg[PRELIGHT] = "#f2f2f0"
      bg[ACTIVE] = "#d2d2ce"
      bg[INSENSITIVE] = "#e8e8e6"
      bg[SELECTED] = "#3b6ea5"
      base[SELECTED] = "#3b6ea5"
      base[ACTIVE] = "#9db4cc"
      base[INSENSITIVE] = "#e8e8e6"
      fg[INSENSITIVE] = "#9a9a96"
      text[ACTIVE] = "#000000"
      GtkWidget::focus-padding = 0
      GtkButton::inner-border = { 6, 6, 3, 3 }
      GtkRange::trough-border = 0
      GtkRange::slider-width = 13
      GtkScrollbar::has-backward-stepper = 0
      GtkScrollbar::has-forward-stepper = 0
    }
    style "calm-menu" {
      ythickness = 4
    }
    widget_class "*" style : lowest "calm"
    widget_class "*<GtkMenuItem>" style : lowest "calm-menu"
  )");
}
