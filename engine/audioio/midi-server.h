#pragma once

#include <array>
#include <atomic>
#include <thread>
#include <vector>

class MIDI_IO;

/// Gets every byte that the MIDI server receives, in the server's thread.
class MIDI_HANDLER {
 public:
  virtual ~MIDI_HANDLER() = default;
  virtual void insert(unsigned char byte) = 0;
};

/// Reads the first registered MIDI device in a thread of its own, keeps the last value of the
/// controllers that somebody tracks, and tells other machines when processing starts and stops.
class MIDI_SERVER {
 public:
  MIDI_SERVER();
  /// Disables a running server first.
  ~MIDI_SERVER();
  MIDI_SERVER(const MIDI_SERVER&) = delete;
  MIDI_SERVER& operator=(const MIDI_SERVER&) = delete;

  // To be set before enable().
  void set_raised_priority(bool on) { raised_priority_ = on; }
  void set_priority(int priority) { priority_ = priority; }
  void set_mmc_receive_id(int id) { mmc_receive_id_ = id; }
  void add_mmc_send_id(int id) { mmc_send_ids_.push_back(id); }
  void set_receive_midi_sync(bool on) { receive_sync_ = on; }
  void set_send_midi_sync(bool on) { send_sync_ = on; }
  int mmc_receive_id() const { return mmc_receive_id_; }
  const std::vector<int>& mmc_send_ids() const { return mmc_send_ids_; }
  bool receive_midi_sync() const { return receive_sync_; }
  bool send_midi_sync() const { return send_sync_; }
  /// The device must stay until the server is disabled. The first one is the input.
  void register_client(MIDI_IO* device);
  /// Only while the server is disabled.
  void unregister_client(MIDI_IO* device) { std::erase(clients_rep, device); }
  void register_handler(MIDI_HANDLER* handler);

  /// Start and end the input thread.
  void enable();
  void disable();
  bool is_enabled() const { return enabled_; }

  /// Start and end processing, and send the messages that are set for it.
  void start();
  void stop();
  bool is_running() const { return running_; }

  /// From now on the pair's value follows the input. Any thread may call these two.
  void set_last_controller_value(int channel, int controller, int value);
  /// 0 to 127; -1 for a pair that isn't tracked.
  int last_controller_value(int channel, int controller) const;

  void reset_input_parser();
  /// `device` counts from 1.
  void send_midi_bytes(int device, const unsigned char* data, int bytes);

 private:
  void run();
  /// False when the device has failed.
  bool read_input(MIDI_IO* device);
  void parse(unsigned char byte);
  void send_mmc_command(int command);
  void send_midi_byte(unsigned char byte, const char* name);

  /// By channel and controller; -1 where untracked.
  std::array<std::array<std::atomic<int>, 128>, 16> controller_values_;
  /// Of the message that is being received; -1: none.
  int current_channel_ = -1, current_controller_ = -1;

  std::vector<int> mmc_send_ids_;
  int mmc_receive_id_ = 0;
  bool send_sync_ = false, receive_sync_ = false;
  std::vector<MIDI_IO*> clients_rep;
  std::vector<MIDI_HANDLER*> handlers_;

  std::thread thread_;
  const int wake_;  ///< wakes the thread when processing starts or stops
  bool enabled_ = false, raised_priority_ = false;
  int priority_ = 50;
  std::atomic<bool> exit_request_ = false, running_ = false;
};
