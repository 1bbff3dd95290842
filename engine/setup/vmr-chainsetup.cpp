/*
 * Sets up a chain setup, either empty, from a file or from a list of options, and takes it down in
 * a fixed order. Each constructor calls set_defaults() first, which interprets some defaults as
 * options through the same parser that later handles the user's. The other two constructors then
 * go through interpret_start_options(), which completes the setup only if interpretation
 * succeeded. Settings and MIDI devices may be changed only while the setup isn't enabled. MIDI
 * devices are owned here, while the MIDI server is just told of them.
 */
#include "setup/vmr-chainsetup.h"

#include <algorithm>

#include "audioio/midiio.h"
#include "base/hxu_realtime.h"
#include "base/vmr-resources.h"
#include "setup/vmr-chainsetup-impl.h"

namespace {

std::string ResourceOrDefault(const VMR_RESOURCES& resources, const std::string& key,
                              const std::string& fallback) {
  if (resources.has(key)) return resources.resource(key);
  Log(VMR_LOGGER::SYSTEM, "(vmr-chaisetup) Using hardcoded defaults for '", key, "'.");
  return fallback;
}

}  // namespace

VMR_CHAINSETUP::VMR_CHAINSETUP()
    : impl_repp(std::make_unique<VMR_CHAINSETUP_IMPL>()), parser_rep(this) {
  Log(VMR_LOGGER::SUBSYSTEM, "Chainsetup created (empty)");
  set_defaults();
}

VMR_CHAINSETUP::VMR_CHAINSETUP(const std::string& filename)
    : impl_repp(std::make_unique<VMR_CHAINSETUP_IMPL>()), parser_rep(this) {
  Log(VMR_LOGGER::SUBSYSTEM, "Chainsetup created (file)");
  set_defaults();
  std::vector<std::string> options;
  load_from_file(filename, options);
  // Set before the options are interpreted, so that a "-n" in the file can replace the name.
  setup_name_rep = setup_filename_rep = filename;
  parser_rep.set_reads_file(true);
  interpret_start_options(std::move(options));
  // Only the file's own options get this treatment; those interpreted later are handled as usual.
  parser_rep.set_reads_file(false);
}

VMR_CHAINSETUP::VMR_CHAINSETUP(const std::vector<std::string>& options)
    : impl_repp(std::make_unique<VMR_CHAINSETUP_IMPL>()), parser_rep(this) {
  Log(VMR_LOGGER::SUBSYSTEM, "Chainsetup created (cmdline)");
  setup_name_rep = command_line_name;
  set_defaults();
  interpret_start_options(options);
  // Comes after the options, which decide whether a MIDI device is needed and may have added one.
  if (interpret_result()) add_default_midi_device();
}

VMR_CHAINSETUP::~VMR_CHAINSETUP() {
  Log(VMR_LOGGER::SYSTEM, "VMR_CHAINSETUP destructor!");
  DBC_REQUIRE(is_locked() != true, "is_locked() != true");
  // Must come before the deleting below, while all chains and objects still exist.
  if (is_enabled()) disable();
  DBC_CHECK(is_enabled() != true, "is_enabled() != true");

  const auto deleting = [](const char* kind, const std::string& name) {
    Log(VMR_LOGGER::OBJECTS, "Deleting ", kind, " \"", name, "\".");
  };
  // The explicit resets fix the order of destruction, which would otherwise follow from the order
  // of the members: chains, db clients, audio objects, loop devices, managers. Each name is logged
  // first because it comes from the object itself.
  for (auto& chain : chains) {
    deleting("chain", chain->name());
    chain.reset();
  }
  for (auto& client : impl_repp->db_clients) {
    deleting("audio db-client", client->label());
    client.reset();
  }
  for (auto& object : impl_repp->audio_objects) {
    deleting("audio object", object->label());
    object.reset();
  }
  for (auto& [id, loop] : loop_devices_rep) {
    deleting("loop device", loop->label());
    loop.reset();
  }
  for (auto& manager : impl_repp->managers) {
    deleting("audio manager", manager->name());
    manager.reset();
  }
}

void VMR_CHAINSETUP::set_defaults() {
  DBC_REQUIRE(is_enabled() != true, "is_enabled() != true");
  // Both pointers lead into impl_repp, which owns the servers, so they are valid only as long as
  // it lives.
  db_server_repp = &impl_repp->db_server;
  midi_server_repp = &impl_repp->midi_server;
  output_openmode_rep = AUDIO_IO::io_readwrite;
  // Both abilities are needed; one alone doesn't count.
  rtcaps_rep = hxu_can_lock_memory() && hxu_can_use_sched_fifo();
  if (rtcaps_rep) Log(VMR_LOGGER::SYSTEM, "Rtcaps detected.");

  const VMR_RESOURCES resources;
  if (!resources.is_available())
    Log(VMR_LOGGER::INFO,
        "WARNING: Unable to read global resources. May result in incorrect "
        "behaviour.");
  default_midi_device_rep = resources.resource("midi-device");
  interpret_object_option("-f:" +
                          ResourceOrDefault(resources, "default-audio-format", "s16_le,2,44100,i"));
  // Needs the format from the option just interpreted: with the hardcoded "s16_le,2,44100,i" the
  // rate becomes 44100.
  set_samples_per_second(default_audio_format().samples_per_second());
  precise_sample_rates_rep = resources.resource_is_true("default-to-precise-sample-rates");
  interpret_global_option("-z:mixmode," + ResourceOrDefault(resources, "default-mix-mode", "avg"));

  impl_repp->nonrt.set_all(
      ResourceOrDefault(resources, "bmode-defaults-nonrt", "1024,true,50,true,100000,true"));
  impl_repp->rt.set_all(
      ResourceOrDefault(resources, "bmode-defaults-rt", "1024,true,50,true,100000,true"));
  impl_repp->rtlowlatency.set_all(
      ResourceOrDefault(resources, "bmode-defaults-rtlowlatency", "256,true,50,true,100000,false"));
  // Has to follow the set_all() calls, or the active parameters would miss the defaults for nonrt.
  impl_repp->active = impl_repp->nonrt;
}

// Takes the list by value because preprocess_options() changes its words in place; the caller's
// list stays as it was.
void VMR_CHAINSETUP::interpret_start_options(std::vector<std::string> options) {
  VMR_CHAINSETUP_PARSER::preprocess_options(options);
  // Kept for the case that a "-n" without a name empties it.
  const std::string name = setup_name_rep;
  interpret_options(options);
  if (setup_name_rep.empty()) setup_name_rep = name;  // it was set to nothing
  // Can't come earlier, as only the interpreted options tell which outputs there are. A failed
  // list gets none.
  if (interpret_result()) add_default_output();
}

void VMR_CHAINSETUP::interpret_options(const std::vector<std::string>& options) {
  DBC_REQUIRE(is_enabled() != true, "is_enabled() != true");
  parser_rep.interpret_options(options);
}

void VMR_CHAINSETUP::interpret_option(const std::string& argu) {
  DBC_REQUIRE(is_enabled() != true, "is_enabled() != true");
  parser_rep.interpret_option(argu);
}

void VMR_CHAINSETUP::interpret_global_option(const std::string& argu) {
  DBC_REQUIRE(is_enabled() != true, "is_enabled() != true");
  parser_rep.interpret_global_option(argu);
}

// Unlike the three calls above, this one doesn't demand that the setup is disabled.
void VMR_CHAINSETUP::interpret_object_option(const std::string& argu) {
  parser_rep.interpret_object_option(argu);
}

VMR_AUDIO_FORMAT& VMR_CHAINSETUP::default_audio_format() { return impl_repp->default_audio_format; }

const VMR_AUDIO_FORMAT& VMR_CHAINSETUP::default_audio_format() const {
  return impl_repp->default_audio_format;
}

void VMR_CHAINSETUP::set_default_audio_format(const VMR_AUDIO_FORMAT& format) {
  impl_repp->default_audio_format.assign_audio_format(format);
}

void VMR_CHAINSETUP::add_midi_device(std::unique_ptr<MIDI_IO> mididev) {
  DBC_REQUIRE(mididev != nullptr, "mididev != 0");
  DBC_REQUIRE(is_enabled() != true, "is_enabled() != true");
  if (!mididev) return;
  // Must come before the move, after which mididev is null. The server gets a plain pointer, and
  // midi_devices becomes the owner.
  midi_server_repp->register_client(mididev.get());
  midi_devices.push_back(std::move(mididev));
}

void VMR_CHAINSETUP::remove_midi_device(const std::string& name) {
  DBC_REQUIRE(is_enabled() != true, "is_enabled() != true");
  const auto found = std::find_if(midi_devices.begin(), midi_devices.end(),
                                  [&](const auto& device) { return device->label() == name; });
  if (found == midi_devices.end()) return;
  // Done before erase() destroys the device, so the server isn't left with a pointer to it. If
  // labels repeat, only the first match goes; an unknown name changes nothing.
  midi_server_repp->unregister_client(found->get());
  midi_devices.erase(found);
}

void VMR_CHAINSETUP::add_default_midi_device() {
  // A device given by the user is enough, so the default is added only to an empty list. It is
  // made by the parser, whose outcome then tells about this option instead of the user's last one.
  if (midi_server_needed_rep && midi_devices.empty())
    interpret_object_option("-Md:" + default_midi_device_rep);
}
