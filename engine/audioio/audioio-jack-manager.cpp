// The manager's objects, connection and ports; the driver is in audioio-jack-driver.cpp.
#include "audioio/audioio-jack-manager.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <string_view>

#include "audioio/audioio-jack.h"
#include "base/dbc.h"
#include "base/hxu_utils.h"
#include "base/vmr-logger.h"

namespace {

constexpr char kUnit[] = "audioio_jack_manager";
constexpr MODULE_LOG Log(kUnit);

// The index of a name is its mode as bits: "recv" is 1 (kReceive), "send" is 2 (kSend), "sendrecv"
// is 3, both. Another order would break the tests of these bits.
constexpr std::array<const char*, 4> kModes = {"notransport", "recv", "send", "sendrecv"};

}  // namespace

AUDIO_IO_JACK_MANAGER::AUDIO_IO_JACK_MANAGER() { Log(VMR_LOGGER::SYSTEM, "constructor"); }

// An open client has callbacks that carry a pointer to this manager, so it must be closed before
// the manager goes.
AUDIO_IO_JACK_MANAGER::~AUDIO_IO_JACK_MANAGER() {
  Log(VMR_LOGGER::SYSTEM, "destructor");
  if (is_open()) close_server_connection();
}

// An unknown mode leaves the old one in place. The sync callback is installed while connecting, so
// a change to or from receiving reaches it with the next connection.
void AUDIO_IO_JACK_MANAGER::set_parameter(int param, std::string value) {
  if (param == 1) {
    Log(VMR_LOGGER::OBJECTS, "client name set to '", value, "'.");
    client_name_ = std::move(value);
    return;
  }
  if (param != 2) return;
  if (value == "streaming") value = "notransport";
  if (value == "master") value = "send";
  if (value == "slave") value = "sendrecv";
  // The string_view makes this a comparison of the texts; two const char pointers would be
  // compared by address.
  const auto mode = std::find(kModes.begin(), kModes.end(), std::string_view(value));
  if (mode == kModes.end()) return;
  transport_mode_ = static_cast<int>(mode - kModes.begin());
  Log(VMR_LOGGER::OBJECTS, "'", *mode, "' mode selected.");
}

// A mode that was set by another name comes back under the one in kModes: "master" reads back as
// "send".
std::string AUDIO_IO_JACK_MANAGER::get_parameter(int param) const {
  if (param == 1) return client_name_;
  return param == 2 ? kModes[transport_mode_] : "";
}

// The objects.

bool AUDIO_IO_JACK_MANAGER::is_managed_type(const AUDIO_IO* object) const {
  DBC_REQUIRE(object != nullptr, "aobj != 0");
  return dynamic_cast<const AUDIO_IO_JACK*>(object) != nullptr;
}

// The node only borrows the object, which has to unregister itself before it dies. Nodes are held
// by pointer, so that their addresses stay when the list grows.
void AUDIO_IO_JACK_MANAGER::register_object(AUDIO_IO* object) {
  auto* const own = dynamic_cast<AUDIO_IO_JACK*>(object);
  DBC_REQUIRE(own != nullptr, "is_managed_type(aobj) == true");
  if (!own) return;
  Log(VMR_LOGGER::SYSTEM, "register object ", object->label());
  // Node and object must get the same number, so next_id_ goes up only in the second use. The
  // first object gets 1, the next one 2, and a number isn't given out again after its object has
  // left.
  node_list_rep.push_back(std::make_unique<NODE>(NODE{next_id_, own, {}}));
  own->set_manager(this, next_id_++);
}

int AUDIO_IO_JACK_MANAGER::get_object_id(const AUDIO_IO* object) const {
  DBC_REQUIRE(is_managed_type(object), "is_managed_type(aobj) == true");
  for (const auto& node : node_list_rep) {
    if (node->object != object) continue;
    Log(VMR_LOGGER::SYSTEM, "found object id for aobj ", object->name(), ": ", node->id);
    return node->id;
  }
  return -1;
}

std::vector<int> AUDIO_IO_JACK_MANAGER::get_object_ids() const {
  std::vector<int> ids;
  for (const auto& node : node_list_rep) ids.push_back(node->id);
  return ids;
}

// The object loses its manager and id first, then its node goes. Ports that are still in the node
// vanish from the records without being unregistered at the server, so the object closes itself
// before this.
void AUDIO_IO_JACK_MANAGER::unregister_object(int id) {
  const auto found = std::find_if(node_list_rep.begin(), node_list_rep.end(),
                                  [id](const auto& node) { return node->id == id; });
  DBC_REQUIRE(found != node_list_rep.end(), "std::count(ol.begin(), ol.end(), id) == 1");
  if (found == node_list_rep.end()) return;
  AUDIO_IO_JACK* const object = (*found)->object;
  Log(VMR_LOGGER::SYSTEM, "removing object ", object->label());
  object->set_manager(nullptr, -1);
  // The real-time thread looks through the same list while it runs the engine, so a node may go
  // only under the lock.
  const std::lock_guard lock(engine_lock_);
  node_list_rep.erase(found);
}

// An unknown id gives a warning and null, which the callers have to check. The pointer holds until
// that object is unregistered.
AUDIO_IO_JACK_MANAGER::NODE* AUDIO_IO_JACK_MANAGER::find_node(int client_id) const {
  for (const auto& node : node_list_rep)
    if (node->id == client_id) return node.get();
  dbc_warn("DBC_REQUIRE", "std::count(ol.begin(), ol.end(), client_id) == 1", kUnit, __LINE__);
  return nullptr;
}

// The connection to the server.

void AUDIO_IO_JACK_MANAGER::open(int client_id) {
  Log(VMR_LOGGER::SYSTEM, "open for client ", client_id);
  if (!is_open()) open_server_connection();
  if (is_open()) ++open_clients_rep;
}

void AUDIO_IO_JACK_MANAGER::close(int client_id) {
  Log(VMR_LOGGER::SYSTEM, "close for client ", client_id);
  DBC_CHECK(open_clients_rep > 0, "open_clients_rep > 0");
  // The connection ends while the count is still 1, that is, with the last user. With two users
  // the first close only takes the count from 2 to 1.
  if (open_clients_rep == 1 && is_open()) close_server_connection();
  --open_clients_rep;
}

// Tries the plain name and then the suffixes _2 to _8, such as "volmira_2", so eight names at
// most. When all are refused, client_ stays null, and that is how open() sees the failure.
void AUDIO_IO_JACK_MANAGER::open_server_connection() {
  // Another program may have the name.
  client_ = jack_client_new(client_name_.c_str());
  for (int number = 2; !client_ && number <= 8; ++number)
    client_ = jack_client_new((client_name_ + "_" + hxu_number_to_string(number)).c_str());
  if (!client_) {
    Log(VMR_LOGGER::INFO, "Error! Cannot connect to JACK server!");
    return;
  }
  // Rate and period are fixed for the life of the connection. They are stored before the callbacks
  // are installed, because those compare the server's values with them.
  samples_per_second_ = static_cast<int>(jack_get_sample_rate(client_));
  buffersize_rep = static_cast<int>(jack_get_buffer_size(client_));
  server_gone_ = cannot_adapt_ = false;
  played_until_.reset();
  lost_ = 0;
  transport_ = JACK_TRANSPORT_FOLLOWER(buffersize_rep);

  // The argument of each callback is the manager.
  using SELF = AUDIO_IO_JACK_MANAGER*;
  // JACK takes callbacks only while the client is inactive, so all are set here, before any
  // activation. The lambdas capture nothing, as they must turn into plain C function pointers.
  jack_set_process_callback(
      client_, [](jack_nframes_t frames, void* arg) { return SELF(arg)->process(frames); }, this);
  jack_set_sample_rate_callback(
      client_,
      [](jack_nframes_t rate, void* arg) {
        SELF(arg)->server_has_changed("srate", rate, SELF(arg)->samples_per_second_);
        return 0;
      },
      this);
  jack_set_buffer_size_callback(
      client_,
      [](jack_nframes_t frames, void* arg) {
        SELF(arg)->server_has_changed("buffersize", frames, SELF(arg)->buffersize_rep);
        return 0;
      },
      this);
  jack_set_freewheel_callback(
      client_, [](int starting, void* arg) { SELF(arg)->server_freewheels(starting != 0); }, this);
  jack_on_shutdown(
      client_, [](void* arg) { SELF(arg)->server_has_gone(); }, this);
  // With a sync callback the server's transport waits for this client when it starts. Mode 2,
  // "send", has no kReceive bit (2 & 1 is 0) and so doesn't hold it up.
  if (transport_mode_ & kReceive)
    jack_set_sync_callback(
        client_,
        [](jack_transport_state_t state, jack_position_t* position, void* arg) {
          return SELF(arg)->sync(state, position->frame);
        },
        this);
}

void AUDIO_IO_JACK_MANAGER::close_server_connection() {
  jack_client_close(client_);  // that of a dead server too: it holds threads and locked memory
  // The client's threads have ended by now, so no callback can still be reading an output list.
  // That is why the lists may be freed here and not earlier.
  const std::lock_guard lock(engine_lock_);
  client_ = nullptr;
  connection_active_ = server_gone_ = cannot_adapt_ = false;
  outputs_ = nullptr;
  output_lists_.clear();
  Log(VMR_LOGGER::INFO, "Connection closed!");
}

// Only leaves a note and wakes the engine. The client stays allocated until
// close_server_connection(), and meanwhile server_gone_ keeps other methods from asking the dead
// server for anything.
void AUDIO_IO_JACK_MANAGER::server_has_gone() {
  Log(VMR_LOGGER::INFO, client_name_, ": [callback] audio-server shutdown, stopping processing");
  request_shutdown(server_gone_);
}

// The server may also report the value that is in use, which changes nothing. With a known period
// of 1024, a report of 1024 is ignored, while 2048 ends the run, since the port buffers were sized
// for 1024.
void AUDIO_IO_JACK_MANAGER::server_has_changed(const std::string& what, jack_nframes_t value,
                                               int known) {
  Log(VMR_LOGGER::OBJECTS, "[callback] ", client_name_, ": setting ", what, " to ", value);
  if (value == static_cast<jack_nframes_t>(known)) return;
  Log(VMR_LOGGER::INFO, "Unable to adapt to the new ", what == "srate" ? "samplerate" : what,
      " received from JACK, shutting down.");
  request_shutdown(cannot_adapt_);
}

// Takes executing_lock_ and not the engine lock, so it needn't wait for whoever is using the
// engine. Between runs there is no engine to tell.
void AUDIO_IO_JACK_MANAGER::server_freewheels(bool on) {
  const std::lock_guard lock(executing_lock_);
  if (executing_) executing_->set_freewheeling(on);
}

// The reason is set before the engine is woken. The other way round, the woken thread could find
// no reason and go on waiting.
void AUDIO_IO_JACK_MANAGER::request_shutdown(std::atomic<bool>& reason) {
  reason = true;
  const std::lock_guard lock(executing_lock_);
  if (executing_) executing_->wake_up();
}

// The engine is prepared first, as the server may call process() as soon as the client is active.
// After an early return connection_active_ is still false.
void AUDIO_IO_JACK_MANAGER::activate_server_connection() {
  if (!engine_->is_prepared()) engine_->prepare_operation();
  // The server tells only active clients of a new period.
  if (has_new_period()) return;
  Log(VMR_LOGGER::SYSTEM, "jack_activate()");
  if (jack_activate(client_) != 0) {
    Log(VMR_LOGGER::INFO, "Error! Cannot active client!");
    return;
  }
  // JACK connects only ports of active clients, so this can't be done when the ports are
  // registered. Until then the targets just wait in the nodes.
  for (const auto& node : node_list_rep) connect_node_ports(*node);
  engine_->compute_recording_offset();  // the ports know their latencies now
  connection_active_ = true;
  // The result isn't needed: a difference has already set cannot_adapt_ and woken the engine.
  has_new_period();  // one that came just before
}

bool AUDIO_IO_JACK_MANAGER::has_new_period() {
  const jack_nframes_t period = jack_get_buffer_size(client_);
  if (period == static_cast<jack_nframes_t>(buffersize_rep)) return false;
  server_has_changed("buffersize", period, buffersize_rep);
  return true;
}

// JACK drops a client's connections when it is deactivated. The targets stay in the ports, and the
// next activation connects them again.
void AUDIO_IO_JACK_MANAGER::deactivate_server_connection() {
  connection_active_ = false;
  if (server_gone_) return;
  Log(VMR_LOGGER::SYSTEM, "jack_deactivate() ");
  if (jack_deactivate(client_) != 0) Log(VMR_LOGGER::INFO, "Error! Cannot deactive client!");
}

// The ports.

std::string AUDIO_IO_JACK_MANAGER::free_port_name(const std::string& prefix, bool reads) const {
  // Counting starts behind the ports of the same direction: with two inputs there, the next is
  // tried as "in_3". If "in_1" has gone and "in_2" is left, the count gives 2, which is taken, and
  // the result is "in_3".
  size_t number = 1;
  for (const auto& node : node_list_rep)
    if ((node->object->io_mode() == AUDIO_IO::io_read) == reads) number += node->ports.size();
  // Looks at both directions, because a port name has to be unique within the whole client.
  const auto is_taken = [this](const std::string& name) {
    for (const auto& node : node_list_rep)
      for (const PORT& port : node->ports)
        if (port.name == name) return true;
    return false;
  };
  std::string name;
  do {
    name = prefix + "_" + hxu_number_to_string(number++);
  } while (is_taken(name));
  return name;
}

// Needs an open connection. The lock keeps the real-time thread from using a node whose ports are
// just being added. An object that reads gets input ports, since these are named from the client's
// side.
void AUDIO_IO_JACK_MANAGER::register_jack_ports(int client_id, int ports,
                                                const std::string& prefix) {
  Log(VMR_LOGGER::SYSTEM, "register jack ports for client ", client_id);
  DBC_REQUIRE(is_open(), "is_open() == true");
  const std::lock_guard lock(engine_lock_);
  NODE* const node = find_node(client_id);
  if (!node) return;
  const bool reads = node->object->io_mode() == AUDIO_IO::io_read;
  for (int n = 0; n < ports; ++n) {
    PORT port;
    port.name = free_port_name(prefix, reads);
    port.handle = jack_port_register(client_, port.name.c_str(), JACK_DEFAULT_AUDIO_TYPE,
                                     reads ? JackPortIsInput : JackPortIsOutput, 0);
    // A refused port is kept without a handle. Samples are dealt out to the ports by channel, so
    // leaving one out would shift the channels behind it.
    if (!port.handle) Log(VMR_LOGGER::INFO, "Error! Cannot register port ", port.name, ".");
    port.buffer.resize(buffersize_rep);
    node->ports.push_back(std::move(port));
  }
  publish_outputs();
}

// The ports leave the node and the published list before the server is asked to drop them, so that
// later periods don't pick up their handles. Without a living server only the records here are
// cleared.
void AUDIO_IO_JACK_MANAGER::unregister_jack_ports(int client_id) {
  Log(VMR_LOGGER::SYSTEM, "unregister all jack ports for client ", client_id);
  const std::lock_guard lock(engine_lock_);
  NODE* const node = find_node(client_id);
  if (!node) return;
  const std::vector<PORT> ports = std::move(node->ports);
  node->ports.clear();
  publish_outputs();
  if (!is_open() || server_gone_) return;
  for (const PORT& port : ports)
    if (port.handle) jack_port_unregister(client_, port.handle);
}

// Call it with the engine lock held, after each change of ports. It builds a new list and then
// switches the pointer, because the real-time thread may be walking through the published one.
void AUDIO_IO_JACK_MANAGER::publish_outputs() {
  std::vector<jack_port_t*> outputs;
  for (const auto& node : node_list_rep)
    if (node->object->io_mode() != AUDIO_IO::io_read)
      for (const PORT& port : node->ports)
        if (port.handle) outputs.push_back(port.handle);
  output_lists_.push_back(std::make_unique<const std::vector<jack_port_t*>>(std::move(outputs)));
  outputs_ = output_lists_.back().get();
}

// Only stores the target, so the ports must be registered before. Number 2 goes to ports[1]; a
// number beyond the ports is ignored.
void AUDIO_IO_JACK_MANAGER::auto_connect_jack_port(int client_id, int number,
                                                   const std::string& port) {
  Log(VMR_LOGGER::SYSTEM, "auto-connect jack ports for client ", client_id);
  DBC_REQUIRE(number > 0, "portnum > 0");
  NODE* const node = find_node(client_id);
  if (node && number > 0 && number <= static_cast<int>(node->ports.size()))
    node->ports[number - 1].target = port;
}

void AUDIO_IO_JACK_MANAGER::auto_connect_jack_port_client(int client_id, const std::string& client,
                                                          int channels) {
  DBC_REQUIRE(is_open(), "is_open() == true");
  DBC_REQUIRE(channels > 0, "channels > 0");
  NODE* const node = find_node(client_id);
  if (!node || !is_open()) return;
  const bool reads = node->object->io_mode() == AUDIO_IO::io_read;
  // Asks for the opposite direction, as an input can only be fed by an output. JACK returns a
  // null-terminated array that the caller frees, or null when nothing matches.
  const auto ports = [&](const std::string& pattern) {
    return std::unique_ptr<const char*, void (*)(void*)>(
        jack_get_ports(client_, pattern.c_str(), nullptr,
                       reads ? JackPortIsOutput : JackPortIsInput),
        std::free);
  };
  // The name is escaped and anchored: "system" becomes "^system:" and doesn't match a client
  // called "system2". Only when that finds nothing is the text taken as a pattern itself.
  auto names = ports("^" + hxu_escape_for_regex(client) + ":");
  if (!names) names = ports(client);
  if (!names)
    Log(VMR_LOGGER::INFO, "Warning! No program \"", client, "\" to connect \"",
        node->object->label(), "\" with.");
  const char* const* next = names.get();
  for (PORT& port : node->ports) {
    if (channels-- <= 0) break;
    // When the names run out, the target is emptied and the port stays unconnected. With two
    // channels and one name found, the second port gets "". Ports beyond `channels` keep what they
    // had.
    port.target = next && *next ? *next++ : "";
    Log(VMR_LOGGER::OBJECTS, "Making autoconnection to terminal port: ", port.target);
  }
}

// Ports without handle or target are skipped. A failed connection is logged and the others are
// still tried.
void AUDIO_IO_JACK_MANAGER::connect_node_ports(NODE& node) {
  for (PORT& port : node.ports) {
    if (!port.handle || port.target.empty()) continue;
    // The server is asked for the full name, because the client may have had to take a suffix.
    const std::string own = jack_port_name(port.handle);
    const bool reads = node.object->io_mode() == AUDIO_IO::io_read;
    const std::string& source = reads ? port.target : own;
    const std::string& destination = reads ? own : port.target;
    Log(VMR_LOGGER::SYSTEM, "jack_port_connect() ");
    const int result = jack_connect(client_, source.c_str(), destination.c_str());
    // EEXIST means that the two are connected already, which is as good as success.
    if (result != 0 && result != EEXIST) {
      Log(VMR_LOGGER::INFO, "Error! Cannot make connection ", source, " -> ", destination, ".");
      continue;
    }
    // The latency depends on what the port is connected to, so it is read after connecting.
    port.latency = static_cast<int>(jack_port_get_total_latency(client_, port.handle));
    Log(VMR_LOGGER::OBJECTS, "Total latency for port '", own, "' is ", port.latency, ".");
  }
}

// Ports with 256 and 512 frames give 512. An unknown id or an object without ports gives -1.
int AUDIO_IO_JACK_MANAGER::client_latency(int client_id) const {
  const NODE* const node = find_node(client_id);
  if (!node) return -1;
  int latency = -1;
  for (const PORT& port : node->ports) {
    if (latency != -1 && port.latency > latency)
      Log(VMR_LOGGER::INFO, "warning! port latencies don't match for client ", client_id);
    latency = std::max(latency, port.latency);
  }
  return latency;
}

// Target needs room for `samples` floats per port. With 1024 asked for and a period of 512, each
// channel gets 512 samples and 512 zeros. An unknown id leaves target untouched and returns 0.
int AUDIO_IO_JACK_MANAGER::read_samples(int client_id, float* target, int samples) {
  const NODE* const node = find_node(client_id);
  if (!node) return 0;
  const int there = std::min(samples, buffersize_rep);
  for (const PORT& port : node->ports) {
    std::copy_n(port.buffer.begin(), there, target);
    std::fill_n(target + there, samples - there, 0.0f);
    target += samples;
  }
  return samples;
}

void AUDIO_IO_JACK_MANAGER::write_samples(int client_id, const float* source, int samples) {
  NODE* const node = find_node(client_id);
  if (!node) return;
  const int there = std::min(samples, buffersize_rep);
  for (PORT& port : node->ports) {
    std::copy_n(source, there, port.buffer.begin());
    // With 300 samples in a period of 512 the last 212 are zeroed, or the previous period's sound
    // would be heard there again.
    std::fill(port.buffer.begin() + there, port.buffer.end(), 0.0f);
    port.written = true;
    // Steps by the full `samples`, even if fewer were copied, since that is how far apart the
    // channels lie in source.
    source += samples;
  }
}
