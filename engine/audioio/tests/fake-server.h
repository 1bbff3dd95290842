// An audio server and an engine without threads: the test gives the periods and sees every call.
// For one source file of a program, which links neither the engine nor a server.
#pragma once

#include <jack/jack.h>

#include <cstdlib>
#include <deque>
#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "audioio/audioio-jack-manager.h"
#include "setup/vmr-engine.h"

struct FAKE_SERVER {
  jack_nframes_t period = 1024, rate = 48000;
  jack_transport_state_t state = JackTransportStopped;
  jack_nframes_t frame = 0;
  bool refuses_activation = false;
  std::map<std::string, std::vector<float>> ports;  ///< the samples, by short name
  std::map<std::string, jack_nframes_t> latencies;  ///< in frames; the others have none
  std::vector<std::string> terminals, calls;        ///< others' ports; what the client did

  JackProcessCallback process = nullptr;
  JackSyncCallback sync = nullptr;
  JackBufferSizeCallback resized = nullptr;
  JackShutdownCallback shut_down = nullptr;
  void* manager = nullptr;

  int tick() { return process(period, manager); }
  int ask() {
    jack_position_t position{};
    position.frame = frame;
    return sync(state, &position, manager);
  }
};
static FAKE_SERVER server;

struct FAKE_ENGINE {
  VMR_ENGINE_DRIVER* driver = nullptr;
  bool prepared = false, running = false, batch = false, hold = false;
  int status = VMR_ENGINE::engine_status_stopped;
  int64_t position = 0;
  std::deque<std::pair<int, double>> commands;
  std::function<void()> iteration = [] {};
  /// What happens while the engine's thread waits for commands, one each time. After the last one
  /// the run ends.
  std::deque<std::function<void()>> steps;
};
static FAKE_ENGINE engine;

extern "C" {
jack_client_t* jack_client_new(const char* name) {
  server.calls.push_back(std::string("open ") + name);
  return reinterpret_cast<jack_client_t*>(&server);
}
int jack_client_close(jack_client_t*) {
  server.calls.push_back("close");
  return 0;
}
jack_nframes_t jack_get_sample_rate(jack_client_t*) { return server.rate; }
jack_nframes_t jack_get_buffer_size(jack_client_t*) { return server.period; }
int jack_set_process_callback(jack_client_t*, JackProcessCallback callback, void* manager) {
  server.process = callback;
  server.manager = manager;
  return 0;
}
int jack_set_sample_rate_callback(jack_client_t*, JackSampleRateCallback, void*) { return 0; }
int jack_set_buffer_size_callback(jack_client_t*, JackBufferSizeCallback callback, void*) {
  server.resized = callback;
  return 0;
}
void jack_on_shutdown(jack_client_t*, JackShutdownCallback callback, void*) {
  server.shut_down = callback;
}
int jack_set_sync_callback(jack_client_t*, JackSyncCallback callback, void*) {
  server.sync = callback;
  return 0;
}
int jack_activate(jack_client_t*) {
  server.calls.push_back("activate");
  return server.refuses_activation ? -1 : 0;
}
int jack_deactivate(jack_client_t*) {
  server.calls.push_back("deactivate");
  return 0;
}

using FAKE_PORT = std::pair<const std::string, std::vector<float>>;
jack_port_t* jack_port_register(jack_client_t*, const char* name, const char*, unsigned long,
                                unsigned long) {
  const auto [port, is_new] = server.ports.try_emplace(name, 8192);
  return is_new ? reinterpret_cast<jack_port_t*>(&*port) : nullptr;
}
int jack_port_unregister(jack_client_t*, jack_port_t* port) {
  return server.ports.erase(reinterpret_cast<FAKE_PORT*>(port)->first) == 1 ? 0 : -1;
}
const char* jack_port_name(const jack_port_t* port) {
  return reinterpret_cast<const FAKE_PORT*>(port)->first.c_str();
}
void* jack_port_get_buffer(jack_port_t* port, jack_nframes_t) {
  return reinterpret_cast<FAKE_PORT*>(port)->second.data();
}
jack_nframes_t jack_port_get_total_latency(jack_client_t*, jack_port_t* port) {
  return server.latencies[jack_port_name(port)];
}
const char** jack_get_ports(jack_client_t*, const char*, const char*, unsigned long) {
  auto** const names =
      static_cast<const char**>(std::calloc(server.terminals.size() + 1, sizeof(char*)));
  for (size_t n = 0; n < server.terminals.size(); ++n) names[n] = server.terminals[n].c_str();
  return names;
}
int jack_connect(jack_client_t*, const char* source, const char* destination) {
  server.calls.push_back(std::string(source) + " > " + destination);
  return 0;
}

jack_transport_state_t jack_transport_query(const jack_client_t*, jack_position_t* position) {
  if (position) position->frame = server.frame;
  return server.state;
}
void jack_transport_start(jack_client_t*) { server.calls.push_back("start"); }
void jack_transport_stop(jack_client_t*) { server.calls.push_back("stop"); }
int jack_transport_locate(jack_client_t*, jack_nframes_t frame) {
  server.calls.push_back("locate " + std::to_string(frame));
  return 0;
}
}

class VMR_ENGINE_IMPL {};
VMR_ENGINE::VMR_ENGINE(VMR_CHAINSETUP*) {}
VMR_ENGINE::~VMR_ENGINE() = default;
void VMR_ENGINE::post_command(int command, double value) {
  engine.commands.emplace_back(command, value);
}
int VMR_ENGINE::status() const { return engine.status; }
bool VMR_ENGINE::is_running() const { return engine.running; }
bool VMR_ENGINE::is_prepared() const { return engine.prepared; }
bool VMR_ENGINE::batch_mode() const { return engine.batch; }
bool VMR_ENGINE::transport_hold() const { return engine.hold; }
bool VMR_ENGINE::has_finite_length() const { return false; }
int64_t VMR_ENGINE::current_position_in_samples() const { return engine.position; }
void VMR_ENGINE::init_engine_state() {}
void VMR_ENGINE::compute_recording_offset() {}
void VMR_ENGINE::prepare_operation() { engine.prepared = true; }
void VMR_ENGINE::start_operation() { engine.running = true; }
void VMR_ENGINE::stop_operation() { engine.prepared = engine.running = false; }
void VMR_ENGINE::engine_iteration() {
  engine.iteration();
  engine.position += server.period;
}
void VMR_ENGINE::check_stop_conditions() {}
void VMR_ENGINE::wait_for_commands() {
  if (!engine.commands.empty()) return;
  if (engine.steps.empty()) return post_command(engine_cmd_exit, 0);
  engine.steps.front()();
  engine.steps.pop_front();
}
void VMR_ENGINE::check_command_queue() {
  while (!engine.commands.empty()) {
    const auto [command, value] = engine.commands.front();
    engine.commands.pop_front();
    if (command == engine_cmd_prepare && !engine.prepared) prepare_operation();
    if (command == engine_cmd_start && !engine.running) engine.driver->start();
    if (command == engine_cmd_stop && engine.running) engine.driver->stop();
    if (command == engine_cmd_exit) engine.driver->exit();
    if (command == engine_cmd_set_position_samples ||
        command == engine_cmd_set_position_samples_live)
      engine.position = static_cast<int64_t>(value);
  }
}
