// How deep an envelope or an LFO shapes its parameter, from -1 to 1: a slider, or for the pitch a
// number of semitones.
#pragma once

#include <functional>

typedef struct _GtkWidget GtkWidget;

struct Amount {
  GtkWidget *amount, *amount_semitones;  // one of them is shown
};

/// In a tab's table, from column 3 up to, but without, `right`. Calls `write` when the user changes
/// the amount.
Amount amount_add(GtkWidget* table, int row, int right, std::function<void(double)> write);
void amount_set(const Amount& controls, double amount);
/// Shows the right one for a PatchParamType.
void amount_set_param(const Amount& controls, int type);
