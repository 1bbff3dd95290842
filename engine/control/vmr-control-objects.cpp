// Chain setups: which there are, their settings and their position.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <system_error>
#include <utility>

#include "audioio/audioio.h"
#include "base/vmr-error.h"
#include "control/vmr-control-objects-impl.h"
#include "setup/vmr-engine.h"
#include "setup/vmr-session.h"

namespace {

// Gives, for example, section "AUDIOIO" and message "no file" as AUDIOIO: "no file".
std::string Text(const VMR_ERROR& error) {
  return error.section() + ": \"" + error.message() + "\"";
}

/// Makes `selected` what stands now where `old` stood before.
void Renew(AUDIO_IO*& selected, const AUDIO_IO* old, const std::vector<AUDIO_IO*>& before,
           const std::vector<AUDIO_IO*>& now) {
  // Searches by pointer and carries the index over, so `now` must have the order and at least the
  // length of `before`. With before {a, b}, now {c, d} and old b, the index is 1 and `selected`
  // becomes d. An `old` that isn't in `before`, such as null, leaves `selected` as it is.
  const auto place = std::find(before.begin(), before.end(), old);
  if (place != before.end()) selected = now[place - before.begin()];
}

}  // namespace

// The plain test after the contract check decides the answer, so callers can rely on the pointer
// being set once this returns true.
bool VMR_CONTROL_OBJECTS::require_selected() {
  DBC_REQUIRE(is_selected(), "is_selected() == true");
  if (is_selected()) return true;
  set_last_error("Can't perform requested action; no chainsetup selected.");
  return false;
}

bool VMR_CONTROL_OBJECTS::require_not_connected() {
  // Has to come first: with nothing selected and nothing connected, both pointers below are null
  // and would compare as equal, which would be told as "connected".
  if (!require_selected()) return false;
  const bool connected = session_repp->connected_chainsetup() == selected_chainsetup_repp;
  DBC_REQUIRE(!connected, "connected_chainsetup() != selected_chainsetup()");
  if (connected) set_last_error("Can't perform requested action; chainsetup is connected.");
  return !connected;
}

// Answers true as well when nothing is connected, since then there is no output that reopening
// could erase.
bool VMR_CONTROL_OBJECTS::require_reconnectable() {
  const VMR_CHAINSETUP* csetup = session_repp->connected_chainsetup();
  const AUDIO_IO* output = csetup ? csetup->output_at_risk() : nullptr;
  if (!output) return true;
  set_last_error("Can't perform requested action; it would erase the recording in \"" +
                 output->file_name() + "\". Disconnect the chainsetup first.");
  return false;
}

// The session.

std::string VMR_CONTROL_OBJECTS::selected_chainsetup() const {
  return is_selected() ? selected_chainsetup_repp->name() : "";
}

std::string VMR_CONTROL_OBJECTS::connected_chainsetup() const {
  const VMR_CHAINSETUP* csetup = session_repp->connected_chainsetup();
  return csetup ? csetup->name() : "";
}

std::vector<std::string> VMR_CONTROL_OBJECTS::chainsetup_names() const {
  return session_repp->chainsetup_names();
}

VMR_CHAINSETUP* VMR_CONTROL_OBJECTS::chainsetup_by_filename(const std::string& filename) const {
  for (const auto& csetup : session_repp->chainsetups())
    if (csetup->filename() == filename) return csetup.get();
  return nullptr;
}

void VMR_CONTROL_OBJECTS::add_chainsetup(const std::string& name) {
  DBC_REQUIRE(!name.empty(), "name != \"\"");
  const bool added = !name.empty() && session_repp->add_chainsetup(name);
  // Read back from the session after success and refusal alike, so that this pointer and the
  // session's selection stay the same.
  selected_chainsetup_repp = session_repp->selected_chainsetup();
  if (added)
    Log(VMR_LOGGER::INFO, "Added a new chainsetup with name \"", name, "\".");
  else
    set_last_error("Unable to add chainsetup with name \"" + name + "\".");
}

void VMR_CONTROL_OBJECTS::remove_chainsetup() {
  if (!require_not_connected()) return;
  // Logged before the removal, because the name is read from the chain setup itself.
  Log(VMR_LOGGER::INFO, "Removing chainsetup:  \"", selected_chainsetup(), "\".");
  session_repp->remove_selected_chainsetup();
  selected_chainsetup_repp = nullptr;
  // These may point to objects of the chain setup that has just gone, so they must not outlive it.
  selected_audio_object_repp = selected_audio_input_repp = selected_audio_output_repp = nullptr;
}

// Whether the name exists is seen only from the result: the session is asked to select, and no
// selection afterwards means that it was unknown. The former selection is then gone, too.
void VMR_CONTROL_OBJECTS::select_chainsetup(const std::string& name) {
  DBC_REQUIRE(!name.empty(), "name != \"\"");
  session_repp->select_chainsetup(name);
  selected_chainsetup_repp = session_repp->selected_chainsetup();
  if (is_selected()) return;
  const std::string error = "Chainsetup \"" + name + "\" doesn't exist!";
  Log(VMR_LOGGER::INFO, error);
  set_last_error(error);
}

void VMR_CONTROL_OBJECTS::select_chainsetup_by_index(int index_number) {
  DBC_REQUIRE(index_number > 0, "index_number > 0");
  const std::vector<std::string> names = chainsetup_names();
  // Index 1 is names[0]. With three chain setups, 1 to 3 select one; 0, negative numbers and 4
  // leave the selection untouched.
  if (index_number > 0 && static_cast<size_t>(index_number) <= names.size())
    select_chainsetup(names[index_number - 1]);
}

void VMR_CONTROL_OBJECTS::load_chainsetup(const std::string& filename) {
  try {
    // A failure can arrive in two ways: as a returned text, which is used only if nothing is
    // selected afterwards, or as an exception.
    const std::string problem = session_repp->load_chainsetup(filename);
    selected_chainsetup_repp = session_repp->selected_chainsetup();
    if (is_selected())
      Log(VMR_LOGGER::INFO, "Loaded chainsetup from file \"", filename, "\".");
    else
      set_last_error("Unable to load chainsetup from file \"" + filename + "\". " + problem);
  } catch (const VMR_ERROR& error) {
    set_last_error(Text(error));
  }
}

void VMR_CONTROL_OBJECTS::save_chainsetup(const std::string& filename) {
  if (!require_selected()) return;
  // Values that were posted to the engine may still be on their way; waiting lets them take effect
  // before the settings are written.
  wait_for_commands();
  try {
    if (filename.empty())
      session_repp->save_selected_chainsetup();
    else
      session_repp->save_selected_chainsetup_as(filename);
    Log(VMR_LOGGER::INFO, "Saved selected chainsetup \"", selected_chainsetup(), "\".");
  } catch (const VMR_ERROR& error) {
    set_last_error(Text(error));
  }
}

void VMR_CONTROL_OBJECTS::connect_chainsetup() {
  if (!require_selected()) return;
  DBC_REQUIRE(selected_chainsetup_repp->is_valid(),
              "selected_chainsetup_repp != 0 && selected_chainsetup_repp->is_valid() == true");
  // Connecting the connected chain setup again closes and reopens its outputs, so it is refused
  // when that would erase a recording. This must be asked before anything is closed.
  if (session_repp->connected_chainsetup() == selected_chainsetup_repp && !require_reconnectable())
    return;
  // Remembered now, because close_chainsetup() leaves nothing connected to compare with. When the
  // same chain setup is reconnected, its files stay in closed_files_rep and the wait for the disk
  // is put off.
  const VMR_CHAINSETUP* before = session_repp->connected_chainsetup();
  close_chainsetup();
  if (before && before != selected_chainsetup_repp) sync_files();  // another song ends here
  // Copies, not references: connecting may put other pointers into these lists, and Renew() needs
  // the old ones to find the position of a selected object.
  const std::vector<AUDIO_IO*> inputs = selected_chainsetup_repp->inputs;
  const std::vector<AUDIO_IO*> outputs = selected_chainsetup_repp->outputs;
  std::string reason;
  try {
    session_repp->connect_chainsetup();
  } catch (const VMR_ERROR& error) {
    // Only remembered here. Success is judged below by is_connected(), so a failure without an
    // exception is told as well, with an empty reason.
    reason = error.message();
  }
  // What buffers the objects may be new; the same ones stay selected.
  for (AUDIO_IO** selected :
       {&selected_audio_object_repp, &selected_audio_input_repp, &selected_audio_output_repp}) {
    // Kept apart because the first Renew() may already change *selected, while the second must
    // still look for the original pointer. An object found in neither list stays as it is.
    AUDIO_IO* old = *selected;
    Renew(*selected, old, inputs, selected_chainsetup_repp->inputs);
    Renew(*selected, old, outputs, selected_chainsetup_repp->outputs);
  }
  if (is_connected())
    Log(VMR_LOGGER::INFO, "Connected chainsetup:  \"", connected_chainsetup(), "\".");
  else
    set_last_error(" Connecting chainsetup failed: \"" + reason + "\"");
}

// The order matters: closing gathers errors and the list of closed files, waiting for the disk may
// add more errors, and only then is everything told at once. The exchange empties the store, so a
// second call doesn't repeat it. Without a connected chain setup the last two steps still run and
// deal with what earlier closings left.
void VMR_CONTROL_OBJECTS::disconnect_chainsetup() {
  close_chainsetup();
  sync_files();
  if (!untold_errors_rep.empty()) set_last_error(std::exchange(untold_errors_rep, {}));
}

void VMR_CONTROL_OBJECTS::close_chainsetup() {
  if (!session_repp->connected_chainsetup()) return;
  // The engine works on the connected chain setup, so it is stopped and ended before the session
  // disconnects it.
  if (is_engine_started()) stop_on_condition();
  halt_engine();
  Log(VMR_LOGGER::INFO, "Disconnecting chainsetup:  \"", connected_chainsetup(), "\".");
  // Taken before disconnecting, since the session no longer names it afterwards; the errors and
  // outputs are still read from it below.
  VMR_CHAINSETUP& csetup = *session_repp->connected_chainsetup();
  session_repp->disconnect_chainsetup();
  keep_errors(csetup);
  for (const AUDIO_IO* output : csetup.outputs) {
    std::error_code ignored;
    const std::string name = output->file_name();
    // An absolute path keeps pointing to the same file if the working directory changes before
    // sync_files() opens it. As the key of the map it also makes one entry of a file that is
    // closed repeatedly, with the latest name and chain setup. The error code variant doesn't
    // throw when the path can't be resolved.
    const std::filesystem::path path = std::filesystem::absolute(name, ignored);
    if (output->error().empty())
      closed_files_rep[path] = {name, &csetup};
    else  // told already: what the disk says would be a consequence
      closed_files_rep.erase(path);
  }
}

void VMR_CONTROL_OBJECTS::sync_files() {
  // The list is emptied before the work starts, so no file is waited for twice.
  for (const auto& [path, closed] : std::exchange(closed_files_rep, {})) {
    // Opened anew because the output has closed its own descriptor; fsync() takes one that is open
    // for reading. O_NONBLOCK keeps a named pipe without a writer from blocking here, and
    // O_CLOEXEC keeps the descriptor from programs started meanwhile.
    const int file = open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    // errno is saved before close(), which could overwrite it. A failed open() counts too: a file
    // that has been moved gives ENOENT, which is passed over below.
    const int error = file >= 0 && fsync(file) == 0 ? 0 : errno;
    if (file >= 0) close(file);
    // Others mean that it is no file on a disk, or has been moved.
    if (error != EIO && error != ENOSPC && error != EDQUOT && error != EROFS) continue;
    const std::string text = "Unable to write all of \"" + closed.name +
                             "\": " + std::generic_category().message(error) + ".";
    keep_error(text);
    for (const auto& csetup : session_repp->chainsetups()) {
      // The stored pointer is only compared with living chain setups and never followed, as its
      // target may be gone.
      if (csetup.get() != closed.csetup) continue;  // which may have been removed
      for (AUDIO_IO* output : csetup->outputs) {
        if (output->file_name() != closed.name) continue;
        output->report_error(text);
        output->take_error();  // it is kept above
      }
    }
  }
}

// Settings.

std::string VMR_CONTROL_OBJECTS::chainsetup_filename() const {
  DBC_REQUIRE(is_selected(), "is_selected() == true");
  return is_selected() ? selected_chainsetup_repp->filename() : "";
}

void VMR_CONTROL_OBJECTS::set_chainsetup_filename(const std::string& name) {
  DBC_REQUIRE(!name.empty(), "name.empty() != true");
  if (require_selected()) selected_chainsetup_repp->set_filename(name);
}

void VMR_CONTROL_OBJECTS::set_chainsetup_output_mode(int output_mode) {
  DBC_REQUIRE(output_mode == AUDIO_IO::io_write || output_mode == AUDIO_IO::io_readwrite,
              "output_mode == AUDIO_IO::io_write || output_mode == AUDIO_IO::io_readwrite");
  if (require_selected()) selected_chainsetup_repp->output_openmode_rep = output_mode;
}

void VMR_CONTROL_OBJECTS::set_chainsetup_parameter(const std::string& name) {
  DBC_REQUIRE(!name.empty(), "is_selected() == true && name.empty() != true");
  if (!require_not_connected() || name.empty()) return;
  // Taken before the option is interpreted, because the option may rename the chain setup;
  // finish_options() goes back to this name if needed.
  const std::string old_name = selected_chainsetup();
  selected_chainsetup_repp->interpret_option(name);
  finish_options(old_name);
}

void VMR_CONTROL_OBJECTS::set_chainsetup_options(const std::vector<std::string>& options) {
  if (!require_not_connected()) return;
  const std::string old_name = selected_chainsetup();
  selected_chainsetup_repp->interpret_options(options);
  finish_options(old_name);
}

void VMR_CONTROL_OBJECTS::finish_options(const std::string& old_name) {
  VMR_CHAINSETUP& csetup = *selected_chainsetup_repp;
  if (!csetup.interpret_result()) set_last_error(csetup.interpret_result_verbose());
  // Nobody could select a chain setup without a name of its own.
  const std::string name = csetup.name();
  const std::vector<std::string> names = chainsetup_names();
  // The list includes this chain setup, so a free name occurs exactly once. If "b" is renamed to
  // "a" while another "a" exists, the count is 2 and the name goes back to "b". Only the name is
  // undone; other options that were given stay in effect.
  if (!name.empty() && std::count(names.begin(), names.end(), name) == 1) return;
  csetup.set_name(old_name);
  set_last_error("Can't perform requested action; chainsetup name \"" + name + "\" is " +
                 (name.empty() ? "empty." : "taken."));
}

void VMR_CONTROL_OBJECTS::set_default_audio_format(const std::string& name) {
  DBC_REQUIRE(!name.empty(), "is_selected() == true && name.empty() != true");
  if (require_selected()) interpret_object_option("-f:" + name);
}

/// Of these only the operators and controllers, and the default format, may change while the chain
/// setup is connected.
bool VMR_CONTROL_OBJECTS::interpret_object_option(const std::string& option) {
  // Callers check the selection first, as the pointer is followed here without a test.
  VMR_CHAINSETUP& csetup = *selected_chainsetup_repp;
  // Tests just the character after the dash: the search starts at index 1 and has to succeed right
  // there. "-i:x" gives 1 and is refused while connected. "-ea:120" gives 2, for the "a" further
  // on, and passes, as does "-f:", which gives no match at index 1.
  if (csetup.is_enabled() && option.find_first_of("aioyGM", 1) == 1) {
    set_last_error("Can't perform requested action; chainsetup is connected.");
    return false;
  }
  try {
    csetup.interpret_object_option(option);
    if (csetup.interpret_result()) return true;
    set_last_error(csetup.interpret_result_verbose());
  } catch (const VMR_ERROR& error) {
    set_last_error(error.message());
  }
  return false;
}

void VMR_CONTROL_OBJECTS::set_default_audio_format(const std::string& sample_format, int channels,
                                                   long sample_rate, bool interleaved) {
  STRING_BUILDER format;
  // Builds the text that the option takes, such as "s16_le,2,44100,i" for interleaved and
  // "s16_le,2,44100,n" for non-interleaved channels.
  format << sample_format << "," << channels << "," << sample_rate << (interleaved ? ",i" : ",n");
  set_default_audio_format(format.text());
}

void VMR_CONTROL_OBJECTS::set_default_audio_format(const VMR_AUDIO_FORMAT& format) {
  set_default_audio_format(format.format_string(), format.channels(), format.samples_per_second(),
                           format.interleaved_channels());
}

void VMR_CONTROL_OBJECTS::set_default_audio_format_to_selected_input() {
  // Both checks come before the object is asked for its format, so get_audio_format() isn't
  // reached without a selected input.
  if (require_not_connected() && require_audio_input())
    set_default_audio_format(get_audio_format(get_audio_input()));
}

void VMR_CONTROL_OBJECTS::set_default_audio_format_to_selected_output() {
  if (require_not_connected() && require_audio_output())
    set_default_audio_format(get_audio_format(get_audio_output()));
}

VMR_AUDIO_FORMAT VMR_CONTROL_OBJECTS::default_audio_format() const {
  DBC_REQUIRE(is_selected(), "is_selected() == true");
  // Without a selection the caller gets a default-constructed format instead of an error.
  return is_selected() ? selected_chainsetup_repp->default_audio_format() : VMR_AUDIO_FORMAT();
}

void VMR_CONTROL_OBJECTS::set_buffersize(int samples) {
  if (require_selected()) selected_chainsetup_repp->set_buffersize(samples);
}

int VMR_CONTROL_OBJECTS::buffersize() const {
  DBC_REQUIRE(is_selected(), "is_selected() == true");
  return is_selected() ? selected_chainsetup_repp->buffersize() : 0;
}

bool VMR_CONTROL_OBJECTS::require_possible_length(double seconds) {
  const bool possible = VMR_CHAINSETUP::is_possible_length(seconds);
  if (!possible) set_last_error("Can't perform requested action; the length is negative.");
  return possible;
}

void VMR_CONTROL_OBJECTS::set_processing_length(double seconds) {
  if (!require_not_connected() || !require_possible_length(seconds)) return;
  selected_chainsetup_repp->set_max_length_in_seconds(seconds);
  Log(VMR_LOGGER::INFO, "Set chainsetup processing length to \"", hxu_number_to_string(seconds, 2),
      "\" seconds.");
}

void VMR_CONTROL_OBJECTS::set_processing_length_samples(int64_t samples) {
  // The selection is checked first because the sample rate is read from it. The cast forces a
  // division with fractions: -1 sample at 44100 is a tiny negative length, where whole numbers
  // would give 0 and hide the sign.
  if (!require_not_connected() ||
      !require_possible_length(static_cast<double>(samples) /
                               selected_chainsetup_repp->samples_per_second()))
    return;
  // The length is stored in samples as given, not by way of the seconds above, so no rounding gets
  // in.
  selected_chainsetup_repp->set_max_length_in_samples(samples);
  Log(VMR_LOGGER::INFO, "Set chainsetup processing length to \"",
      hxu_number_to_string(selected_chainsetup_repp->max_length_in_seconds(), 2), "\" seconds.");
}

void VMR_CONTROL_OBJECTS::toggle_looping() {
  if (!require_not_connected()) return;
  const bool looping = !selected_chainsetup_repp->is_looping();
  selected_chainsetup_repp->set_looping(looping);
  Log(VMR_LOGGER::INFO, looping ? "Enabled looping." : "Disabled looping.");
}

// The position. A running engine moves its chain setup itself.

void VMR_CONTROL_OBJECTS::set_chainsetup_position(double seconds) {
  if (!require_selected()) return;
  // While an engine runs this chain setup, the seek is posted and takes effect when the engine
  // handles it; otherwise it is done before this returns.
  if (engine_runs_selected())
    engine()->post_command(VMR_ENGINE::engine_cmd_set_position, seconds);
  else
    selected_chainsetup_repp->seek_position_in_seconds(seconds);
}

void VMR_CONTROL_OBJECTS::set_chainsetup_position_samples(int64_t samples) {
  if (!require_selected()) return;
  // The sample count goes to the engine as a double, which holds whole numbers exactly up to 2 to
  // the power of 53.
  if (engine_runs_selected())
    engine()->post_command(VMR_ENGINE::engine_cmd_set_position_samples,
                           static_cast<double>(samples));
  else
    selected_chainsetup_repp->seek_position_in_samples(samples);
}

void VMR_CONTROL_OBJECTS::change_chainsetup_position(double seconds) {
  if (!require_selected()) return;
  VMR_CHAINSETUP& csetup = *selected_chainsetup_repp;
  // Without an engine the target is worked out here from the current position. A running engine
  // gets only the distance, as its position moves on until the command is handled. Rewinding takes
  // a positive amount: -2.5 becomes a rewind by 2.5.
  if (!engine_runs_selected())
    csetup.seek_position_in_seconds(csetup.position_in_seconds_ceiling() + seconds);
  else if (seconds < 0)
    engine()->post_command(VMR_ENGINE::engine_cmd_rewind, -seconds);
  else
    engine()->post_command(VMR_ENGINE::engine_cmd_forward, seconds);
}

void VMR_CONTROL_OBJECTS::change_chainsetup_position_samples(int64_t samples) {
  if (!require_selected()) return;
  VMR_CHAINSETUP& csetup = *selected_chainsetup_repp;
  // For a running engine the samples become seconds: -22050 at 44100 per second is -0.5, thus a
  // rewind by 0.5. Otherwise the sum stays in whole samples.
  if (engine_runs_selected())
    change_chainsetup_position(static_cast<double>(samples) / csetup.samples_per_second());
  else
    csetup.seek_position_in_samples(csetup.position_in_samples() + samples);
}

// Changes of what an engine runs.

bool VMR_CONTROL_OBJECTS::engine_runs_selected() const {
  // The first test keeps two null pointers from counting as a match. An engine that runs another
  // chain setup than the selected one doesn't count either, so edits of the selected one needn't
  // stop it.
  return is_selected() && session_repp->connected_chainsetup() == selected_chainsetup_repp &&
         is_engine_started();
}

bool VMR_CONTROL_OBJECTS::stop_for_edit() {
  if (!engine_runs_selected()) return false;
  // The hold keeps an outside transport from starting the engine. What was posted before must be
  // done, too: starts and stops, and values for operators that may go now.
  engine()->post_command(VMR_ENGINE::engine_cmd_transport_hold_on, 0);
  wait_for_commands();
  // Read only after the wait, so that a start or stop still in the queue counts. A start posted
  // just before an edit thus gives true, and the engine goes on afterwards.
  const bool was_running = is_running();
  if (is_engine_busy()) stop_on_condition();
  return was_running;
}

void VMR_CONTROL_OBJECTS::resume_after_edit(bool was_running) {
  // Asked again, since the engine may have ended since stop_for_edit(); then there is no hold to
  // lift and nothing to start.
  if (!engine_runs_selected()) return;
  // The hold is lifted even if the engine stood still before; the start follows only if it was
  // running.
  engine()->post_command(VMR_ENGINE::engine_cmd_transport_hold_off, 0);
  if (was_running) engine()->post_command(VMR_ENGINE::engine_cmd_start, 0);
}

void VMR_CONTROL_OBJECTS::edit_chains(const std::function<void()>& edit) {
  // The destructor resumes the engine on every way out, also when `edit` throws; otherwise the
  // hold on the transport would remain. Creating the object calls stop_for_edit(), so the engine
  // has been asked to stop before the test below.
  struct RESUMPTION {
    VMR_CONTROL_OBJECTS& control;
    const bool was_running;
    ~RESUMPTION() { control.resume_after_edit(was_running); }
  } const resumption{*this, stop_for_edit()};
  // An engine that is still busy, or doesn't get through its commands, may be using the chains, so
  // `edit` isn't called and nothing changes. Without an engine for the selected chain setup,
  // `edit` runs straight away.
  if (engine_runs_selected() && (is_engine_busy() || !wait_for_commands()))
    set_last_error("Can't perform requested action; the engine doesn't stop.");
  else
    edit();
}
