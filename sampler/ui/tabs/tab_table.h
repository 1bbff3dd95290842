// The layout that all tabs with labelled rows share.
#pragma once

typedef struct _GtkWidget GtkWidget;

/// A table in the tab, with its title above the rows, which start at 2.
GtkWidget* tab_table_new(GtkWidget* tab, int rows, int columns, GtkWidget* title);

/// The control goes from column 3 up to, but without, `right`. Answers it, as the next.
GtkWidget* tab_table_add(GtkWidget* table, int row, const char* label, GtkWidget* control,
                         int right = 4);

GtkWidget* tab_table_place(GtkWidget* table, int row, int left, int right, GtkWidget* widget);
