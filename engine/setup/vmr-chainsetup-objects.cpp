/*
 * Adds, removes, connects and counts the audio objects of a chain setup. Inputs and outputs share
 * the same code, because an AUDIO_SIDE carries pointers to the members of one side. Four lists run
 * in parallel on each side: the entries that chains use, the direct objects behind them, the start
 * positions and the formats. A chain knows its object by index alone, so adding appends to all
 * four lists, while removing erases from all four and renumbers the chains. Both require a setup
 * that isn't enabled.
 */
#include <algorithm>

#include "audioio/audioio-device.h"
#include "setup/vmr-chainsetup-impl.h"
#include "setup/vmr-object-factory.h"

namespace {

std::vector<std::string> Labels(const std::vector<AUDIO_IO*>& objects) {
  std::vector<std::string> labels;
  for (const AUDIO_IO* object : objects) labels.push_back(object->label());
  return labels;
}

/// Past the end when it isn't there. A loop device can stand in several places: it was added last
/// there, and the chains of the others keep theirs.
size_t LastPlace(const std::vector<AUDIO_IO*>& objects, const AUDIO_IO* object) {
  // The reverse iterator is turned into a forward index: with three objects and the hit at index
  // 1, rend() - found is 2, and less one gives 1.
  const auto found = std::find(objects.rbegin(), objects.rend(), object);
  return found == objects.rend() ? objects.size() : objects.rend() - found - 1;
}

int CountRealtime(const std::vector<AUDIO_IO*>& objects) {
  return static_cast<int>(
      std::count_if(objects.begin(), objects.end(), AUDIO_IO_DEVICE::is_realtime_object));
}

}  // namespace

void VMR_CHAINSETUP::add_input(std::unique_ptr<AUDIO_IO> aio) {
  DBC_REQUIRE(aio != nullptr, "aio != 0");
  if (!aio) return;
  // The lists get the bare pointer while aio still owns the object; ownership then moves to
  // audio_objects, which keeps that pointer valid until remove_object().
  add_object(kInputs, aio.get(), AUDIO_IO::io_read);
  impl_repp->audio_objects.push_back(std::move(aio));
}

void VMR_CHAINSETUP::add_output(std::unique_ptr<AUDIO_IO> aio, bool truncate) {
  DBC_REQUIRE(aio != nullptr, "aio != 0");
  if (!aio) return;
  add_object(kOutputs, aio.get(), truncate ? AUDIO_IO::io_write : AUDIO_IO::io_readwrite);
  impl_repp->audio_objects.push_back(std::move(aio));
}

// Loop devices are stored without taking ownership: they don't enter audio_objects, so removing
// one from a side doesn't delete it.
void VMR_CHAINSETUP::add_input(LOOP_DEVICE* loop) { add_object(kInputs, loop, AUDIO_IO::io_read); }

void VMR_CHAINSETUP::add_output(LOOP_DEVICE* loop, bool truncate) {
  add_object(kOutputs, loop, truncate ? AUDIO_IO::io_write : AUDIO_IO::io_readwrite);
}

void VMR_CHAINSETUP::add_object(const AUDIO_SIDE& side, AUDIO_IO* aio, int io_mode) {
  DBC_REQUIRE(is_enabled() != true, "is_enabled() != true");
  aio->set_io_mode(io_mode);
  aio->assign_audio_format(default_audio_format());
  aio->set_buffersize(buffersize());
  register_audio_object_to_manager(aio);

  // Chains work with what add_proxies() returns, while the object itself goes into the direct
  // list. Removal needs both: the object for its manager and owner, the entry for its proxies.
  AUDIO_IO* entry = add_proxies(aio, true);
  (this->*side.objects).push_back(entry);
  (this->*side.direct).push_back(aio);
  (this->*side.start_pos).push_back(0.0);
  (this->*side.formats).push_back(default_audio_format());
  // Has to follow the appends, since the entry's index is looked up in the list.
  attach_to_selected_chains(side, entry);
}

void VMR_CHAINSETUP::attach_input_to_selected_chains(const AUDIO_IO* obj) {
  attach_to_selected_chains(kInputs, obj);
}

void VMR_CHAINSETUP::attach_output_to_selected_chains(const AUDIO_IO* obj) {
  attach_to_selected_chains(kOutputs, obj);
}

void VMR_CHAINSETUP::attach_to_selected_chains(const AUDIO_SIDE& side, const AUDIO_IO* obj) {
  DBC_REQUIRE(obj != nullptr, "obj != 0");
  DBC_REQUIRE(is_locked() != true, "is_locked() != true");
  STRING_BUILDER message;
  const std::vector<AUDIO_IO*>& objects = this->*side.objects;
  const size_t place = LastPlace(objects, obj);
  // An object that isn't in the list leaves the connections as they are.
  if (place < objects.size()) {
    const int index = static_cast<int>(place);
    // Every chain at this index lets go first, selected or not, so that afterwards just the
    // selected ones are connected to it. Chains at an earlier place of the same loop device keep
    // their connection.
    for (const auto& chain : chains)
      if (((*chain).*side.connected)() == index) ((*chain).*side.disconnect)();
    message << "Assigning file to chains:";
    for (const std::string& name : selected_chainids) {
      for (const auto& chain : chains) {
        if (chain->name() != name) continue;
        ((*chain).*side.connect)(index);
        message << " " << name;
      }
    }
  }
  Log(VMR_LOGGER::SYSTEM, message);
}

void VMR_CHAINSETUP::remove_audio_input(const std::string& label) { remove_object(kInputs, label); }

void VMR_CHAINSETUP::remove_audio_output(const std::string& label) {
  remove_object(kOutputs, label);
}

void VMR_CHAINSETUP::remove_audio_input(const AUDIO_IO* obj) {
  remove_object(kInputs, LastPlace(inputs, obj));
}

void VMR_CHAINSETUP::remove_audio_output(const AUDIO_IO* obj) {
  remove_object(kOutputs, LastPlace(outputs, obj));
}

// Of several equal labels the first is removed, whereas removal by pointer takes the last place.
// If none matches, the distance equals the size of the list, which the overload below turns away.
void VMR_CHAINSETUP::remove_object(const AUDIO_SIDE& side, const std::string& label) {
  const std::vector<AUDIO_IO*>& objects = this->*side.objects;
  const auto found = std::find_if(objects.begin(), objects.end(),
                                  [&](const AUDIO_IO* each) { return each->label() == label; });
  remove_object(side, found - objects.begin());
}

void VMR_CHAINSETUP::remove_object(const AUDIO_SIDE& side, size_t place) {
  DBC_REQUIRE(is_enabled() != true, "is_enabled() != true");
  std::vector<AUDIO_IO*>& objects = this->*side.objects;
  std::vector<AUDIO_IO*>& direct = this->*side.direct;
  DBC_ENSURE(place < objects.size(), side.removed_contract);
  if (place >= objects.size()) return;

  const int index = static_cast<int>(place);
  Log(VMR_LOGGER::OBJECTS, "Removing ", side.name, " ", objects[index]->label(), ".");
  // Indices behind the gap move down by one: when index 1 goes, chains at 1 are disconnected,
  // those at 2 move to 1 and those at 0 stay. The index is read once, before either call changes
  // it.
  for (const auto& chain : chains) {
    const int connected = ((*chain).*side.connected)();
    if (connected == index) ((*chain).*side.disconnect)();
    if (connected > index) ((*chain).*side.connect)(connected - 1);
  }
  // Object and entry must be fetched and used before the erasing below shifts the lists.
  AUDIO_IO* object = direct[index];
  unregister_audio_object_from_manager(object);
  remove_proxies(object, objects[index]);
  objects.erase(objects.begin() + index);
  direct.erase(direct.begin() + index);
  (this->*side.start_pos).erase((this->*side.start_pos).begin() + index);
  (this->*side.formats).erase((this->*side.formats).begin() + index);

  if (auto* loop = dynamic_cast<LOOP_DEVICE*>(object)) {
    // The two sides unregister differently; comparing member pointers tells which side this is.
    if (side.objects == kInputs.objects)
      loop->unregister_input();
    else
      loop->unregister_output();
  }
  // Deletes the object, so it comes last, after the uses above. For a loop device nothing matches,
  // and it lives on.
  std::erase_if(impl_repp->audio_objects, [&](const auto& each) { return each.get() == object; });
}

void VMR_CHAINSETUP::add_default_output() {
  DBC_REQUIRE(is_enabled() != true, "is_enabled() != true");
  if (inputs.empty() || !outputs.empty()) return;
  // A new output is attached to the selected chains, so all are selected before the option is
  // interpreted. That selection remains afterwards.
  select_all_chains();
  interpret_object_option("-o:" + VMR_OBJECT_FACTORY::probe_default_output());
}

bool VMR_CHAINSETUP::has_audio_object(const AUDIO_IO* aobj) const {
  // Searches the entries that chains use; an object behind a proxy isn't found by its own pointer.
  return std::count(inputs.begin(), inputs.end(), aobj) > 0 ||
         std::count(outputs.begin(), outputs.end(), aobj) > 0;
}

std::vector<std::string> VMR_CHAINSETUP::audio_input_names() const { return Labels(inputs); }
std::vector<std::string> VMR_CHAINSETUP::audio_output_names() const { return Labels(outputs); }

// Asks the direct objects, not the proxies that may stand in front of them.
int VMR_CHAINSETUP::number_of_realtime_inputs() const { return CountRealtime(inputs_direct_rep); }
int VMR_CHAINSETUP::number_of_realtime_outputs() const { return CountRealtime(outputs_direct_rep); }

int VMR_CHAINSETUP::number_of_non_realtime_inputs() const {
  // Works because both lists of a side have the same length: three inputs with one realtime among
  // them leave two.
  return static_cast<int>(inputs.size()) - number_of_realtime_inputs();
}

int VMR_CHAINSETUP::number_of_non_realtime_outputs() const {
  return static_cast<int>(outputs.size()) - number_of_realtime_outputs();
}

bool VMR_CHAINSETUP::has_realtime_objects() const {
  return number_of_realtime_inputs() > 0 || number_of_realtime_outputs() > 0;
}

bool VMR_CHAINSETUP::has_nonrealtime_objects() const {
  return number_of_non_realtime_inputs() > 0 || number_of_non_realtime_outputs() > 0;
}

// True when at least one chain writes to this output and every chain that does so reads a realtime
// input. One chain without an input, or with another kind, settles it as false; so does an output
// that no chain uses.
bool VMR_CHAINSETUP::is_slave_output(int index) const {
  bool used = false;
  for (const auto& chain : chains) {
    if (chain->connected_output() != index) continue;
    const int input = chain->connected_input();
    if (input < 0 || !AUDIO_IO_DEVICE::is_realtime_object(inputs[input])) return false;
    used = true;
  }
  if (used) Log(VMR_LOGGER::SYSTEM, "slave output detected: ", outputs[index]->label());
  return used;
}
