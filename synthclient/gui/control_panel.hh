#pragma once

#include <gtkmm/box.h>
#include <gtkmm/radiobutton.h>
#include <gtkmm/spinbutton.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "synthclient/gui/glade_factory.hh"

namespace PeloGtk {

class ControlGroup;

/// The controls of one node or patch: what the user changes there goes to the engine. Made from
/// "control_panel_vbox". Ports are named by their paths; values and ranges that are set here are
/// shown, not sent.
class ControlPanel : public Gtk::VBox {
 public:
  ControlPanel(GtkVBox* cobject, const Description& description);
  ~ControlPanel() override;

  /// Once, right after it was made. `patch_polyphony` bounds the voices: it is that of the patch
  /// itself, or of the one that the node is in.
  void init(std::shared_ptr<NodeModel> node, uint32_t patch_polyphony, bool show_voice_box);
  /// Makes two panels of the same patch each other's mirror, until one of them goes: whatever is
  /// done to one of them below, or by the user, is done to both.
  void mirror(ControlPanel& other);

  /// Whether there is any control in it.
  bool empty() const;
  /// In pixels.
  int required_height() const;

  /// Does nothing for a port that isn't a control input, or is there already.
  void add_port(std::shared_ptr<PortModel> port);
  void remove_port(const std::string& path);
  /// To be called before the model has its new path.
  void rename_port(const std::string& old_path, const std::string& new_path);
  /// A port takes no value from the user while others feed it.
  void enable_port(const std::string& path);
  void disable_port(const std::string& path);

  void set_value(const std::string& path, float value);
  void set_range_min(const std::string& path, float min);
  void set_range_max(const std::string& path, float max);

 private:
  friend ControlGroup;

  /// The user has chosen the value that the port's record has now.
  void set_control(const PortModel& port);
  /// Shows a record that the user has changed in the other panel, too.
  void update_mirror(const PortModel& port);

  void add_control(const std::shared_ptr<PortModel>& port);
  void remove_control(const std::string& path);
  ControlGroup* find_control(const std::string& path) const;
  /// In both panels. False when neither has it.
  bool change_control(const std::string& path, const std::function<void(ControlGroup&)>& change);

  ControlPanel* mirror_ = nullptr;
  Gtk::Box &controls_box_, &voice_box_;
  Gtk::RadioButton &all_voices_, &specific_voice_;
  Gtk::SpinButton& voice_;
  std::vector<std::unique_ptr<ControlGroup>> controls_;
};

}  // namespace PeloGtk
