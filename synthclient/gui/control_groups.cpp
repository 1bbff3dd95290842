/*
 * Builds the rows of a control panel and keeps their widgets, the port's record and the engine in
 * step. A user's change runs from a widget's signal through `report` or `report_range` into the
 * record, then to the engine and the mirror panel. A change from outside runs the other way: the
 * setters write the record and `show_record` copies it to the widgets. Handlers ignore signals
 * while `showing_` is set, so what is merely shown isn't sent back.
 */
#include "synthclient/gui/control_groups.hh"

#include <glibmm/markup.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <utility>

#include "basics/number_text.h"
#include "synthclient/gui/control_panel.hh"
#include "synthclient/gui/controller.hh"

namespace PeloGtk {

namespace {

/// The wheel scrolls the panel and changes no value on the way.
void leave_wheel_to_panel(Gtk::Widget& widget) {
  // Connected ahead of the toolkit's own handler, which the stopped emission then doesn't reach.
  // The result must stay false: true would mark the event as handled, and the panel around the
  // widget would get nothing to scroll by.
  widget.signal_scroll_event().connect(
      [&widget](GdkEventScroll*) {
        g_signal_stop_emission_by_name(widget.gobj(), "scroll-event");
        return false;
      },
      false);
}

/// 0.1 for 0.1f, which is a little more: steps from there stay round, and end where the range does.
double as_decimal(float number) {
  // The shortest text that reads back as the same float is parsed again as a double: 0.1f gives
  // "0.1", and that gives 0.1 instead of 0.100000001.
  char text[32];
  double decimal = number;
  std::from_chars(text, std::to_chars(text, std::end(text), number).ptr, decimal);
  return decimal;
}

/// The nearest one of ... 0.1, 0.2, 0.5, 1, 2, 5, 10 ...
double round_number(double number) {
  // Needs a number above zero. For 0.3 the power is 0.1 and the first digit 3, which gives 0.2;
  // for 8 they are 1 and 8, which gives 10.
  const double power = std::pow(10, std::floor(std::log10(number))), first = number / power;
  return power * (first < 1.5 ? 1 : first < 3.5 ? 2 : first < 7.5 ? 5 : 10);
}

}  // namespace

std::unique_ptr<ControlGroup> ControlGroup::make(ControlPanel& panel,
                                                 std::shared_ptr<PortModel> port) {
  std::unique_ptr<ControlGroup> group;
  switch (port->hint) {
    case PortModel::INTEGER:
      group = std::make_unique<IntegerControlGroup>(panel, port);
      break;
    case PortModel::TOGGLE:
      group = std::make_unique<ToggleControlGroup>(panel, port);
      break;
    default:
      group = std::make_unique<SliderControlGroup>(panel, port);
  }
  // Not before this point, because `set_widgets` is virtual and the base constructor runs before
  // the derived widgets exist.
  group->show_record();
  group->show_all();
  return group;
}

ControlGroup::ControlGroup(ControlPanel& panel, std::shared_ptr<PortModel> port)
    : panel_(panel), port_(std::move(port)) {
  pack_start(separator_, false, false, 4);
  name_label_.set_alignment(0, 0.5);
  name_label_.set_ellipsize(Pango::ELLIPSIZE_END);
  set_name(last_path_component(port_->path));
}

void ControlGroup::set_name(const std::string& name) {
  name_label_.set_markup("<span weight=\"bold\">" + Glib::Markup::escape_text(name) + "</span>");
  name_label_.set_tooltip_text(name);
}

void ControlGroup::set_value(float value) {
  port_->value = value;
  show_record();
}

void ControlGroup::set_min(float min) {
  port_->user_min = min;
  show_record();
}

void ControlGroup::set_max(float max) {
  port_->user_max = max;
  show_record();
}

void ControlGroup::show_record() {
  showing_ = true;
  set_widgets();
  showing_ = false;
}

void ControlGroup::report(float value) {
  // An unchanged value ends here, so handlers needn't check for one. The record is written first
  // because the panel reads the value from it.
  if (value == port_->value) return;
  port_->value = value;
  panel_.set_control(*port_);
}

void ControlGroup::report_range(float min, float max) {
  port_->user_min = min;
  port_->user_max = max;
  program.controller->set_metadata(port_->path, "user-min", NumberText(min, 6));
  program.controller->set_metadata(port_->path, "user-max", NumberText(max, 6));
  panel_.update_mirror(*port_);
}

NumberEntry::NumberEntry(int decimals) : Gtk::SpinButton(1, decimals) {
  set_range(-99999, 99999);
  set_increments(1, 10);
  leave_wheel_to_panel(*this);
}

void NumberEntry::show_value(float number) {
  const double value = as_decimal(number);
  // A text that has the focus and differs from the value's own is being typed. `on_output` then
  // claims to have written the text, and the toolkit leaves it.
  keeps_text_ = has_focus() && get_text() != value_text();
  double min, max;
  get_range(min, max);
  set_range(std::min(min, value), std::max(max, value));
  get_adjustment()->set_value(value);  // set_value would leave what is almost the same
  keeps_text_ = false;
}

std::string NumberEntry::value_text() const {
  return Glib::convert_return_gchar_ptr_to_stdstring(
      g_strdup_printf("%.*f", int(get_digits()), get_value()));
}

// Returning true hands the toolkit the exact value, false lets it parse the text. So leaving an
// unedited "0.12346" doesn't round a value of 0.123456 that stands behind it.
int NumberEntry::on_input(double* new_value) {
  const std::string text = get_text();
  char* end;
  g_strtod(text.c_str(), &end);
  const bool has_number = end != text.c_str();  // the toolkit would take other texts for zero
  is_typed_ = has_number && text != value_text();
  if (is_typed_) return false;
  *new_value = get_value();
  return true;
}

bool NumberEntry::take_typed() { return std::exchange(is_typed_, false); }

bool NumberEntry::on_output() { return keeps_text_; }

SliderControlGroup::SliderControlGroup(ControlPanel& panel, std::shared_ptr<PortModel> port)
    : ControlGroup(panel, std::move(port)),
      range_label_("Range: "),
      dash_label_(" - "),
      min_(5),
      max_(5),
      value_(5) {
  if (port_->user_min >= port_->user_max) port_->user_max = port_->user_min + 1;
  scale_.set_draw_value(false);
  value_.property_climb_rate() = 0;  // an arrow that is held would race through a small range
  leave_wheel_to_panel(scale_);

  // The range is seldom of interest, so the name gets the room.
  Pango::FontDescription font = get_style()->get_font();
  font.set_size(font.get_size() * 4 / 5);
  for (Gtk::Widget* widget :
       std::initializer_list<Gtk::Widget*>{&range_label_, &min_, &dash_label_, &max_}) {
    widget->modify_font(font);
  }

  range_box_.pack_start(range_label_, false, false);
  range_box_.pack_start(min_, false, false, 1);
  range_box_.pack_start(dash_label_, false, false, 1);
  range_box_.pack_start(max_, false, false, 1);
  header_.pack_start(name_label_);
  header_.pack_start(range_box_, false, false, 5);
  slider_box_.pack_start(value_, false, false, 1);
  slider_box_.pack_start(scale_, true, true, 5);
  set_focus_chain(std::vector<Gtk::Widget*>{&slider_box_, &header_});
  pack_start(header_, false, false);
  pack_start(slider_box_, false, false);

  scale_.signal_value_changed().connect(sigc::mem_fun(*this, &SliderControlGroup::slider_changed));
  value_.signal_value_changed().connect(sigc::mem_fun(*this, &SliderControlGroup::value_changed));
  for (NumberEntry* bound : {&min_, &max_}) {
    bound->signal_value_changed().connect([this] {
      if (!showing_) port_->has_user_range = true;
      change_range(min_.get_value(), max_.get_value());
    });
  }
  scale_.signal_event().connect(sigc::mem_fun(*this, &SliderControlGroup::slider_event));
  // He may lose the slider without releasing the button.
  scale_.signal_unmap().connect([this] { hold(false); });
  scale_.signal_grab_notify().connect([this](bool) { hold(false); });
}

// Otherwise the controller would go on dropping notices of this port after the slider is gone.
SliderControlGroup::~SliderControlGroup() { hold(false); }

void SliderControlGroup::disable() {
  hold(false);
  ControlGroup::disable();
}

void SliderControlGroup::set_widgets() {
  min_.show_value(port_->user_min);
  max_.show_value(port_->user_max);
  for (NumberEntry* bound : {&min_, &max_}) bound->set_width_chars(bound->value_text().size());
  set_scale_range();
  if (held_) return;
  show_value(port_->value);
}

void SliderControlGroup::show_value(float value) {
  value_.show_value(value);
  scale_.set_value(value_.get_value());
}

void SliderControlGroup::set_scale_range() {
  const double width = double(port_->user_max) - port_->user_min;
  if (width <= 0) return;  // one bound was changed, the other will follow
  scale_.set_range(port_->user_min, port_->user_max);
  // A click beside the slider's knob must not be a jump from one end to the other.
  const double page = std::min(round_number(width / 10), 10.0), step = width > 10 ? 1 : page / 10;
  // A range of 0 to 1 gives a page of 0.1 and a step of 0.01; 0 to 127 gives 10 and 1, and a wider
  // one no more.
  scale_.set_increments(step, page);
  value_.set_increments(step, page);
}

void SliderControlGroup::slider_changed() {
  if (showing_) return;
  const float value = scale_.get_value();
  // Keeps `value_changed` quiet while the entry follows the slider. `show_record` wouldn't do, as
  // it skips the value of a held slider.
  showing_ = true;
  show_value(value);
  showing_ = false;
  report(value);
}

void SliderControlGroup::value_changed() {
  if (showing_) return;
  float value = value_.get_value();
  // Arrows end where the range does; a typed value widens it.
  if (!value_.take_typed()) {
    // A value that is outside already isn't pulled in: at 1.5 in a given range of 0 to 1 the upper
    // limit is 1.5, so arrows take it back but no farther out.
    double min = as_decimal(std::min(port_->user_min, port_->value));
    double max = as_decimal(std::max(port_->user_max, port_->value));
    const bool has_range = port_->min < port_->max || port_->has_user_range;
    if (!has_range) {  // What is shown is only our own: they widen it, too, but by single steps.
      double step, page;
      value_.get_increments(step, page);
      // At the top of 0 to 1 the step is 0.01, so one click reaches 1.01 and the range follows
      // below.
      if (port_->value >= port_->user_max) max += step;
      if (port_->value < port_->min) min -= step;  // a gain that is turned down ends in silence
    }
    value = std::clamp<double>(value, min, max);
  }
  // The range must grow first, or the scale couldn't take the value. Typing 3 into 0 to 1 makes it
  // 0 to 3. `change_range` shows the old record again, which is why the new number is kept in
  // `value`.
  if (value < port_->user_min || value > port_->user_max) {
    change_range(std::min(value, port_->user_min), std::max(value, port_->user_max));
  }
  report(value);
  show_record();
}

void SliderControlGroup::change_range(float min, float max) {
  if (showing_) return;
  report_range(min, max);
  // `showing_` must be unset here: lowering the maximum to 0.5 moves a value of 0.8 to 0.5, and
  // the engine has to hear of it.
  set_scale_range();  // takes a value that is outside now along, and slider_changed reports it
  show_record();
}

bool SliderControlGroup::slider_event(GdkEvent* event) {
  if (event->type == GDK_BUTTON_PRESS) hold(true);
  if (event->type == GDK_BUTTON_RELEASE || event->type == GDK_GRAB_BROKEN) hold(false);
  return false;
}

void SliderControlGroup::hold(bool held) {
  // A group that isn't held must not get further, since it would clear the path that another one
  // has set.
  if (held == held_) return;
  held_ = held;
  program.controller->set_ignored_port(held ? port_->path : "");
}

IntegerControlGroup::IntegerControlGroup(ControlPanel& panel, std::shared_ptr<PortModel> port)
    : ControlGroup(panel, std::move(port)), value_(0) {
  box_.pack_start(value_, false, false, 1);
  pack_start(name_label_);
  pack_start(box_);
  value_.signal_value_changed().connect([this] {
    if (!showing_) report(value_.get_value());
  });
}

void IntegerControlGroup::set_widgets() { value_.show_value(port_->value); }

ToggleControlGroup::ToggleControlGroup(ControlPanel& panel, std::shared_ptr<PortModel> port)
    : ControlGroup(panel, std::move(port)) {
  box_.pack_start(button_, false, false);
  box_.pack_start(name_label_);
  pack_start(box_);
  button_.signal_toggled().connect([this] {
    if (!showing_) report(button_.get_active() ? 1 : 0);
  });
}

// Anything above zero shows as on, so 0.3 is on too and stays 0.3 until the user clicks.
void ToggleControlGroup::set_widgets() { button_.set_active(port_->value > 0); }

}  // namespace PeloGtk
