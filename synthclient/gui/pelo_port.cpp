/*
 * Carries changes of a port to its shared record and, where one exists, to its control in the
 * module's window. The panel is looked up afresh each time, since that window may be made later
 * than the port.
 */
#include "synthclient/gui/pelo_port.hh"

#include "synthclient/gui/node_control_window.hh"
#include "synthclient/gui/patch_controller.hh"
#include "synthclient/gui/pelo_module.hh"
#include "synthclient/gui/state_manager.hh"

namespace PeloGtk {

// The base is built first and reads `model` before it is moved into model_.
PeloPort::PeloPort(PeloModule& module, std::shared_ptr<PortModel> model)
    : Port(module, last_path_component(model->path), model->direction == PortModel::INPUT,
           program.settings->port_colour(*model)),
      module_(module),
      model_(std::move(model)) {}

ControlPanel* PeloPort::panel() const {
  NodeControlWindow* window = module_.control_window();
  return window && model_->is_control_input() ? &window->panel() : nullptr;
}

void PeloPort::set_control(float value) {
  model_->value = value;
  if (ControlPanel* panel = this->panel()) panel->set_value(model_->path, value);
}

void PeloPort::set_name(const std::string& name) {
  const std::string old_path = model_->path;
  const std::string new_path = parent_path(old_path) + "/" + name;
  // Renaming to pitch turns /synth/osc/freq into /synth/osc/pitch. The panel needs both paths.
  if (ControlPanel* panel = this->panel()) panel->rename_port(old_path, new_path);
  Port::set_name(name);
  model_->path = new_path;
  // Connections hold their ends as path text, so either end may need the new one.
  for (ConnectionModel& connection : module_.patch_controller().model()->connections) {
    for (std::string* end : {&connection.source, &connection.destination}) {
      if (*end == old_path) *end = new_path;
    }
  }
}

void PeloPort::metadata_update(const MetadataModel& metadata) {
  const float value = leading_number(metadata.value);
  if (metadata.key == "user-min") {
    model_->user_min = value;
    if (ControlPanel* panel = this->panel()) panel->set_range_min(model_->path, value);
  } else if (metadata.key == "user-max") {
    model_->user_max = value;
    if (ControlPanel* panel = this->panel()) panel->set_range_max(model_->path, value);
  }
}

void PeloPort::update_connected() {
  // Recorded even without a panel; with one, a connected port's control is disabled until its last
  // line goes.
  model_->connected = !connections().empty();
  if (ControlPanel* panel = this->panel()) {
    if (model_->connected) {
      panel->disable_port(model_->path);
    } else {
      panel->enable_port(model_->path);
    }
  }
}

}  // namespace PeloGtk
