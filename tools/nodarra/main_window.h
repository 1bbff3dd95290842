// The window with the tree of the bus and the menu.
#pragma once

#include <gtk/gtk.h>

#include "tools/nodarra/picture.h"

/// Follows the bus while it lives. Closing the window ends GTK's main loop.
class MainWindow {
 public:
  explicit MainWindow(raw1394handle_t handle);
  ~MainWindow();
  MainWindow(const MainWindow&) = delete;
  MainWindow& operator=(const MainWindow&) = delete;

 private:
  GtkWidget* make_menu(GtkWidget* window);
  void Repaint();
  void draw();
  void click(const GdkEventButton& event);
  void dummy_read();
  phyid_t local_id() const;
  std::vector<PlacedNode> picture() const;

  CurrentTopology topology_;
  GtkWidget* drawing_area_;
  double picture_width_ = 0;
  guint timer_;
};
