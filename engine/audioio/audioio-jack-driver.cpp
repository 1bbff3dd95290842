// The manager as the engine's driver.
#include <algorithm>
#include <utility>

#include "audioio/audioio-jack-manager.h"
#include "audioio/audioio-jack.h"
#include "base/dbc.h"
#include "base/sample-conversion.h"
#include "base/vmr-logger.h"

namespace {

constexpr char kUnit[] = "audioio_jack_manager";
constexpr MODULE_LOG Log(kUnit);

}  // namespace

// The engine's thread.

bool AUDIO_IO_JACK_MANAGER::is_ready() const {
  // process_period() counts on periods of buffersize_rep samples, so a server that runs with
  // another size is not ready.
  return is_open() && !shutdown_request() &&
         jack_get_buffer_size(client_) == static_cast<jack_nframes_t>(buffersize_rep);
}

// Handles commands on the calling thread until is_over(), while process() runs the engine on the
// server's thread. Both work on the engine under engine_lock_, and engine_ is set only for the
// time of this call.
int AUDIO_IO_JACK_MANAGER::exec(VMR_DRIVEN_ENGINE* engine) {
  Log(VMR_LOGGER::SYSTEM, "driver exec");
  {
    // The server calls back from the moment when the client is active.
    const std::lock_guard lock(engine_lock_);
    engine_ = engine;
    exit_request_ = false;
    transport_.engine_has_led();
    next_step_ = {};
    engine->init_engine_state();
    set_executing(engine);
    if (!shutdown_request()) activate_server_connection();
    // This must follow the activation, without which leads_transport() is false. A transport that
    // already rolls is left where it is.
    if (leads_transport()) {
      const jack_transport_state_t state = jack_transport_query(client_, nullptr);
      if (state == JackTransportStopped || state == JackTransportSynching) locate_transport();
    }
  }

  int result = 0;
  while (!is_over(result))
    if (engine->wait_for_commands()) check_commands();

  if (connection_active_) deactivate_server_connection();
  if (shutdown_request())
    for (const auto& node : node_list_rep)
      node->object->report_error(server_gone_ ? "The audio server has ended."
                                              : "The audio server has changed its period.");
  // With the lock held, a callback that still comes finds either a whole engine or none, and
  // leaves its period silent in the latter case.
  const std::lock_guard lock(engine_lock_);
  if (engine->is_prepared()) engine->stop_operation();
  engine_ = nullptr;
  set_executing(nullptr);
  return result;
}

bool AUDIO_IO_JACK_MANAGER::is_over(int& result) const {
  const int status = engine_->status();
  // The order decides the result: after an exit request or a finished batch it stays 0, even if
  // the server is gone as well.
  if (exit_request_) {
    Log(VMR_LOGGER::SYSTEM, "exit request in exec");
  } else if (engine_->batch_mode() && (status == VMR_DRIVEN_ENGINE::engine_status_finished ||
                                       status == VMR_DRIVEN_ENGINE::engine_status_error)) {
    Log(VMR_LOGGER::SYSTEM, "batch finished in exec");
  } else if (shutdown_request()) {
    Log(VMR_LOGGER::SYSTEM, "problems with JACK callbacks");
    result = -1;
  } else if (engine_->batch_mode() && !connection_active_) {
    result = -1;  // no period would ever come
  } else {
    return false;
  }
  return true;
}

void AUDIO_IO_JACK_MANAGER::check_commands() {
  const std::lock_guard lock(engine_lock_);
  follow_transport();
  // Taken after follow_transport(), so that only a move made by a command is passed on to the
  // transport, and not one that came from there.
  const int64_t before = engine_->current_position_in_samples();
  engine_->check_command_queue();
  if (engine_->current_position_in_samples() != before && !exit_request_ && leads_transport())
    locate_transport();
}

void AUDIO_IO_JACK_MANAGER::follow_transport() {
  // The exchange leaves WAIT behind, so each step is carried out once.
  const auto [order, position] = std::exchange(next_step_, {});
  if (order == JACK_TRANSPORT_FOLLOWER::WAIT) return;
  if (order == JACK_TRANSPORT_FOLLOWER::STOP) {
    if (engine_->is_prepared()) engine_->stop_operation();
    return;
  }

  if (position != engine_->current_position_in_samples()) {
    if (order == JACK_TRANSPORT_FOLLOWER::START || !engine_->is_running())
      engine_->set_position_samples(position);
    else
      engine_->set_position_live(position);
  }
  // LOCATE ends with an engine that is prepared but doesn't run; START and FINISH go on to start
  // it.
  if (!engine_->is_prepared()) engine_->prepare_operation();
  if (order == JACK_TRANSPORT_FOLLOWER::LOCATE) return;
  if (!engine_->is_running()) engine_->start_operation();
  if (order == JACK_TRANSPORT_FOLLOWER::FINISH) {
    // Between the server's periods, so it isn't heard.
    for (const auto& node : node_list_rep)
      for (PORT& port : node->ports) std::fill(port.buffer.begin(), port.buffer.end(), 0.0f);
    // No input was fetched for this extra iteration, so without the cleared buffers it would take
    // old samples again.
    engine_->engine_iteration();
    engine_->check_stop_conditions();
  }
}

bool AUDIO_IO_JACK_MANAGER::leads_transport() const {
  return (transport_mode_ & kSend) && connection_active_ && !shutdown_request();
}

void AUDIO_IO_JACK_MANAGER::locate_transport() {
  jack_transport_locate(client_, engine_->current_position_in_samples());
  transport_.engine_has_led();
}

void AUDIO_IO_JACK_MANAGER::start() {
  Log(VMR_LOGGER::SYSTEM, "driver start");
  DBC_REQUIRE(!engine_->is_running(), "is_running() != true");
  if (!engine_->is_prepared()) engine_->prepare_operation();
  engine_->start_operation();
  if (leads_transport()) jack_transport_start(client_);
  transport_.engine_has_led();
}

void AUDIO_IO_JACK_MANAGER::stop() {
  Log(VMR_LOGGER::SYSTEM, "driver stop");
  // An engine that is held before it has started has no part in what the transport does.
  if (leads_transport() && (engine_->is_running() || !engine_->transport_hold()))
    jack_transport_stop(client_);
  transport_.engine_has_led();
  if (engine_->is_prepared()) engine_->stop_operation();
}

void AUDIO_IO_JACK_MANAGER::exit() {
  Log(VMR_LOGGER::SYSTEM, "driver exit");
  // From here on process() leaves the engine alone, and is_over() ends exec().
  exit_request_ = true;
  if (engine_->is_prepared()) engine_->stop_operation();
}

void AUDIO_IO_JACK_MANAGER::set_executing(VMR_DRIVEN_ENGINE* engine) {
  const std::lock_guard lock(executing_lock_);
  executing_ = engine;
}

// The server's real-time thread.

/// Most commands take less time than these tries, some microseconds. A period that is lost because
/// somebody moves a fader can be heard.
bool AUDIO_IO_JACK_MANAGER::try_engine_lock() {
  // The real-time thread must not block, so it gives up after these tries. After true the caller
  // owns the lock and has to adopt it in a guard.
  for (int tries = 1000; tries > 0; --tries) {
    if (engine_lock_.try_lock()) return true;
    __builtin_ia32_pause();
  }
  return false;
}

int AUDIO_IO_JACK_MANAGER::process(jack_nframes_t frames) {
  const PERIOD_SCOPE period;
  period_start_ = jack_last_frame_time(client_);
  // A period of 1024 frames that starts at 4096 lets the next one be expected at 5120; if that
  // starts at 6144, periods were skipped. The flag stays set until note_lost() has dealt with it,
  // even if the engine can't be reached in this period.
  was_late_ = was_late_ || period_start_ != next_start_;
  next_start_ = period_start_ + frames;
  if (!run_engine(frames)) silence_outputs(frames);
  return 0;
}

bool AUDIO_IO_JACK_MANAGER::run_engine(jack_nframes_t frames) {
  if (exit_request_ || shutdown_request() || !try_engine_lock()) return false;
  const std::lock_guard lock(engine_lock_, std::adopt_lock);
  if (!engine_) return false;
  const bool plays = period_is_due();
  note_lost(plays);
  if (plays) process_period(frames);
  return plays;
}

/// An engine that follows the transport needs some more periods to catch up: these are lost, too.
/// So is the end, when it comes too late for that.
void AUDIO_IO_JACK_MANAGER::note_lost(bool plays) {
  const bool finishes = next_step_.order == JACK_TRANSPORT_FOLLOWER::FINISH;
  if (!plays && !finishes && engine_->is_running()) return;
  // The cast keeps the difference right when the server's 32-bit frame counter wraps: from
  // 4294966784 to 512 it is 1024 frames.
  if ((plays || finishes) && was_late_ && played_until_)
    lost_ += static_cast<jack_nframes_t>(period_start_ - *played_until_);
  was_late_ = false;
  // Without an end of play to count from, the time in which the engine stands still isn't taken
  // for a loss at the next start.
  if (plays)
    played_until_ = next_start_;
  else
    played_until_.reset();
}

void AUDIO_IO_JACK_MANAGER::silence_outputs(jack_nframes_t frames) {
  // This also runs when the lock was refused, so it goes by a list of its own instead of
  // node_list_rep, and reads the pointer just once.
  const std::vector<jack_port_t*>* const outputs = outputs_;
  if (!outputs) return;
  for (jack_port_t* port : *outputs)
    if (auto* const buffer = static_cast<float*>(jack_port_get_buffer(port, frames)))
      std::fill_n(buffer, frames, 0.0f);
}

bool AUDIO_IO_JACK_MANAGER::period_is_due() {
  if (!(transport_mode_ & kReceive))
    return engine_->status() == VMR_DRIVEN_ENGINE::engine_status_running;
  jack_position_t position;
  const jack_transport_state_t state = jack_transport_query(client_, &position);
  const JACK_TRANSPORT_FOLLOWER::STEP step = transport_.next(state, position.frame, *engine_);
  if (step.order == JACK_TRANSPORT_FOLLOWER::PLAY) return true;
  if (step.order != JACK_TRANSPORT_FOLLOWER::WAIT) {
    // Seeking and preparing may take too long for this thread, so check_commands() does them on
    // the engine's. A newer step replaces one that hasn't been taken yet.
    next_step_ = step;
    engine_->wake_up();
  }
  return false;
}

void AUDIO_IO_JACK_MANAGER::process_period(jack_nframes_t frames) {
  const auto period = static_cast<jack_nframes_t>(buffersize_rep);
  DBC_CHECK(frames == period, "current->buffersize_rep == static_cast<long int>(nframes)");
  // Keeps the copies inside both buffers if the sizes differ: with 512 frames and a period of
  // 1024, an input gets 512 samples and 512 zeros.
  const jack_nframes_t common = std::min(frames, period);

  for (const auto& node : node_list_rep) {
    for (PORT& port : node->ports) {
      port.written = false;
      if (!port.handle || node->object->io_mode() != AUDIO_IO::io_read) continue;
      const auto* const source = static_cast<float*>(jack_port_get_buffer(port.handle, frames));
      if (!source) continue;
      std::transform(source, source + common, port.buffer.begin(), finite_sample);
      std::fill(port.buffer.begin() + common, port.buffer.end(), 0.0f);
    }
  }
  engine_->engine_iteration();
  for (const auto& node : node_list_rep) {
    for (const PORT& port : node->ports) {
      if (!port.handle || node->object->io_mode() == AUDIO_IO::io_read) continue;
      auto* const target = static_cast<float*>(jack_port_get_buffer(port.handle, frames));
      if (!target) continue;
      // A port that wasn't written in this iteration gives silence rather than the samples of an
      // earlier one.
      const jack_nframes_t there = port.written ? common : 0;
      std::copy_n(port.buffer.begin(), there, target);
      std::fill_n(target + there, frames - there, 0.0f);
    }
  }
  // Comes after the outputs are copied, so that the period in which the engine stops is still
  // heard.
  engine_->check_stop_conditions();
}

int AUDIO_IO_JACK_MANAGER::sync(jack_transport_state_t state, int64_t frame) {
  const PERIOD_SCOPE period;
  // Noted before the lock is tried, so that it isn't missed when the engine is busy.
  if (state == JackTransportStopped) transport_.transport_has_moved();
  // The answer 0 means not ready: the server holds the transport back and asks again, so a refused
  // lock only delays the start.
  if (exit_request_ || shutdown_request() || !try_engine_lock()) return 0;
  const std::lock_guard lock(engine_lock_, std::adopt_lock);
  return engine_ && transport_.is_ready(frame, *engine_);
}
