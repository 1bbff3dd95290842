/*
 * Lists the engine's patches by name and tells the main window which one is selected.
 * patch_list_refresh() rebuilds the rows with the selection handler muted, then calls
 * read_selection() itself. That function stores the selected id and emits "changed", even if the
 * id is the same as before, so the sections also read changed values anew. Clicks and keys reach
 * it through the tree selection's own signal.
 */
#include <gtk/gtk.h>

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "sampler/engine/patch.h"
#include "sampler/ui/widgets.h"
#include "sampler/ui/window/main_window.h"

namespace {

// Column numbers in the store; they must match the order of the types given to
// gtk_list_store_new().
enum Column { NAME, ID };

struct PatchList {
  GtkHBox parent;
  GtkWidget* view;
  GtkListStore* store;
  GtkWidget* scrollbar;
  GtkTreeSelection* selection;
  // The id of the selected patch, or -1 if there is none.
  int selected;
  // Set while the rows are rebuilt, when the selection passes through states that nobody should
  // see.
  bool refreshing;
};
// Has a slot of its own for the signal's default handler, which patch_list_class_init() refers to
// by its offset. The slot stays null.
struct PatchListClass {
  GtkHBoxClass parent_class;
  void (*changed)(PatchList*);
};
G_DEFINE_TYPE(PatchList, patch_list, GTK_TYPE_HBOX)

void read_selection(PatchList* list) {
  if (list->refreshing) return;
  list->selected = -1;
  GtkTreeModel* const rows = GTK_TREE_MODEL(list->store);
  GtkTreeIter row;
  // Three cases. A selected row gives its id. With rows but no selection, the cursor's row is
  // selected, which calls this function again, and that call emits the signal. An empty list keeps
  // -1 and emits it here.
  if (gtk_tree_selection_get_selected(list->selection, nullptr, &row)) {
    gtk_tree_model_get(rows, &row, ID, &list->selected, -1);
  } else if (gtk_tree_model_iter_nth_child(rows, &row, nullptr,
                                           patch_list_get_cursor_row(GTK_WIDGET(list)))) {
    // A letter that is typed looks for a name, which begins without a row.
    return gtk_tree_selection_select_iter(list->selection, &row);
  }
  g_signal_emit_by_name(list, "changed");
}

void patch_list_class_init(PatchListClass* type) {
  g_signal_new("changed", G_TYPE_FROM_CLASS(type),
               GSignalFlags(G_SIGNAL_RUN_FIRST | G_SIGNAL_ACTION),
               G_STRUCT_OFFSET(PatchListClass, changed), nullptr, nullptr,
               g_cclosure_marshal_VOID__VOID, G_TYPE_NONE, 0);
}

void patch_list_init(PatchList* list) {
  gtk_box_set_spacing(GTK_BOX(list), 3);
  list->selected = -1;
  list->store = gtk_list_store_new(2, G_TYPE_STRING, G_TYPE_INT);
  list->view = gtk_tree_view_new_with_model(GTK_TREE_MODEL(list->store));
  g_object_unref(list->store);  // The view keeps it.
  GtkTreeView* const view = GTK_TREE_VIEW(list->view);
  GtkCellRenderer* const name = gtk_cell_renderer_text_new();
  g_object_set(name, "ellipsize", PANGO_ELLIPSIZE_END, nullptr);
  gtk_tree_view_insert_column_with_attributes(view, -1, "Patch", name, "text", NAME, nullptr);
  gtk_tree_view_set_headers_visible(view, false);
  // The tiny height lets the list scroll in the space it gets instead of making the window taller
  // with every patch.
  gtk_widget_set_size_request(list->view, 128, 1);
  list->scrollbar = gtk_vscrollbar_new(nullptr);
  gtk_tree_view_set_vadjustment(view, gtk_range_get_adjustment(GTK_RANGE(list->scrollbar)));
  list->selection = gtk_tree_view_get_selection(view);
  // One row, which no click can take back.
  gtk_tree_selection_set_mode(list->selection, GTK_SELECTION_BROWSE);
  gtk_box_pack_start(GTK_BOX(list), list->view, true, true, 0);
  gtk_box_pack_start(GTK_BOX(list), list->scrollbar, false, false, 0);
  // Swapped, so the scrollbar receives the event as if the wheel had been turned over it; no
  // scrolled window is there to do that.
  g_signal_connect_swapped(list->view, "scroll-event", G_CALLBACK(gtk_widget_event),
                           list->scrollbar);
  on(list->selection, "changed", [list] { read_selection(list); });
}

}  // namespace

GtkWidget* patch_list_new() { return GTK_WIDGET(g_object_new(patch_list_get_type(), nullptr)); }

void patch_list_refresh(GtkWidget* widget, int value, bool by_id) {
  auto* const list = reinterpret_cast<PatchList*>(widget);
  const std::vector<int> ids = patch_dump();
  const auto found = std::find(ids.begin(), ids.end(), value);
  // With ids 4, 7 and 2, the id 7 gives row 1, and an unknown 9 gives row 0.
  const int by_id_row = found == ids.end() ? 0 : static_cast<int>(found - ids.begin());

  list->refreshing = true;
  gtk_list_store_clear(list->store);
  for (const int id : ids) {
    gtk_list_store_insert_with_values(list->store, nullptr, -1, NAME, patch_get_name(id).c_str(),
                                      ID, id, -1);
  }
  if (!ids.empty()) {
    // If by_id is false, value is the row itself and must exist in the new list.
    GtkTreePath* const path = gtk_tree_path_new_from_indices(by_id ? by_id_row : value, -1);
    gtk_tree_view_set_cursor(GTK_TREE_VIEW(list->view), path, nullptr, false);
    gtk_tree_path_free(path);
  }
  // Has to be reset before the call below, which would otherwise return at once without a signal.
  list->refreshing = false;
  read_selection(list);
}

int patch_list_get_selected_id(GtkWidget* list) {
  return reinterpret_cast<PatchList*>(list)->selected;
}

int patch_list_get_cursor_row(GtkWidget* list) {
  GtkTreePath* path = nullptr;
  gtk_tree_view_get_cursor(GTK_TREE_VIEW(reinterpret_cast<PatchList*>(list)->view), &path, nullptr);
  // Without a cursor the path stays null and the row is 0. GTK accepts null when freeing a path.
  const int row = path ? gtk_tree_path_get_indices(path)[0] : 0;
  gtk_tree_path_free(path);
  return row;
}
