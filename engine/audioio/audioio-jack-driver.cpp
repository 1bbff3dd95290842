// The manager as the engine's driver.
#include <algorithm>
#include <cstdio>
#include <utility>

#include "audioio/audioio-jack-manager.h"
#include "audioio/audioio-jack.h"
#include "base/dbc.h"
#include "base/hxu_locks.h"
#include "base/vmr-logger.h"
#include "setup/vmr-chainsetup.h"
#include "setup/vmr-engine.h"

namespace {

constexpr char kUnit[] = "audioio_jack_manager";

void Log(int level, const char* text) { VMR_LOGGER::instance().log_message(level, kUnit, text); }

}  // namespace

// The engine's thread.

bool AUDIO_IO_JACK_MANAGER::is_ready() const {
  return is_open() && !shutdown_request() &&
         jack_get_buffer_size(client_) == static_cast<jack_nframes_t>(buffersize_rep);
}

int AUDIO_IO_JACK_MANAGER::exec(VMR_ENGINE* engine, VMR_CHAINSETUP* csetup) {
  Log(VMR_LOGGER::SYSTEM, "driver exec");
  {
    // The server calls back from the moment when the client is active.
    const std::lock_guard lock(engine_lock_);
    engine_ = engine;
    csetup_ = csetup;
    exit_request_ = false;
    transport_starts_ = transport_stops_ = stopped_periods_ = 0;
    pending_target_ = -1;
    transport_relocates_ = false;
    engine->init_engine_state();
    set_executing(engine);
    if (!shutdown_request()) activate_server_connection();
    if (connection_active_ && (transport_mode_ & kSend) &&
        jack_transport_query(client_, nullptr) == JackTransportStopped)
      jack_transport_locate(client_, engine->current_position_in_samples());
  }

  int result = 0;
  while (!is_over(result)) {
    engine->wait_for_commands();
    check_commands();
  }

  if (connection_active_) deactivate_server_connection();
  const std::lock_guard lock(engine_lock_);
  if (engine->is_prepared()) engine->stop_operation();
  engine_ = nullptr;
  csetup_ = nullptr;
  set_executing(nullptr);
  return result;
}

bool AUDIO_IO_JACK_MANAGER::is_over(int& result) const {
  const int status = engine_->status();
  if (exit_request_) {
    Log(VMR_LOGGER::SYSTEM, "exit request in exec");
  } else if (engine_->batch_mode() && (status == VMR_ENGINE::engine_status_finished ||
                                       status == VMR_ENGINE::engine_status_error)) {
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
  const int64_t before = engine_->current_position_in_samples();
  engine_->check_command_queue();
  const int64_t position = engine_->current_position_in_samples();
  if (position != before && position != pending_target_ && (transport_mode_ & kSend) &&
      connection_active_ && !exit_request_) {
    jack_transport_locate(client_, position);
    transport_relocates_ = true;
  }
  if (!engine_->is_running()) pending_target_ = -1;  // it has arrived
}

void AUDIO_IO_JACK_MANAGER::start() {
  Log(VMR_LOGGER::SYSTEM, "driver start");
  DBC_REQUIRE(!engine_->is_running(), "is_running() != true");
  if (!engine_->is_prepared()) engine_->prepare_operation();
  engine_->start_operation();
  // A start that came from the transport isn't sent back to it.
  if (transport_starts_ == 0 && (transport_mode_ & kSend) && connection_active_)
    jack_transport_start(client_);
  transport_starts_ = stopped_periods_ = 0;
}

void AUDIO_IO_JACK_MANAGER::stop() {
  Log(VMR_LOGGER::SYSTEM, "driver stop");
  // When this client can't go on, the others still can.
  if (transport_stops_ == 0 && (transport_mode_ & kSend) && connection_active_ &&
      !shutdown_request())
    jack_transport_stop(client_);
  transport_stops_ = 0;
  if (engine_->is_prepared()) engine_->stop_operation();
}

void AUDIO_IO_JACK_MANAGER::exit() {
  Log(VMR_LOGGER::SYSTEM, "driver exit");
  exit_request_ = true;
  if (engine_->is_prepared()) engine_->stop_operation();
}

void AUDIO_IO_JACK_MANAGER::set_executing(VMR_ENGINE* engine) {
  SCOPED_MUTEX_LOCK lock(&exit_mutex_);
  executing_ = engine;
  pthread_cond_broadcast(&exit_condition_);
}

void AUDIO_IO_JACK_MANAGER::wait_for_exit() {
  const int result = hxu_pthread_timed_wait(&exit_mutex_, &exit_condition_, 5,
                                            [this] { return executing_ == nullptr; });
  Log(VMR_LOGGER::INFO,
      hxu_timed_wait_result_text(result, "(audioio_jack_manager) wait_for_exit").c_str());
}

// The server's real-time thread.

/// Most commands take less time than these tries, some microseconds. A period that is lost because
/// somebody moves a fader can be heard.
bool AUDIO_IO_JACK_MANAGER::try_engine_lock() {
  for (int tries = 1000; tries > 0; --tries) {
    if (engine_lock_.try_lock()) return true;
    __builtin_ia32_pause();
  }
  return false;
}

int AUDIO_IO_JACK_MANAGER::process(jack_nframes_t frames) {
  if (!run_engine(frames)) silence_outputs(frames);
  return 0;
}

bool AUDIO_IO_JACK_MANAGER::run_engine(jack_nframes_t frames) {
  if (exit_request_ || shutdown_request() || !try_engine_lock()) return false;
  const std::lock_guard lock(engine_lock_, std::adopt_lock);
  if (!engine_ || !period_is_due() || engine_->status() == VMR_ENGINE::engine_status_finished)
    return false;
  process_period(frames);
  return true;
}

void AUDIO_IO_JACK_MANAGER::silence_outputs(jack_nframes_t frames) {
  const std::vector<jack_port_t*>* const outputs = outputs_;
  if (!outputs) return;
  for (jack_port_t* port : *outputs)
    if (auto* const buffer = static_cast<float*>(jack_port_get_buffer(port, frames)))
      std::fill_n(buffer, frames, 0.0f);
}

bool AUDIO_IO_JACK_MANAGER::period_is_due() {
  if (!(transport_mode_ & kReceive)) return engine_->is_running();
  jack_position_t position;
  const jack_transport_state_t state = jack_transport_query(client_, &position);
  if (engine_->transport_hold()) return false;
  switch (state) {
    case JackTransportRolling:
    case JackTransportLooping:
      stopped_periods_ = 0;
      if (engine_->is_running() && position.frame == engine_->current_position_in_samples()) {
        pending_target_ = -1;
        return true;
      }
      // The engine has just gone where the transport will be in the next period.
      if (!transport_relocates_) follow_transport(position.frame);
      return false;
    case JackTransportStarting:
      ++stopped_periods_;
      return false;
    default:
      ++stopped_periods_;
      if (std::exchange(position_missed_, false)) follow_stopped_transport(position.frame);
      if (engine_->is_running() && stopped_periods_ > 3) {
        ++transport_stops_;
        engine_->post_command(VMR_ENGINE::engine_cmd_stop, 0);
      }
      return false;
  }
}

void AUDIO_IO_JACK_MANAGER::process_period(jack_nframes_t frames) {
  const auto period = static_cast<jack_nframes_t>(buffersize_rep);
  if (frames != period) {
    dbc_warn("DBC_CHECK", "current->buffersize_rep == static_cast<long int>(nframes)", kUnit,
             __LINE__);
    std::fprintf(stderr, "JACK_MANAGER: invalid nframes! buffersize=%d, nframes=%u\n",
                 buffersize_rep, frames);
  }
  const jack_nframes_t common = std::min(frames, period);

  for (const auto& node : node_list_rep) {
    for (PORT& port : node->ports) {
      port.written = false;
      if (!port.handle || node->object->io_mode() != AUDIO_IO::io_read) continue;
      const auto* const source = static_cast<float*>(jack_port_get_buffer(port.handle, frames));
      if (!source) continue;
      std::copy_n(source, common, port.buffer.begin());
      std::fill(port.buffer.begin() + common, port.buffer.end(), 0.0f);
    }
  }
  engine_->engine_iteration();
  for (const auto& node : node_list_rep) {
    for (const PORT& port : node->ports) {
      if (!port.handle || node->object->io_mode() == AUDIO_IO::io_read) continue;
      auto* const target = static_cast<float*>(jack_port_get_buffer(port.handle, frames));
      if (!target) continue;
      const jack_nframes_t there = port.written ? common : 0;
      std::copy_n(port.buffer.begin(), there, target);
      std::fill_n(target + there, frames - there, 0.0f);
    }
  }
  engine_->check_stop_conditions();
}

int AUDIO_IO_JACK_MANAGER::sync(jack_transport_state_t state, int64_t frame) {
  if (exit_request_ || shutdown_request()) return 0;
  // A standing transport tells a new position only once.
  position_missed_ = !try_engine_lock();
  if (position_missed_) return 0;
  const std::lock_guard lock(engine_lock_, std::adopt_lock);
  transport_relocates_ = false;
  if (!engine_ || engine_->transport_hold()) return 0;
  const int64_t position = engine_->current_position_in_samples();
  switch (state) {
    case JackTransportStopped:
      follow_stopped_transport(frame);
      return 0;
    case JackTransportStarting:
      if (frame != position) {
        if (pending_target_ != frame) seek_engine_to_transport(frame);
        return 0;
      }
      if (engine_->is_prepared() && engine_->is_running()) {
        pending_target_ = -1;
        return 1;
      }
      ++transport_starts_;
      engine_->post_command(VMR_ENGINE::engine_cmd_start, 0);
      return 0;
    default:
      follow_transport(frame);
      return 1;
  }
}

void AUDIO_IO_JACK_MANAGER::follow_stopped_transport(int64_t frame) {
  if (frame != engine_->current_position_in_samples() && frame != pending_target_)
    seek_engine_to_transport(frame);
}

void AUDIO_IO_JACK_MANAGER::seek_engine_to_transport(int64_t frame) {
  pending_target_ = frame;
  engine_->post_command(VMR_ENGINE::engine_cmd_set_position_samples, static_cast<double>(frame));
  engine_->post_command(VMR_ENGINE::engine_cmd_prepare, 0);
}

/// The transport rolls and the engine isn't there. A running engine is sent ahead, where it waits.
void AUDIO_IO_JACK_MANAGER::follow_transport(int64_t frame) {
  const bool finite = engine_->has_finite_length();
  const int64_t length = finite ? csetup_->length_in_samples() : 0;
  if (!engine_->is_running()) {
    if (engine_->status() == VMR_ENGINE::engine_status_finished || (finite && frame > length))
      return;
    if (engine_->is_prepared() && frame == engine_->current_position_in_samples()) {
      engine_->start_operation();
      transport_starts_ = 0;
      return;
    }
    ++transport_starts_;
    engine_->post_command(VMR_ENGINE::engine_cmd_start, 0);
    return;
  }
  if (finite && frame >= length) {
    ++transport_stops_;
    engine_->post_command(VMR_ENGINE::engine_cmd_stop, 0);
    return;
  }
  const int period = buffersize_rep;
  if (pending_target_ != -1) {
    const int64_t next = frame + period;
    if (pending_target_ >= next && next >= pending_target_ - int64_t{period} * seek_ahead_) return;
    // It came too late, or the transport has jumped.
    const int most = 65536 / period;
    seek_ahead_ = seek_ahead_ < most ? 2 * seek_ahead_ : most;
  }
  pending_target_ = frame + int64_t{period} * seek_ahead_;
  engine_->post_command(VMR_ENGINE::engine_cmd_set_position_samples_live,
                        static_cast<double>(pending_target_));
}
