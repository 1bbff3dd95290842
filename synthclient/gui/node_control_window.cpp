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
  static_cast<Gtk::Viewport*>(scroll_.get_child())->set_shadow_type(Gtk::SHADOW_NONE);
  scroll_.show();
  add(scroll_);
  resize_for_controls();
}

void NodeControlWindow::resize_for_controls() {
  const auto screen = get_screen();
  resize(std::min(400, screen->get_width() - 64),
         std::min(panel_->required_height() + 40, screen->get_height() - 64));
}

}  // namespace PeloGtk
