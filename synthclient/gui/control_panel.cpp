/*
 * Keeps one group of widgets for each control input of a node or patch and stands between them and
 * the engine. Values and ranges from outside come in through the public setters, which
 * `change_control` applies to this panel and its mirror. What the user changes comes from a group
 * through `set_control`, which sends it for all voices or the chosen one. The two panels have
 * groups of their own but share the port records, so bringing the mirror up to date only takes
 * showing the record again.
 */
#include "synthclient/gui/control_panel.hh"

#include <algorithm>
#include <iostream>

#include "synthclient/gui/control_groups.hh"
#include "synthclient/gui/controller.hh"

namespace PeloGtk {

ControlPanel::ControlPanel(GtkVBox* cobject, const Description& description)
    : Gtk::VBox(cobject),
      controls_box_(find_widget<Gtk::Box>(description, "control_panel_controls_box")),
      voice_box_(find_widget<Gtk::Box>(description, "control_panel_voice_controls_box")),
      all_voices_(find_widget<Gtk::RadioButton>(description, "control_panel_all_voices_radio")),
      specific_voice_(
          find_widget<Gtk::RadioButton>(description, "control_panel_specific_voice_radio")),
      voice_(find_widget<Gtk::SpinButton>(description, "control_panel_voice_spinbutton")) {
  specific_voice_.signal_toggled().connect(
      [this] { voice_.set_sensitive(specific_voice_.get_active()); });
}

ControlPanel::~ControlPanel() {
  // The other panel would otherwise keep a pointer to one that is gone.
  if (mirror_) mirror_->mirror_ = nullptr;
}

void ControlPanel::init(std::shared_ptr<NodeModel> node, uint32_t patch_polyphony,
                        bool show_voice_box) {
  // At least one voice, because 0 - 1 would wrap around in an unsigned number. Eight voices give 0
  // to 7; a node that isn't polyphonic gives just 0.
  const uint32_t voices = node->polyphonic() ? std::max(patch_polyphony, 1u) : 1;
  voice_.set_range(0, voices - 1);
  voice_box_.set_visible(show_voice_box);
  for (const auto& port : node->ports) add_control(port);
}

void ControlPanel::mirror(ControlPanel& other) {
  mirror_ = &other;
  other.mirror_ = this;
}

bool ControlPanel::empty() const { return controls_.empty(); }

int ControlPanel::required_height() const {
  return controls_box_.size_request().height + voice_box_.size_request().height;
}

void ControlPanel::add_port(std::shared_ptr<PortModel> port) {
  add_control(port);
  if (mirror_) mirror_->add_control(port);
}

void ControlPanel::add_control(const std::shared_ptr<PortModel>& port) {
  // `add_port` calls this on both panels, so each checks for a duplicate of its own.
  if (!port->is_control_input() || find_control(port->path)) return;
  auto& group = controls_.emplace_back(ControlGroup::make(*this, port));
  controls_.front()->show_separator(false);
  controls_box_.pack_start(*group, false, false);
  if (port->connected) group->disable();
}

void ControlPanel::remove_port(const std::string& path) {
  remove_control(path);
  if (mirror_) mirror_->remove_control(path);
}

void ControlPanel::remove_control(const std::string& path) {
  // Destroying the group takes its widgets out of the box, and a held slider lets go of its port.
  // If the first group went, the next one must lose its line.
  std::erase_if(controls_, [&](const auto& group) { return group->port().path == path; });
  if (!controls_.empty()) controls_.front()->show_separator(false);
}

ControlGroup* ControlPanel::find_control(const std::string& path) const {
  const auto found =
      std::ranges::find(controls_, path, [](const auto& group) { return group->port().path; });
  return found == controls_.end() ? nullptr : found->get();
}

bool ControlPanel::change_control(const std::string& path,
                                  const std::function<void(ControlGroup&)>& change) {
  bool found = false;
  // `mirror_` may be null and is passed over then; a control in either panel is enough for true.
  for (ControlPanel* panel : {this, mirror_}) {
    if (ControlGroup* group = panel ? panel->find_control(path) : nullptr) {
      change(*group);
      found = true;
    }
  }
  return found;
}

// Groups are found by the path in their record, so the old one must still be there. Only the label
// changes here.
void ControlPanel::rename_port(const std::string& old_path, const std::string& new_path) {
  change_control(old_path, [&](auto& group) { group.set_name(last_path_component(new_path)); });
}

void ControlPanel::enable_port(const std::string& path) {
  change_control(path, [](auto& group) { group.enable(); });
}

void ControlPanel::disable_port(const std::string& path) {
  change_control(path, [](auto& group) { group.disable(); });
}

void ControlPanel::set_value(const std::string& path, float value) {
  if (!change_control(path, [&](auto& group) { group.set_value(value); })) {
    std::cerr << "[ControlPanel::set_control] Unable to find control " << path << std::endl;
  }
}

void ControlPanel::set_range_min(const std::string& path, float min) {
  if (!change_control(path, [&](auto& group) { group.set_min(min); })) {
    std::cerr << "[ControlPanel::set_range_min] Unable to find control " << path << std::endl;
  }
}

void ControlPanel::set_range_max(const std::string& path, float max) {
  if (!change_control(path, [&](auto& group) { group.set_max(max); })) {
    std::cerr << "[ControlPanel::set_range_max] Unable to find control " << path << std::endl;
  }
}

void ControlPanel::set_control(const PortModel& port) {
  update_mirror(port);
  if (all_voices_.get_active()) {
    program.controller->set_port_value(port.path, port.value);
  } else {
    voice_.update();  // what is typed there may not have been taken yet
    program.controller->set_port_value(port.path, voice_.get_value_as_int(), port.value);
  }
}

void ControlPanel::update_mirror(const PortModel& port) {
  // Showing the record reports nothing, so the two panels don't answer each other without end.
  if (ControlGroup* group = mirror_ ? mirror_->find_control(port.path) : nullptr) {
    group->show_record();
  }
}

}  // namespace PeloGtk
