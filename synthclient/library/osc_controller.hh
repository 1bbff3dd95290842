#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <initializer_list>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <variant>

#include "synthclient/library/client_hooks.hh"
#include "synthclient/library/model.hh"

namespace LibPeloClient {

/// What the engine says to requests that belong together, however late. Any thread.
struct Answers {
  std::atomic<int> missing = 0;       ///< to come, or lost
  std::atomic<bool> refused = false;  ///< one of the others is an error
};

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

  /// Returns when the engine has answered, however long that takes: `open`, then `find_engine`.
  void attach(const std::string& url, int client_port);
  /// Ends the program with status 1 when the URL is none of an engine, or the port (0: any free
  /// one) can't be had. Sends nothing.
  void open(const std::string& url, int client_port);
  /// Pings once a second until the engine answers. False when the program gives up.
  bool find_engine();
  void detach();
  /// As given to `open`.
  const std::string& engine_url() const;

  /// Takes the next request id. The answer is noted there, if anywhere. A load does that, so all
  /// but the first of such requests wait while the engine has too many to answer.
  int next_id(const std::shared_ptr<Answers>& answers = {});
  /// When an answer was noted last.
  std::chrono::steady_clock::time_point last_noted() const;
  /// How many pings there were since the engine has last answered anything; from `kNobodyThere` on
  /// its port is closed, or it hasn't answered yet.
  int unanswered_pings() const { return unanswered_pings_; }
  static constexpr int kNobodyThere = 1'000'000;
  /// How many engines have closed their port so far. What answers after that is another one.
  int ended_engines() const { return ended_engines_; }

  // A wait for the engine's answer: arm it, send the request with that id, wait. One at a time.

  enum class Answer { OK, REFUSED, NONE };

  void set_wait_response_id(int id);
  /// NONE when it hasn't come in that time, or the engine has ended. While answers to other
  /// requests come that are noted somewhere, the engine is only slow, and the time begins anew. As
  /// long as such answers are missing, `busy_limit` holds, if it is the longer one.
  Answer wait_for_response(std::chrono::seconds limit, std::chrono::seconds busy_limit = {});

  /// For the program's end: the running wait and every later one end at once. Any thread.
  void give_up();
  bool gave_up() const;

  // A load asks between its steps whether it is to go on.

  /// The engine has just created this patch for it.
  void begin_load(const std::string& patch);
  /// Whether the engine has told since then that the patch has gone, or one around it.
  bool is_destroyed(const std::string& patch) const;
  /// Whether that engine has ended.
  bool is_lost(const std::string& patch) const;
  /// False also when the program gives up, and when the engine has twice in a row let half a minute
  /// pass without an answer that is noted.
  bool goes_on(const std::string& patch) const;

  // Requests. Those without an id take the next one, and note the answer where they are told to.

  static constexpr int kPingId = 1;  ///< other answers may have it, too
  void ping(int id = kPingId);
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
  void enable_patch(const std::string& path, const std::shared_ptr<Answers>& answers = {});
  void disable_patch(const std::string& path);
  void create_node(const NodeModel& node, int id);
  void destroy_node(const std::string& path);
  void rename(const std::string& path, const std::string& new_name);
  void connect(const std::string& source, const std::string& destination,
               const std::shared_ptr<Answers>& answers = {});
  void disconnect(const std::string& source, const std::string& destination);
  void disconnect_all(const std::string& node_path);
  void set_port_value(const std::string& path, float value);
  void set_port_value(const std::string& path, int voice, float value);
  void set_port_value_slow(const std::string& path, float value,
                           const std::shared_ptr<Answers>& answers = {});
  void midi_learn(const std::string& node_path);

  /// A DSSI node's program and configuration go to its plug-in, too.
  void set_metadata(const std::string& path, const std::string& key, const std::string& value,
                    const std::shared_ptr<Answers>& answers = {});
  void set_all_metadata(const NodeModel& node, const std::shared_ptr<Answers>& answers = {});
  /// Pauses for a millisecond after each control, and ends with the patch's load.
  void set_preset(const PresetModel& preset, const std::shared_ptr<Answers>& answers = {});

  void request_port_value(const std::string& path);
  void request_plugins();
  void request_all_objects(int id);

 private:
  /// What `open` makes and `detach` frees: the socket with its thread, and the engine's address.
  struct Link;

  /// For the engine to send its notices to.
  std::string client_url() const;
  using Argument = std::variant<int, float, std::string>;
  void send(const std::string& path, std::initializer_list<Argument> arguments);

  // With `waiting_mutex_` held.

  /// Whether answers that are noted are still to come.
  bool owes_answers() const;
  /// Waits for a condition that `answered_` tells of; false when it doesn't hold by then. Pings the
  /// engine meanwhile: nothing else would say that it has ended.
  bool wait_until(std::unique_lock<std::mutex>& lock, std::chrono::steady_clock::time_point end,
                  const std::function<bool()>& condition);
  /// Until the engine has answered enough of what is noted. What it leaves unanswered counts as
  /// lost after half a minute of silence, and at once when it has ended.
  void wait_for_room(std::unique_lock<std::mutex>& lock);

  // On the listener's thread.

  void response(int id, bool ok);
  void port_closed();
  void patch_destroyed(const std::string& path);

  ClientHooks* const hooks_;
  std::string engine_url_;
  std::unique_ptr<Link> link_;
  std::atomic<int> next_id_ = 0;
  std::atomic<int> unanswered_pings_ = kNobodyThere;
  std::atomic<int> ended_engines_ = 0;
  std::atomic<bool> gave_up_ = false;

  mutable std::mutex waiting_mutex_;  ///< guards what follows
  std::condition_variable answered_;
  int awaited_id_ = 0;
  int awaited_engine_ = 0;  ///< how many had ended before it
  int answers_ = 0;         ///< up to the awaited one
  bool received_ = true, ok_ = false;
  std::map<int, std::shared_ptr<Answers>> noted_;  ///< by id, until the answer comes
  std::chrono::steady_clock::time_point last_noted_;
  int first_awaited_ = 0;  ///< of those; earlier ones count as lost
  int silences_ = 0;       ///< in which that was found, since the last answer
  struct Load {
    int engine;  ///< how many had ended before it
    bool is_destroyed = false;
  };
  std::map<std::string, Load> loads_;  ///< by patch
};

}  // namespace LibPeloClient
