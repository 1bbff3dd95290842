// What a control panel is made of: a port's name, and widgets that show and change its value.
#pragma once

#include <gtkmm/box.h>
#include <gtkmm/checkbutton.h>
#include <gtkmm/label.h>
#include <gtkmm/scale.h>
#include <gtkmm/separator.h>
#include <gtkmm/spinbutton.h>

#include <memory>
#include <string>

#include "synthclient/gui/program.hh"

namespace PeloGtk {

class ControlPanel;

/// Shows what the port's record says. What the user changes goes into the record and to the panel;
/// what the functions below change is shown, and goes no further.
class ControlGroup : public Gtk::VBox {
 public:
  /// The one for the port's kind.
  static std::unique_ptr<ControlGroup> make(ControlPanel& panel, std::shared_ptr<PortModel> port);

  const PortModel& port() const { return *port_; }

  void set_name(const std::string& name);
  void set_value(float value);
  void set_min(float min);
  void set_max(float max);
  void enable() { set_sensitive(true); }
  virtual void disable() { set_sensitive(false); }
  /// The line above the group, which is there at first.
  void show_separator(bool show) { separator_.set_visible(show); }
  /// Brings the widgets up to date with the record. Their signals mean nothing meanwhile.
  void show_record();

 protected:
  ControlGroup(ControlPanel& panel, std::shared_ptr<PortModel> port);

  virtual void set_widgets() = 0;
  // What the user has chosen.
  void report(float value);
  void report_range(float min, float max);

  ControlPanel& panel_;
  const std::shared_ptr<PortModel> port_;
  bool showing_ = false;  ///< in show_record
  Gtk::Label name_label_;

 private:
  Gtk::HSeparator separator_;
};

/// Its text is rounded; the value stays exact until the user edits the text. He can choose values
/// from -99999 to 99999; what `show_value` gets may lie outside.
class NumberEntry : public Gtk::SpinButton {
 public:
  explicit NumberEntry(int decimals);
  /// Leaves a text alone that the user is typing.
  void show_value(float value);
  /// The value as it is shown when nobody types.
  std::string value_text() const;
  /// Whether the new value was typed, and not reached by arrows. To be asked once for each.
  bool take_typed();

 private:
  int on_input(double* new_value) override;
  bool on_output() override;

  bool keeps_text_ = false;  ///< in show_value
  bool is_typed_ = false;    ///< see take_typed
};

class SliderControlGroup : public ControlGroup {
 public:
  SliderControlGroup(ControlPanel& panel, std::shared_ptr<PortModel> port);
  ~SliderControlGroup() override;

  void disable() override;

 private:
  void set_widgets() override;
  void set_scale_range();
  void show_value(float value);

  // What the user does.
  void slider_changed();
  void value_changed();
  void change_range(float min, float max);
  bool slider_event(GdkEvent* event);
  /// While he holds the slider, the engine doesn't move it.
  void hold(bool held);

  bool held_ = false;
  Gtk::HBox header_, range_box_, slider_box_;
  Gtk::Label range_label_, dash_label_;
  NumberEntry min_, max_, value_;
  Gtk::HScale scale_;
};

class IntegerControlGroup : public ControlGroup {
 public:
  IntegerControlGroup(ControlPanel& panel, std::shared_ptr<PortModel> port);

 private:
  void set_widgets() override;

  Gtk::HBox box_;
  NumberEntry value_;
};

class ToggleControlGroup : public ControlGroup {
 public:
  ToggleControlGroup(ControlPanel& panel, std::shared_ptr<PortModel> port);

 private:
  void set_widgets() override;

  Gtk::HBox box_;
  Gtk::CheckButton button_;
};

}  // namespace PeloGtk
