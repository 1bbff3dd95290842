#pragma once

#include <atomic>
#include <condition_variable>
#include <initializer_list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "synthclient/library/client_hooks.hh"
#include "synthclient/library/model.hh"

namespace LibPeloClient {

/// The one connection to the synthesizer engine: sends requests, and has a thread that listens for
/// answers and notices. Every thread may send; a request is one datagram and waits for nothing. The
/// engine's notices are its only effect.
class OSCController {
 public:
  /// The hooks must outlive it. Without any, notices are dropped.
  explicit OSCController(ClientHooks* hooks = nullptr);
  /// Detaches. All others who send must have ended.
  ~OSCController();
  OSCController(const OSCController&) = delete;
  OSCController& operator=(const OSCController&) = delete;

  /// Returns when the engine has answered, however long that takes. Ends the program with status 1
  /// when the URL is none, or the port (0: any free one) can't be had.
  void attach(const std::string& url, int client_port);
  void detach();
  /// As given to `attach`.
  const std::string& engine_url() const;

  /// Takes the next request id.
  int next_id();

  // A wait for the engine's answer: arm it, send the request with that id, wait. One at a time.

  void set_wait_response_id(int id);
  /// Whether the answer was "ok". There is no time limit; only `give_up` ends a wait.
  bool wait_for_response();

  // The same for many requests, beside which other waits may go on: send each with a noted id, and
  // ask in the end.

  int next_noted_id();
  /// Whether all answers are "ok". One that takes more than five seconds counts as refused.
  bool wait_for_noted(const std::vector<int>& ids);

  /// For the program's end: the running wait and every later one answer false at once. A load asks
  /// `gave_up` between its steps and stops. Any thread.
  void give_up();
  bool gave_up() const;

  // Requests. Those without an id take the next one.

  void ping(int id);
  void register_client(int id);
  void unregister_client();

  void activate();
  void deactivate();
  void enable();
  void disable();
  void quit();
  void load_plugins(int id);

  void create_patch(const PatchModel& patch, int id);
  void destroy_patch(const std::string& path);
  void enable_patch(const std::string& path);
  void disable_patch(const std::string& path);
  void create_node(const NodeModel& node, int id);
  void destroy_node(const std::string& path);
  void rename(const std::string& path, const std::string& new_name);
  void connect(const std::string& source, const std::string& destination);
  void connect(const std::string& source, const std::string& destination, int id);
  void disconnect(const std::string& source, const std::string& destination);
  void disconnect_all(const std::string& node_path);
  void set_port_value(const std::string& path, float value);
  void set_port_value(const std::string& path, int voice, float value);
  void set_port_value_slow(const std::string& path, float value);
  void midi_learn(const std::string& node_path);

  /// A DSSI node's program and configuration go to its plug-in, too.
  void set_metadata(const std::string& path, const std::string& key, const std::string& value);
  void set_all_metadata(const NodeModel& node);
  /// Pauses for a millisecond after each control.
  void set_preset(const PresetModel& preset);

  void request_port_value(const std::string& path);
  void request_plugins();
  void request_all_objects(int id);

 private:
  /// What attach makes and detach frees: the socket with its thread, and the engine's address.
  struct Link;

  /// For the engine to send its notices to.
  std::string client_url() const;
  using Argument = std::variant<int, float, std::string>;
  void send(const std::string& path, std::initializer_list<Argument> arguments);

  /// On the listener's thread.
  void response(int id, bool ok);

  ClientHooks* const hooks_;
  std::string engine_url_;
  std::unique_ptr<Link> link_;
  std::atomic<int> next_id_ = 0;
  std::atomic<bool> gave_up_ = false;

  std::mutex waiting_mutex_;  ///< guards what follows
  std::condition_variable answered_;
  int awaited_id_ = 0;
  int answers_ = 0;  ///< up to the awaited one
  bool received_ = true, ok_ = false;
  std::map<int, std::optional<bool>> noted_;  ///< by id: whether the answer was "ok"
};

}  // namespace LibPeloClient
