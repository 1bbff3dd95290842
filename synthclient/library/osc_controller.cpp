/*
 * Sends requests to the engine as OSC messages over UDP and matches its answers to whoever waits
 * for them. Requests carry an id; the listener's handlers pass the id of an answer to response(),
 * which settles a group of requests, the single awaited id, or both, and wakes the waiters through
 * answered_. The state of waiting is shared under waiting_mutex_, while sending has a mutex of its
 * own. To wait for one request, call set_wait_response_id first, then send, then call
 * wait_for_response.
 */
#include "synthclient/library/osc_controller.hh"

#include <fcntl.h>
#include <lo/lo.h>

#include <algorithm>
#include <cstdlib>
#include <iostream>
#include <optional>
#include <thread>

#include "basics/osc_argument.h"
#include "basics/osc_port.h"
#include "synthclient/library/osc_listener.hh"
#include "synthclient/library/osc_receiver.hh"
#include "synthclient/library/text.hh"

namespace LibPeloClient {

using namespace std::chrono_literals;

namespace {

/// Of a load's requests. The kernel keeps a few hundred for an engine that is busy.
constexpr int kMostUnanswered = 50;

// Stands in for null hooks, so that hooks_ can be called without a check. It has no state and can
// serve several controllers.
EmptyClientHooks nobody;

void server_error_handler(int, const char* message, const char*) {
  std::cerr << "Got error from server: " << message << std::endl;
}

/// Takes what no other handler took.
int generic_handler(const char* path, const char* types, lo_arg** arguments, int count, lo_message,
                    void*) {
  printf("[OSCMsg] %s\n", path);
  for (int i = 0; i < count; i++) {
    printf("         '%c'  ", types[i]);
    lo_arg_pp(lo_type(types[i]), arguments[i]);
    printf("\n");
  }
  printf("\n");
  return 1;
}

// liblo hands over URLs as malloc'd text that the caller must free. Null becomes an empty string.
std::string take_text(char* text) {
  std::string copy = text ? text : "";
  free(text);
  return copy;
}

}  // namespace

// What exists while the client is attached: the listening socket with its handlers, and the
// engine's address. It owns the liblo objects and keeps a reference to the controller in its
// handlers, so it must not outlive it.
struct OSCController::Link {
  Link(OSCController& controller, int port) : listener(*controller.hooks_) {
    // A port outside the range, such as the -1 or 65536 that read_options leaves, opens no server
    // and so ends in the refusal below.
    if (port >= 0 && port <= 65535) {
      server =
          lo_server_new(port ? std::to_string(port).c_str() : AnyOscPort(), server_error_handler);
    }
    if (!server) {
      std::cerr << "[OSCController] Could not start OSC listener.  Aborting." << std::endl;
      exit(1);
    }
    std::cout << "[OSCController] Started OSC listener on port " << lo_server_get_port(server)
              << std::endl;
    client_url = take_text(lo_server_get_url(server));
    // Programs started from this one would otherwise inherit the socket and could keep the port
    // occupied after it has ended.
    fcntl(lo_server_get_socket_fd(server), F_SETFD, FD_CLOEXEC);

    // liblo tries handlers in the order of their registration and goes on to the next while they
    // return nonzero. Thus the controller sees a patch's destruction before the listener does, and
    // the handler without path or types has to come last.
    lo_server_add_method(server, "/pelo/response/ok", "i", response_ok_handler, &controller);
    lo_server_add_method(server, "/pelo/response/error", "is", response_error_handler, &controller);
    lo_server_add_method(server, "/pelo/patch_destruction", "s", destruction_handler, &controller);
    listener.setup_callbacks(server);
    lo_server_add_method(server, nullptr, nullptr, generic_handler, nullptr);
    lo_server_enable_queue(server, 0, 0);  // nobody waits for a bundle's time
    // Comes last, so that the handlers are in place before the receiver gets the server.
    receiver.emplace(server, *controller.hooks_, [&] { controller.port_closed(); });
  }
  ~Link() {
    // The receiver uses the server, so it has to go before the server is freed.
    receiver.reset();
    lo_server_free(server);
    lo_address_free(engine);
  }

  static int response_ok_handler(const char*, const char*, lo_arg** arguments, int, lo_message,
                                 void* controller) {
    static_cast<OSCController*>(controller)->response(osc_number<int32_t>(arguments[0]), true);
    return 0;
  }
  static int response_error_handler(const char*, const char*, lo_arg** arguments, int, lo_message,
                                    void* controller) {
    // The waiter is released before the hook gets the text, and the hook runs without
    // waiting_mutex_ held.
    static_cast<OSCController*>(controller)->response(osc_number<int32_t>(arguments[0]), false);
    static_cast<OSCController*>(controller)->hooks_->error(clean_text(osc_text(arguments[1])));
    return 0;
  }

  static int destruction_handler(const char*, const char*, lo_arg** arguments, int, lo_message,
                                 void* controller) {
    static_cast<OSCController*>(controller)->patch_destroyed(clean_text(osc_text(arguments[0])));
    return 1;  // the listener takes it, too
  }

  OSCListener listener;
  lo_server server = nullptr;
  // Optional, so that it can start after the handlers are set and end before the server does.
  std::optional<OSCReceiver> receiver;
  std::string client_url;  ///< for the engine to send its notices to
  // Null until open() sets it; freed with the link.
  lo_address engine = nullptr;
  std::mutex sending;  ///< liblo's addresses are no more than one thread's at a time
};

OSCController::OSCController(ClientHooks* hooks) : hooks_(hooks ? hooks : &nobody) {}

OSCController::~OSCController() { detach(); }

void OSCController::attach(const std::string& url, int client_port) {
  open(url, client_port);
  find_engine();
}

void OSCController::open(const std::string& url, int client_port) {
  engine_url_ = url;
  link_ = std::make_unique<Link>(*this, client_port);
  link_->engine = lo_address_new_from_url(url.c_str());
  // A URL without a port or with another protocol than UDP, such as osc.tcp, ends the program.
  if (!link_->engine || !lo_address_get_port(link_->engine) ||
      lo_address_get_protocol(link_->engine) != LO_UDP) {
    std::cerr << "Unable to connect, aborting." << std::endl;
    exit(1);
  }
}

bool OSCController::find_engine() {
  std::cout << "[OSCController] Attempting to contact engine at "
            << take_text(lo_address_get_url(link_->engine)) << " ";
  // Comes before the first ping, as it clears received_ and would wipe out an answer that was
  // already there.
  set_wait_response_id(kPingId);
  std::unique_lock lock(waiting_mutex_);
  while (!received_ && !gave_up_) {
    std::cout << "." << std::flush;
    // Sent with the mutex held: response() can't note the answer before wait_for lets go of the
    // mutex, so the wake-up isn't missed. Without an answer there is another ping each second
    // until give_up().
    ping();
    answered_.wait_for(lock, 1s, [&] { return received_ || gave_up_; });
  }
  std::cout << (received_ ? " connected" : " given up") << std::endl;
  return received_;
}

void OSCController::detach() {
  if (!link_) return;
  // The engine is told first, as send() drops everything once the link is gone.
  unregister_client();
  link_.reset();
}

const std::string& OSCController::engine_url() const { return engine_url_; }

// Without a group this just counts up. With one it may block until the engine has answered enough,
// then notes the id before the caller sends the request, so that even the quickest answer finds
// its group. A group with nothing outstanding doesn't wait.
int OSCController::next_id(const std::shared_ptr<Answers>& answers) {
  if (!answers) return next_id_++;
  std::unique_lock lock(waiting_mutex_);
  if (answers->missing > 0) wait_for_room(lock);
  const int id = next_id_++;
  answers->missing++;
  noted_[id] = answers;
  return id;
}

bool OSCController::wait_until(std::unique_lock<std::mutex>& lock,
                               std::chrono::steady_clock::time_point end,
                               const std::function<bool()>& condition) {
  // Waits in slices of a second at most and sends a ping after each slice that brought nothing.
  // These pings go through send() and not ping(), so they don't raise unanswered_pings_; their
  // answers set it back to 0.
  while (!answered_.wait_until(lock, std::min(end, std::chrono::steady_clock::now() + 1s),
                               condition)) {
    if (std::chrono::steady_clock::now() >= end) return false;
    // Its answer must not be taken for the awaited one.
    if (awaited_id_ != kPingId) send("/pelo/ping", {kPingId});
  }
  return true;
}

void OSCController::wait_for_room(std::unique_lock<std::mutex>& lock) {
  const auto start = std::chrono::steady_clock::now();
  const auto is_full = [&] {
    // Ids are sorted, so this counts the requests from first_awaited_ on; older ones are written
    // off and take no room.
    return std::distance(noted_.lower_bound(first_awaited_), noted_.end()) >= kMostUnanswered;
  };
  while (is_full() && silences_ < 2 && !gave_up_) {
    const auto last = last_noted_;
    // The 30 seconds start again with each answer to a noted request, so a slow engine that keeps
    // answering isn't given up.
    const bool in_time = wait_until(lock, std::max(start, last) + 30s,
                                    [&] { return last_noted_ != last || !is_full() || gave_up_; });
    if (in_time) continue;
    // Writes off what was sent so far. With 50 requests open and 30 silent seconds, the count
    // drops to 0 and sending resumes; after a second such silence in a row this function waits no
    // more and goes_on() turns false.
    first_awaited_ = next_id_;
    silences_++;
  }
}

std::chrono::steady_clock::time_point OSCController::last_noted() const {
  std::lock_guard lock(waiting_mutex_);
  return last_noted_;
}

bool OSCController::owes_answers() const {
  // Takes no lock itself: wait_for_response calls it with waiting_mutex_ held.
  return unanswered_pings_ < kNobodyThere && noted_.lower_bound(first_awaited_) != noted_.end();
}

void OSCController::set_wait_response_id(int id) {
  std::lock_guard lock(waiting_mutex_);
  awaited_id_ = id;
  // Lets wait_for_response notice when the engine ends after this moment, even before the waiting
  // begins.
  awaited_engine_ = ended_engines_;
  answers_ = 0;
  received_ = false;
}

void OSCController::response(int id, bool ok) {
  unanswered_pings_ = 0;
  std::lock_guard lock(waiting_mutex_);
  // Extracting the entry makes a repeated answer count once. This comes before the test of
  // received_, as groups are settled whether or not somebody waits for a single id.
  if (const auto noted = noted_.extract(id)) {
    last_noted_ = std::chrono::steady_clock::now();
    silences_ = 0;
    if (!ok) noted.mapped()->refused = true;
    noted.mapped()->missing--;
    answered_.notify_all();
  }
  if (received_) return;  // nobody waits for a single one
  if (id == awaited_id_) {
    received_ = true;
    ok_ = ok;
  }
  // Answers to other ids count, too: they wake wait_for_response, which prints a dot for each, but
  // they don't fulfil it.
  answers_++;
  answered_.notify_all();
}

void OSCController::port_closed() {
  std::lock_guard lock(waiting_mutex_);
  // The exchange lets just the first report of a series through. Once response() has set the
  // counter back to 0, the next closed port counts as the end of another engine.
  if (unanswered_pings_.exchange(kNobodyThere) >= kNobodyThere) return;  // it is known
  ended_engines_++;
  // An engine that is gone won't answer, so its open requests no longer take room or count as
  // owed.
  first_awaited_ = next_id_;
  answered_.notify_all();
}

OSCController::Answer OSCController::wait_for_response(std::chrono::seconds limit,
                                                       std::chrono::seconds busy_limit) {
  const auto start = std::chrono::steady_clock::now();
  std::unique_lock lock(waiting_mutex_);
  std::cerr << "[OSCController] Waiting for response " << awaited_id_ << ": ";
  const auto is_over = [&] { return gave_up_ || ended_engines_ != awaited_engine_; };
  for (int dots = 0; !is_over();) {
    // While the engine still owes answers to groups, it may be busy with those before it gets to
    // the awaited request, so the longer limit holds.
    const auto patience = owes_answers() ? std::max(limit, busy_limit) : limit;
    // Time runs from the last noted answer, if that is later than the start: with one at 20
    // seconds and a patience of 60, the wait ends at 80. An answer that came before the call is
    // found at once, as answers_ is then above 0.
    const bool in_time = wait_until(lock, std::max(start, last_noted_) + patience,
                                    [&] { return dots < answers_ || is_over(); });
    for (; dots < answers_; dots++) std::cerr << ".";
    if (received_ || !in_time) break;
  }
  std::cerr << (received_ ? " received.\n" : " given up.\n");
  // An answer that has come counts even if the engine ended or the user gave up right after it.
  return !received_ ? Answer::NONE : ok_ ? Answer::OK : Answer::REFUSED;
}

void OSCController::give_up() {
  std::lock_guard lock(waiting_mutex_);
  // Set under the mutex, or a waiter that has just tested its condition could fall asleep after
  // the notification.
  gave_up_ = true;
  answered_.notify_all();
}

bool OSCController::gave_up() const { return gave_up_; }

void OSCController::begin_load(const std::string& patch) {
  std::lock_guard lock(waiting_mutex_);
  // Replaces what an earlier load of the same path left, and remembers how many engines had ended
  // by now; is_lost() compares that with the later count.
  loads_[patch] = {ended_engines_};
  silences_ = 0;
}

void OSCController::patch_destroyed(const std::string& path) {
  std::lock_guard lock(waiting_mutex_);
  for (auto& [patch, load] : loads_) {
    // The slashes make whole names match: destroying /a hits loads of /a and /a/b, but not /ab. A
    // mark once set stays until the next begin_load.
    load.is_destroyed |= (patch + "/").starts_with(path + "/");
  }
}

bool OSCController::is_destroyed(const std::string& patch) const {
  std::lock_guard lock(waiting_mutex_);
  const auto load = loads_.find(patch);
  return load != loads_.end() && load->second.is_destroyed;
}

bool OSCController::is_lost(const std::string& patch) const {
  std::lock_guard lock(waiting_mutex_);
  const auto load = loads_.find(patch);
  return load != loads_.end() && load->second.engine != ended_engines_;
}

bool OSCController::goes_on(const std::string& patch) const {
  // These two lock the mutex themselves, and it isn't recursive, so the lock below must come after
  // them. A patch without a begin_load counts as neither destroyed nor lost.
  if (gave_up_ || is_destroyed(patch) || is_lost(patch)) return false;
  std::lock_guard lock(waiting_mutex_);
  return silences_ < 2;
}

std::string OSCController::client_url() const { return link_ ? link_->client_url : ""; }

void OSCController::send(const std::string& path, std::initializer_list<Argument> arguments) {
  if (!link_) return;
  const lo_message message = lo_message_new();
  for (const Argument& argument : arguments) {
    // The type in the variant decides the OSC type, so a whole number meant as a float has to be
    // passed as one.
    if (const int* number = std::get_if<int>(&argument)) {
      lo_message_add_int32(message, *number);
    } else if (const float* value = std::get_if<float>(&argument)) {
      lo_message_add_float(message, *value);
    } else {
      lo_message_add_string(message, original_text(std::get<std::string>(argument)).c_str());
    }
  }
  {
    std::lock_guard lock(link_->sending);
    // From the listener's socket: the engine answers to where a request came from.
    lo_send_message_from(link_->engine, link_->server, original_text(path).c_str(), message);
  }
  lo_message_free(message);
}

void OSCController::ping(int id) {
  // Raised before sending; afterwards, a quick answer could set the counter to 0 first and the
  // ping would then count as unanswered.
  unanswered_pings_++;
  send("/pelo/ping", {id});
}

void OSCController::register_client(int id) {
  send("/pelo/engine/register_client", {id, client_url()});
}

void OSCController::unregister_client() {
  send("/pelo/engine/unregister_client", {next_id(), client_url()});
}

// The requests with a plain next_id() belong to no group, so nobody waits for their answers. Where
// the caller passes the id, it can announce it with set_wait_response_id before sending.
void OSCController::activate() { send("/pelo/engine/activate", {next_id()}); }
void OSCController::deactivate() { send("/pelo/engine/deactivate", {next_id()}); }
void OSCController::enable() { send("/pelo/engine/enable", {next_id()}); }
void OSCController::disable() { send("/pelo/engine/disable", {next_id()}); }
void OSCController::quit() { send("/pelo/engine/quit", {next_id()}); }
void OSCController::load_plugins(int id) { send("/pelo/engine/load_plugins", {id}); }

void OSCController::create_patch(const PatchModel& patch, int id) {
  send("/pelo/synth/create_patch", {id, patch.path(), int(patch.polyphony)});
}

void OSCController::destroy_patch(const std::string& path) {
  send("/pelo/synth/destroy_patch", {next_id(), path});
}

void OSCController::enable_patch(const std::string& path, const std::shared_ptr<Answers>& answers) {
  send("/pelo/synth/enable_patch", {next_id(answers), path});
}

void OSCController::disable_patch(const std::string& path) {
  send("/pelo/synth/disable_patch", {next_id(), path});
}

void OSCController::create_node(const NodeModel& node, int id) {
  // The plug-in is read without a check, so the node must have one. Its type travels as text,
  // polyphony as 0 or 1.
  send("/pelo/synth/create_node",
       {id, node.path(), plugin_type_name(node.plugin->type), node.plugin->library_name,
        node.plugin->plugin_label, int(node.polyphonic())});
}

void OSCController::destroy_node(const std::string& path) {
  send("/pelo/synth/destroy_node", {next_id(), path});
}

void OSCController::rename(const std::string& path, const std::string& new_name) {
  send("/pelo/synth/rename", {next_id(), path, new_name});
}

void OSCController::connect(const std::string& source, const std::string& destination,
                            const std::shared_ptr<Answers>& answers) {
  send("/pelo/synth/connect", {next_id(answers), source, destination});
}

void OSCController::disconnect(const std::string& source, const std::string& destination) {
  send("/pelo/synth/disconnect", {next_id(), source, destination});
}

void OSCController::disconnect_all(const std::string& node_path) {
  send("/pelo/synth/disconnect_all", {next_id(), node_path});
}

void OSCController::set_port_value(const std::string& path, float value) {
  send("/pelo/synth/set_port_value", {next_id(), path, value});
}

void OSCController::set_port_value(const std::string& path, int voice, float value) {
  send("/pelo/synth/set_port_value", {next_id(), path, voice, value});
}

void OSCController::set_port_value_slow(const std::string& path, float value,
                                        const std::shared_ptr<Answers>& answers) {
  send("/pelo/synth/set_port_value_slow", {next_id(answers), path, value});
}

void OSCController::midi_learn(const std::string& node_path) {
  send("/pelo/midi/learn", {next_id(), node_path});
}

void OSCController::set_metadata(const std::string& path, const std::string& key,
                                 const std::string& value,
                                 const std::shared_ptr<Answers>& answers) {
  // Comes first because it may block; the messages below then go out together.
  const int id = next_id(answers);
  // For the node /p/n, the key dssi-configure--k sends "k" and the value to /dssi/p/n/configure.
  // This message has no id, so the group counts just the metadata request at the end.
  if (key.starts_with(kDssiConfigure)) {
    send("/dssi" + path + "/configure", {key.substr(kDssiConfigure.size()), value});
  } else if (key == kDssiProgram) {
    // "2/17" gives bank 2 and program 17.
    const std::string bank = value.substr(0, value.find('/'));
    const std::string program = value.substr(value.find('/') + 1);
    send("/dssi" + path + "/program", {leading_integer(bank), leading_integer(program)});
  }
  send("/pelo/metadata/set", {id, path, key, value});
}

void OSCController::set_all_metadata(const NodeModel& node,
                                     const std::shared_ptr<Answers>& answers) {
  // The map is sorted by key, so a plug-in's dssi-configure-- entries go out before its
  // dssi-program, and file-digest before filename.
  for (auto& [key, value] : node.metadata) set_metadata(node.path(), key, value, answers);
}

void OSCController::set_preset(const PresetModel& preset, const std::shared_ptr<Answers>& answers) {
  for (const ControlModel& control : preset.controls) {
    // Asked before each value, so a preset stops midway when its patch is destroyed, the engine
    // ends or the user gives up; values already sent stay set.
    if (!goes_on(preset.patch_path)) return;
    set_port_value_slow(control.port_path, control.value, answers);
    // UDP doesn't slow down a sender, so the pause spreads the requests in addition to the limit
    // in next_id().
    std::this_thread::sleep_for(1ms);
  }
}

void OSCController::request_port_value(const std::string& path) {
  send("/pelo/request/port_value", {next_id(), client_url(), path});
}

void OSCController::request_plugins() { send("/pelo/request/plugins", {next_id(), client_url()}); }

void OSCController::request_all_objects(int id) {
  // The engine gets the client's URL with the request, and the caller's id lets it wait for the
  // answer.
  send("/pelo/request/all_objects", {id, client_url()});
}

}  // namespace LibPeloClient
