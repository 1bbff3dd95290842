/*
 * Applies what the engine reports to a patch's model, canvas and windows, so that they agree.
 * Nodes and subpatches are modules on the canvas, found by the last component of their path; ports
 * of the patch itself go through module_, which sits on the parent's canvas. When cables change,
 * the port at the destination is told through update_connected, after the model has changed.
 */
#include "synthclient/gui/patch_controller.hh"

#include "synthclient/gui/dssi_module.hh"
#include "synthclient/gui/node_control_window.hh"
#include "synthclient/gui/patch_window.hh"
#include "synthclient/gui/pelo_patch_bay_area.hh"
#include "synthclient/gui/pelo_port.hh"
#include "synthclient/gui/subpatch_module.hh"

namespace PeloGtk {

namespace {

// For "/a/osc/out" this gives "osc", the module's name on the canvas of "/a".
std::string node_name(const std::string& port_path) {
  return last_path_component(parent_path(port_path));
}

}  // namespace

PatchController::PatchController(std::shared_ptr<PatchModel> model, bool with_windows)
    : model_(std::move(model)), canvas_(std::make_unique<PeloPatchBayArea>(*this)) {
  if (!with_windows) return;
  control_panel_ = program.glade->make<ControlPanel>("control_panel_vbox");
  control_panel_->init(model_, model_->polyphony, model_->polyphony > 1);
  // The control window makes a panel of its own, because a GTK widget can have only one parent.
  control_window_ = std::make_unique<NodeControlWindow>(model_, model_->polyphony);
  control_panel_->mirror(control_window_->panel());
  window_ = program.glade->make<PatchWindow>("patch_win");
  window_->set_patch_controller(*this);
}

PatchController::~PatchController() {
  // The module may live on with the parent's canvas, and would keep a dangling pointer.
  if (module_) module_->patch_ = nullptr;
}

std::unique_ptr<PatchController> PatchController::add_subpatch(std::shared_ptr<PatchModel> model) {
  const std::string name = last_path_component(model->path());
  // The engine announces a name anew only when the one that had it has gone.
  if (find_module(name)) remove_node(name);
  model_->add_node(model);
  // 0, 0 stands for no position.
  if (model->x == 0 && model->y == 0) {
    const ModulePosition position = get_new_module_location();
    model->x = position.x;
    model->y = position.y;
  }
  auto patch = std::make_unique<PatchController>(std::move(model), true);
  canvas_->add_module(std::make_unique<SubpatchModule>(*this, *patch));
  return patch;
}

void PatchController::claim_control_panel() {
  // GTK refuses to add a widget that still has a parent.
  if (Gtk::Container* container = control_panel_->get_parent()) container->remove(*control_panel_);
}

PeloModule* PatchController::module() const { return module_; }

PeloModule* PatchController::find_module(const std::string& name) const {
  return static_cast<PeloModule*>(canvas_->find_module(name));
}

ModulePosition PatchController::get_new_module_location() const {
  // Counted from the scrolled view, not from the canvas's corner: an offset of 130.7 is cut to 130
  // and gives 150.
  const PatchBay::Point offsets = canvas_->scroll_offsets();
  return {int(offsets.x) + 20, int(offsets.y) + 20};
}

void PatchController::add_node(std::shared_ptr<NodeModel> node) {
  if (model_->get_node(last_path_component(node->path()))) return;
  model_->add_node(node);
  if (node->plugin->type == PluginModel::DSSI) {
    canvas_->add_module(std::make_unique<DSSIModule>(*this, std::move(node)));
  } else {
    canvas_->add_module(std::make_unique<PeloModule>(*this, std::move(node)));
  }
}

void PatchController::remove_node(const std::string& name) {
  // With the module gone first, update_connected finds nothing to tell for the node's own ports,
  // and only those of other modules hear of the lost cables.
  canvas_->remove_module(name);
  remove_connections_of(model_->path() + "/" + name);
  model_->remove_node(name);
}

void PatchController::add_port(std::shared_ptr<PortModel> port) {
  if (!module_) return;  // the engine has destroyed the parent, so this patch goes, too
  module_->add_port(std::move(port));
  window_->controls_changed();
}

void PatchController::remove_port(const std::string& path) {
  if (!module_) return;
  module_->remove_port(path);
  window_->controls_changed();
}

void PatchController::connection(const ConnectionModel& connection) {
  const auto& [source, destination] = connection;
  canvas_->add_connection(node_name(source), last_path_component(source), node_name(destination),
                          last_path_component(destination));
  model_->add_connection(connection);
  update_connected(destination);
}

void PatchController::disconnection(const std::string& source, const std::string& destination) {
  canvas_->remove_connection(node_name(source), last_path_component(source), node_name(destination),
                             last_path_component(destination));
  model_->remove_connection(source, destination);
  update_connected(destination);
}

void PatchController::update_connected(const std::string& port_path) {
  PeloModule* module = find_module(node_name(port_path));
  // The module or the port may have gone before its cables, and then there is nobody to tell.
  if (!module) return;
  if (PeloPort* port = module->port(last_path_component(port_path))) port->update_connected();
}

void PatchController::remove_connections_of(const std::string& path) {
  std::vector<std::string> fed;
  std::erase_if(model_->connections, [&](const ConnectionModel& connection) {
    for (const std::string& end : {connection.source, connection.destination}) {
      // The path may be a port's or a node's: "/a/osc/out" matches that end itself, "/a/osc"
      // matches it as its parent.
      if (end != path && parent_path(end) != path) continue;
      // Copied, as the connection is about to be erased. The ports are told after the loop, when
      // the list is whole again.
      fed.push_back(connection.destination);
      return true;
    }
    return false;
  });
  for (const std::string& port : fed) update_connected(port);
}

void PatchController::set_enabled(bool enabled) {
  if (window_) window_->set_process(enabled);
  model_->enabled = enabled;
}

void PatchController::set_path(const std::string& new_path) {
  if (module_) {
    module_->rename(new_path);
  } else {
    model_->set_path(new_path);
    model_->NodeModel::set_path(new_path);  // its own ports
  }
  window_->set_title("Pelo - " + new_path);
  control_window_->set_title("Pelo - " + new_path);
}

void PatchController::show_control_window() {
  if (control_panel_->empty()) {
    // It may still be open from when the patch had controls.
    control_window_->hide();
    window_->show();
  } else {
    control_window_->show();
    control_window_->raise();
  }
}

}  // namespace PeloGtk
