/*
 * Lays out the tabs' tables alike: the title across row 0, spacers in row 1 and the controls
 * below. Column 0 indents, column 1 holds the labels, column 2 is a gap, and labelled controls
 * start at column 3.
 */
#include "sampler/ui/tabs/tab_table.h"

#include <gtk/gtk.h>

#include "sampler/ui/widgets.h"

GtkWidget* tab_table_new(GtkWidget* tab, int rows, int columns, GtkWidget* title) {
  gtk_container_set_border_width(GTK_CONTAINER(tab), 12);
  GtkWidget* const table = gtk_table_new(rows, columns, false);
  gtk_box_pack_start(GTK_BOX(tab), table, false, false, 0);
  tab_table_place(table, 0, 0, columns, title);
  const auto pad = [table](int column, GtkWidget* spacer) {
    gtk_table_attach(GTK_TABLE(table), spacer, column, column + 1, 1, 2, GTK_FILL, GTK_FILL, 0, 0);
  };
  // These give columns 0 and 2 their least widths and row 1 its height, the space below the title.
  pad(0, hpad_new(18));
  pad(1, vpad_new(12));
  pad(2, hpad_new(12));
  return table;
}

GtkWidget* tab_table_add(GtkWidget* table, int row, const char* label, GtkWidget* control,
                         int right) {
  GtkWidget* const text = gtk_label_new(label);
  gtk_misc_set_alignment(GTK_MISC(text), 0, 0.5);
  // The label only fills its cell, so spare width goes to the controls, which tab_table_place lets
  // expand.
  gtk_table_attach(GTK_TABLE(table), text, 1, 2, row, row + 1, GTK_FILL, GTK_FILL, 0, 0);
  return tab_table_place(table, row, 3, right, control);
}

GtkWidget* tab_table_place(GtkWidget* table, int row, int left, int right, GtkWidget* widget) {
  gtk_table_attach_defaults(GTK_TABLE(table), widget, left, right, row, row + 1);
  return widget;
}
