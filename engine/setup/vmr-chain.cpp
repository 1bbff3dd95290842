/*
 * Runs a buffer in place through a list of operators, while controllers move the parameters of
 * those operators or of other controllers. Operators are added first, then controllers, which
 * attach to the present target. init() has to follow a change of the operators or connections;
 * after it process() runs once a period, controllers before operators. Selections are kept as
 * numbers and looked up in the lists, but targets are plain pointers into them, so removing an
 * object must also remove whatever points to it. to_string() writes the operators and controllers
 * as options.
 */
#include "setup/vmr-chain.h"

#include <algorithm>
#include <cstdint>

#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/samplebuffer.h"
#include "base/vmr-logger.h"
#include "base/vmr-operator.h"
#include "operators/generic-controller.h"
#include "setup/preset.h"
#include "setup/vmr-object-factory.h"
#include "setup/vmr-option-text.h"

namespace {

constexpr char kUnit[] = "vmr-chain";
constexpr MODULE_LOG Log(kUnit);

/// An operator can be told to write to another channel while it runs. So many find room then.
constexpr int kRoomForChannels = 16;

/// The object with that number, counted from 1, or none.
template <typename T>
T* Numbered(const std::vector<std::unique_ptr<T>>& objects, int number) {
  // With three objects, 1 gives the first and 3 the last, while 0, -1 and 4 give none. Callers can
  // therefore pass an index they haven't checked.
  return number > 0 && number <= static_cast<int>(objects.size()) ? objects[number - 1].get()
                                                                  : nullptr;
}

}  // namespace

CHAIN::CHAIN() { Log(VMR_LOGGER::SYSTEM, "constructor: CHAIN"); }

CHAIN::~CHAIN() {
  Log(VMR_LOGGER::SYSTEM, "CHAIN destructor!");
  if (is_initialized()) release();
  for (auto& chainop : chainops_rep) {
    // The operators still exist here, after release(), because members are destroyed only when
    // this body has ended.
    const std::string status = chainop->status();
    if (!status.empty()) Log(VMR_LOGGER::INFO, status);
  }
}

void CHAIN::connect_input(int index) {
  input_id_rep = index;
  initialized_rep = false;  // the channel count may differ
}

void CHAIN::connect_output(int index) {
  output_id_rep = index;
  initialized_rep = false;
}

// Going through connect_input() with -1 also clears the initialized flag and makes is_valid()
// false.
void CHAIN::disconnect_input() { connect_input(-1); }
void CHAIN::disconnect_output() { connect_output(-1); }

void CHAIN::add_chain_operator(std::unique_ptr<CHAIN_OPERATOR> chainop) {
  DBC_REQUIRE(chainop != nullptr, "chainop != 0");
  if (!chainop) return;
  // The rate is handed over now, since set_samples_per_second() reaches only the operators already
  // in the list.
  if (auto* aware = dynamic_cast<VMR_SAMPLERATE_AWARE*>(chainop.get()))
    aware->set_samples_per_second(samples_per_second());
  chainops_rep.push_back(std::move(chainop));
  // The number is set directly and not through select_chain_operator(), so the target stays as it
  // was. Controllers added next drive the new operator only after
  // selected_chain_operator_as_target() or a selection by number.
  selected_chainop_number_rep = number_of_chain_operators();
  // Adding an operator also ends a bypass.
  processing_rep = true;
  initialized_rep = false;
}

bool CHAIN::add_controller(std::unique_ptr<GENERIC_CONTROLLER> gcontroller) {
  DBC_REQUIRE(gcontroller != nullptr, "gcontroller != 0");
  DBC_REQUIRE(target() != nullptr, "selected_dynobj_repp != 0");
  if (!gcontroller || !target()) return false;
  gcontroller->set_samples_per_second(samples_per_second());
  // The target is always an object already in the chain, so controllers form trees and never
  // circles. remove_controllers_of() and controllers_to_string() depend on this to come to an end.
  gcontroller->assign_target(target());
  Log(VMR_LOGGER::OBJECTS, gcontroller->status());
  controllers_rep.push_back(std::move(gcontroller));
  selected_controller_number_rep = number_of_controllers();
  return true;
}

void CHAIN::remove_chain_operator() {
  DBC_REQUIRE(selected_chain_operator() > 0, "selected_chain_operator() > 0");
  DBC_REQUIRE(selected_chain_operator() <= number_of_chain_operators(),
              "selected_chain_operator() <= number_of_chain_operators()");
  if (CHAIN_OPERATOR* removed = get_selected_chain_operator()) {
    // The controllers go while the operator still exists, since they hold pointers to it.
    remove_controllers_of(removed);
    if (target() == removed) selected_dynobj_repp = nullptr;
    // The selected number is needed until here and is reset only afterwards. With number 2 the
    // element at index 1 goes, and the former operator 3 becomes number 2.
    chainops_rep.erase(chainops_rep.begin() + selected_chain_operator() - 1);
    select_chain_operator(0);
  }
  if (chainops_rep.empty()) processing_rep = false;
  initialized_rep = false;
}

void CHAIN::remove_controller() {
  DBC_REQUIRE(selected_controller() > 0, "selected_controller() > 0");
  DBC_REQUIRE(selected_controller() <= number_of_controllers(),
              "selected_controller() <= number_of_controllers()");
  // The pointer is taken first because remove_controllers_of() may reset the selection and shift
  // the list. The object itself doesn't move, so it can still be found by its address below.
  const GENERIC_CONTROLLER* removed = get_selected_controller();
  if (!removed) return;
  remove_controllers_of(removed);
  if (target() == removed) selected_dynobj_repp = nullptr;
  std::erase_if(controllers_rep, [&](const auto& each) { return each.get() == removed; });
  select_controller(0);
}

/// Controllers can drive controllers: the whole tree goes.
void CHAIN::remove_controllers_of(const OPERATOR* target) {
  // The list grows while it is walked, hence the loop by index: push_back() may move the elements.
  // If C1 drives the operator A and C2 drives C1, it goes from {A} to {A, C1} to {A, C1, C2}.
  std::vector<const OPERATOR*> gone = {target};
  for (size_t n = 0; n < gone.size(); ++n)
    for (const auto& controller : controllers_rep)
      if (controller->target() == gone[n]) gone.push_back(controller.get());
  // Nothing drives the target, so the selected controller can stay selected.
  if (gone.size() == 1) return;

  // The first entry is the target itself, which is skipped here because the caller erases it.
  const auto is_gone = [&](const OPERATOR* each) {
    return std::find(gone.begin() + 1, gone.end(), each) != gone.end();
  };
  if (is_gone(selected_dynobj_repp)) selected_dynobj_repp = nullptr;
  std::erase_if(controllers_rep, [&](const auto& each) { return is_gone(each.get()); });
  select_controller(0);
}

void CHAIN::clear() {
  // Only the operators, the controllers and what refers to them go. The name, the connections, the
  // muting and the buffer stay.
  controllers_rep.clear();
  chainops_rep.clear();
  selected_dynobj_repp = nullptr;
  select_chain_operator(0);
  select_controller(0);
  processing_rep = false;
  initialized_rep = false;
}

void CHAIN::selected_chain_operator_as_target() {
  CHAIN_OPERATOR* selected = get_selected_chain_operator();
  DBC_REQUIRE(selected != nullptr, "selected_chainop_repp != 0");
  selected_dynobj_repp = selected;
}

void CHAIN::selected_controller_as_target() {
  GENERIC_CONTROLLER* selected = get_selected_controller();
  DBC_REQUIRE(selected != nullptr, "selected_controller_repp != 0");
  selected_dynobj_repp = selected;
}

void CHAIN::select_chain_operator(int index) {
  CHAIN_OPERATOR* selected = Numbered(chainops_rep, index);
  // An index out of range clears the selection but not the target: after select_chain_operator(5)
  // with two operators, new controllers still drive the earlier target.
  selected_chainop_number_rep = selected ? index : 0;
  if (selected) selected_dynobj_repp = selected;
}

void CHAIN::select_controller(int index) {
  // Unlike an operator, a selected controller doesn't become the target by itself;
  // selected_controller_as_target() does that.
  selected_controller_number_rep = Numbered(controllers_rep, index) ? index : 0;
}

// The number isn't compared with the operator's parameters, and it stays when another operator is
// selected.
void CHAIN::select_chain_operator_parameter(int index) { selected_chainop_parameter_rep = index; }
void CHAIN::select_controller_parameter(int index) { selected_controller_parameter_rep = index; }

CHAIN_OPERATOR* CHAIN::get_selected_chain_operator() const {
  return Numbered(chainops_rep, selected_chainop_number_rep);
}

GENERIC_CONTROLLER* CHAIN::get_selected_controller() const {
  return Numbered(controllers_rep, selected_controller_number_rep);
}

std::string CHAIN::selected_chain_operator_name() const {
  DBC_REQUIRE(selected_chain_operator() > 0, "selected_chain_operator() > 0");
  const CHAIN_OPERATOR* selected = get_selected_chain_operator();
  return selected ? selected->name() : "";
}

std::string CHAIN::selected_controller_name() const {
  DBC_REQUIRE(selected_controller() > 0, "selected_controller() > 0");
  const GENERIC_CONTROLLER* selected = get_selected_controller();
  return selected ? selected->name() : "";
}

int CHAIN::number_of_chain_operator_parameters() const {
  DBC_REQUIRE(selected_chain_operator() > 0, "selected_chain_operator() > 0");
  const CHAIN_OPERATOR* selected = get_selected_chain_operator();
  return selected ? selected->number_of_params() : 0;
}

int CHAIN::number_of_controller_parameters() const {
  DBC_REQUIRE(selected_controller() > 0, "selected_controller() > 0");
  const GENERIC_CONTROLLER* selected = get_selected_controller();
  return selected ? selected->number_of_params() : 0;
}

std::string CHAIN::chain_operator_parameter_name() const {
  DBC_REQUIRE(selected_chain_operator() > 0, "selected_chain_operator() > 0");
  DBC_REQUIRE(selected_chain_operator_parameter() > 0, "selected_chain_operator_parameter() > 0");
  const CHAIN_OPERATOR* selected = get_selected_chain_operator();
  // parameter_names() gives all names in one comma-separated text, from which the number picks
  // one.
  return selected
             ? hxu_get_argument(selected_chain_operator_parameter(), selected->parameter_names())
             : "";
}

std::string CHAIN::controller_parameter_name() const {
  DBC_REQUIRE(selected_controller() > 0, "selected_controller() > 0");
  DBC_REQUIRE(selected_controller_parameter() > 0, "selected_controller_parameter() > 0");
  const GENERIC_CONTROLLER* selected = get_selected_controller();
  return selected ? hxu_get_argument(selected_controller_parameter(), selected->parameter_names())
                  : "";
}

float CHAIN::get_chain_operator_parameter() const {
  DBC_REQUIRE(selected_chain_operator_parameter() > 0, "selected_chain_operator_parameter() > 0");
  DBC_REQUIRE(selected_chain_operator() != 0, "selected_chain_operator() != 0");
  const CHAIN_OPERATOR* selected = get_selected_chain_operator();
  return selected ? selected->get_parameter(selected_chain_operator_parameter()) : 0;
}

float CHAIN::get_controller_parameter() const {
  DBC_REQUIRE(selected_controller_parameter() > 0, "selected_controller_parameter() > 0");
  DBC_REQUIRE(selected_controller() != 0, "selected_controller() != 0");
  const GENERIC_CONTROLLER* selected = get_selected_controller();
  return selected ? selected->get_parameter(selected_controller_parameter()) : 0;
}

void CHAIN::set_chain_operator_parameter(float value) {
  DBC_REQUIRE(selected_chain_operator_parameter() > 0, "selected_chain_operator_parameter() > 0");
  DBC_REQUIRE(selected_chain_operator() != 0, "selected_chain_operator() != 0");
  if (CHAIN_OPERATOR* selected = get_selected_chain_operator())
    selected->set_parameter(selected_chain_operator_parameter(), value);
}

void CHAIN::set_controller_parameter(float value) {
  DBC_REQUIRE(selected_controller_parameter() > 0, "selected_controller_parameter() > 0");
  DBC_REQUIRE(selected_controller() != 0, "selected_controller() != 0");
  if (GENERIC_CONTROLLER* selected = get_selected_controller())
    selected->set_parameter(selected_controller_parameter(), value);
}

void CHAIN::init(SAMPLE_BUFFER* sbuf, int in_channels, int out_channels) {
  DBC_REQUIRE(in_channels != 0 || in_channels_rep != 0, "in_channels != 0 || in_channels_rep != 0");
  DBC_REQUIRE(out_channels != 0 || out_channels_rep != 0,
              "out_channels != 0 || out_channels_rep != 0");
  DBC_REQUIRE(sbuf != nullptr || audioslot_repp != nullptr, "sbuf != 0 || audioslot_repp != 0");
  DBC_CHECK(samples_per_second() > 0, "samples_per_second() > 0");
  // Zero and null keep the earlier values, so a plain init() is enough after an operator was added
  // or removed.
  if (sbuf) audioslot_repp = sbuf;
  if (in_channels != 0) in_channels_rep = in_channels;
  if (out_channels != 0) out_channels_rep = out_channels;
  if (!audioslot_repp) return;

  // This first pass only finds the highest channel count on the way. With 2 input channels and
  // operators that make 1 and then 20, it goes from 16 over 16 to 20, and 20 are reserved.
  int channels = in_channels_rep, most = std::max(channels, kRoomForChannels);
  for (const auto& chainop : chainops_rep)
    most = std::max(most, channels = chainop->output_channels(channels));
  audioslot_repp->reserve_channels(most);

  // Each operator sees the channels that those before it make.
  channels = in_channels_rep;
  audioslot_repp->set_number_of_channels(channels);
  for (auto& chainop : chainops_rep) {
    chainop->init(audioslot_repp);
    channels = chainop->output_channels(channels);
    audioslot_repp->set_number_of_channels(channels);
  }
  for (auto& controller : controllers_rep) controller->init();
  refresh_parameters();
  initialized_rep = true;

  Log(VMR_LOGGER::SYSTEM, "Initialized chain ", name_rep, " with ", number_of_chain_operators(),
      " chainops and ", number_of_controllers(), " gcontrollers. Sbuf points to ",
      static_cast<long>(reinterpret_cast<intptr_t>(audioslot_repp)), ".");
}

/// Operators derive values from their parameters and the rate, which is known only now.
void CHAIN::refresh_parameters() {
  // Each value is read just before it is written back. If setting one parameter changes a later
  // one, the changed value is the one that is set.
  for (auto& chainop : chainops_rep)
    for (int n = 1; n <= chainop->number_of_params(); ++n)
      chainop->set_parameter(n, chainop->get_parameter(n));
}

void CHAIN::process() {
  DBC_REQUIRE(is_initialized() == true, "is_initialized() == true");
  if (!audioslot_repp) return;
  // Controllers advance even while the chain is muted or bypassed, so they are at the right place
  // when it is heard again.
  controller_update();
  // Muting comes before the bypass: a muted chain gives silence, whereas one that is only bypassed
  // leaves the buffer as it came.
  if (muted_rep) {
    audioslot_repp->silence();
  } else if (processing_rep) {
    // The channels the buffer has room for. The count is held within it, since growing the buffer
    // would allocate during a period.
    const int most = static_cast<int>(audioslot_repp->buffer.size());
    for (auto& chainop : chainops_rep) {
      const int channels = chainop->output_channels(audioslot_repp->number_of_channels());
      // The count is set before the operator runs, so that it finds the channels it is going to
      // write. If it wants 20 and there is room for 16, it gets 16.
      audioslot_repp->set_number_of_channels(std::min(channels, most));
      chainop->process();
    }
  }
}

void CHAIN::controller_update() {
  for (auto& controller : controllers_rep) {
    // The result isn't used here; the call is made for its effect. It comes before the move, so
    // with periods of 1024 samples a controller that starts at 0 is asked at 0, then at 1024.
    controller->value();
    controller->seek_relative_in_samples(audioslot_repp->length_in_samples());
  }
}

void CHAIN::release() {
  for (auto& chainop : chainops_rep) chainop->release();
  // From here on process() needs another init().
  initialized_rep = false;
}

void CHAIN::forget_sound() {
  for (auto& chainop : chainops_rep) chainop->forget_sound();
}

void CHAIN::disconnect_buffer() {
  // Only the pointer is dropped. The buffer belongs to someone else and isn't freed.
  audioslot_repp = nullptr;
  release();
}

void CHAIN::seek_position() {
  Log(VMR_LOGGER::OBJECTS, "seek position, to pos ", position_in_seconds_ceiling(), ".");
  seek_controllers(position_in_samples());
  // The controllers have moved in any case. Operators can only start over, so at a later position
  // they keep the state they have.
  if (position_in_samples() > 0) return;
  for (auto& chainop : chainops_rep) chainop->restart();
}

void CHAIN::seek_controllers(int64_t position) {
  for (auto& controller : controllers_rep) controller->seek_position_in_samples(position);
  // A preset has controllers of its own that aren't in this chain's list, so the position has to
  // be passed on to it.
  for (auto& chainop : chainops_rep)
    if (auto* preset = dynamic_cast<PRESET*>(chainop.get())) preset->seek_controllers(position);
}

void CHAIN::set_samples_per_second(int rate) {
  const auto log = [&](const std::string& object) {
    Log(VMR_LOGGER::OBJECTS, "sample rate change, chain '", name_rep, "' object '", object,
        "' rate ", rate, ".");
  };
  for (auto& chainop : chainops_rep) {
    // Controllers all take a rate, but an operator does so only if it is also a
    // VMR_SAMPLERATE_AWARE.
    if (auto* aware = dynamic_cast<VMR_SAMPLERATE_AWARE*>(chainop.get())) {
      log(chainop->name());
      aware->set_samples_per_second(rate);
    }
  }
  for (auto& controller : controllers_rep) {
    log(controller->name());
    controller->set_samples_per_second(rate);
  }
  // The chain's own rate is what add_chain_operator() and add_controller() hand to objects added
  // later.
  VMR_SAMPLERATE_AWARE::set_samples_per_second(rate);
}

std::string CHAIN::to_string() const {
  std::string text;
  for (const auto& chainop : chainops_rep) {
    // What the controllers of the operator before ended with.
    if (!text.empty() && text.back() != ' ') text += ' ';

    const auto* preset = dynamic_cast<const PRESET*>(chainop.get());
    // A preset that gives no option text is written like any other operator.
    std::string option = preset ? preset->option() : "";
    if (option.empty()) {
      text += VMR_OBJECT_FACTORY::chain_operator_to_option(chainop.get());
    } else {
      // The parameters are appended before vmr_option_word() is called, so that they become part
      // of the same word.
      if (preset->number_of_params() > 0)
        option += "," + VMR_OBJECT_FACTORY::operator_parameters_to_string(preset);
      text += vmr_option_word(option);
    }
    // Controllers stand right after the operator they drive. Without any, the text ends in this
    // blank, as in "-ea:120.00 "; with some it ends in their last option, and the next round adds
    // the blank.
    text += " " + controllers_to_string(chainop.get());
  }
  return text;
}

/// Each with a blank before it. "-kx" makes the controller before it the target of all that follow,
/// so those that are driven themselves stand last.
std::string CHAIN::controllers_to_string(const OPERATOR* target) const {
  std::string plain, driven;
  for (const auto& controller : controllers_rep) {
    if (controller->target() != target) continue;
    const std::string option = " " + VMR_OBJECT_FACTORY::controller_to_option(controller.get());
    // The same method finds what drives this controller, to any depth. An empty answer means that
    // nothing does.
    const std::string drivers = controllers_to_string(controller.get());
    if (drivers.empty()) {
      plain += option;
      continue;
    }
    // With A driven by C and B by D the text is " A -kx C B -kx D". Since "-kx" has made A the
    // target, B would be read as driving A and not the operator.
    if (!driven.empty())
      Log(VMR_LOGGER::INFO, "WARNING: Options can't tell which controller of chain \"", name_rep,
          "\" drives which; check them after loading.");
    driven += option + " -kx" + drivers;
  }
  // If C drives A and nothing drives B, the result is " B A -kx C". B comes before the change of
  // target and so keeps the operator.
  return plain + driven;
}
