/*
 * Connects a chainsetup, repairs it while it runs and closes it again. enable() checks the files,
 * settles the buffering, opens everything at one sample rate and only then fixes positions, MIDI,
 * length and loops, since these depend on the rate or on open objects. renew_objects() opens
 * realtime objects again and leaves recordings in files open where there are any. Type checks look
 * at the direct lists, because a proxy would hide the real object. Failures close what was opened
 * and leave as exceptions.
 */
#include <jack/jack.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <system_error>
#include <utility>

#include "audioio/audioio-device.h"
#include "audioio/audioio-resample.h"
#include "audioio/audioio-reverse.h"
#include "audioio/midiio.h"
#include "audioio/vmr-engine-driver.h"
#include "base/vmr-error.h"
#include "formats/audioio-vwf.h"
#include "setup/vmr-chainsetup-impl.h"

namespace {

VMR_ERROR Error(const STRING_BUILDER& message) { return {"VMR-CHAINSETUP", message.text()}; }

/// Whether any chain uses each object of one side.
std::vector<bool> Used(const VMR_CHAINSETUP& csetup, const AUDIO_SIDE& side) {
  // A negative index means that the chain has no object on this side; others must lie within the
  // list.
  std::vector<bool> used((csetup.*side.objects).size());
  for (const auto& chain : csetup.chains)
    if (const int index = ((*chain).*side.connected)(); index >= 0) used[index] = true;
  return used;
}

/// The same for all names of a file, also of one that is yet to come. Empty for what is no regular
/// file.
std::string Identity(const std::string& name) {
  // Device and inode number together name a file, whatever path or link leads to it. The colon
  // keeps 1 and 23 apart from 12 and 3.
  const auto id = [](const struct stat& file) {
    return hxu_number_to_string(file.st_dev) + ":" + hxu_number_to_string(file.st_ino);
  };
  struct stat file;
  if (name.empty()) return "";
  // A device or pipe gives an empty identity, so several outputs may share it.
  if (stat(name.c_str(), &file) == 0) return S_ISREG(file.st_mode) ? id(file) : "";
  // A file that does not exist yet has no inode, so that of its directory and the file name stand
  // in: "takes/a.wav" and "./takes/a.wav" give the same text. If the directory is missing too, the
  // result is empty.
  const std::filesystem::path path = std::filesystem::absolute(name);
  if (stat(path.parent_path().c_str(), &file) != 0) return "";
  return id(file) + "/" + path.filename().string();
}

}  // namespace

// Reports only the first thing that is missing altogether, in the order inputs, outputs, chains.
// The chains are examined only when there is at least one of each. An invalid chain adds a heading
// and then a line for each missing connection.
std::vector<std::string> VMR_CHAINSETUP::connection_problems() const {
  const char* missing = inputs.empty()    ? "inputs in the current chainsetup. (1.1-NO-INPUTS)"
                        : outputs.empty() ? "outputs in the current chainsetup. (1.2-NO-OUTPUTS)"
                        : chains.empty()  ? "chains in the current chainsetup. (1.3-NO-CHAINS)"
                                          : nullptr;
  if (missing) return {std::string("Unable to connect: No ") + missing};

  std::vector<std::string> problems;
  for (const auto& chain : chains) {
    if (chain->is_valid()) continue;
    const std::string name = "Chain \"" + chain->name() + "\" is not ";
    problems.push_back("Unable to connect: " + name + "valid. Following errors were detected:");
    if (chain->connected_input() == -1)
      problems.push_back(name +
                         "connected to any input. All chains must have exactly one valid input. "
                         "(2.1-NO-CHAIN-INPUT)");
    if (chain->connected_output() == -1)
      problems.push_back(name +
                         "connected to any output. All chains must have exactly one valid output. "
                         "(2.2-NO-CHAIN-OUTPUT)");
  }
  return problems;
}

// Objects that no chain uses are worth a warning but don't change the result. Without verbose
// nothing is logged.
bool VMR_CHAINSETUP::is_valid_for_connection(bool verbose) const {
  const std::vector<std::string> problems = connection_problems();
  if (!verbose) return problems.empty();
  for (const std::string& problem : problems) Log(VMR_LOGGER::INFO, problem);
  if (inputs.empty() || outputs.empty() || chains.empty()) return false;

  const std::vector<bool> inputs_used = Used(*this, kInputs), outputs_used = Used(*this, kOutputs);
  for (size_t n = 0; n < inputs.size(); ++n)
    if (!inputs_used[n])
      Log(VMR_LOGGER::INFO, "WARNING: Input \"", inputs[n]->label(),
          "\" is not connected to any chain. (3.1-DISCON-INPUT)");
  for (size_t n = 0; n < outputs.size(); ++n)
    if (!outputs_used[n])
      Log(VMR_LOGGER::INFO, "WARNING: Output \"", outputs[n]->label(),
          "\" is not connected to any chain. (3.2-DISCON-OUTPUT)");
  return problems.empty();
}

void VMR_CHAINSETUP::enable() {
  DBC_REQUIRE(is_locked() != true, "is_locked() != true");
  if (is_enabled()) return;
  // Outside the try block, because nothing is open yet that would have to be closed.
  check_output_files();
  try {
    // The order matters. The server's size must be there before the switch, which passes
    // buffersize() on; the proxies must stand before the objects are opened; exact positions need
    // the common rate; and set_loops() needs the length that update_length() finds.
    impl_repp->server_buffersize = probe_jack_buffersize();
    select_buffering_mode();
    switch_to_direct_or_db_mode();
    enable_objects();
    refine_start_positions();
    align_inputs_in_place();
    enable_midi();
    update_length();
    set_loops();
    is_enabled_rep = true;
  } catch (const AUDIO_IO::SETUP_ERROR& error) {
    Log(VMR_LOGGER::SYSTEM, "Connecting chainsetup failed, throwing an SETUP_ERROR exception.");
    // Some objects may be open by now and others not; close_objects() copes with both.
    // is_enabled_rep is still false, as it is set last.
    close_objects();
    throw Error(STRING_BUILDER() << "Enabling chainsetup: " << error.message());
  } catch (...) {
    Log(VMR_LOGGER::SYSTEM, "Connecting chainsetup failed, throwing a generic exception.");
    close_objects();
    throw;
  }
}

/// An output must not destroy what another one writes or an input still has to read.
void VMR_CHAINSETUP::check_output_files() const {
  // Runs before anything is opened, since opening an output could already empty a file. Two
  // outputs "a.wav" and "b.wav" that are links to one file have the same identity, so the second
  // fails to enter the map and the error names both.
  std::map<std::string, std::string> writers;  // names by identity
  for (size_t out = 0; out < outputs.size(); ++out) {
    const std::string name = outputs[out]->file_name(), identity = Identity(name);
    if (identity.empty()) continue;
    for (const size_t in : inputs_with_file_of(out))
      if (!can_be_in_place(in, out))
        throw Error(STRING_BUILDER() << "Output \"" << name << "\" would overwrite the input \""
                                     << inputs[in]->file_name() << "\" while it is read.");
    if (const auto [other, is_new] = writers.emplace(identity, name); !is_new)
      throw Error(STRING_BUILDER() << "Outputs \"" << other->second << "\" and \"" << name
                                   << "\" are the same file.");
  }
}

// Both identities are taken in the same call, because that of a file changes once it exists. An
// output without an identity matches no input.
std::vector<size_t> VMR_CHAINSETUP::inputs_with_file_of(size_t output) const {
  std::vector<size_t> found;
  const std::string identity = Identity(outputs[output]->file_name());
  for (size_t in = 0; in < inputs.size(); ++in)
    if (!identity.empty() && Identity(inputs[in]->file_name()) == identity) found.push_back(in);
  return found;
}

/// Whether the output, which has the input's file, writes each sample where the input has read it.
/// Behind it the input would lose sound; before it, read for ever what the output adds.
bool VMR_CHAINSETUP::can_be_in_place(size_t in, size_t out) const {
  const AUDIO_IO *input = inputs_direct_rep[in], *output = outputs_direct_rep[out];
  const bool has_wrapper =
      dynamic_cast<const VWFFILE*>(input) || dynamic_cast<const VWFFILE*>(output);
  // Everything has to fit: the output updates the file instead of writing it anew, both start at
  // the same second, and the input is neither reversed nor resampled. Frames must be equally large
  // unless the input's format is fixed: with 4 bytes against 6, sample 100 would lie at byte 400
  // for one and 600 for the other. With a VWFFILE on either side the labels must match as well.
  return output->io_mode() != AUDIO_IO::io_write &&
         input_start_pos_rep[in] == output_start_pos_rep[out] &&
         !dynamic_cast<const AUDIO_IO_REVERSE*>(input) &&
         !dynamic_cast<const AUDIO_IO_RESAMPLE*>(input) &&
         (input->locked_audio_format() || input->frame_size() == output->frame_size()) &&
         (!has_wrapper || input->label() == output->label());
}

/// After a run that one of them has left earlier, or a seek of one.
void VMR_CHAINSETUP::align_inputs_in_place() {
  // The output leads: the input is moved to its position and not the other way round.
  for (size_t out = 0; out < outputs.size(); ++out)
    for (const size_t in : inputs_with_file_of(out))
      inputs[in]->seek_position_in_samples(outputs[out]->position_in_samples());
}

/// Opens all inputs and outputs at one sample rate: that of the first object whose format is its
/// own, else that of the first input. Each object is compared right after it was opened, before
/// anybody could give it another rate.
void VMR_CHAINSETUP::enable_objects() {
  // Devices come after the files, which may tell the rate.
  std::vector<AUDIO_IO*> order = inputs;
  // Inputs of a sound card and "a.wav" with the output "b.wav" are opened as "a.wav", sound card,
  // "b.wav". Only this copy is reordered; the indexes of the chains refer to the lists themselves.
  std::stable_partition(order.begin(), order.end(), [](const AUDIO_IO* object) {
    return !AUDIO_IO_DEVICE::is_realtime_object(object);
  });
  // From here on an index n of at least inputs.size() means the output n - inputs.size().
  order.insert(order.end(), outputs.begin(), outputs.end());

  bool rate_known = false;
  for (size_t n = 0; n < order.size(); ++n) {
    // All inputs are open and none has a rate of its own, so the first in the user's order
    // decides. rate_known stays false: an output whose format is its own can still change the
    // rate. The test of n keeps front() away from an empty list.
    if (n == inputs.size() && !rate_known && n > 0)
      change_common_samplerate(inputs.front()->samples_per_second());
    AUDIO_IO* object = order[n];
    std::error_code ignored;
    // Has to be asked before opening, which may create the file. An empty file has no format worth
    // keeping.
    const bool is_updated = n >= inputs.size() && object->io_mode() == AUDIO_IO::io_readwrite &&
                            std::filesystem::is_regular_file(object->file_name(), ignored) &&
                            std::filesystem::file_size(object->file_name(), ignored) > 0;
    if (n >= inputs.size() && !object->file_name().empty() && !object->is_open())
      restore_format(n - inputs.size());
    enable_audio_object(object);
    if (!object->is_open())
      throw Error(STRING_BUILDER() << "Open failed without explicit exception!");
    if (is_updated) check_updated_format(n - inputs.size());
    // The first object with a fixed format sets the rate, and whatever comes later must agree:
    // after a file with 44100 one with 48000 throws.
    if (rate_known) {
      check_object_samplerate(object, samples_per_second());
    } else if (object->locked_audio_format()) {
      change_common_samplerate(object->samples_per_second());
      rate_known = true;
    }
  }
}

/// The file that told its format last time may be gone: a new one is what the user wanted.
void VMR_CHAINSETUP::restore_format(size_t output) {
  // The rate is not restored but taken from the object, as it may be the common one by now.
  VMR_AUDIO_FORMAT format = output_formats_rep[output];
  format.set_samples_per_second(outputs[output]->samples_per_second());
  outputs[output]->assign_audio_format(format);
}

/// What was opened at another rate starts again.
void VMR_CHAINSETUP::change_common_samplerate(int rate) {
  // The objects are closed first, get the new rate while closed and are then opened with it. Those
  // that have it already stay open, among them the one that brought the rate.
  std::vector<AUDIO_IO*> reopened;
  for (const auto& list : {inputs, outputs})
    for (AUDIO_IO* object : list)
      if (object->is_open() && object->samples_per_second() != rate) {
        object->close();
        reopened.push_back(object);
      }
  set_samples_per_second(rate);
  for (AUDIO_IO* object : reopened) enable_audio_object(object);
}

void VMR_CHAINSETUP::check_object_samplerate(const AUDIO_IO* obj, int srate) {
  if (obj->samples_per_second() != srate)
    throw Error(STRING_BUILDER() << different_rates_message << "; sampling rate of audio object '"
                                 << obj->label() << "' differs from engine rate ("
                                 << obj->samples_per_second() << " <-> " << srate
                                 << "); unable to continue.");
}

/// A file that is updated keeps its format: a take with more channels or bits would lose them.
void VMR_CHAINSETUP::check_updated_format(size_t output) const {
  const AUDIO_IO& file = *outputs[output];
  const VMR_AUDIO_FORMAT& wanted = output_formats_rep[output];
  for (const auto& chain : chains) {
    if (chain->connected_output() != static_cast<int>(output) || chain->connected_input() < 0)
      continue;
    const AUDIO_IO& input = *inputs[chain->connected_input()];
    // The file needs to hold only what arrives. With 2 channels wanted and an input of 1 channel,
    // a mono file will do, as min(2, 1) is 1. A file of 16 bits fails if both the wanted format
    // and the input have 24.
    if (file.channels() >= std::min(wanted.channels(), input.channels()) &&
        file.bits() >= std::min(wanted.bits(), input.bits()))
      continue;
    throw Error(STRING_BUILDER() << "The file \"" << file.file_name() << "\" has the format "
                                 << file.format_string() << "/" << file.channels()
                                 << "ch and can't hold " << wanted.format_string() << "/"
                                 << wanted.channels() << "ch.");
  }
}

/// Start positions are seconds, and only now the rate tells which samples these are. An object that
/// is further away was moved there by itself.
void VMR_CHAINSETUP::refine_start_positions() {
  for (const AUDIO_SIDE& side : {kInputs, kOutputs})
    for (size_t n = 0; n < (this->*side.objects).size(); ++n) {
      AUDIO_IO* object = (this->*side.objects)[n];
      const int64_t exact = position_in_samples() + start_in_samples(side, n);
      // Only a rounding difference is corrected: less than 48 samples at a rate of 48000. The seek
      // lands on the exact sample of the chainsetup's position plus the start.
      if (std::abs(object->position_in_samples() - exact) < samples_per_second() / 1000)
        object->seek_position_in_samples(exact);
    }
}

void VMR_CHAINSETUP::enable_midi() {
  // The mode is set before open(), and a device that is still closed afterwards ends the whole
  // connection.
  for (const auto& device : midi_devices) {
    device->toggle_nonblocking_mode(true);
    if (!device->is_open()) device->open();
    if (!device->is_open())
      throw Error(STRING_BUILDER() << "Unable to open MIDI-device: " << device->label() << ".");
  }
  // Its thread uses the devices, so they are open by now.
  if (!midi_server_repp->is_enabled() && !midi_devices.empty()) {
    // The priorities are set before enable(), so the server starts with them. They come from the
    // getters, so the buffering mode must have been selected.
    midi_server_repp->set_raised_priority(raised_priority());
    midi_server_repp->set_priority(sched_priority());
    midi_server_repp->enable();
  }
}

void VMR_CHAINSETUP::disable() {
  DBC_REQUIRE(is_locked() != true, "is_locked() != true");
  // The length is read while the inputs may still be open, and also if the chainsetup was not
  // enabled.
  update_length();
  if (!is_enabled()) return;
  Log(VMR_LOGGER::SYSTEM, "Closing chainsetup \"", name(), "\"");
  close_objects();
  is_enabled_rep = false;
}

/// All but the files that are being written: those would begin anew.
std::vector<AUDIO_IO*> VMR_CHAINSETUP::renewable_objects() const {
  // All inputs, and of the outputs only the realtime ones.
  std::vector<AUDIO_IO*> objects = inputs;
  std::copy_if(outputs.begin(), outputs.end(), std::back_inserter(objects),
               AUDIO_IO_DEVICE::is_realtime_object);
  return objects;
}

void VMR_CHAINSETUP::close_renewable_objects() {
  for (AUDIO_IO* object : renewable_objects())
    if (object->is_open()) object->close();
}

// Looks at the file behind the proxies. An output that is closed or has no file name can't fail
// here.
bool VMR_CHAINSETUP::has_failed(size_t output) const {
  const AUDIO_IO& file = *outputs_direct_rep[output];
  if (!file.is_open() || file.file_name().empty()) return false;
  // Who has moved the recording itself to make room would find nothing of what comes next.
  std::error_code ignored;
  // An output that has finished takes no more sound. An error alone is no failure as long as the
  // file is still there: the recording can go on.
  return file.finished() ||
         (!file.error().empty() && !std::filesystem::exists(file.file_name(), ignored));
}

bool VMR_CHAINSETUP::has_lost_objects() const {
  if (engine_driver_repp && !engine_driver_repp->is_ready()) return true;
  for (size_t n = 0; n < outputs.size(); ++n)
    if (has_failed(n)) return true;
  const std::vector<AUDIO_IO*> objects = renewable_objects();
  // Only realtime objects count here, since a file that has finished has merely come to its end.
  return std::any_of(objects.begin(), objects.end(), [](const AUDIO_IO* object) {
    return AUDIO_IO_DEVICE::is_realtime_object(object) && object->finished();
  });
}

// Failed recordings are dealt with first, then realtime objects that went away. If nothing is
// lost, nothing is closed.
void VMR_CHAINSETUP::renew_objects() {
  for (size_t n = 0; n < outputs.size(); ++n) {
    // The seek to where the output belongs may bring it back, so it is asked a second time before
    // giving up.
    if (has_failed(n)) realign_output(n);
    if (has_failed(n))
      throw Error(STRING_BUILDER() << "The recording in \"" << outputs[n]->file_name()
                                   << "\" can't go on after its error. The next one needs "
                                      "another name.");
  }
  if (!has_lost_objects()) return;
  Log(VMR_LOGGER::INFO, "Opening the realtime objects again.");
  try {
    if (number_of_non_realtime_outputs() == 0) {  // then even another sample rate will do
      disable();
      enable();
      return;
    }
    // A file is being recorded, so it stays open and only the rest is closed.
    close_renewable_objects();
    // If the server gives no answer, the size known so far is kept.
    if (const auto size = probe_jack_buffersize()) impl_repp->server_buffersize = size;
    switch_to_direct_or_db_mode();
    // The clients of recordings are still open and have rings for the old size. They are renewed
    // after the switch, which has passed on the new one.
    for (const auto& client : impl_repp->db_clients)
      if (client->is_open()) client->renew_ring();
    for (AUDIO_IO* object : renewable_objects()) {
      enable_audio_object(object);
      // The open recording can't change its rate, so a device that comes back with another one is
      // refused.
      check_object_samplerate(object, samples_per_second());
    }
    align_inputs_in_place();
  } catch (const AUDIO_IO::SETUP_ERROR& error) {
    close_renewable_objects();
    throw Error(STRING_BUILDER() << "Enabling chainsetup: " << error.message());
  } catch (...) {
    close_renewable_objects();
    // disable() may have cleared it before enable() failed with an error of its own kind.
    is_enabled_rep = true;  // it stays connected
    throw;
  }
}

// Serves after a failed enable() too, so each object is asked whether it is open.
void VMR_CHAINSETUP::close_objects() {
  for (const auto& list : {inputs, outputs}) {
    for (AUDIO_IO* object : list) {
      Log(VMR_LOGGER::SYSTEM, "Closing audio device/file \"", object->label(), "\".");
      if (object->is_open()) object->close();
    }
  }
  // The server goes before the devices, because its thread uses them.
  if (midi_server_repp->is_enabled()) midi_server_repp->disable();
  for (const auto& device : midi_devices) {
    Log(VMR_LOGGER::SYSTEM, "Closing midi device \"", device->label(), "\".");
    if (device->is_open()) device->close();
  }
  // From now on buffersize() follows the options and the mode again.
  impl_repp->server_buffersize.reset();
}

// Only looks, while take_errors() removes what it reports. Errors of objects come before losses,
// and an empty text means neither.
std::string VMR_CHAINSETUP::error() const {
  for (const auto* objects : {&inputs, &outputs})
    for (const AUDIO_IO* object : *objects)
      if (std::string error = object->error(); !error.empty()) return error;
  const std::vector<std::string> lost = losses();
  return lost.empty() ? "" : lost.front();
}

// An object can have several errors waiting, so each is asked until it gives an empty text.
std::vector<std::string> VMR_CHAINSETUP::take_errors() {
  std::vector<std::string> errors;
  for (const auto* objects : {&inputs, &outputs})
    for (AUDIO_IO* object : *objects)
      for (std::string error; !(error = object->take_error()).empty();) errors.push_back(error);
  // These have other words when they have grown.
  const std::vector<std::string> lost = losses(),
                                 told = std::exchange(impl_repp->told_losses, lost);
  // Compares whole texts: if 0.5 s missing was told, the same text is not repeated, but 0.8 s is a
  // new one. told_losses holds just the latest list.
  for (const std::string& loss : lost)
    if (std::ranges::find(told, loss) == told.end()) errors.push_back(loss);
  return errors;
}

/// Gaps that only real-time threads have seen, which report nothing themselves.
std::vector<std::string> VMR_CHAINSETUP::losses() const {
  std::vector<std::string> losses;
  for (const auto& client : impl_repp->db_clients)
    if (std::string lateness = client->lateness(); !lateness.empty()) losses.push_back(lateness);
  // What a device has lost matters only to those who listen to it again.
  const bool records = std::any_of(outputs.begin(), outputs.end(), [](const AUDIO_IO* output) {
    return !output->file_name().empty();
  });
  for (const auto* objects : {&inputs, &outputs})
    for (const AUDIO_IO* object : *objects) {
      const auto* device = dynamic_cast<const AUDIO_IO_DEVICE*>(object);
      // Without an output that has a file name, losses of devices are left out, while those of the
      // clients above still count.
      if (!records || !device || device->lost_samples() == 0) continue;
      // The cast keeps the fraction: 24000 lost samples at 48000 are 0.5 s, where a division of
      // integers could give 0.
      losses.push_back((STRING_BUILDER() << "Overruns of \"" << device->label() << "\": "
                                         << static_cast<double>(device->lost_samples()) /
                                                device->samples_per_second()
                                         << " s are missing.")
                           .text());
      return losses;  // all ports of the audio server lose the same
    }
  return losses;
}

// The first open output with sound in it that would begin anew if it were opened again, or null.
// One that updates its file is not counted.
const AUDIO_IO* VMR_CHAINSETUP::output_at_risk() const {
  const auto found = std::find_if(outputs.begin(), outputs.end(), [](const AUDIO_IO* output) {
    return output->is_open() && output->io_mode() == AUDIO_IO::io_write &&
           output->length_in_samples() > 0 && !output->file_name().empty();
  });
  return found == outputs.end() ? nullptr : *found;
}

// An empty result means that no JACK object is used or that no client could be made; buffersize()
// then falls back to options and mode.
std::optional<int> VMR_CHAINSETUP::probe_jack_buffersize() const {
  int resample_objects = 0, jack_objects = 0;
  for (const auto& list : {inputs_direct_rep, outputs_direct_rep}) {
    for (const AUDIO_IO* object : list) {
      if (dynamic_cast<const AUDIO_IO_RESAMPLE*>(object)) ++resample_objects;
      if (object->name() == "JACK interface") ++jack_objects;
    }
  }
  if (jack_objects == 0) return {};
  if (resample_objects > 0)
    Log(VMR_LOGGER::INFO,
        "WARNING: Mixing resample and jack objects may result garbled audio. "
        "Problem occurs when buffersize is not an integer multiple of resample "
        "ratio.");

  // The process id keeps the names of several running programs apart. The client exists only to
  // ask for the size and is closed before returning.
  const std::string client_name = "volmira-ctrl-" + hxu_number_to_string(getpid());
  jack_client_t* client = jack_client_new(client_name.c_str());
  if (!client) {
    Log(VMR_LOGGER::OBJECTS, "unable to perform audio-server buffersize check.");
    return {};
  }
  const int size = static_cast<int>(jack_get_buffer_size(client));
  Log(VMR_LOGGER::OBJECTS, "audio-server buffersize check returned ", size, ".");
  jack_client_close(client);
  return size;
}

// Only inputs count, and the longest of them wins; without any the length is 0.
void VMR_CHAINSETUP::update_length() {
  int64_t longest = 0;
  for (const AUDIO_IO* input : inputs) longest = std::max(longest, input->length_in_samples());
  set_length_in_samples(longest);
}

void VMR_CHAINSETUP::set_loops() {
  if (!max_length_is_set() && loop_length() > 0)
    Log(VMR_LOGGER::INFO, "Setting loop point to ", hxu_number_to_string(length_in_seconds(), 2),
        ".");
  else if (!max_length_is_set() && is_looping())
    Log(VMR_LOGGER::INFO,
        "WARNING: No input tells its length, so nothing is repeated. Set one with -t.");
  for (const AUDIO_SIDE& side : {kInputs, kOutputs})
    for (size_t n = 0; n < (this->*side.direct).size(); ++n) {
      // The repeats are found by the real object, so objects that have none are skipped.
      const auto repeat = impl_repp->repeats.find((this->*side.direct)[n]);
      if (repeat != impl_repp->repeats.end())
        repeat->second->set_loop(start_in_samples(side, n), loop_length());
    }
}

// Rounds to the nearest sample: 1.23456 s at 48000 is 59258.88 and gives 59259. The result changes
// with the rate.
int64_t VMR_CHAINSETUP::start_in_samples(const AUDIO_SIDE& side, size_t n) const {
  return std::llround((this->*side.start_pos)[n] * samples_per_second());
}

// An output that starts at 2 s lies at sample 144000 when the chainsetup is at 48000 and the rate
// is 48000.
void VMR_CHAINSETUP::realign_output(size_t output) {
  outputs[output]->seek_position_in_samples(position_in_samples() +
                                            start_in_samples(kOutputs, output));
}

void VMR_CHAINSETUP::seek_position() {
  Log(VMR_LOGGER::OBJECTS, "seek position, chainsetup '", name(), "' to pos in sec ",
      position_in_seconds_ceiling(), ".");
  {
    // Lasts to the end of this block, so the server does not work on objects while they are moved.
    // The flush comes before the first seek. wait_for_input() stands outside the block, as it
    // needs the server running again.
    const AUDIO_IO_DB_SERVER::PAUSE pause(*db_server_repp);
    if (is_enabled() && double_buffering()) db_server_repp->flush();
    for (size_t n = 0; n < inputs.size(); ++n)
      inputs[n]->seek_position_in_samples(position_in_samples() + start_in_samples(kInputs, n));
    for (size_t n = 0; n < outputs.size(); ++n) realign_output(n);
  }
  db_server_repp->wait_for_input();
  for (const auto& chain : chains) chain->seek_position_in_samples(position_in_samples());
}

void VMR_CHAINSETUP::set_samples_per_second(int rate) {
  DBC_REQUIRE(is_locked() != true, "is_locked() != true");
  Log(VMR_LOGGER::OBJECTS, "sample rate change, chainsetup ", name(), " to rate ", rate, ".");
  for (const auto& list : {inputs, outputs})
    for (AUDIO_IO* object : list) object->set_samples_per_second(rate);
  for (const auto& chain : chains) chain->set_samples_per_second(rate);
  // The base class keeps the rate that samples_per_second() returns. The qualified name is needed,
  // or the method would call itself.
  VMR_CHAINSETUP_POSITION::set_samples_per_second(rate);
}

void VMR_CHAINSETUP::lock_all_memory() {
  // MCL_FUTURE also covers memory that is allocated later, such as buffers of objects not yet
  // open. A failure is only a warning: the chainsetup runs on without the lock.
  if (mlockall(MCL_CURRENT | MCL_FUTURE) != 0) {
    Log(VMR_LOGGER::INFO, "WARNING: Couldn't lock all memory!");
    return;
  }
  Log(VMR_LOGGER::SYSTEM, "Memory locked!");
  memory_locked_rep = true;
}

void VMR_CHAINSETUP::unlock_all_memory() {
  // Unlocking concerns the whole process, so it is done only if the lock was made here.
  if (!memory_locked_rep) return;
  Log(VMR_LOGGER::SYSTEM,
      (munlockall() != 0 ? "WARNING: Couldn't unlock all memory!" : "Memory unlocked!"));
  memory_locked_rep = false;
}
