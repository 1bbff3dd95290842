/*
 * Plays the engine's side of the OSC conversation, so that clients can be tested without a real
 * one. liblo's server thread passes each message to `handle`, which unpacks it for `take`; that
 * records it as text, applies delays and refusals, looks up its effect in `kEffects` and answers
 * the sender. Effects change a small model of objects, connections and metadata and tell every
 * registered client. Tests reach the same state from their own threads through FakeEngine, whose
 * methods lock `State::mutex` before they touch the model or the settings.
 */
#include "synthclient/testing/fake_engine.h"

#include <lo/lo.h>
#include <sys/socket.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <map>
#include <mutex>
#include <stdexcept>
#include <thread>
#include <utility>

#include "basics/number_text.h"
#include "basics/osc_argument.h"
#include "basics/osc_port.h"
#include "support/wait_for.h"

namespace {

using Argument = FakeEngine::Argument;
using Arguments = std::vector<Argument>;

// A port as a plug-in defines it; `value` is the default, not what a client has set. The pointers
// aren't owned, so they must be to literals or other text that lives as long.
struct Port {
  const char *name, *type, *direction;
  float value = 0, min = 0, max = 1;
  const char* hint = "";
};

constexpr Port audio_in(const char* name) { return {name, "AUDIO", "INPUT"}; }
constexpr Port audio_out(const char* name) { return {name, "AUDIO", "OUTPUT"}; }
constexpr Port control(const char* name, float value, float min, float max, const char* hint = "") {
  return {name, "CONTROL", "INPUT", value, min, max, hint};
}
constexpr Port kIn = audio_in("In"), kOut = audio_out("Out"), kPitch = audio_in("Pitch");
constexpr Port kFrequency = control("Frequency", 440, 20, 20000, "LOGARITHMIC");
constexpr Port kLevel = control("Level", 0.8, 0, 1);

// `type` comes last so that the LADSPA entries can leave it out.
struct Plugin {
  const char *library, *label, *name;
  std::vector<Port> ports;
  const char* type = "LADSPA";
};

// Each serves both as a plug-in's label and, in `create_node`, as the name to tell by which port
// the patch gets.
constexpr const char *kAudioInput = "audio_input", *kAudioOutput = "audio_output";

const std::vector<Plugin> kPlugins = {
    {"", kAudioInput, "Audio Input", {kOut}, "Internal"},
    {"", kAudioOutput, "Audio Output", {kIn}, "Internal"},
    {"",
     "note_in",
     "Note Input",
     {audio_out("Frequency"), audio_out("Gate"), audio_out("Velocity")},
     "Internal"},
    {"oscillators.so", "sine", "Sine Oscillator", {kFrequency, kPitch, kOut}},
    {"oscillators.so", "saw", "Saw Oscillator", {kFrequency, kPitch, kOut}},
    {"oscillators.so",
     "pulse",
     "Pulse Oscillator",
     {kFrequency, control("Width", 0.5, 0, 1), kPitch, kOut}},
    {"oscillators.so",
     "lfo",
     "Low Frequency Oscillator",
     {control("Rate", 2, 0.01, 50, "LOGARITHMIC"), control("Shape", 0, 0, 3, "INTEGER"),
      control("Restart", 0, 0, 1, "TOGGLE"), kOut}},
    {"filters.so",
     "low_pass",
     "Low-pass Filter",
     {kIn, control("Cutoff", 1200, 20, 20000, "LOGARITHMIC"), control("Resonance", 0.2, 0, 1),
      kOut}},
    {"filters.so", "high_pass", "High-pass Filter", {kIn, kFrequency, kOut}},
    {"envelopes.so",
     "adsr",
     "ADSR Envelope",
     {audio_in("Gate"), control("Attack", 0.01, 0, 10), control("Decay", 0.3, 0, 10),
      control("Sustain", 0.7, 0, 1), control("Release", 0.5, 0, 10), audio_out("Envelope")}},
    {"mixers.so", "amplifier", "Amplifier", {kIn, audio_in("Gain"), kOut}},
    {"mixers.so", "mixer", "Two-channel Mixer", {audio_in("In 1"), audio_in("In 2"), kLevel, kOut}},
    {"effects.so",
     "delay",
     "Echo",
     {kIn, control("Time", 0.35, 0, 2), control("Feedback", 0.4, 0, 1), kOut}},
    {"organ.so", "organ", "Drawbar Organ", {kLevel, kOut}, "DSSI"},
};

/// What a plug-in has that no list knows.
const std::vector<Port> kAnyPorts = {kIn, kLevel, kOut};

// Throws when the argument holds another type. The effects can rely on it because `kEffects` is
// matched by argument types too.
std::string text(const Argument& argument) { return std::get<std::string>(argument); }
int integer(const Argument& argument) { return std::get<int>(argument); }

int port_of(const std::string& url) { return atoi(url.substr(url.rfind(':') + 1).c_str()); }

// "/synth/osc" gives "/synth", and "/synth" gives "".
std::string parent(const std::string& path) { return path.substr(0, path.rfind('/')); }
// The slash keeps "/synth2" from counting as a part of "/synth". An object isn't inside itself.
bool is_inside(const std::string& path, const std::string& object) {
  return path.starts_with(object + "/");
}

}  // namespace

// The server and the model behind it. Except for `take`, which locks for itself, the methods that
// use the guarded members expect the caller to hold `mutex`. It isn't recursive, so locking again
// in one of them would hang.
class FakeEngine::State {
 public:
  explicit State(int port);
  ~State();

  int port() const { return lo_server_thread_get_port(thread_); }
  /// A socket that is connected to itself gets nothing from others.
  void connect_socket(bool to_itself);

  void tell(const std::string& path, const Arguments& arguments = {});
  void destroy_patch(const std::string& path);
  bool all_is_taken() const;
  void forget_everything();

  mutable std::mutex mutex;  ///< guards all of this
  // In order of arrival, refused ones included, pings left out.
  std::vector<Request> requests;
  std::vector<std::string> refused, unanswered;  ///< beginnings of their texts
  // Beginnings of texts, and how long to wait before such a request is dealt with.
  std::vector<std::pair<std::string, std::chrono::milliseconds>> slow;
  // While set, messages are dropped: not recorded, not applied, not answered.
  bool silent = false;

 private:
  // `kind.value` keeps the default beside the current `value`, so that `request_all_objects` can
  // tell whether it was changed.
  struct ObjectPort {
    std::string path;
    Port kind;
    float value;
  };
  // Patches and nodes share this type. A patch has the type "Patch" and starts without ports; it
  // gains them from the audio input and output nodes inside it.
  struct Object {
    std::string type, library, label;
    int polyphony;  ///< of a node: 1 when it is polyphonic
    bool enabled = false;
    std::vector<ObjectPort> ports = {};
    bool is_patch() const { return type == "Patch"; }
  };
  // A request's path, the types of its arguments without the id's "i", and the method that carries
  // it out.
  struct Effect {
    const char *request, *types;
    void (State::*apply)(const Arguments& arguments);
  };
  static const Effect kEffects[];

  // Static, since liblo calls a plain function; `state` is the pointer given at registration.
  static int handle(const char* path, const char* types, lo_arg** values, int count,
                    lo_message message, void* state);
  void take(const std::string& path, const std::string& types, Arguments arguments,
            lo_address client);
  void send(lo_address to, const std::string& path, const Arguments& arguments);

  void tell_of(const std::string& path, const Object& object);
  void tell_of(const ObjectPort& port);
  // Null when there is no such port. The pointer holds until the object or its list of ports
  // changes.
  ObjectPort* find_port(const std::string& path);
  void set_enabled(const std::string& patch, bool enabled);
  void remove(const std::string& path);

  // The requests' effects. Their arguments are those after the id.
  void register_client(const Arguments& arguments);
  void unregister_client(const Arguments& arguments);
  void enable(const Arguments&) { tell("/pelo/engine_enabled"); }
  void disable(const Arguments&) { tell("/pelo/engine_disabled"); }
  void create_patch(const Arguments& arguments);
  void destroy_patch(const Arguments& arguments) { destroy_patch(text(arguments[0])); }
  void enable_patch(const Arguments& arguments);
  void disable_patch(const Arguments& arguments);
  void create_node(const Arguments& arguments);
  void destroy_node(const Arguments& arguments);
  void rename(const Arguments& arguments);
  void connect(const Arguments& arguments);
  void disconnect(const Arguments& arguments);
  void disconnect_all(const Arguments& arguments);
  void set_port_value(const Arguments& arguments);
  void set_metadata(const Arguments& arguments);
  void request_port_value(const Arguments& arguments);
  void request_plugins(const Arguments& arguments);
  void request_all_objects(const Arguments& arguments);

  lo_server_thread thread_;
  lo_server server_;
  // The addresses are owned here and have to be freed before an entry goes.
  std::map<int, lo_address> clients_;      ///< by port
  std::map<std::string, Object> objects_;  ///< by path: a patch comes before what is in it
  std::vector<std::pair<std::string, std::string>> connections_;
  std::map<std::pair<std::string, std::string>, std::string> metadata_;  ///< by path and key
};

// set_port_value stands here twice because a voice's number may come before the value. A request
// that matches no row has no effect but is still answered with ok.
const FakeEngine::State::Effect FakeEngine::State::kEffects[] = {
    {"/pelo/engine/register_client", "s", &State::register_client},
    {"/pelo/engine/unregister_client", "s", &State::unregister_client},
    {"/pelo/engine/enable", "", &State::enable},
    {"/pelo/engine/disable", "", &State::disable},
    {"/pelo/synth/create_patch", "si", &State::create_patch},
    {"/pelo/synth/destroy_patch", "s", &State::destroy_patch},
    {"/pelo/synth/enable_patch", "s", &State::enable_patch},
    {"/pelo/synth/disable_patch", "s", &State::disable_patch},
    {"/pelo/synth/create_node", "ssssi", &State::create_node},
    {"/pelo/synth/destroy_node", "s", &State::destroy_node},
    {"/pelo/synth/rename", "ss", &State::rename},
    {"/pelo/synth/connect", "ss", &State::connect},
    {"/pelo/synth/disconnect", "ss", &State::disconnect},
    {"/pelo/synth/disconnect_all", "s", &State::disconnect_all},
    {"/pelo/synth/set_port_value", "sf", &State::set_port_value},
    {"/pelo/synth/set_port_value", "sif", &State::set_port_value},
    {"/pelo/synth/set_port_value_slow", "sf", &State::set_port_value},
    {"/pelo/metadata/set", "sss", &State::set_metadata},
    {"/pelo/request/port_value", "ss", &State::request_port_value},
    {"/pelo/request/plugins", "s", &State::request_plugins},
    {"/pelo/request/all_objects", "s", &State::request_all_objects},
};

// Port 0 leaves the choice to AnyOscPort. Throws when the server can't be started on the port.
FakeEngine::State::State(int port)
    : thread_(lo_server_thread_new(port ? std::to_string(port).c_str() : AnyOscPort(), nullptr)) {
  if (!thread_) throw std::runtime_error("The port " + std::to_string(port) + " is taken.");
  server_ = lo_server_thread_get_server(thread_);
  // Null for path and types matches every message, so unknown requests are recorded too.
  lo_server_add_method(server_, nullptr, nullptr, handle, this);
  // Comes last: from here on `handle` may run on the server's thread.
  lo_server_thread_start(thread_);
}

// The thread must end first, as it uses the model. After that nobody else does, and no lock is
// needed. `server_` belongs to the thread and goes with it.
FakeEngine::State::~State() {
  lo_server_thread_free(thread_);
  forget_everything();
}

// A connected UDP socket takes datagrams from its peer alone, so with its own address as the peer
// the kernel drops what clients send. The server's thread and port stay as they are.
void FakeEngine::State::connect_socket(bool to_itself) {
  const int socket = lo_server_get_socket_fd(server_);
  sockaddr_storage address = {};
  socklen_t size = sizeof address;
  getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
  // Connecting to AF_UNSPEC dissolves the connection, and the socket hears everyone again.
  if (!to_itself) address.ss_family = AF_UNSPEC;
  ::connect(socket, reinterpret_cast<sockaddr*>(&address), size);
}

// Empties the model and the list of clients, who must register again to be told anything. Recorded
// requests, refusals, delays and the like stay.
void FakeEngine::State::forget_everything() {
  for (auto& [port, client] : clients_) lo_address_free(client);
  clients_.clear();
  objects_.clear();
  connections_.clear();
  metadata_.clear();
}

// Copies the values out of liblo's message, which is gone after the call. A value of a type other
// than these three makes the whole message be ignored, without record or answer.
int FakeEngine::State::handle(const char* path, const char* types, lo_arg** values, int count,
                              lo_message message, void* state) {
  Arguments arguments;
  for (int i = 0; i < count; i++) {
    switch (types[i]) {
      case LO_INT32:
        arguments.emplace_back(osc_number<int32_t>(values[i]));
        break;
      case LO_FLOAT:
        arguments.emplace_back(osc_number<float>(values[i]));
        break;
      case LO_STRING:
        arguments.emplace_back(osc_text(values[i]));
        break;
      default:
        return 0;
    }
  }
  static_cast<State*>(state)->take(path, types, std::move(arguments),
                                   lo_message_get_source(message));
  return 0;
}

// Runs on the server's thread, one message at a time. The order matters: a request is recorded
// before it is delayed or refused, so tests can wait for it even then, and a refused one never
// reaches its effect.
void FakeEngine::State::take(const std::string& path, const std::string& types, Arguments arguments,
                             lo_address client) {
  std::unique_lock lock(mutex);
  if (silent) return;

  // Only these carry an id to answer to. "/dssi/synth/osc/program 1 7" also begins with a number,
  // but its path keeps the 1 in the text and gives the request the id -1.
  const bool has_id = path.starts_with("/pelo/") && types.starts_with("i");
  Request request = {has_id ? integer(arguments[0]) : -1, path};
  // From here on `arguments[0]` is the first after the id, which is what the effects expect.
  if (has_id) arguments.erase(arguments.begin());
  for (const Argument& argument : arguments) {
    // One space before each argument, even an empty one: a cleared metadata value leaves a text
    // that ends in a space, and tests compare with that.
    request.text += " ";
    if (const float* value = std::get_if<float>(&argument)) {
      // Six decimals, so 440.5 becomes "440.500000".
      request.text += NumberText(*value, 6);
    } else if (const int* number = std::get_if<int>(&argument)) {
      request.text += std::to_string(*number);
    } else {
      request.text += text(argument);
    }
  }
  if (path != "/pelo/ping") requests.push_back(request);
  // Without an id there is neither effect nor answer.
  if (!has_id) return;

  // Loops over a copy, because `slow_down` may add to the list while the lock is released. The
  // times of several matching entries add up.
  for (const auto& [text, time] : std::vector(slow)) {
    if (!request.text.starts_with(text)) continue;
    // Tests can use the engine during the wait. Later requests can't overtake this one, as it
    // holds up the server's thread.
    lock.unlock();
    std::this_thread::sleep_for(time);
    lock.lock();
  }
  const auto is_one_of = [&](const std::vector<std::string>& beginnings) {
    return std::ranges::any_of(beginnings,
                               [&](auto& text) { return request.text.starts_with(text); });
  };
  if (is_one_of(refused)) {
    return send(client, "/pelo/response/error", {request.id, "refused: " + request.text});
  }
  // Names are shared by patches and nodes. The object that has the name stays untouched.
  if ((path == "/pelo/synth/create_patch" || path == "/pelo/synth/create_node") &&
      objects_.contains(text(arguments[0]))) {
    return send(client, "/pelo/response/error",
                {request.id, text(arguments[0]) + " already exists."});
  }
  for (const Effect& effect : kEffects) {
    // For the types "isf" the id's letter is dropped and "sf" compared.
    if (path == effect.request && types.substr(1) == effect.types) (this->*effect.apply)(arguments);
  }
  // Sent after the effect, so after the news that it caused. An unanswered request has had its
  // effect all the same, as when an answer is lost on the way.
  if (!is_one_of(unanswered)) send(client, "/pelo/response/ok", {request.id});
}

// Sends from the server's own socket, so that the receiver sees the engine's port as the source.
// liblo leaves the message to the caller to free.
void FakeEngine::State::send(lo_address to, const std::string& path, const Arguments& arguments) {
  const lo_message message = lo_message_new();
  for (const Argument& argument : arguments) {
    if (const int* number = std::get_if<int>(&argument)) {
      lo_message_add_int32(message, *number);
    } else if (const float* value = std::get_if<float>(&argument)) {
      lo_message_add_float(message, *value);
    } else {
      lo_message_add_string(message, text(argument).c_str());
    }
  }
  lo_send_message_from(to, server_, path.c_str(), message);
  lo_message_free(message);
}

// Goes to registered clients, whoever asked; a sender that hasn't registered gets just its answer.
void FakeEngine::State::tell(const std::string& path, const Arguments& arguments) {
  for (auto& [port, client] : clients_) send(client, path, arguments);
}

// True when no registered client's socket has bytes waiting, by the kernel's own tables. It says
// that they were read from the socket, not that the client has finished with them.
bool FakeEngine::State::all_is_taken() const {
  // A client may listen on a socket of either kind.
  for (const char* table : {"/proc/net/udp", "/proc/net/udp6"}) {
    std::ifstream sockets(table);
    for (std::string line; std::getline(sockets, line);) {
      unsigned port, bytes;  // that wait there to be read
      // Skips the slot and the local address, reads its port in hexadecimal, then skips the remote
      // address, the state and the send queue to read the receive queue. "0: 0100007F:1F90
      // 00000000:0000 07 00000000:00000200" gives port 8080 and 512 bytes. The heading doesn't
      // match and is passed over.
      const char* const kFormat = " %*d: %*[^:]:%x %*s %*x %*x:%x";
      if (sscanf(line.c_str(), kFormat, &port, &bytes) != 2) continue;
      if (bytes > 0 && clients_.contains(int(port))) return false;
    }
  }
  return true;
}

// A node's ports come between new_node and new_node_end. A patch has no such end.
void FakeEngine::State::tell_of(const std::string& path, const Object& object) {
  if (object.is_patch()) {
    tell("/pelo/new_patch", {path, object.polyphony});
  } else {
    tell("/pelo/new_node", {path, object.polyphony, object.type, object.library, object.label});
  }
  for (const ObjectPort& port : object.ports) tell_of(port);
  if (!object.is_patch()) tell("/pelo/new_node_end");
}

// Tells the default, not the current value, which goes out as a control_change.
void FakeEngine::State::tell_of(const ObjectPort& port) {
  tell("/pelo/new_port", {port.path, port.kind.type, port.kind.direction, port.kind.hint,
                          port.kind.value, port.kind.min, port.kind.max});
}

// Looks up the object by the path's parent, then the port by its full path: "/synth/osc/Level" is
// sought among the ports of "/synth/osc".
FakeEngine::State::ObjectPort* FakeEngine::State::find_port(const std::string& path) {
  const auto object = objects_.find(parent(path));
  if (object == objects_.end()) return nullptr;
  const auto port = std::ranges::find(object->second.ports, path, &ObjectPort::path);
  return port == object->second.ports.end() ? nullptr : &*port;
}

// A path that isn't known is passed over.
void FakeEngine::State::set_enabled(const std::string& patch, bool enabled) {
  const auto object = objects_.find(patch);
  if (object != objects_.end()) object->second.enabled = enabled;
}

// Takes out the object, what is inside it, the connections with either end there and the metadata.
// It tells nobody, so callers do that themselves.
void FakeEngine::State::remove(const std::string& path) {
  const auto belongs = [&](const std::string& other) {
    return other == path || is_inside(other, path);
  };
  std::erase_if(objects_, [&](auto& object) { return belongs(object.first); });
  std::erase_if(connections_,
                [&](auto& ends) { return belongs(ends.first) || belongs(ends.second); });
  std::erase_if(metadata_, [&](auto& entry) { return belongs(entry.first.first); });
}

void FakeEngine::State::register_client(const Arguments& arguments) {
  const int port = port_of(text(arguments[0]));
  // A new port gets a null entry here, filled below. Registering again from the same port reuses
  // the address instead of leaking it.
  lo_address& client = clients_[port];
  // The URL's host may be a name that this machine can't look up.
  if (!client) client = lo_address_new("127.0.0.1", std::to_string(port).c_str());
}

void FakeEngine::State::unregister_client(const Arguments& arguments) {
  const auto client = clients_.find(port_of(text(arguments[0])));
  if (client == clients_.end()) return;
  lo_address_free(client->second);
  clients_.erase(client);
}

void FakeEngine::State::create_patch(const Arguments& arguments) {
  const std::string path = text(arguments[0]);
  // Stored first, then told from the stored object. It starts disabled and without ports.
  tell_of(path, objects_[path] = {"Patch", "", "", integer(arguments[1])});
}

// Tells of the inner objects as well, and only then removes them. For "/p" with a node "/p/a" the
// clients hear patch_destruction of "/p", then node_removal of "/p" and of "/p/a". An unknown path
// gives no news.
void FakeEngine::State::destroy_patch(const std::string& path) {
  std::vector<std::string> patches, all;
  for (auto& [other, object] : objects_) {
    if (other != path && !is_inside(other, path)) continue;
    all.push_back(other);
    if (object.is_patch()) patches.push_back(other);
  }
  for (const std::string& patch : patches) tell("/pelo/patch_destruction", {patch});
  for (const std::string& node : all) tell("/pelo/node_removal", {node});
  remove(path);
}

void FakeEngine::State::enable_patch(const Arguments& arguments) {
  set_enabled(text(arguments[0]), true);
  tell("/pelo/patch_enabled", arguments);
}

void FakeEngine::State::disable_patch(const Arguments& arguments) {
  set_enabled(text(arguments[0]), false);
  tell("/pelo/patch_disabled", arguments);
}

// The arguments are path, type, library, label and whether it is polyphonic, as in "/synth/osc
// DSSI saw.so saw 1".
void FakeEngine::State::create_node(const Arguments& arguments) {
  const std::string path = text(arguments[0]);
  Object object = {text(arguments[1]), text(arguments[2]), text(arguments[3]),
                   integer(arguments[4])};
  // The type isn't compared. Library "saw.so" with label "saw" isn't in the list, where "saw"
  // belongs to "oscillators.so", so that node gets `kAnyPorts`.
  const auto plugin = std::ranges::find_if(kPlugins, [&](const Plugin& known) {
    return known.library == object.library && known.label == object.label;
  });
  for (const Port& port : plugin == kPlugins.end() ? kAnyPorts : plugin->ports) {
    object.ports.push_back({path + "/" + port.name, port, port.value});
  }
  tell_of(path, objects_[path] = object);

  // What these carry passes through a port of their patch.
  const auto patch = objects_.find(parent(path));
  if (patch == objects_.end()) return;
  // The patch's port has the same path as the node: an audio_input node "/synth/in" also makes
  // "/synth/in" an input of "/synth". Its direction is that of the patch, while the node itself
  // has an "Out".
  for (const Port& port : {audio_in(kAudioInput), audio_out(kAudioOutput)}) {
    if (object.label != port.name) continue;
    patch->second.ports.push_back({path, port, 0});
    tell_of(patch->second.ports.back());
  }
}

void FakeEngine::State::destroy_node(const Arguments& arguments) {
  const std::string path = text(arguments[0]);
  tell("/pelo/node_removal", {path});
  // A node's path is also a port's just when it is an audio input or output of its patch. That
  // port has to go with it, and `remove` doesn't look into the patch's list.
  if (find_port(path)) {
    std::erase_if(objects_[parent(path)].ports, [&](auto& port) { return port.path == path; });
    tell("/pelo/port_removal", {path});
  }
  remove(path);
}

// The second argument is a bare name: "/synth/osc" and "sine" make "/synth/sine", and
// "/synth/osc/Out" becomes "/synth/sine/Out".
void FakeEngine::State::rename(const Arguments& arguments) {
  const std::string old_path = text(arguments[0]);
  const std::string new_path = parent(old_path) + "/" + text(arguments[1]);
  const auto moved = [&](const std::string& path) {
    const bool belongs = path == old_path || is_inside(path, old_path);
    return belongs ? new_path + path.substr(old_path.size()) : path;
  };
  // A map's keys can't be changed in place, so a new one is filled, which also puts the paths back
  // in order.
  decltype(objects_) objects;
  for (auto& [path, object] : objects_) {
    // Done for every object, as the patch around a renamed audio input or output has a port with
    // that path.
    for (ObjectPort& port : object.ports) port.path = moved(port.path);
    objects[moved(path)] = std::move(object);
  }
  objects_ = std::move(objects);
  decltype(metadata_) metadata;
  for (auto& [place, value] : metadata_) metadata[{moved(place.first), place.second}] = value;
  metadata_ = std::move(metadata);
  for (auto& [source, destination] : connections_) {
    source = moved(source);
    destination = moved(destination);
  }
  // One message covers everything inside as well.
  tell("/pelo/object_renamed", {old_path, new_path});
}

void FakeEngine::State::connect(const Arguments& arguments) {
  connections_.emplace_back(text(arguments[0]), text(arguments[1]));
  tell("/pelo/new_connection", arguments);
}

// Removes every equal pair. The clients are told even when there was none.
void FakeEngine::State::disconnect(const Arguments& arguments) {
  std::erase(connections_, std::pair(text(arguments[0]), text(arguments[1])));
  tell("/pelo/disconnection", arguments);
}

void FakeEngine::State::disconnect_all(const Arguments& arguments) {
  const std::string node = text(arguments[0]);
  // A copy, since `disconnect` erases from `connections_` during the loop.
  const auto connections = connections_;
  for (auto& [source, destination] : connections) {
    if (is_inside(source, node) || is_inside(destination, node)) disconnect({source, destination});
  }
}

void FakeEngine::State::set_port_value(const Arguments& arguments) {
  const std::string path = text(arguments[0]);
  const float value = std::get<float>(arguments.back());  // after a voice's number, maybe
  // A port that the model lacks is no error; the change is told either way.
  if (ObjectPort* port = find_port(path)) port->value = value;
  tell("/pelo/control_change", {path, value});
}

void FakeEngine::State::set_metadata(const Arguments& arguments) {
  // An empty value replaces the old one and stays as an entry.
  metadata_[{text(arguments[0]), text(arguments[1])}] = text(arguments[2]);
  tell("/pelo/metadata/update", arguments);
}

void FakeEngine::State::request_port_value(const Arguments& arguments) {
  // The path is the second argument. The value goes to all clients, and an unknown port brings no
  // news, just the ok.
  if (const ObjectPort* port = find_port(text(arguments[1]))) {
    tell("/pelo/control_change", {port->path, port->value});
  }
}

void FakeEngine::State::request_plugins(const Arguments&) {
  for (const Plugin& plugin : kPlugins) {
    tell("/pelo/plugin", {plugin.library, plugin.label, plugin.name, plugin.type});
  }
}

// Replays the model in an order that a client can follow: patches before their contents, objects
// before the connections and metadata that name them, changed values and enabled patches last.
void FakeEngine::State::request_all_objects(const Arguments&) {
  for (auto& [path, object] : objects_) tell_of(path, object);
  for (auto& [source, destination] : connections_) {
    tell("/pelo/new_connection", {source, destination});
  }
  for (auto& [place, value] : metadata_) {
    tell("/pelo/metadata/update", {place.first, place.second, value});
  }
  for (auto& [path, object] : objects_) {
    for (const ObjectPort& port : object.ports) {
      // `tell_of` has already given the default. A Level still at 0.8 needs nothing more; one set
      // to 1 does.
      if (port.value != port.kind.value) tell("/pelo/control_change", {port.path, port.value});
    }
    if (object.enabled) tell("/pelo/patch_enabled", {path});
  }
}

FakeEngine::FakeEngine(int port) : state_(std::make_unique<State>(port)) {}

// Defined here because deleting the State needs its full definition.
FakeEngine::~FakeEngine() = default;

// Has the port really in use, also when the constructor was given 0.
std::string FakeEngine::url() const {
  return "osc.udp://localhost:" + std::to_string(state_->port());
}

// Returns a copy, which the caller can go through without the lock while more requests come in.
std::vector<FakeEngine::Request> FakeEngine::requests() const {
  std::lock_guard lock(state_->mutex);
  return state_->requests;
}

// Taken and cleared under one lock, so no request falls in between.
std::vector<FakeEngine::Request> FakeEngine::forget_requests() {
  std::lock_guard lock(state_->mutex);
  return std::exchange(state_->requests, {});
}

// Compares the whole text, unlike `refuse`, which goes by its beginning. The lock is taken anew
// for each try, else the server's thread could never record the request.
bool FakeEngine::wait_for(const std::string& text) const {
  return house::WaitFor([&] {
    std::lock_guard lock(state_->mutex);
    return std::ranges::find(state_->requests, text, &Request::text) != state_->requests.end();
  });
}

// Stays in force as long as the engine lives. A space at the end of "/pelo/synth/set_port_value "
// keeps it from matching set_port_value_slow.
void FakeEngine::refuse(const std::string& text) {
  std::lock_guard lock(state_->mutex);
  state_->refused.push_back(text);
}

// The effect still happens and errors are still sent; just the ok is withheld.
void FakeEngine::lose_answers(const std::string& text) {
  std::lock_guard lock(state_->mutex);
  state_->unanswered.push_back(text);
}

void FakeEngine::slow_down(const std::string& text, std::chrono::milliseconds time) {
  std::lock_guard lock(state_->mutex);
  state_->slow.emplace_back(text, time);
}

void FakeEngine::forget_everything() {
  std::lock_guard lock(state_->mutex);
  state_->forget_everything();
}

// Needs no lock, as it touches the socket and not the model. Unlike with `set_silent`, messages
// don't even reach the server's thread.
void FakeEngine::close_port() { state_->connect_socket(true); }
void FakeEngine::open_port() { state_->connect_socket(false); }

void FakeEngine::set_silent(bool silent) {
  std::lock_guard lock(state_->mutex);
  state_->silent = silent;
}

// Sends news that no request has caused; the model doesn't change.
void FakeEngine::notify(const std::string& path, std::initializer_list<Argument> arguments) {
  std::lock_guard lock(state_->mutex);
  state_->tell(path, arguments);
}

// Looks at registered clients, so it has nothing to wait for when there are none.
void FakeEngine::wait_until_taken() const {
  house::WaitFor([&] {
    std::lock_guard lock(state_->mutex);
    return state_->all_is_taken();
  });
}

// Has the effect of the request without leaving one in the record.
void FakeEngine::destroy_patch(const std::string& path) {
  std::lock_guard lock(state_->mutex);
  state_->destroy_patch(path);
}
