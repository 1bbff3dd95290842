// Chains, their operators and their controllers.
#include <algorithm>

#include "control/vmr-control-objects-impl.h"
#include "operators/generic-controller.h"
#include "setup/vmr-chain.h"
#include "setup/vmr-engine.h"

namespace {

// Serves operators and controllers alike: the elements need only act as pointers to something with
// a name().
template <typename Objects>
std::vector<std::string> Names(const Objects& objects) {
  std::vector<std::string> names;
  for (const auto& object : objects) names.push_back(object->name());
  return names;
}

std::vector<std::string> ParameterNames(const OPERATOR* object) {
  // The names come as one string, which is split into its arguments. No object gives an empty
  // list, so callers may pass on what a getter found.
  return object ? hxu_get_arguments(object->parameter_names()) : std::vector<std::string>();
}

}  // namespace

// Chains.

std::vector<std::string> VMR_CONTROL_OBJECTS::chain_names() const {
  DBC_REQUIRE(is_selected(), "is_selected() == true");
  return is_selected() ? selected_chainsetup_repp->chain_names() : std::vector<std::string>();
}

std::vector<std::string> VMR_CONTROL_OBJECTS::selected_chains() const {
  DBC_REQUIRE(is_selected(), "is_selected() == true");
  return is_selected() ? selected_chainsetup_repp->selected_chains() : std::vector<std::string>();
}

void VMR_CONTROL_OBJECTS::add_chains(const std::vector<std::string>& new_chains) {
  if (!require_not_connected()) return;
  // When the names are refused, the selection stays as it was and nothing is logged.
  if (!selected_chainsetup_repp->add_new_chains(new_chains)) {
    set_last_error("Can't perform requested action; chain name \"all\" is taken.");
    return;
  }
  // The new chains become the selection, so that the commands that follow, such as attaching an
  // input, apply to them.
  select_chains(new_chains);
  Log(VMR_LOGGER::INFO, "Added chains: ", hxu_join_strings(new_chains, ", "), ".");
}

void VMR_CONTROL_OBJECTS::add_chains_from_string(const std::string& text) {
  // "a,b" adds two chains, "a" and "b", and selects both.
  add_chains(hxu_split_on_char(text, ','));
  DBC_ENSURE(!selected_chains().empty(), "selected_chains().size() > 0");
}

void VMR_CONTROL_OBJECTS::add_chain(const std::string& name) { add_chains({name}); }

void VMR_CONTROL_OBJECTS::select_chains(const std::vector<std::string>& chains) {
  if (require_selected()) selected_chainsetup_repp->select_chains(chains);
}

void VMR_CONTROL_OBJECTS::select_chain(const std::string& name) { select_chains({name}); }

void VMR_CONTROL_OBJECTS::select_chains_by_index(const std::vector<int>& indexes) {
  if (!require_selected()) return;
  std::vector<std::string> names;
  int index = 0;
  for (const std::string& name : chain_names())
    if (std::find(indexes.begin(), indexes.end(), ++index) != indexes.end()) names.push_back(name);
  select_chains(names);
}

void VMR_CONTROL_OBJECTS::select_all_chains() {
  if (require_selected()) selected_chainsetup_repp->select_all_chains();
}

void VMR_CONTROL_OBJECTS::deselect_chains(const std::vector<std::string>& chains) {
  if (!require_selected()) return;
  // Works on a copy of the selection: what is left after the removal is selected anew. Names that
  // weren't selected make no difference. With a, b and c selected, deselecting b and x leaves a
  // and c.
  std::vector<std::string> names = selected_chains();
  std::erase_if(names, [&](const std::string& name) {
    return std::find(chains.begin(), chains.end(), name) != chains.end();
  });
  select_chains(names);
}

void VMR_CONTROL_OBJECTS::remove_chains() {
  if (!require_not_connected()) return;
  DBC_REQUIRE(!selected_chains().empty(),
              "is_selected() == true && selected_chains().size() > 0 && is_connected() == false");
  selected_chainsetup_repp->remove_chains();
  Log(VMR_LOGGER::INFO, "(vmr-controlled) Removed selected chains.");
}

void VMR_CONTROL_OBJECTS::rename_chain(const std::string& name) {
  // Two different errors are possible before the renaming, for a connected chain setup and for a
  // missing chain; the one below is for a name in use.
  if (!require_not_connected() || !require_chain()) return;
  if (!selected_chainsetup_repp->rename_chain(name))
    set_last_error("Can't perform requested action; chain name \"" + name + "\" is taken.");
}

void VMR_CONTROL_OBJECTS::clear_chains() {
  DBC_REQUIRE(!is_running(), "is_running() != true");
  // The change is handed to edit_chains() as a function and not made here, because an engine may
  // be using these chains.
  if (require_selected()) edit_chains([this] { selected_chainsetup_repp->clear_chains(); });
}

void VMR_CONTROL_OBJECTS::toggle_chain_muting() {
  if (!require_selected()) return;
  DBC_REQUIRE(!selected_chains().empty(), "selected_chains().size() > 0");
  // While the engine runs this chain setup, the change is posted to it, so that this thread
  // doesn't alter chains in use. Otherwise no engine would carry out the command for this chain
  // setup, and it is changed directly.
  if (engine_runs_selected())
    send_chain_command(VMR_ENGINE::engine_cmd_toggle_muting, 0);
  else
    selected_chainsetup_repp->toggle_chain_muting();
}

void VMR_CONTROL_OBJECTS::toggle_chain_bypass() {
  if (!require_selected()) return;
  DBC_REQUIRE(!selected_chains().empty(), "selected_chains().size() > 0");
  // The same choice as for muting.
  if (engine_runs_selected())
    send_chain_command(VMR_ENGINE::engine_cmd_toggle_bypass, 0);
  else
    selected_chainsetup_repp->toggle_chain_bypass();
}

/// To each selected chain, in the order of the selection.
void VMR_CONTROL_OBJECTS::send_chain_command(int command, double value) {
  // The engine knows chains by their place in this list, counted from 0, and not by name.
  const std::vector<std::string> names = chain_names();
  for (const std::string& name : selected_chains()) {
    const auto found = std::find(names.begin(), names.end(), name);
    if (found == names.end()) continue;
    // The command itself names no chain, so each one is preceded by the selection of its chain.
    // With chains a, b and c and the selection c, a, the engine gets: select 2, command, select 0,
    // command. Changing this order would send a command to the wrong chain.
    engine()->post_command(VMR_ENGINE::engine_cmd_select_chain,
                           static_cast<double>(found - names.begin()));
    engine()->post_command(command, value);
  }
}

CHAIN* VMR_CONTROL_OBJECTS::first_chain() const {
  if (!is_selected()) return nullptr;
  // The index may lie past the end when no chain is selected; the comparison below turns that into
  // nullptr. Unlike get_chain(), this demands nothing of the selection.
  const size_t index = selected_chainsetup_repp->first_selected_chain();
  const auto& chains = selected_chainsetup_repp->chains;
  return index < chains.size() ? chains[index].get() : nullptr;
}

CHAIN* VMR_CONTROL_OBJECTS::get_chain() const {
  DBC_REQUIRE(is_selected(), "is_selected() == true");
  // Callers should have exactly one chain selected, but with several the answer is still the
  // first. A missing chain setup passes this line, since the line before has already dealt with
  // it.
  DBC_REQUIRE(!is_selected() || selected_chains().size() == 1, "selected_chains().size() == 1");
  return first_chain();
}

CHAIN* VMR_CONTROL_OBJECTS::require_chain() {
  // nullptr can mean two things, no chain setup or no chain; the tests below tell them apart for
  // the error.
  CHAIN* chain = get_chain();
  if (!is_selected())
    set_last_error("Can't perform requested action; no chainsetup selected.");
  else if (!chain)
    set_last_error("Can't perform requested action; no chain selected.");
  return chain;
}

// Operators. Only the control thread selects them, so all answers here follow the last command at
// once; an engine gets each value together with the parameter that it is for.

CHAIN* VMR_CONTROL_OBJECTS::require_chain_operator() {
  // Answers the chain and not the operator, because the chain holds the numbers of the selected
  // operator and parameter, and removes the operator too. After a result other than nullptr,
  // get_selected_chain_operator() can be dereferenced.
  CHAIN* chain = require_chain();
  if (!chain) return nullptr;
  const bool selected = chain->get_selected_chain_operator() != nullptr;
  DBC_REQUIRE(selected, "get_chain_operator() != 0");
  if (selected) return chain;
  set_last_error("Can't perform requested action; no chain operator selected.");
  return nullptr;
}

std::vector<std::string> VMR_CONTROL_OBJECTS::chain_operator_names() const {
  const CHAIN* chain = get_chain();
  return chain ? Names(chain->chain_operators()) : std::vector<std::string>();
}

std::vector<std::string> VMR_CONTROL_OBJECTS::chain_operator_parameter_names() const {
  return ParameterNames(get_chain_operator());
}

int VMR_CONTROL_OBJECTS::selected_chain_operator() const {
  const CHAIN* chain = get_chain();
  // Operators count from 1, so 0 is free to say that there is no chain.
  return chain ? chain->selected_chain_operator() : 0;
}

int VMR_CONTROL_OBJECTS::selected_chain_operator_parameter() const {
  const CHAIN* chain = get_chain();
  return chain ? chain->selected_chain_operator_parameter() : 0;
}

CHAIN_OPERATOR* VMR_CONTROL_OBJECTS::get_chain_operator() const {
  const CHAIN* chain = get_chain();
  return chain ? chain->get_selected_chain_operator() : nullptr;
}

float VMR_CONTROL_OBJECTS::get_chain_operator_parameter() const {
  const CHAIN* chain = get_chain();
  // Both numbers have to be set before the chain is asked for the value. The 0 given otherwise can
  // also be a real value, so it doesn't prove that nothing is selected.
  const bool selected = chain && chain->selected_chain_operator() > 0 &&
                        chain->selected_chain_operator_parameter() > 0;
  return selected ? chain->get_chain_operator_parameter() : 0;
}

void VMR_CONTROL_OBJECTS::add_chain_operator(std::unique_ptr<CHAIN_OPERATOR> cotmp) {
  DBC_REQUIRE(cotmp != nullptr, "cotmp != 0");
  // The operator belongs to this method from the call on: when there is no chain, it is deleted on
  // return.
  if (!require_chain() || !cotmp) return;
  // Captured by reference, since a unique_ptr can't be copied. So edit_chains() has to call the
  // function before it returns.
  edit_chains([&] { selected_chainsetup_repp->add_chain_operator(std::move(cotmp)); });
}

void VMR_CONTROL_OBJECTS::add_chain_operator(const std::string& name) {
  // The name is a whole option, beginning with "-", and not just the operator's name.
  if (require_chain()) add_by_option(name);
}

void VMR_CONTROL_OBJECTS::replace_chain_operators(
    std::vector<std::unique_ptr<CHAIN_OPERATOR>> chainops) {
  CHAIN* chain = require_chain();
  if (!chain) return;
  // Clearing and refilling are one edit, so that no half-filled chain is left between two edits.
  // An empty list just clears the chain. The operators are added through the chain setup, which
  // puts them into the selected chain.
  edit_chains([&] {
    chain->clear();
    for (auto& chainop : chainops) selected_chainsetup_repp->add_chain_operator(std::move(chainop));
  });
}

void VMR_CONTROL_OBJECTS::add_by_option(const std::string& option) {
  // An empty text fails this test as well and gets the error. The option itself is read inside the
  // edit, because it may add to chains that an engine uses.
  if (option.starts_with('-'))
    edit_chains([&] { interpret_object_option(option); });
  else
    set_last_error("Interpreting option \"" + option + "\" failed: it doesn't begin with \"-\".");
}

void VMR_CONTROL_OBJECTS::remove_chain_operator() {
  // The pointer is captured by value, which is enough, as the chain itself isn't replaced.
  if (CHAIN* chain = require_chain_operator()) edit_chains([=] { chain->remove_chain_operator(); });
}

void VMR_CONTROL_OBJECTS::select_chain_operator(int chainop_id) {
  DBC_REQUIRE(chainop_id > 0, "chainop_id > 0");
  CHAIN* chain = require_chain();
  if (!chain) return;
  // With 3 operators, 1 to 3 are taken. Any other number leaves an error and keeps the former
  // selection.
  if (chainop_id >= 1 && chainop_id <= chain->number_of_chain_operators())
    chain->select_chain_operator(chainop_id);
  else
    set_last_error("Can't perform requested action; no such chain operator.");
}

void VMR_CONTROL_OBJECTS::select_chain_operator_parameter(int param) {
  DBC_REQUIRE(param > 0, "param > 0");
  CHAIN* chain = require_chain();
  // Without a selected operator require_parameter() gets nullptr and refuses, so no separate test
  // is needed here.
  if (chain && require_parameter(chain->get_selected_chain_operator(), param, "chain operator"))
    chain->select_chain_operator_parameter(param);
}

void VMR_CONTROL_OBJECTS::set_chain_operator_parameter(float value) {
  const CHAIN* chain = require_chain_operator();
  if (!chain) return;
  CHAIN_OPERATOR& chainop = *chain->get_selected_chain_operator();
  const int param = chain->selected_chain_operator_parameter();
  if (!require_parameter(&chainop, param, "chain operator")) return;
  // Three cases. Without an engine running this chain setup, the value is set directly. A
  // parameter that decides how many others there are is also set directly, inside an edit.
  // Everything else is posted to the running engine.
  if (!engine_runs_selected() || chainop.is_parameter_count(param))
    set_parameter_directly(chainop, param, value);
  else
    engine()->post_chain_operator_parameter(
        static_cast<int>(selected_chainsetup_repp->first_selected_chain()),
        chain->selected_chain_operator(), param, value);
}

bool VMR_CONTROL_OBJECTS::require_parameter(const OPERATOR* object, int param, const char* kind) {
  // With 2 parameters, 1 and 2 pass, while 0 and 3 leave an error. The kind serves only for the
  // wording of that error.
  if (object && param >= 1 && param <= object->number_of_params()) return true;
  set_last_error(std::string("Can't perform requested action; no such ") + kind + " parameter.");
  return false;
}

/// Not through the engine: it has another chain setup, or has to stand still because other
/// parameters come or go.
void VMR_CONTROL_OBJECTS::set_parameter_directly(OPERATOR& object, int param, float value) {
  // An ordinary parameter needs no edit: the callers come here with one only when no engine runs
  // this chain setup.
  if (!object.is_parameter_count(param)) {
    object.set_parameter(param, value);
  } else if (object.get_parameter(param) != value) {
    // Reached only when the count really changes, so setting the same value again doesn't disturb
    // a running engine.
    edit_chains([&] {
      object.set_parameter(param, value);
      // New ones are made now: within a period nothing may be allocated.
      for (int n = 1; n <= object.number_of_params(); ++n)
        object.set_parameter(n, object.get_parameter(n));
    });
  }
}

// Controllers, in the same way.

CHAIN* VMR_CONTROL_OBJECTS::require_controller() {
  // Built like require_chain_operator(): it answers the chain, and after that
  // get_selected_controller() can be dereferenced.
  CHAIN* chain = require_chain();
  if (!chain) return nullptr;
  const bool selected = chain->get_selected_controller() != nullptr;
  DBC_REQUIRE(selected, "get_controller() != 0");
  if (selected) return chain;
  set_last_error("Can't perform requested action; no controller selected.");
  return nullptr;
}

std::vector<std::string> VMR_CONTROL_OBJECTS::controller_names() const {
  const CHAIN* chain = get_chain();
  return chain ? Names(chain->controllers()) : std::vector<std::string>();
}

std::vector<std::string> VMR_CONTROL_OBJECTS::controller_parameter_names() const {
  return ParameterNames(get_controller());
}

int VMR_CONTROL_OBJECTS::selected_controller() const {
  const CHAIN* chain = get_chain();
  return chain ? chain->selected_controller() : 0;
}

int VMR_CONTROL_OBJECTS::selected_controller_parameter() const {
  const CHAIN* chain = get_chain();
  return chain ? chain->selected_controller_parameter() : 0;
}

int VMR_CONTROL_OBJECTS::selected_controller_target() const {
  const GENERIC_CONTROLLER* controller = get_controller();
  if (!controller) return 0;
  // first_chain() can't be nullptr here, because get_controller() has just found a controller in
  // that same chain.
  const auto& chainops = first_chain()->chain_operators();
  for (size_t n = 0; n < chainops.size(); ++n)
    if (chainops[n].get() == controller->target()) return static_cast<int>(n) + 1;
  return 0;
}

GENERIC_CONTROLLER* VMR_CONTROL_OBJECTS::get_controller() const {
  const CHAIN* chain = get_chain();
  return chain ? chain->get_selected_controller() : nullptr;
}

float VMR_CONTROL_OBJECTS::get_controller_parameter() const {
  const CHAIN* chain = get_chain();
  // As for operators, the chain is asked only when a controller and a parameter are selected.
  const bool selected =
      chain && chain->selected_controller() > 0 && chain->selected_controller_parameter() > 0;
  return selected ? chain->get_controller_parameter() : 0;
}

void VMR_CONTROL_OBJECTS::add_controller(const std::string& name) {
  // Asks for a chain setup only and not for a single chain, so an option may be given while
  // several chains are selected.
  if (!require_selected()) return;
  DBC_REQUIRE(!selected_chains().empty(), "selected_chains().size() > 0");
  add_by_option(name);
}

void VMR_CONTROL_OBJECTS::remove_controller() {
  if (CHAIN* chain = require_controller()) edit_chains([=] { chain->remove_controller(); });
}

void VMR_CONTROL_OBJECTS::select_controller(int controller_id) {
  DBC_REQUIRE(controller_id > 0, "controller_id > 0");
  if (CHAIN* chain = require_chain()) chain->select_controller(controller_id);
}

void VMR_CONTROL_OBJECTS::select_controller_parameter(int param) {
  DBC_REQUIRE(param > 0, "param > 0");
  CHAIN* chain = require_chain();
  // The controller has to be selected first, since the range depends on its number of parameters.
  // A refusal keeps the former parameter.
  if (chain && require_parameter(chain->get_selected_controller(), param, "controller"))
    chain->select_controller_parameter(param);
}

void VMR_CONTROL_OBJECTS::set_controller_parameter(float value) {
  const CHAIN* chain = require_controller();
  if (!chain) return;
  GENERIC_CONTROLLER& controller = *chain->get_selected_controller();
  const int param = chain->selected_controller_parameter();
  if (!require_parameter(&controller, param, "controller")) return;
  // The same three cases as in set_chain_operator_parameter(): directly without a running engine,
  // inside an edit when the number of parameters changes, else posted with all the numbers it
  // needs.
  if (!engine_runs_selected() || controller.is_parameter_count(param))
    set_parameter_directly(controller, param, value);
  else
    engine()->post_controller_parameter(
        static_cast<int>(selected_chainsetup_repp->first_selected_chain()),
        chain->selected_controller(), param, value);
}
