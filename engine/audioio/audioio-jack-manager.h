#pragma once

#include <jack/jack.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "audioio/audioio-jack-transport.h"
#include "audioio/audioio-manager.h"
#include "audioio/vmr-engine-driver.h"

class AUDIO_IO_JACK;

/// The one connection of a chain setup to the audio server. It owns the ports of all AUDIO_IO_JACK
/// objects, and as the engine's driver it runs one period of the engine in each period of the
/// server, in the server's real-time thread.
///
/// Parameter 2 says how engine and server transport go together: "notransport", "recv" (the engine
/// follows), "send" (the transport follows) or "sendrecv".
class AUDIO_IO_JACK_MANAGER : public AUDIO_IO_MANAGER, public VMR_ENGINE_DRIVER {
 public:
  AUDIO_IO_JACK_MANAGER();
  ~AUDIO_IO_JACK_MANAGER() override;
  AUDIO_IO_JACK_MANAGER(const AUDIO_IO_JACK_MANAGER&) = delete;
  AUDIO_IO_JACK_MANAGER& operator=(const AUDIO_IO_JACK_MANAGER&) = delete;

  std::string name() const override { return "jack"; }
  std::string description() const override { return "JACK object manager"; }
  std::string parameter_names() const override { return "clientname,mode"; }
  void set_parameter(int param, std::string value) override;
  std::string get_parameter(int param) const override;
  /// Parameters aren't copied.
  AUDIO_IO_JACK_MANAGER* clone() const override { return new AUDIO_IO_JACK_MANAGER(); }
  AUDIO_IO_JACK_MANAGER* new_instance() const override { return new AUDIO_IO_JACK_MANAGER(); }

  bool is_managed_type(const AUDIO_IO* object) const override;
  void register_object(AUDIO_IO* object) override;
  int get_object_id(const AUDIO_IO* object) const override;
  std::vector<int> get_object_ids() const override;
  void unregister_object(int id) override;

  bool is_ready() const override;
  int exec(VMR_DRIVEN_ENGINE* engine) override;
  void start() override;
  void stop() override;
  void exit() override;

  // For the registered objects, which name themselves by their id.

  /// The first one connects to the server, the last one disconnects. On failure is_open() is false.
  void open(int client_id);
  void close(int client_id);
  bool is_open() const { return client_ != nullptr; }
  /// The server's; 0 while closed.
  int samples_per_second() const { return is_open() ? samples_per_second_ : 0; }
  int buffersize() const { return is_open() ? buffersize_rep : 0; }

  void register_jack_ports(int client_id, int ports, const std::string& prefix);
  void unregister_jack_ports(int client_id);
  /// From the next run on, port `number` (from 1) is connected to that one.
  void auto_connect_jack_port(int client_id, int number, const std::string& port);
  /// The same for the first ports, with those of the client that has this name or, without one, of
  /// those that match it as a pattern.
  void auto_connect_jack_port_client(int client_id, const std::string& client, int channels);
  /// The engine then goes on where the transport is, however many periods it has missed.
  bool follows_transport() const { return (transport_mode_ & kReceive) != 0; }
  /// Frames that the server has played without the engine, since the connection was opened.
  int64_t lost_samples() const { return lost_; }
  /// The longest way of its ports to or from the sound card, in frames.
  int client_latency(int client_id) const;

  // In the server's real-time thread. Channel after channel, `samples` of each.
  int read_samples(int client_id, float* target, int samples);
  void write_samples(int client_id, const float* source, int samples);

 private:
  enum : int { kReceive = 1, kSend = 2 };

  struct PORT {
    std::string name;
    jack_port_t* handle = nullptr;  ///< none when the server refused the port
    std::string target;             ///< the port to connect to, by its full name
    int latency = 0;
    std::vector<float> buffer;
    bool written = false;  ///< in this period
  };
  struct NODE {
    int id;
    AUDIO_IO_JACK* object;
    std::vector<PORT> ports;
  };

  NODE* find_node(int client_id) const;
  std::string free_port_name(const std::string& prefix, bool reads) const;
  void publish_outputs();

  void open_server_connection();
  void close_server_connection();
  void activate_server_connection();
  void deactivate_server_connection();
  /// Asks the server, and ends the run when it has.
  bool has_new_period();
  void connect_node_ports(NODE& node);

  // The server's callbacks; the first two in its real-time thread.
  int process(jack_nframes_t frames);
  int sync(jack_transport_state_t state, int64_t frame);
  void server_freewheels(bool on);
  void server_has_gone();
  void server_has_changed(const std::string& what, jack_nframes_t value, int known);
  /// Makes exec() return.
  void request_shutdown(std::atomic<bool>& reason);
  bool shutdown_request() const { return server_gone_ || cannot_adapt_; }

  // Parts of exec().
  /// Also sets exec's result.
  bool is_over(int& result) const;
  void check_commands();
  void set_executing(VMR_DRIVEN_ENGINE* engine);

  // With the engine lock held.
  void follow_transport();
  bool leads_transport() const;
  /// To where the engine is.
  void locate_transport();
  bool period_is_due();
  void process_period(jack_nframes_t frames);

  bool try_engine_lock();
  /// False when this period isn't played.
  bool run_engine(jack_nframes_t frames);
  /// Notes what was lost until now, in a period that is played or isn't.
  void note_lost(bool plays);
  void silence_outputs(jack_nframes_t frames);

  std::string client_name_ = "volmira";
  int transport_mode_ = kSend | kReceive;  ///< 0: none

  std::vector<std::unique_ptr<NODE>> node_list_rep;
  int next_id_ = 1;
  int open_clients_rep = 0;

  jack_client_t* client_ = nullptr;
  int samples_per_second_ = 0;
  int buffersize_rep = 0;
  bool connection_active_ = false;
  std::atomic<bool> server_gone_ = false;   ///< there is nobody left to say good-bye to
  std::atomic<bool> cannot_adapt_ = false;  ///< the server has got another period or rate
  std::atomic<bool> exit_request_ = false;

  /// Whoever uses the engine or the ports holds it. The real-time thread only tries it, and gives
  /// silence when it is busy. The engine thread may take it again inside a command.
  std::recursive_mutex engine_lock_;
  // It guards these, too.
  VMR_DRIVEN_ENGINE* engine_ = nullptr;
  JACK_TRANSPORT_FOLLOWER transport_{1024};
  /// What the real-time thread has found for the engine's thread to do.
  JACK_TRANSPORT_FOLLOWER::STEP next_step_;

  // For the real-time thread alone. The server doesn't wait for a client that is late.
  jack_nframes_t period_start_ = 0, next_start_ = 0;  ///< on the server's clock
  std::optional<jack_nframes_t> played_until_;        ///< none while the engine stands still
  bool was_late_ = false;                             ///< periods have gone by since then
  Relaxed<int64_t> lost_ = 0;

  std::mutex executing_lock_;
  /// The same engine, for callbacks outside the real-time thread; guarded by its own lock.
  VMR_DRIVEN_ENGINE* executing_ = nullptr;

  /// All output ports, for the real-time thread without the engine lock. It may still look at an
  /// older list, so these stay until the client is closed.
  std::vector<std::unique_ptr<const std::vector<jack_port_t*>>> output_lists_;
  std::atomic<const std::vector<jack_port_t*>*> outputs_ = nullptr;
};
