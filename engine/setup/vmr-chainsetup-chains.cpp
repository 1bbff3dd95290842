/*
 * Keeps the chains of a chainsetup and edits those that are selected. The selection is a list of
 * names and not of pointers, so each edit looks its chains up again, and a name without a chain is
 * passed over. Operators and controllers go to the first selected chain, after their sources were
 * linked to the stamp or MIDI server they read from. Most edits demand a chainsetup that is not
 * locked; adding and removing chains by name demands one that is not enabled.
 */
#include <algorithm>

#include "audioio/midi-client.h"
#include "operators/generic-controller.h"
#include "setup/preset.h"
#include "setup/vmr-chainsetup-impl.h"

namespace {

using CHAINS = std::vector<std::unique_ptr<CHAIN>>;

CHAINS::const_iterator FindChain(const CHAINS& chains, const std::string& name) {
  return std::find_if(chains.begin(), chains.end(),
                      [&](const auto& chain) { return chain->name() == name; });
}

/// In the order of the selection: the first name that a chain has.
CHAIN* FirstSelected(const CHAINS& chains, const std::vector<std::string>& selected) {
  for (const std::string& name : selected)
    if (const auto found = FindChain(chains, name); found != chains.end()) return found->get();
  return nullptr;
}

// The selection should hold a name once: listed twice, its chain would be toggled twice and end up
// as before.
template <typename Act>
void ForEachSelected(const CHAINS& chains, const std::vector<std::string>& selected, Act act) {
  for (const std::string& name : selected)
    for (const auto& chain : chains)
      if (chain->name() == name) act(*chain);
}

// The names come in the order of the chains, whatever is selected.
std::vector<std::string> ChainsJoinedWith(const VMR_CHAINSETUP& csetup, const AUDIO_SIDE& side,
                                          const AUDIO_IO* object) {
  std::vector<std::string> names;
  for (const auto& chain : csetup.chains)
    if (side.joins(csetup, *chain, object)) names.push_back(chain->name());
  return names;
}

}  // namespace

// Checks neither the name nor whether it is taken; add_new_chains() does both. The rate is set
// here because set_samples_per_second() reaches only chains that exist when it is called.
void VMR_CHAINSETUP::add_new_chain(const std::string& name) {
  auto chain = std::make_unique<CHAIN>();
  chain->set_name(name);
  chain->set_samples_per_second(samples_per_second());
  chains.push_back(std::move(chain));
  Log(VMR_LOGGER::OBJECTS, "Chain \"", name, "\" created.");
}

// All or nothing as to bad names: they are checked before the first chain is made. Names that
// exist are skipped, so with a chain "a" the names "a" and "b" add only "b" and still give true. A
// name given twice is found the second time.
bool VMR_CHAINSETUP::add_new_chains(const std::vector<std::string>& names) {
  DBC_REQUIRE(is_enabled() != true, "is_enabled() != true");
  if (!std::all_of(names.begin(), names.end(), is_chain_name)) return false;
  for (const std::string& name : names)
    if (FindChain(chains, name) == chains.end()) add_new_chain(name);
  return true;
}

// Also selects the new chain, so that operators added next have somewhere to go.
void VMR_CHAINSETUP::add_default_chain() {
  DBC_REQUIRE(buffersize() >= 0, "buffersize() >= 0");
  DBC_REQUIRE(chains.size() == 0, "chains.size() == 0");
  DBC_REQUIRE(is_locked() != true, "is_locked() != true");
  add_new_chain("default");
  selected_chainids.push_back("default");
}

void VMR_CHAINSETUP::select_all_chains() { selected_chainids = chain_names(); }

// Gives chains.size() if no selected name has a chain: the pointer is null then and matches no
// entry. With three chains that is 3, so callers have to compare before they index.
size_t VMR_CHAINSETUP::first_selected_chain() const {
  const CHAIN* chain = FirstSelected(chains, selected_chainids);
  return std::find_if(chains.begin(), chains.end(),
                      [&](const auto& each) { return each.get() == chain; }) -
         chains.begin();
}

void VMR_CHAINSETUP::remove_chains() {
  DBC_REQUIRE(is_enabled() != true, "is_enabled() != true");
  // Taken before anything is erased: five chains with two selected must leave three. The check at
  // the end therefore holds only if each selected name has a chain of its own.
  const size_t expected = chains.size() - selected_chainids.size();
  for (const std::string& name : selected_chainids)
    if (const auto found = FindChain(chains, name); found != chains.end()) chains.erase(found);
  selected_chainids.clear();
  DBC_ENSURE(chains.size() == expected, "chains.size() == old_chains_size - sel_chains_size");
}

// A chain may keep its own name, but not take that of another. The result tells whether the name
// was acceptable, also when no chain is selected.
bool VMR_CHAINSETUP::rename_chain(const std::string& name) {
  CHAIN* chain = FirstSelected(chains, selected_chainids);
  const auto owner = FindChain(chains, name);
  if (!is_chain_name(name) || (owner != chains.end() && owner->get() != chain)) return false;
  if (chain) chain->set_name(name);
  return true;
}

void VMR_CHAINSETUP::clear_chains() {
  DBC_REQUIRE(is_locked() != true, "is_locked() != true");
  ForEachSelected(chains, selected_chainids, [](CHAIN& chain) { chain.clear(); });
}

void VMR_CHAINSETUP::toggle_chain_bypass() {
  DBC_REQUIRE(is_locked() != true, "is_locked() != true");
  ForEachSelected(chains, selected_chainids, [](CHAIN& chain) { chain.toggle_processing(); });
}

void VMR_CHAINSETUP::toggle_chain_muting() {
  DBC_REQUIRE(is_locked() != true, "is_locked() != true");
  ForEachSelected(chains, selected_chainids, [](CHAIN& chain) { chain.toggle_muting(); });
}

std::vector<std::string> VMR_CHAINSETUP::chain_names() const {
  std::vector<std::string> names;
  for (const auto& chain : chains) names.push_back(chain->name());
  return names;
}

std::vector<std::string> VMR_CHAINSETUP::chain_names_for_input(const AUDIO_IO* aiod) const {
  return ChainsJoinedWith(*this, kInputs, aiod);
}

std::vector<std::string> VMR_CHAINSETUP::chain_names_for_output(const AUDIO_IO* aiod) const {
  return ChainsJoinedWith(*this, kOutputs, aiod);
}

// Inputs are searched before outputs, and the first object with the label decides; others with the
// same label add nothing.
std::vector<std::string> VMR_CHAINSETUP::chain_names_for_audio_object(
    const std::string& label) const {
  for (const AUDIO_SIDE& side : {kInputs, kOutputs})
    for (const AUDIO_IO* object : this->*side.objects)
      if (object->label() == label) return ChainsJoinedWith(*this, side, object);
  return {};
}

// select_buffering_mode() asks this: one operator on any chain is enough for low latency there.
int VMR_CHAINSETUP::number_of_chain_operators() const {
  int count = 0;
  for (const auto& chain : chains) count += chain->number_of_chain_operators();
  return count;
}

int VMR_CHAINSETUP::number_of_chains_connected_to_input(const AUDIO_IO* aiod) const {
  return static_cast<int>(chain_names_for_input(aiod).size());
}

int VMR_CHAINSETUP::number_of_chains_connected_to_output(const AUDIO_IO* aiod) const {
  return static_cast<int>(chain_names_for_output(aiod).size());
}

bool VMR_CHAINSETUP::add_chain_operator(std::unique_ptr<CHAIN_OPERATOR> cotmp) {
  DBC_REQUIRE(cotmp != nullptr, "cotmp != 0");
  DBC_REQUIRE(is_locked() != true, "is_locked() != true");
  DBC_REQUIRE(selected_chains().size() == 1, "selected_chains().size() == 1");
  CHAIN* chain = FirstSelected(chains, selected_chainids);
  if (!cotmp || !chain) return false;

  // What needs the operator itself is done first, since cotmp is empty after the move below.
  if (auto* stamp = dynamic_cast<AUDIO_STAMP*>(cotmp.get()))
    impl_repp->stamp_server.register_stamp(stamp);
  // The controllers inside a preset don't pass through add_controller(), so their sources are
  // linked here.
  if (const auto* preset = dynamic_cast<const PRESET*>(cotmp.get()))
    for (GENERIC_CONTROLLER* controller : preset->inner_controllers()) link_controller(*controller);
  Log(VMR_LOGGER::SYSTEM, "Adding chainop to chain ", chain->name(), ".");
  chain->add_chain_operator(std::move(cotmp));
  // Makes the new operator the target, so that a controller added next acts on it.
  chain->selected_chain_operator_as_target();
  return true;
}

bool VMR_CHAINSETUP::add_controller(std::unique_ptr<GENERIC_CONTROLLER> csrc) {
  DBC_REQUIRE(csrc != nullptr, "csrc != 0");
  DBC_REQUIRE(is_locked() != true, "is_locked() != true");
  DBC_REQUIRE(selected_chains().size() == 1, "selected_chains().size() == 1");
  DBC_CHECK(buffersize() != 0, "buffersize() != 0");
  DBC_CHECK(samples_per_second() != 0, "samples_per_second() != 0");
  CHAIN* chain = FirstSelected(chains, selected_chainids);
  // A controller needs something to control, so a chain without a target refuses it, and csrc is
  // destroyed on return.
  if (!csrc || !chain || !chain->target()) return false;

  link_controller(*csrc);
  return chain->add_controller(std::move(csrc));
}

/// Gives its source what it reads from.
void VMR_CHAINSETUP::link_controller(const GENERIC_CONTROLLER& controller) {
  // The casts sort the sources: one that reads neither stamps nor MIDI is left as it is.
  if (auto* client = dynamic_cast<AUDIO_STAMP_CLIENT*>(controller.source()))
    client->register_server(&impl_repp->stamp_server);
  if (auto* client = dynamic_cast<MIDI_CLIENT*>(controller.source())) {
    client->register_server(midi_server_repp);
    midi_server_needed_rep = true;
  }
}

void VMR_CHAINSETUP::selected_controllers_as_targets() {
  if (CHAIN* chain = FirstSelected(chains, selected_chainids))
    chain->selected_controller_as_target();
}
