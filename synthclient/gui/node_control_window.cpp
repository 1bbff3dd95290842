/*
 * Puts one control panel into a scrolling window as high as its controls need, within the screen.
 * The panel is filled before the first resize, which asks for its height.
 */
#include "synthclient/gui/node_control_window.hh"

#include <gtkmm/viewport.h>

#include <algorithm>

namespace PeloGtk {

NodeControlWindow::NodeControlWindow(std::shared_ptr<NodeModel> node, uint32_t patch_polyphony)
    : panel_(program.glade->make<ControlPanel>("control_panel_vbox")) {
  set_title("Pelo - " + last_path_component(node->path()));
  set_position(Gtk::WIN_POS_CENTER_ON_PARENT);
  set_border_width(5);

  panel_->init(node, patch_polyphony, node->polyphonic());
  scroll_.set_policy(Gtk::POLICY_NEVER, Gtk::POLICY_AUTOMATIC);
  scroll_.add(*panel_);
  // The cast relies on add having wrapped the panel, which can't scroll by itself, in a viewport.
  auto& viewport = static_cast<Gtk::Viewport&>(*scroll_.get_child());
  viewport.set_shadow_type(Gtk::SHADOW_NONE);
  viewport.set_focus_vadjustment(*viewport.get_vadjustment());  // Tab scrolls, too
  scroll_.show();
  add(scroll_);
  resize_for_controls();
}

void NodeControlWindow::resize_for_controls() {
  const auto screen = get_screen();
  // On a screen 768 high, a panel of 300 gives 340, one of 900 gives 704.
  resize(std::min(400, screen->get_width() - 64),
         std::min(panel_->required_height() + 40, screen->get_height() - 64));
}

bool NodeControlWindow::on_key_press_event(GdkEventKey* event) {
  // The focused widget gets the key first and may use Escape itself.
  if (Gtk::Window::on_key_press_event(event)) return true;
  if (event->keyval != GDK_KEY_Escape) return false;
  hide();
  return true;
}

}  // namespace PeloGtk
