// An audio server without threads: the test gives the periods and sees every call. For one source
// file of a program.
#pragma once

#include <jack/jack.h>

#include <cstdlib>
#include <map>
#include <string>
#include <utility>
#include <vector>

// Holds the state behind the C functions below, which ignore the client they are given. The
// functions only note start, stop and locate: the test itself has to change state and frame as a
// real server would.
struct FAKE_SERVER {
  jack_nframes_t period = 1024, rate = 48000;
  jack_transport_state_t state = JackTransportStopped;
  jack_nframes_t frame = 0, time = 0;
  bool refuses_activation = false;
  std::map<std::string, std::vector<float>> ports;  ///< the samples, by short name
  std::map<std::string, jack_nframes_t> latencies;  ///< in frames; the others have none
  std::vector<std::string> terminals, calls;        ///< others' ports; what the client did

  JackProcessCallback process = nullptr;
  JackSyncCallback sync = nullptr;
  JackBufferSizeCallback resized = nullptr;
  JackShutdownCallback shut_down = nullptr;
  void* manager = nullptr;

  // The clock moves before the callback, so consecutive ticks are one period apart. A test that
  // adds to time in between makes it look as if periods were missed. The transport's frame stays
  // where it is.
  int tick() {
    time += period;
    return process(period, manager);
  }
  // Asks the client whether it is ready for the transport at this frame; by JACK's rules 0 means
  // not yet.
  int ask() {
    jack_position_t position{};
    position.frame = frame;
    return sync(state, &position, manager);
  }
};
// Static, and the functions below are ordinary definitions, so a second source file with this
// header would not link. Tests that share it have to reset it.
static FAKE_SERVER server;

extern "C" {
// The handle is just an address that is not null; nothing reads through it.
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
jack_nframes_t jack_last_frame_time(const jack_client_t*) { return server.time; }
// The only place where the manager is stored. tick() and ask() pass this pointer on, so the other
// callbacks must belong to the same object.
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
int jack_set_freewheel_callback(jack_client_t*, JackFreewheelCallback, void*) { return 0; }
void jack_on_shutdown(jack_client_t*, JackShutdownCallback callback, void*) {
  server.shut_down = callback;
}
// Also takes null, which a test can check to see that the client doesn't follow the transport.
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
// The handle is the address of the map's entry, which stays valid while other ports come and go. A
// new port has 8192 samples of silence. A name that is taken gives null and leaves the old port
// alone.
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
// The length is ignored, so a period must not be longer than the 8192 samples of a port.
void* jack_port_get_buffer(jack_port_t* port, jack_nframes_t) {
  return reinterpret_cast<FAKE_PORT*>(port)->second.data();
}
// A port that has no entry gets one with 0 frames.
jack_nframes_t jack_port_get_total_latency(jack_client_t*, jack_port_t* port) {
  return server.latencies[jack_port_name(port)];
}
const char** jack_get_ports(jack_client_t*, const char*, const char*, unsigned long) {
  // From calloc, because the caller of jack_get_ports() releases the list with free; the extra
  // entry is the null at its end. The names still belong to terminals, and the search patterns are
  // ignored.
  auto** const names =
      static_cast<const char**>(std::calloc(server.terminals.size() + 1, sizeof(char*)));
  for (size_t n = 0; n < server.terminals.size(); ++n) names[n] = server.terminals[n].c_str();
  return names;
}
int jack_connect(jack_client_t*, const char* source, const char* destination) {
  server.calls.push_back(std::string(source) + " > " + destination);
  return 0;
}

// Callers who only want the state may pass null.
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
