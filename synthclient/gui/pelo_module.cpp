/*
 * Keeps a node's box on the canvas, its shared record and its control window in step. Engine
 * notices arrive through add_port, remove_port, rename and metadata_update, which change what is
 * shown and the record together. The user's actions go the other way, through program.controller,
 * and most wait for the engine's answer; only a dragged position is recorded at once. The control
 * window is made on first use, so the methods that update it check for null.
 */
#include "synthclient/gui/pelo_module.hh"

#include <algorithm>

#include "basics/number_text.h"
#include "synthclient/gui/app.hh"
#include "synthclient/gui/controller.hh"
#include "synthclient/gui/node_control_window.hh"
#include "synthclient/gui/patch_controller.hh"
#include "synthclient/gui/patch_window.hh"
#include "synthclient/gui/pelo_patch_bay_area.hh"
#include "synthclient/gui/pelo_port.hh"
#include "synthclient/gui/rename_window.hh"

namespace PeloGtk {

PeloModule::PeloModule(PatchController& patch_controller, std::shared_ptr<NodeModel> node)
    : Module(patch_controller.canvas(), last_path_component(node->path()), {node->x, node->y}),
      patch_controller_(patch_controller),
      node_(std::move(node)) {
  // From here on only node_ may be used, as `node` has been moved from. A node without a parent
  // gets no outline.
  const auto patch = node_->parent.lock();
  if (node_->polyphonic() && patch && patch->polyphony > 1) set_outline(0x99aabbff, 2);
  for (const auto& port : node_->ports) append_port(std::make_unique<PeloPort>(*this, port), false);
  resize();
}

PeloModule::~PeloModule() = default;

PeloPort* PeloModule::port(const std::string& name) const {
  // The cast relies on every port here being a PeloPort; null stays null.
  return static_cast<PeloPort*>(find_port(name));
}

void PeloModule::add_port(std::shared_ptr<PortModel> port) {
  // Tested before the record is touched, so a repeated notice can't list the port twice.
  if (find_port(last_path_component(port->path))) return;
  node_->ports.push_back(port);
  append_port(std::make_unique<PeloPort>(*this, port), true);
  if (NodeControlWindow* window = control_window(); window && port->is_control_input()) {
    window->panel().add_port(port);
    window->resize_for_controls();
  }
}

void PeloModule::remove_port(const std::string& path) {
  if (NodeControlWindow* window = control_window()) {
    window->panel().remove_port(path);
    window->resize_for_controls();
  }
  // The canvas knows a port by the last part of its path, the panel and the records by all of it:
  // freq against /synth/osc/freq.
  Module::remove_port(last_path_component(path), true);
  std::erase_if(node_->ports, [&](const auto& port) { return port->path == path; });
  patch_controller_.remove_connections_of(path);
}

void PeloModule::rename(const std::string& new_path) {
  // A copy, because set_path changes the node's path below. The canvas and the patch's table still
  // have the node under its old name, so they are changed first.
  const std::string old_path = node_->path(), name = last_path_component(new_path);
  canvas().rename_module(last_path_component(old_path), name);
  patch_controller_.model()->rename_node(old_path, new_path);
  // The qualified call runs NodeModel's own set_path, even where the node is a patch.
  node_->NodeModel::set_path(new_path);  // a patch's own ports, too
  if (control_window_) control_window_->set_title("Pelo - " + name);
}

void PeloModule::metadata_update(const MetadataModel& metadata) {
  // Each notice carries one coordinate, so the other is taken from the present position. With a
  // canvas 3200 wide, an x of 3300 moves nothing, yet its text is stored below.
  const float value = leading_number(metadata.value);
  // An echo of what the user did is no reason to move: he may be dragging the module again.
  if (metadata.key == "module-x" && value > 0 && value < canvas().width() && value != node_->x) {
    move_to({value, position().y});
  }
  if (metadata.key == "module-y" && value > 0 && value < canvas().height() && value != node_->y) {
    move_to({position().x, value});
  }
  node_->metadata[metadata.key] = metadata.value;
}

void PeloModule::move_to(PatchBay::Point position) {
  Module::move_to(position);
  // The record follows, because store_coordinate compares with it to tell what the user has moved.
  node_->x = position.x;
  node_->y = position.y;
  if (patch_controller_.model()->is_arriving) patch_controller_.window()->show_modules();
}

void PeloModule::store_location() {
  store_coordinate("module-x", node_->x, position().x);
  store_coordinate("module-y", node_->y, position().y);
}

void PeloModule::store_coordinate(const std::string& key, float& stored, float value) {
  // A module dragged sideways from 100, 50 to 140, 50 sends only module-x. The record is set
  // before sending, so that metadata_update finds the engine's echo equal to it and leaves the
  // module alone.
  if (value == stored) return;
  stored = value;
  const std::string text = NumberText(value, 6).substr(0, 15);
  node_->metadata[key] = text;  // also when the engine has died
  program.controller->set_metadata(node_->path(), key, text);
}

void PeloModule::show_menu(GdkEventButton* event) {
  // A member, because popup returns while the menu is still open.
  menu_ = std::make_unique<Gtk::Menu>();
  fill_menu(*menu_);
  menu_->popup(event->button, event->time);
}

void PeloModule::fill_menu(Gtk::Menu& menu) {
  using Gtk::Menu_Helpers::MenuElem;
  auto& items = menu.items();
  items.push_back(MenuElem("Controls...", [this] { show_control_window(); }));
  // back() is the Controls item only until the next one is added.
  items.back().set_sensitive(
      std::ranges::any_of(node_->ports, [](const auto& port) { return port->is_control_input(); }));
  items.push_back(MenuElem("Rename...", [this] { menu_rename(); }));
  items.push_back(Gtk::Menu_Helpers::SeparatorElem());
  items.push_back(
      MenuElem("Disconnect All", [this] { program.controller->disconnect_all(node_->path()); }));
  items.push_back(MenuElem("Destroy", [this] { menu_destroy(); }));
  // The plugin may be null, so that is tested first.
  if (node_->plugin && node_->plugin->type == PluginModel::Internal &&
      node_->plugin->plugin_label == "midi_control_in") {
    items.push_back(MenuElem("Learn", [this] { program.controller->midi_learn(node_->path()); }));
  }
}

void PeloModule::show_control_window() {
  if (!control_window_) {
    control_window_ =
        std::make_unique<NodeControlWindow>(node_, patch_controller_.model()->polyphony);
    if (PatchWindow* window = patch_controller_.window()) {
      control_window_->set_transient_for(*window);
    }
  }
  // A window without controls is hidden, even if it was open.
  if (control_window_->panel().empty()) {
    control_window_->hide();
  } else {
    control_window_->show();
    control_window_->raise();
  }
}

void PeloModule::menu_rename() {
  rename_window_ = program.glade->make<RenameWindow>("rename_win");
  PatchWindow* window = patch_controller_.window();
  rename_window_->set_transient_for(window ? *window : program.app->main_window());
  rename_window_->set_module(node_, patch_controller_.model());
  rename_window_->show();
}

// Only asks the engine; the module is not removed here.
void PeloModule::menu_destroy() { program.controller->destroy_node(node_->path()); }

}  // namespace PeloGtk
