// How other threads steer the engine, and the run as a whole.
#include <cerrno>

#include "base/dbc.h"
#include "base/hxu_locks.h"
#include "operators/generic-controller.h"
#include "operators/parameter-table.h"
#include "setup/vmr-chain.h"
#include "setup/vmr-engine-impl.h"

// Counts a prepare or start before it is queued, so a thread waiting for a stop knows that one is
// still to come. interpret() takes the count back once the command is done.
void VMR_ENGINE::post_command(int command, double value) {
  if (command == engine_cmd_prepare || command == engine_cmd_start) ++impl_repp->pending_starts;
  impl_repp->post(command, value);
}

void VMR_ENGINE_IMPL::post(int command, double value) {
  // Counted before the push, since the engine's thread may pop the command and lower the count at
  // once. The semaphore comes last, so whoever it wakes finds the command in the queue.
  ++pending_commands;
  commands.push_back(command, value);
  sem_post(&wake_ups);
}

bool VMR_ENGINE::has_pending_commands() const {
  // An exit drops queued commands without lowering the count, so the count means something only
  // while there is a chain setup.
  return impl_repp->csetup && impl_repp->pending_commands > 0;
}

void VMR_ENGINE::post_chain_operator_parameter(int chain, int chainop, int param, float value) {
  impl_repp->post_parameter(VMR_ENGINE_IMPL::cmd_chain_operator_value, chain, chainop, param,
                            value);
}

void VMR_ENGINE::post_controller_parameter(int chain, int controller, int param, float value) {
  impl_repp->post_parameter(VMR_ENGINE_IMPL::cmd_controller_value, chain, controller, param, value);
}

// A queue entry carries one number, so a parameter takes two entries: first its address, then its
// value. Chain 1, object 2 and parameter 3 pack to 4294967296 + 131072 + 3 = 4295098371, which a
// double holds exactly, as it does whole numbers up to 2^53.
void VMR_ENGINE_IMPL::post_parameter(int command, int chain, int object, int param, float value) {
  const int64_t address = int64_t{chain} << 32 | int64_t{object} << 16 | param;
  post(cmd_address_parameter, static_cast<double>(address));
  post(command, value);
}

void VMR_ENGINE_IMPL::set_addressed_parameter(int command, float value) {
  const VMR_CHAINSETUP& setup = *csetup;
  const auto chain = static_cast<size_t>(parameter_address >> 32);
  const auto object = static_cast<size_t>(parameter_address >> 16 & 0xffff);
  const int param = parameter_address & 0xffff;
  // Chains count from 0 and objects from 1, so object 0 names nothing. A negative chain turns into
  // a huge size_t and fails the size test.
  if (chain >= setup.chains.size() || object == 0) return;
  const auto& chainops = setup.chains[chain]->chain_operators();
  const auto& controllers = setup.chains[chain]->controllers();
  if (command == cmd_controller_value) {
    if (object <= controllers.size()) controllers[object - 1]->set_parameter(param, value);
  } else if (object <= chainops.size()) {
    CHAIN_OPERATOR& chainop = *chainops[object - 1];
    // A running engine has the operator glide to the value; otherwise it is set directly, as it is
    // for controllers in both cases.
    if (running)
      chainop.glide_parameter(param, value);
    else
      chainop.set_parameter(param, value);
  }
}

void VMR_ENGINE::wake_up() { sem_post(&impl_repp->wake_ups); }

bool VMR_ENGINE::wait_for_commands() {
  sem_t* const wake_ups = &impl_repp->wake_ups;
  // An absolute deadline, taken once, so that signals interrupting the wait don't lengthen it.
  const timespec deadline = hxu_deadline(5);
  while (sem_clockwait(wake_ups, CLOCK_MONOTONIC, &deadline) != 0)
    if (errno != EINTR) return false;
  // Takes the posts that are left, so that many commands cause one wake-up. Their commands were
  // queued before the posts and are found by the next check_command_queue().
  while (sem_trywait(wake_ups) == 0) {
  }
  return true;
}

void VMR_ENGINE_IMPL::post_stop() {
  // Until check_command_queue() clears the flag, further requests don't post the semaphore again.
  if (!stop_posted.exchange(true)) sem_post(&wake_ups);
}

void VMR_ENGINE::check_command_queue() {
  if (impl_repp->stop_posted.exchange(false)) impl_repp->interpret(*this, engine_cmd_stop, 0);
  REALTIME_VALUE_QUEUE& commands = impl_repp->commands;
  while (!commands.is_empty()) {
    const COMMAND_PAIR& first = commands.front();
    // The poster raises the semaphore only after its push, so a driver that waits is woken again
    // for this entry.
    if (commands.is_dummy(first)) return;  // somebody is posting: next time
    const auto [command, value] = first;
    if (command == engine_cmd_exit) {
      impl_repp->transport_hold = true;
      impl_repp->interpret(*this, engine_cmd_stop, 0);
      while (!commands.is_empty()) commands.pop_front();
      Log(VMR_LOGGER::SYSTEM, "volmira_queue: exit!");
      impl_repp->driver->exit();
      return;
    }
    impl_repp->interpret(*this, command, value);
    // Popped and uncounted only after it has been carried out, so has_pending_commands() stays
    // true meanwhile.
    commands.pop_front();
    --impl_repp->pending_commands;
  }
}

// Works in two rounds: commands that need no chain return from the first switch, and the rest go
// on only when the active index names an existing chain.
void VMR_ENGINE_IMPL::interpret(VMR_ENGINE& engine, int command, double value) {
  VMR_CHAINSETUP& setup = *csetup;
  const int index = whole_number(value);
  const auto samples = static_cast<int64_t>(value);
  const int active = setup.active_chain_index_rep;
  CHAIN* chain = active >= 0 && active < static_cast<int>(setup.chains.size())
                     ? setup.chains[active].get()
                     : nullptr;

  switch (command) {
    case VMR_ENGINE::engine_cmd_prepare:
    case VMR_ENGINE::engine_cmd_start:
      if (command == VMR_ENGINE::engine_cmd_prepare) {
        if (!prepared) engine.prepare_operation();
      } else if (!running) {
        Log(VMR_LOGGER::OBJECTS, "Request start");
        driver->start();
      }
      // Lowered only after the attempt to prepare, so a waiter that reads pending_starts before
      // prepared can't find both clear in between. If the engine isn't prepared now, no stop will
      // follow to wake the waiters, so end() does it.
      --pending_starts;
      if (!prepared) end("Signaling stop", prepared);
      return;
    case VMR_ENGINE::engine_cmd_stop:
      if (!prepared) return;
      Log(VMR_LOGGER::OBJECTS, "Request stop");
      driver->stop();
      return;

    case VMR_ENGINE::engine_cmd_rewind:
    case VMR_ENGINE::engine_cmd_forward:
      seek_stopped(engine, [&] {
        // Worked out after the stop, so it counts from where the engine came to rest. At 10
        // seconds, a rewind by 3 gives a delta of -3 and a seek to 7.
        const double delta = command == VMR_ENGINE::engine_cmd_rewind ? -value : value;
        setup.seek_position_in_seconds(setup.position_in_seconds_ceiling() + delta);
      });
      return;
    case VMR_ENGINE::engine_cmd_set_position:
      seek_stopped(engine, [&] {
        setup.seek_position_in_seconds(value);
        engine.init_engine_state();
      });
      return;
    case VMR_ENGINE::engine_cmd_set_position_samples:
      engine.set_position_samples(samples);
      return;
    case VMR_ENGINE::engine_cmd_set_position_samples_live:
      engine.set_position_live(samples);
      return;

    case VMR_ENGINE::engine_cmd_transport_hold_on:
      transport_hold = true;
      return;
    case VMR_ENGINE::engine_cmd_transport_hold_off:
      transport_hold = false;
      return;
    case cmd_address_parameter:
      parameter_address = static_cast<int64_t>(value);
      return;
    case cmd_chain_operator_value:
    case cmd_controller_value:
      set_addressed_parameter(command, static_cast<float>(value));
      return;
    case VMR_ENGINE::engine_cmd_select_chain:
      // Stored unchecked: the next command tests the range above, and an index outside it leaves
      // that command without a chain.
      setup.active_chain_index_rep = index;
      return;
  }

  if (!chain) return;
  switch (command) {
    case VMR_ENGINE::engine_cmd_toggle_muting:
      chain->toggle_muting();
      return;
    case VMR_ENGINE::engine_cmd_toggle_bypass:
      chain->toggle_processing();
      return;
    case VMR_ENGINE::engine_cmd_select_chain_operator: {
      // Operators count from 1, and 0 stands for none. With two operators, 2 is selected, while 3
      // stores 0 and leaves the chain's own selection as it was.
      const bool exists = index <= chain->number_of_chain_operators();
      setup.active_chainop_index_rep = exists ? index : 0;
      if (exists) chain->select_chain_operator(index);
      return;
    }
    case VMR_ENGINE::engine_cmd_select_chain_operator_parameter:
      setup.active_chainop_param_index_rep = index;
      chain->select_chain_operator_parameter(index);
      return;
    case VMR_ENGINE::engine_cmd_set_chain_operator_parameter:
      chain->set_chain_operator_parameter(static_cast<float>(value));
      return;
    case VMR_ENGINE::engine_cmd_select_controller: {
      const bool exists = index <= chain->number_of_controllers();
      setup.active_ctrl_index_rep = exists ? index : 0;
      if (exists) chain->select_controller(index);
      return;
    }
    case VMR_ENGINE::engine_cmd_select_controller_parameter:
      setup.active_ctrl_param_index_rep = index;
      chain->select_controller_parameter(index);
      return;
    case VMR_ENGINE::engine_cmd_set_controller_parameter:
      chain->set_controller_parameter(static_cast<float>(value));
      return;
  }
}

// Puts the seek between a stop and a restart when the engine was running, and just seeks
// otherwise. As the template is defined here, its callers have to be in this source file.
template <typename Seek>
void VMR_ENGINE_IMPL::seek_stopped(VMR_ENGINE& engine, Seek seek) {
  const bool was_running = engine.status() == VMR_ENGINE::engine_status_running;
  if (was_running) {
    ++pending_starts;  // who waits for a stop must not take this one for it
    Log(VMR_LOGGER::SYSTEM, "conditional stop");
    engine.stop_operation();
  }
  const bool sounded = was_running && sounds;
  seek();
  forget_sound_at_beginning(sounded);
  if (was_running) {
    engine.prepare_operation();
    engine.start_operation();
    // Put back after the restart, so that the seek counts as part of the same run.
    sounds = sounded;
    --pending_starts;
  }
}

void VMR_ENGINE::set_position_samples(int64_t position) {
  impl_repp->seek_stopped(*this, [&] { set_position_live(position); });
}

void VMR_ENGINE::set_position_live(int64_t position) {
  impl_repp->csetup.load()->seek_position_in_samples(position);
  init_engine_state();
}

void VMR_ENGINE::exec(bool batch_mode) {
  VMR_ENGINE_IMPL& impl = *impl_repp;
  DBC_REQUIRE(impl.csetup != nullptr, "csetup_repp != 0");
  impl.executing = true;
  impl.batch_mode = batch_mode;
  Log(VMR_LOGGER::SUBSYSTEM, "Engine init - Driver start");
  if (impl.driver->exec(this) < 0) {
    impl.driver_errors += 1;
    Log(VMR_LOGGER::INFO,
        "WARNING: Engine has raised an error! Possible causes: connection lost "
        "to system services, unable to adapt to changes in operating "
        "environment, etc.");
  }
  if (impl.output_errors > 0)
    Log(VMR_LOGGER::INFO,
        "WARNING: An output object has raised an error! Possible causes: Out "
        "of disk space, permission denied, unable to launch external "
        "applications needed in procesing, etc.");
  // Comes before end(), so that wait_for_exit() returns only after the clean-up.
  cleanup();
  Log(VMR_LOGGER::OBJECTS, "Engine state when finishing: ", status());
  impl.end("Signaling exit", impl.executing);
}

void VMR_ENGINE_IMPL::end(const char* message, std::atomic<bool>& state) {
  // The state changes under the lock, so a waiter can't test it, miss the broadcast and then
  // sleep. Waits for a stop and for an exit share the condition, hence a broadcast.
  SCOPED_MUTEX_LOCK guard(&lock);
  state = false;
  Log(VMR_LOGGER::SYSTEM, message);
  pthread_cond_broadcast(&changed);
}

bool VMR_ENGINE::wait_for_stop(int seconds) {
  const int result = hxu_pthread_timed_wait(&impl_repp->lock, &impl_repp->changed, seconds,
                                            [&] { return !is_busy(); });
  Log(VMR_LOGGER::SYSTEM, hxu_timed_wait_result_text(result, "wait_for_stop"));
  return result == 0;
}

bool VMR_ENGINE::wait_for_exit(int seconds) {
  // This already holds before exec() has set executing, so a wait makes sense only after that.
  const int result = hxu_pthread_timed_wait(&impl_repp->lock, &impl_repp->changed, seconds,
                                            [&] { return !impl_repp->executing; });
  Log(VMR_LOGGER::INFO, hxu_timed_wait_result_text(result, "(vmr_main) wait_for_exit"));
  return result == 0;
}
