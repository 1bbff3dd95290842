/*
 * Shows the FireWire bus as a tree in a GTK window and keeps the picture current. A timer reads
 * from the bus about every 100 ms; during such a read the library may call the reset handler,
 * which sets a counter, and the ticks that follow read the topology again. Drawing and clicking
 * both lay the tree out afresh from the topology and the drawing area's present width, so a click
 * is matched against the same layout that was drawn. GTK gets the object as a raw pointer for its
 * callbacks.
 */
#include "tools/nodarra/main_window.h"

#include <algorithm>

#include "tools/nodarra/dialogs.h"
#include "tools/nodarra/node_window.h"
#include "tools/nodarra/picture.h"

namespace {

/// How many ticks of the timer still read the bus anew: after a reset the nodes need a moment. The
/// library calls `bus_reset_handler` without telling for whom.
int repaintCountdown = 0;

// Requests belong to a bus generation and fail once it is outdated, so the new number is stored
// for the reads to come. Ten ticks of 100 ms make about one second of repeated reading; another
// reset in that time starts the count at 10 again.
int bus_reset_handler(raw1394handle_t handle, unsigned generation) {
  debug(0, "Bus reset - current generation number: %d\n", generation);
  raw1394_update_generation(handle, generation);
  repaintCountdown = 10;
  return 0;
}

}  // namespace

MainWindow::MainWindow(raw1394handle_t handle) : topology_(handle) {
  raw1394_set_bus_reset_handler(handle, bus_reset_handler);
  GtkWidget* const window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
  gtk_window_set_title(GTK_WINDOW(window), "Nodarra");
  g_signal_connect(window, "destroy", G_CALLBACK(gtk_main_quit), nullptr);
  GtkWidget* const box = gtk_vbox_new(false, 0);
  gtk_container_add(GTK_CONTAINER(window), box);
  GtkWidget* const menu = make_menu(window);
  gtk_box_pack_start(GTK_BOX(box), menu, false, false, 0);

  drawing_area_ = gtk_drawing_area_new();
  gtk_widget_add_events(drawing_area_, GDK_BUTTON_PRESS_MASK);
  g_signal_connect(drawing_area_, "expose-event",
                   G_CALLBACK(+[](GtkWidget*, GdkEventExpose*, MainWindow* window) -> gboolean {
                     window->draw();
                     return true;
                   }),
                   this);
  g_signal_connect(
      drawing_area_, "button-press-event",
      G_CALLBACK(+[](GtkWidget*, GdkEventButton* event, MainWindow* window) -> gboolean {
        // A double click sends GDK_2BUTTON_PRESS on top of its two plain presses; without this
        // test it would open one more window.
        if (event->type == GDK_BUTTON_PRESS) window->click(*event);
        return true;
      }),
      this);

  // A large bus is scrolled, first to its root in the middle.
  GtkWidget* const scrolled = gtk_scrolled_window_new(nullptr, nullptr);
  gtk_scrolled_window_set_policy(GTK_SCROLLED_WINDOW(scrolled), GTK_POLICY_AUTOMATIC,
                                 GTK_POLICY_AUTOMATIC);
  gtk_scrolled_window_add_with_viewport(GTK_SCROLLED_WINDOW(scrolled), drawing_area_);
  gtk_viewport_set_shadow_type(GTK_VIEWPORT(gtk_bin_get_child(GTK_BIN(scrolled))), GTK_SHADOW_NONE);
  g_signal_connect(gtk_scrolled_window_get_hadjustment(GTK_SCROLLED_WINDOW(scrolled)), "changed",
                   G_CALLBACK(+[](GtkAdjustment* adjustment, MainWindow* window) {
                     // "changed" also comes when only the visible part is resized. Centring just
                     // on a new total width keeps the place the user has scrolled to. With a width
                     // of 960 and 640 visible, the value becomes (960 - 640) / 2 = 160.
                     if (adjustment->upper == window->picture_width_) return;
                     window->picture_width_ = adjustment->upper;
                     gtk_adjustment_set_value(adjustment,
                                              (adjustment->upper - adjustment->page_size) / 2);
                   }),
                   this);
  gtk_box_pack_start(GTK_BOX(box), scrolled, true, true, 0);

  // Shows the contents but not yet the window, so that the menu can be measured and the first
  // picture's size requested before anything appears on the screen.
  gtk_widget_show_all(box);
  GtkRequisition menu_size;
  gtk_widget_size_request(menu, &menu_size);
  gtk_window_set_default_size(GTK_WINDOW(window), 640,
                              std::min(480 + menu_size.height, gdk_screen_height()));
  Repaint();
  gtk_widget_show(window);
  timer_ = g_timeout_add(
      100,
      [](void* window) -> gboolean {
        static_cast<MainWindow*>(window)->dummy_read();
        return true;
      },
      this);
}

// The timer's callback holds a plain pointer to this object and would go on using it after its
// end.
MainWindow::~MainWindow() { g_source_remove(timer_); }

GtkWidget* MainWindow::make_menu(GtkWidget* window) {
  using Action = void (*)(MainWindow * window, guint, GtkWidget*);
  static constexpr struct {
    const char* path;
    const char* accelerator;
    Action action;
    const char* type;
  } ENTRIES[] = {
      {"/_File", nullptr, nullptr, "<Branch>"},
      {"/File/tearoff", nullptr, nullptr, "<Tearoff>"},
      {"/File/_Quit", "<control>Q", [](MainWindow*, guint, GtkWidget*) { gtk_main_quit(); },
       "<Item>"},
      {"/_Control", nullptr, nullptr, "<Branch>"},
      {"/Control/tearoff", nullptr, nullptr, "<Tearoff>"},
      {"/Control/Force Bus _Reset", nullptr,
       [](MainWindow* window, guint, GtkWidget*) { raw1394_reset_bus(window->topology_.handle()); },
       "<Item>"},
      {"/_Transactions", nullptr, nullptr, "<Branch>"},
      {"/Transactions/tearoff", nullptr, nullptr, "<Tearoff>"},
      {"/Transactions/Read Quadlet...", nullptr,
       [](MainWindow* window, guint, GtkWidget*) {
         popup_read_quadlet(window->topology_.handle());
       },
       "<Item>"},
      {"/Transactions/Write Quadlet...", nullptr,
       [](MainWindow* window, guint, GtkWidget*) {
         popup_write_quadlet(window->topology_.handle());
       },
       "<Item>"},
      {"/Transactions/_Read Block...", nullptr,
       [](MainWindow* window, guint, GtkWidget*) { popup_read_block(window->topology_.handle()); },
       "<Item>"},
      {"/_Help", nullptr, nullptr, "<LastBranch>"},
      {"/Help/_About", nullptr, [](MainWindow*, guint, GtkWidget*) { popup_about(); }, "<Item>"},
  };
  GtkAccelGroup* const accelerators = gtk_accel_group_new();
  GtkItemFactory* const factory = gtk_item_factory_new(GTK_TYPE_MENU_BAR, "<main>", accelerators);
  for (const auto& entry : ENTRIES) {
    GtkItemFactoryEntry item = {const_cast<char*>(entry.path),
                                const_cast<char*>(entry.accelerator),
                                reinterpret_cast<GtkItemFactoryCallback>(entry.action),
                                0,
                                const_cast<char*>(entry.type),
                                nullptr};
    // The final 1 selects the callback form that passes the user data first, then the action
    // number and the widget. This is the parameter order of Action, and it is what makes the cast
    // above work.
    gtk_item_factory_create_item(factory, &item, this, 1);
  }
  gtk_window_add_accel_group(GTK_WINDOW(window), accelerators);
  return gtk_item_factory_get_widget(factory, "<main>");
}

void MainWindow::Repaint() {
  // After a failed update the drawing area keeps its requested size and no redraw is queued. While
  // the countdown runs, the next tick tries again.
  if (!topology_.update()) {
    std::fputs("Could not read topologyMap\n", stderr);
    return;
  }
  const TopologyNode& root = *topology_.tree().root();
  debug(0, "Root id: %d\n\nTree depth: %d\n", root.self_id.physical_id, topologyTreeDepth(root));
  const PictureSize size = least_size(root);
  // This is a minimum: in a larger window the viewport gives the area more room, and picture()
  // spreads the nodes over the width really allocated.
  gtk_widget_set_size_request(drawing_area_, size.width, size.height);
  gtk_widget_queue_draw(drawing_area_);
}

// Empty while there is no tree. The placed nodes point into the tree of topology_, so a result is
// meant for use at once and not for keeping across an update.
std::vector<PlacedNode> MainWindow::picture() const {
  const TopologyNode* const root = topology_.tree().root();
  return root ? arrange(*root, drawing_area_->allocation.width) : std::vector<PlacedNode>();
}

void MainWindow::draw() {
  cairo_t* const cairo = gdk_cairo_create(drawing_area_->window);
  cairo_set_source_rgb(cairo, 1, 1, 1);
  cairo_paint(cairo);
  drawTopologyTree(cairo, picture(), drawing_area_->allocation.width, local_id());
  cairo_destroy(cairo);
}

void MainWindow::click(const GdkEventButton& event) {
  const TopologyNode* const node = detectClick(picture(), event.x, event.y);
  if (node) popup_nodeinfo(topology_, *node, chooseLabel(*node, local_id()).c_str());
}

void MainWindow::dummy_read() {
  if (repaintCountdown > 0) {
    // Counts down before reading: a reset noticed during Repaint() sets the counter to 10, and
    // that full count must stand.
    --repaintCountdown;
    Repaint();
  }
  // The library tells of bus resets while it reads.
  quadlet_t quadlet;
  raw1394_read(topology_.handle(), node_address(local_id()), CSR_BASE + 0x200, sizeof quadlet,
               &quadlet);
}

// The library's ID holds the bus number in its upper ten bits and the physical ID in the lower
// six: 0xFFC2 & 0x3F is 2.
phyid_t MainWindow::local_id() const { return raw1394_get_local_id(topology_.handle()) & 0x3F; }
