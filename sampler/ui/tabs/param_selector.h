// The row of buttons that chooses one of a patch's five parameters.
#pragma once

typedef struct _GtkWidget GtkWidget;

/// Emits "changed".
GtkWidget* param_selector_new();
/// A PatchParamType.
int param_selector_get_param(GtkWidget* selector);
