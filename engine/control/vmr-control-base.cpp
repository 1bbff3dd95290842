/*
 * Runs the engine for the connected chainsetup in a thread of its own and keeps the answer of the
 * last command. start and run go through need_engine, which launches a thread if none is usable,
 * and then steer it by posted commands. The engine object is shared with that thread, so it is
 * created before the thread and freed after the join in halt_engine. Errors that come from the
 * engine's work are collected in the chainsetup and become either the answer of run or a text kept
 * for later. The last value is a set of fields, of which the type letter tells the one that
 * counts.
 */
#include "control/vmr-control-base.h"

#include <unistd.h>

#include "base/dbc.h"
#include "base/hxu_realtime.h"
#include "base/hxu_utils.h"
#include "base/vmr-error.h"
#include "base/vmr-logger.h"
#include "base/vmr-resources.h"
#include "setup/vmr-chainsetup.h"
#include "setup/vmr-engine.h"
#include "setup/vmr-session.h"

namespace {

constexpr char kUnit[] = "vmr-control-base";
constexpr MODULE_LOG Log(kUnit);

}  // namespace

// The session is not owned and must outlive this object, whose destructor may still have to end an
// engine that works on the session's chainsetup.
VMR_CONTROL_BASE::VMR_CONTROL_BASE(VMR_SESSION* session)
    : session_repp(session), selected_chainsetup_repp(session->selected_chainsetup()) {}

VMR_CONTROL_BASE::~VMR_CONTROL_BASE() { halt_engine(); }

// The engine.

void VMR_CONTROL_BASE::launch_engine_thread(bool batch) {
  DBC_REQUIRE(!is_engine_started(), "is_engine_started() != true");
  if (is_engine_started()) return;
  // Not started can also mean that an engine has ended by itself. Its thread still has to be
  // joined and its object freed before a new one takes their place.
  halt_engine();
  if (!require_connected()) return;

  VMR_CHAINSETUP* csetup = session_repp->connected_chainsetup();
  try {
    // Done before the engine exists, so a failure here leaves engine_repp empty and callers see
    // that nothing was started.
    csetup->renew_objects();
  } catch (const VMR_ERROR& error) {
    fail_to_start(error.message());
    return;
  }
  // An index past the last chain means that none is selected, and then the active chain stays as
  // it is.
  if (const size_t chain = csetup->first_selected_chain(); chain < csetup->chains.size())
    csetup->active_chain_index_rep = static_cast<int>(chain);
  // The new thread reads both engine_repp and batch_mode_rep, so they must be set before
  // pthread_create.
  engine_repp = std::make_unique<VMR_ENGINE>(csetup);
  batch_mode_rep = batch;
  if (pthread_create(&engine_thread_rep, nullptr, engine_thread_main, this) == 0) return;
  // There is no thread here, so halt_engine would join one that doesn't exist. The object is freed
  // directly.
  engine_repp.reset();
  fail_to_start("WARNING: Unable to create a new thread for engine.");
}

// The thread's function gets the control as its argument and lasts as long as exec. It leaves the
// engine object in place, because halt_engine frees it.
void* VMR_CONTROL_BASE::engine_thread_main(void* control) {
  hxu_leave_interrupts();
  Log(VMR_LOGGER::SYSTEM, "Engine-thread pid: ", getpid());
  const auto* self = static_cast<const VMR_CONTROL_BASE*>(control);
  self->engine_repp->exec(self->batch_mode_rep);
  return nullptr;
}

void VMR_CONTROL_BASE::fail_to_start(const std::string& message) {
  Log(VMR_LOGGER::INFO, message);
  set_last_error(message);
}

// Blocks until exec has returned. The reset must come last, as the thread uses the object up to
// its end. Without an engine there is nothing to join, so a second call does nothing.
void VMR_CONTROL_BASE::halt_engine() {
  if (!engine_repp) return;
  engine_repp->post_command(VMR_ENGINE::engine_cmd_exit, 0);
  pthread_join(engine_thread_rep, nullptr);
  engine_repp.reset();
}

void VMR_CONTROL_BASE::need_engine(bool batch) {
  if (VMR_CHAINSETUP* csetup = session_repp->connected_chainsetup()) {
    keep_errors(*csetup);  // what comes from now on is the next run's
    // An idle engine whose objects were lost is ended here, so that the launch below renews them.
    // A busy one is left alone.
    if (is_engine_started() && !is_engine_busy() && csetup->has_lost_objects()) halt_engine();
  }
  if (!is_engine_started()) launch_engine_thread(batch);
}

void VMR_CONTROL_BASE::keep_errors(VMR_CHAINSETUP& csetup) {
  for (const std::string& error : csetup.take_errors()) keep_error(error);
}

void VMR_CONTROL_BASE::keep_error(const std::string& error) {
  // The same words are kept once: "A", "B" and again "A" give "A B". The test is for a part of the
  // text, so a message contained in a longer one counts as kept too.
  if (untold_errors_rep.find(error) == std::string::npos)
    untold_errors_rep += (untold_errors_rep.empty() ? "" : " ") + error;
}

void VMR_CONTROL_BASE::start() {
  DBC_REQUIRE(is_connected(), "is_connected() == true");
  Log(VMR_LOGGER::SUBSYSTEM, "Controller/Processing started");
  need_engine(false);
  // Asked again because launching may have failed, in which case need_engine has left the reason
  // as the last error. Posting doesn't wait, so the engine may not be running yet on return.
  if (is_engine_started())
    engine_repp->post_command(VMR_ENGINE::engine_cmd_start, 0);
  else
    Log(VMR_LOGGER::INFO, "Can't start processing: couldn't start engine.");
}

void VMR_CONTROL_BASE::stop() {
  DBC_REQUIRE(is_engine_started(), "is_engine_started() == true");
  DBC_REQUIRE(is_engine_busy(), "is_running() == true");  // a start may still be on its way
  Log(VMR_LOGGER::SUBSYSTEM, "Controller/Processing stopped");
  if (engine_repp) engine_repp->post_command(VMR_ENGINE::engine_cmd_stop, 0);
}

// Unlike stop, it is no error to call this when the engine is idle, and it waits for the engine to
// stop, so that the caller may change the chainsetup afterwards.
void VMR_CONTROL_BASE::stop_on_condition() {
  DBC_REQUIRE(is_engine_started(), "is_engine_started() == true");
  if (!is_engine_busy()) return;
  Log(VMR_LOGGER::SUBSYSTEM, "Controller/Processing stopped (cond)");
  engine_repp->post_command(VMR_ENGINE::engine_cmd_stop, 0);
  Log(VMR_LOGGER::SYSTEM, "Received stop-cond");
  engine_repp->wait_for_stop(5);
  DBC_ENSURE(!is_running(), "is_running() == false");
}

// True once the engine has taken up its posted commands, and at once if there is no engine. It
// gives up after 50,000 short sleeps and then returns false.
bool VMR_CONTROL_BASE::wait_for_commands() const {
  const auto is_waiting = [this] { return engine_repp && engine_repp->has_pending_commands(); };
  for (int n = 0; n < 50000 && is_waiting(); ++n) hxu_sleep(0, 100000);
  return !is_waiting();
}

void VMR_CONTROL_BASE::run(bool batch) {
  DBC_REQUIRE(is_connected(), "is_connected() == true");
  DBC_REQUIRE(!is_running(), "is_running() != true");
  Log(VMR_LOGGER::SUBSYSTEM, "Controller/Starting batch processing");
  need_engine(batch);
  if (VMR_ENGINE* started = engine_repp.get()) {
    VMR_CHAINSETUP* csetup = session_repp->connected_chainsetup();
    // Kept for comparison after the run: an engine that has not moved from here has processed
    // nothing.
    const int64_t position = csetup->position_in_samples();
    started->post_command(VMR_ENGINE::engine_cmd_start, 0);
    // Each wait has a limit but the loop has none, so run returns only when the engine has
    // stopped, however long the sound is.
    while (!started->wait_for_stop(60)) {
    }
    // The most exact reason comes first: what the objects reported, then a position that hasn't
    // changed, then a failure without words of its own. Taking the errors empties the list, so
    // they aren't told again by a later command.
    if (const std::vector<std::string> errors = csetup->take_errors(); !errors.empty())
      set_last_error(hxu_join_strings(errors, " "));
    else if (csetup->position_in_samples() == position)
      fail_to_start("Can't start processing: engine startup failed. (3)");
    else if (started->has_failed())
      set_last_error("Processing has ended with an error.");
    // Such an engine ends by itself when its work is done.
    if (started->batch_mode() && started->status() != VMR_ENGINE::engine_status_stopped)
      halt_engine();
  } else {
    Log(VMR_LOGGER::INFO, "Can't start processing: couldn't start the engine. (2)");
  }
  Log(VMR_LOGGER::SUBSYSTEM, "Controller/Batch processing finished");
}

// An engine object alone isn't enough: in the state notready it counts as not started.
bool VMR_CONTROL_BASE::is_engine_started() const {
  return engine_repp && engine_repp->status() != VMR_ENGINE::engine_status_notready;
}

bool VMR_CONTROL_BASE::is_engine_busy() const { return engine_repp && engine_repp->is_busy(); }

bool VMR_CONTROL_BASE::is_running() const {
  return engine_repp && engine_repp->status() == VMR_ENGINE::engine_status_running;
}

// An end with an error is an end as well. Callers that need the difference find it in
// engine_status.
bool VMR_CONTROL_BASE::is_finished() const {
  const int status = engine_repp ? engine_repp->status() : VMR_ENGINE::engine_status_notready;
  return status == VMR_ENGINE::engine_status_finished || status == VMR_ENGINE::engine_status_error;
}

std::string VMR_CONTROL_BASE::engine_status() const {
  switch (engine_repp ? engine_repp->status() : VMR_ENGINE::engine_status_notready) {
    case VMR_ENGINE::engine_status_running:
      return "running";
    case VMR_ENGINE::engine_status_stopped:
      return "stopped";
    case VMR_ENGINE::engine_status_finished:
      return "finished";
    case VMR_ENGINE::engine_status_error:
      return "error";
    default:
      return "not started";
  }
}

// The chain setups.

bool VMR_CONTROL_BASE::is_connected() const {
  // A chainsetup in the session isn't enough, it must also be valid and enabled.
  const VMR_CHAINSETUP* csetup = session_repp->connected_chainsetup();
  return csetup && csetup->is_valid() && csetup->is_enabled();
}

// Leaves the refusal as the last error, so a caller that gets false just has to return.
bool VMR_CONTROL_BASE::require_connected() {
  DBC_REQUIRE(is_connected(), "is_connected() == true");
  if (session_repp->connected_chainsetup()) return true;
  set_last_error("Can't perform requested action; no chainsetup connected.");
  return false;
}

// Asks the selected chainsetup, which needn't be the connected one.
bool VMR_CONTROL_BASE::is_valid() const {
  DBC_REQUIRE(is_selected(), "is_selected()");
  return is_selected() && selected_chainsetup_repp->is_valid_for_connection(true);
}

double VMR_CONTROL_BASE::position_in_seconds() const {
  DBC_REQUIRE(is_selected(), "is_selected()");
  return is_selected() ? selected_chainsetup_repp->position_in_seconds() : 0;
}

int64_t VMR_CONTROL_BASE::position_in_samples() const {
  DBC_REQUIRE(is_selected(), "is_selected()");
  return is_selected() ? selected_chainsetup_repp->position_in_samples() : 0;
}

double VMR_CONTROL_BASE::length_in_seconds() const {
  DBC_REQUIRE(is_selected(), "is_selected()");
  const VMR_CHAINSETUP* csetup = selected_chainsetup_repp;
  // A length set as the maximum goes before the known one. The result 0 may also mean that no
  // length is known or nothing is selected.
  if (csetup && csetup->max_length_is_set()) return csetup->max_length_in_seconds();
  return csetup && csetup->length_is_set() ? csetup->length_in_seconds() : 0;
}

int64_t VMR_CONTROL_BASE::length_in_samples() const {
  DBC_REQUIRE(is_selected(), "is_selected()");
  const VMR_CHAINSETUP* csetup = selected_chainsetup_repp;
  // The same order as for seconds, so both answers speak of the same length.
  if (csetup && csetup->max_length_is_set()) return csetup->max_length_in_samples();
  return csetup && csetup->length_is_set() ? csetup->length_in_samples() : 0;
}

std::vector<std::string> VMR_CONTROL_BASE::chain_names_of_audio_object(
    const std::string& label) const {
  DBC_REQUIRE(is_selected(), "is_selected() == true");
  if (!is_selected()) return {};
  return selected_chainsetup_repp->chain_names_for_audio_object(label);
}

std::string VMR_CONTROL_BASE::input_chains_text(const AUDIO_IO* aiod) const {
  DBC_REQUIRE(is_selected(), "is_selected() == true");
  if (!is_selected()) return "";
  return hxu_join_strings(selected_chainsetup_repp->chain_names_for_input(aiod), ",");
}

std::string VMR_CONTROL_BASE::output_chains_text(const AUDIO_IO* aiod) const {
  DBC_REQUIRE(is_selected(), "is_selected() == true");
  if (!is_selected()) return "";
  return hxu_join_strings(selected_chainsetup_repp->chain_names_for_output(aiod), ",");
}

std::string VMR_CONTROL_BASE::resource_value(const std::string& key) const {
  return VMR_RESOURCES().resource(key);
}

// The last value.

void VMR_CONTROL_BASE::clear_last_values() {
  last_los_rep.clear();
  last_s_rep.clear();
  last_error_rep.clear();
  last_i_rep = 0;
  last_li_rep = 0;
  last_f_rep = 0;
  last_type_rep = "-";
}

// Changes the field and the type together. Values of other types keep what they had, so a reader
// has to go by last_type_rep.
void VMR_CONTROL_BASE::set_last_string(const std::string& value) {
  last_s_rep = value;
  last_type_rep = "s";
}

void VMR_CONTROL_BASE::set_last_string_joined(const std::vector<std::string>& values) {
  // Gives one text with line breaks, of type "s", where set_last_string_list keeps the elements
  // apart as "S".
  set_last_string(hxu_join_strings(values, "\n"));
}

void VMR_CONTROL_BASE::set_last_string_list(const std::vector<std::string>& value) {
  last_los_rep = value;
  last_type_rep = "S";
}

void VMR_CONTROL_BASE::set_last_integer(int value) {
  last_i_rep = value;
  last_type_rep = "i";
}

// Sample counts can exceed an int, hence a field and a type "li" of their own.
void VMR_CONTROL_BASE::set_last_long_integer(int64_t value) {
  last_li_rep = value;
  last_type_rep = "li";
}

void VMR_CONTROL_BASE::set_last_float(double value) {
  last_f_rep = value;
  last_type_rep = "f";
}

void VMR_CONTROL_BASE::set_last_error(const std::string& value) {
  last_error_rep = value;
  // The type makes the error the answer, even if a value was set before it.
  last_type_rep = "e";
}

std::string VMR_CONTROL_BASE::float_to_string(double value) const {
  // The number of decimals is a setting of the control: 12.5 gives "12.500" with three and "12.5"
  // with one.
  return hxu_number_to_string(value, float_precision_rep);
}
