/*
 * Decides which buffering parameters a chainsetup runs with and puts the proxies that carry them
 * out in front of its files. select_buffering_mode() copies a parameter set to impl_repp->active,
 * the getters read that copy behind the overrides, and switch_to_direct_or_db_mode() acts on what
 * they return, so the selection has to come first. The direct lists keep the real objects, while
 * the parallel object lists may hold a repeating or double-buffered proxy at the same index. The
 * rest opens single objects and groups them under managers, one of which can drive the engine.
 */
#include <algorithm>
#include <chrono>

#include "audioio/audioio-device.h"
#include "audioio/vmr-engine-driver.h"
#include "setup/vmr-chainsetup-impl.h"

namespace {

/// So long a recording waits for a disk that has to wake up, or to write a full cache.
constexpr std::chrono::seconds kLateDisk(20);

/// What an option has set counts before what the buffering mode gives.
template <typename T>
T Effective(const VMR_CHAINSETUP_IMPL& impl,
            std::optional<T> (VMR_BUFFERING_PARAMETERS::*value)() const) {
  // Only an empty optional falls through: an override that holds 0 or false still beats the mode.
  // With neither set the result is T{}, so 0 or false.
  return (impl.override.*value)().value_or((impl.active.*value)().value_or(T{}));
}

/// Files and streams, and proxies of these.
bool IsFile(const AUDIO_IO* object) {
  // A loop device is excluded by its own test, so it gets no proxy even where it does not count as
  // realtime.
  return !AUDIO_IO_DEVICE::is_realtime_object(object) && !dynamic_cast<const LOOP_DEVICE*>(object);
}

}  // namespace

// The size that the audio server reported beats even an override, as its periods can't be chosen
// here. With 256 as override and 1024 from the server this gives 1024, until close_objects()
// resets the server's value.
int VMR_CHAINSETUP::buffersize() const {
  return impl_repp->server_buffersize.value_or(
      Effective(*impl_repp, &VMR_BUFFERING_PARAMETERS::buffersize));
}
bool VMR_CHAINSETUP::raised_priority() const {
  return Effective(*impl_repp, &VMR_BUFFERING_PARAMETERS::raised_priority);
}
int VMR_CHAINSETUP::sched_priority() const {
  return Effective(*impl_repp, &VMR_BUFFERING_PARAMETERS::sched_priority);
}
bool VMR_CHAINSETUP::double_buffering() const {
  return Effective(*impl_repp, &VMR_BUFFERING_PARAMETERS::double_buffering);
}
int VMR_CHAINSETUP::double_buffer_size() const {
  return Effective(*impl_repp, &VMR_BUFFERING_PARAMETERS::double_buffer_size);
}
bool VMR_CHAINSETUP::max_buffers() const {
  return Effective(*impl_repp, &VMR_BUFFERING_PARAMETERS::max_buffers);
}

void VMR_CHAINSETUP::set_buffersize(int value) {
  Log(VMR_LOGGER::SYSTEM, "overriding buffersize.");
  impl_repp->override.set_buffersize(value);
}
void VMR_CHAINSETUP::set_raised_priority(bool value) {
  Log(VMR_LOGGER::SYSTEM, "overriding raised priority.");
  impl_repp->override.set_raised_priority(value);
}
void VMR_CHAINSETUP::set_sched_priority(int value) {
  Log(VMR_LOGGER::SYSTEM, "sched_priority.");
  impl_repp->override.set_sched_priority(value);
}
void VMR_CHAINSETUP::set_double_buffering(bool value) {
  Log(VMR_LOGGER::SYSTEM, "overriding doublebuffering.");
  impl_repp->override.set_double_buffering(value);
}
void VMR_CHAINSETUP::set_double_buffer_size(int value) {
  Log(VMR_LOGGER::SYSTEM, "overriding db-size.");
  impl_repp->override.set_double_buffer_size(value);
}
void VMR_CHAINSETUP::set_max_buffers(bool value) {
  Log(VMR_LOGGER::SYSTEM, "overriding max_buffers.");
  impl_repp->override.set_max_buffers(value);
}

// Takes effect with the next select_buffering_mode(), unlike the overrides above, which the
// getters see at once.
void VMR_CHAINSETUP::set_buffering_mode(int value) {
  buffering_mode_rep = value == bmode_none ? int{bmode_auto} : value;
}

// The bare parameters of the mode, without overrides. What really counts comes from the getters.
const VMR_BUFFERING_PARAMETERS& VMR_CHAINSETUP::active_buffering_parameters() const {
  return impl_repp->active;
}
const VMR_BUFFERING_PARAMETERS& VMR_CHAINSETUP::override_buffering_parameters() const {
  return impl_repp->override;
}

// Replaces the whole active set, which also undoes what an earlier connection has switched off in
// it.
void VMR_CHAINSETUP::select_buffering_mode() {
  const int inputs_rt = number_of_realtime_inputs(), outputs_rt = number_of_realtime_outputs();
  // Worked out anew each time unless it was set by hand, so it can also go off again. A single
  // chain is not multitrack, even with realtime objects and files on both sides.
  if (!multitrack_mode_override_rep)
    multitrack_mode_rep = inputs_rt > 0 && outputs_rt > 0 && number_of_non_realtime_inputs() > 0 &&
                          number_of_non_realtime_outputs() > 0 && chains.size() > 1;
  if (multitrack_mode_rep) Log(VMR_LOGGER::INFO, "Multitrack-mode enabled.");

  const auto select = [&](int mode, const char* reason) {
    active_buffering_mode_rep = mode;
    Log(VMR_LOGGER::SYSTEM, "bmode-selection ", reason);
  };
  // The order decides: an explicit mode beats everything, and without realtime objects the mode is
  // nonrt even if multitrack was forced. Multitrack comes before the test of rtcaps_rep, so it
  // gets bmode_rt with or without those rights.
  if (buffering_mode_rep != bmode_auto) {
    select(buffering_mode_rep, "explicit");
  } else if (inputs_rt == 0 && outputs_rt == 0) {
    select(bmode_nonrt, "case-5");
  } else if (multitrack_mode_rep) {
    select(bmode_rt, "case-1");
  } else if (rtcaps_rep) {
    // Low latency is for sound that is processed or passed through live. One realtime input that
    // is recorded to a file without operators gets bmode_rt; a single operator on any chain
    // changes that to bmode_rtlowlatency.
    if (number_of_chain_operators() > 0 || (inputs_rt > 0 && outputs_rt > 0))
      select(bmode_rtlowlatency, "case-4");
    else
      select(bmode_rt, "case-3");
  } else {
    select(bmode_rt, "case-2");
  }

  const auto use = [&](const VMR_BUFFERING_PARAMETERS& parameters, const char* mode) {
    impl_repp->active = parameters;
    Log(VMR_LOGGER::INFO, "'", mode, "' buffering mode selected.");
  };
  // An explicit value other than these three leaves the active parameters as they were.
  switch (active_buffering_mode_rep) {
    case bmode_nonrt:
      use(impl_repp->nonrt, "nonrt");
      break;
    case bmode_rt:
      use(impl_repp->rt, "rt");
      break;
    case bmode_rtlowlatency:
      use(impl_repp->rtlowlatency, "rtlowlatency");
      break;
  }
  // Whoever names a mode explicitly gets its priority even without rtcaps_rep. Only the active set
  // is changed below, so an override of the raised priority still wins in raised_priority().
  const bool has_rights = rtcaps_rep || buffering_mode_rep != bmode_auto;
  // Between files it would only take the time of those who play.
  if (!has_rights || !has_realtime_objects()) impl_repp->active.set_raised_priority(false);
  Log(VMR_LOGGER::SYSTEM, "Set buffering parameters to: \n--cut--", impl_repp->active.to_string(),
      "\n--cut--");
}

void VMR_CHAINSETUP::switch_to_direct_or_db_mode() {
  if (raised_priority())
    lock_all_memory();
  else
    unlock_all_memory();

  // Has to be read before renew_proxies(), which may empty the list.
  const bool was_buffered = !impl_repp->db_clients.empty();
  if (!double_buffering()) {
    if (was_buffered) Log(VMR_LOGGER::SYSTEM, "Switching to direct mode.");
    renew_proxies(false);
    return;
  }

  // Double buffering pays only where a realtime object meets a file: it keeps the slow side from
  // holding up the other. With one kind alone the proxies go and the mode's flag is cleared.
  if (!has_realtime_objects() || !has_nonrealtime_objects()) {
    Log(VMR_LOGGER::SYSTEM, has_realtime_objects() ? "Only" : "No",
        " realtime objects; switching to direct mode.");
    renew_proxies(false);
    impl_repp->active.set_double_buffering(false);
  } else {
    if (!was_buffered) Log(VMR_LOGGER::SYSTEM, "Switching to db mode.");
    renew_proxies(true);
  }

  const int size = buffersize();
  if (size == 0) Log(VMR_LOGGER::INFO, "WARNING: Buffersize set to 0.");
  // The division rounds down: a double_buffer_size() of 100000 with a buffersize() of 1024 gives
  // 97 buffers. A size of 0 gives 0 buffers instead of a division by zero.
  db_server_repp->set_buffer_defaults(size ? double_buffer_size() / size : 0, size, kLateDisk);
}

// Returns the outermost object, or the object itself if it needs no proxy. impl_repp owns the
// proxies, so the pointer is good until remove_proxies() or renew_proxies() destroys them.
AUDIO_IO* VMR_CHAINSETUP::add_proxies(AUDIO_IO* object, bool buffered) {
  if (!IsFile(object)) return object;
  AUDIO_IO* front = object;
  if (is_looping()) {
    auto& repeat = impl_repp->repeats[object] = std::make_unique<AUDIO_IO_REPEAT>(front);
    front = repeat.get();
  }
  // The client wraps the repeat and not the other way round, so what is buffered ahead already
  // contains the repetitions.
  if (buffered) {
    impl_repp->db_clients.push_back(std::make_unique<AUDIO_IO_DB_CLIENT>(db_server_repp, front));
    front = impl_repp->db_clients.back().get();
  }
  return front;
}

// The client goes first because it may point to the repeat. Either may be missing. Afterwards
// front is dangling if it was a proxy, so the caller must not leave it in its list.
void VMR_CHAINSETUP::remove_proxies(const AUDIO_IO* object, const AUDIO_IO* front) {
  std::erase_if(impl_repp->db_clients, [&](const auto& each) { return each.get() == front; });
  impl_repp->repeats.erase(object);
}

void VMR_CHAINSETUP::renew_proxies(bool buffered) {
  size_t files = 0;
  for (const auto* objects : {&inputs_direct_rep, &outputs_direct_rep})
    files += std::count_if(objects->begin(), objects->end(), IsFile);
  // The counts stand for the whole arrangement: two input files and one output file need three
  // clients when buffered, and three repeats when looping. If they fit, nothing is touched, and
  // files that are open stay so. renew_objects() relies on this while a recording goes on.
  if (impl_repp->db_clients.size() == (buffered ? files : 0) &&
      impl_repp->repeats.size() == (is_looping() ? files : 0))
    return;

  // Needs the old proxies, which know how far the engine has come, so it runs before they are
  // cleared.
  for (const AUDIO_SIDE& side : {kInputs, kOutputs})
    for (size_t n = 0; n < (this->*side.direct).size(); ++n)  // a file may have been read ahead
      (this->*side.direct)[n]->set_position_in_samples(
          (this->*side.objects)[n]->position_in_samples());
  // Clients before repeats, as a client may still point to its repeat.
  impl_repp->db_clients.clear();
  impl_repp->repeats.clear();
  // Overwrites the entries in place, so both lists must have the same length and order.
  for (const AUDIO_SIDE& side : {kInputs, kOutputs})
    std::transform((this->*side.direct).begin(), (this->*side.direct).end(),
                   (this->*side.objects).begin(),
                   [&](AUDIO_IO* object) { return add_proxies(object, buffered); });
}

// Also used to open an object again: one that is still open is not opened twice. The settings come
// before open(), which may depend on them.
void VMR_CHAINSETUP::enable_audio_object(AUDIO_IO* aobj) {
  aobj->set_buffersize(buffersize());
  if (auto* device = dynamic_cast<AUDIO_IO_DEVICE*>(aobj)) {
    device->toggle_max_buffers(max_buffers());
    device->toggle_ignore_xruns(ignore_xruns_rep);
  }
  if (!aobj->is_open()) aobj->open();
  // Returns quietly; enable_objects() checks is_open() afterwards and throws.
  if (!aobj->is_open()) return;
  // The position may have been set while the object was closed, so it is applied now.
  aobj->seek_position_in_samples(aobj->position_in_samples());

  const char* mode = aobj->io_mode() == AUDIO_IO::io_read    ? "read"
                     : aobj->io_mode() == AUDIO_IO::io_write ? "write"
                                                             : "read/write";
  Log(VMR_LOGGER::INFO, "Audio object \"", aobj->label(), "\", mode \"", mode, "\".\n",
      aobj->format_info());
}

// Objects of one type share a manager, which is made by the first of them. An object that makes
// none is left without.
void VMR_CHAINSETUP::register_audio_object_to_manager(AUDIO_IO* aio) {
  AUDIO_IO_MANAGER* manager = get_manager_for_type(aio);
  if (!manager) {
    std::unique_ptr<AUDIO_IO_MANAGER> made = aio->create_object_manager();
    if (!made) return;
    manager = made.get();
    Log(VMR_LOGGER::SYSTEM, "Creating object manager '", manager->name(), "' for aio '",
        aio->name(), "'.");
    // Has to be in the list before the options are applied, since apply_manager_options() walks
    // that list. The raw pointer stays valid, as moving the unique_ptr does not move the manager.
    impl_repp->managers.push_back(std::move(made));
    apply_manager_options();
  }
  manager->register_object(aio);
  register_engine_driver(manager);
}

// The manager stays in the list even when it is empty, and serves the next object of its type.
void VMR_CHAINSETUP::unregister_audio_object_from_manager(AUDIO_IO* aio) {
  AUDIO_IO_MANAGER* manager = get_manager_of_object(aio);
  if (!manager) return;
  Log(VMR_LOGGER::SYSTEM, "Unregistering object '", aio->name(), "' from manager '",
      manager->name(), "'.");
  manager->unregister_object(manager->get_object_id(aio));
  // For a manager that is no driver the cast gives null, which equals only a driver pointer that
  // is null already.
  if (manager->get_object_ids().empty() &&
      engine_driver_repp == dynamic_cast<VMR_ENGINE_DRIVER*>(manager))
    engine_driver_repp = nullptr;  // it would wait for periods that never come
}

// Asks for the type alone; get_manager_of_object() also wants the object to be registered.
AUDIO_IO_MANAGER* VMR_CHAINSETUP::get_manager_for_type(AUDIO_IO* aio) const {
  for (const auto& manager : impl_repp->managers) {
    if (!manager->is_managed_type(aio)) continue;
    Log(VMR_LOGGER::SYSTEM, "Found object manager '", manager->name(), "' for aio type '",
        aio->name(), "'.");
    return manager.get();
  }
  return nullptr;
}

AUDIO_IO_MANAGER* VMR_CHAINSETUP::get_manager_of_object(AUDIO_IO* aio) const {
  for (const auto& manager : impl_repp->managers) {
    // An id of -1 means that this manager does not hold the object.
    if (!manager->is_managed_type(aio) || manager->get_object_id(aio) == -1) continue;
    Log(VMR_LOGGER::SYSTEM, "Found object manager '", manager->name(), "' for aio '", aio->label(),
        "'.");
    return manager.get();
  }
  return nullptr;
}

// The manager registered last wins if several can drive the engine.
void VMR_CHAINSETUP::register_engine_driver(AUDIO_IO_MANAGER* mgr) {
  auto* driver = dynamic_cast<VMR_ENGINE_DRIVER*>(mgr);
  if (!driver) return;
  engine_driver_repp = driver;
  Log(VMR_LOGGER::SYSTEM, "Registered audio i/o manager '", mgr->name(),
      "' as the current engine driver.");
}

// Options are kept by name, so they can be set before such a manager exists: registration applies
// them later.
void VMR_CHAINSETUP::set_manager_option(const std::string& mgrname, const std::string& optionstr) {
  Log(VMR_LOGGER::SYSTEM, "Set manager '", mgrname, "' option string to '", optionstr, "'.");
  impl_repp->manager_options[mgrname] = optionstr;
  apply_manager_options();
}

const std::map<std::string, std::string>& VMR_CHAINSETUP::manager_options() const {
  return impl_repp->manager_options;
}

// Parameters count from 1, and the manager's own names set their number: with two names, a third
// argument in the option string is ignored. Every manager with stored options is set again, not
// just a new one.
void VMR_CHAINSETUP::apply_manager_options() {
  for (const auto& manager : impl_repp->managers) {
    const auto options = impl_repp->manager_options.find(manager->name());
    if (options == impl_repp->manager_options.end()) continue;
    const int count = hxu_count_arguments(manager->parameter_names());
    for (int n = 1; n <= count; ++n) {
      manager->set_parameter(n, hxu_get_argument(n, options->second));
      Log(VMR_LOGGER::SYSTEM, "Manager '", manager->name(), "', ", n, ". parameter set to '",
          manager->get_parameter(n), "'.");
    }
  }
}
