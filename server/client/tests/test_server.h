/*
 * Wraps a client of the audio library for tests, so that they can steer it by plain functions and
 * count what it did. The constructor opens the client, registers two ports and sets the callbacks;
 * a test then calls Activate, waits with PlaysOn and closes the client, at the latest in the
 * destructor. The library's threads reach the object through the pointer given with each callback,
 * and the counters and the handle are atomic because the test's thread uses them too.
 */
#pragma once

#include <jack/jack.h>

#include <atomic>
#include <functional>
#include <stdexcept>
#include <string>

#include "support/audio_server.h"
#include "support/process.h"
#include "support/wait_for.h"

using house::Process;
using house::WaitFor;
using TestServer = house::AudioServer;

// What the tests of the client library share. They run in a /dev/shm of their own.

/// A client with one input and one output whose process callback is a function.
class Player {
 public:
  using Samples = jack_default_audio_sample_t*;
  using Play = std::function<int(Samples in, Samples out, jack_nframes_t frames)>;

  explicit Player(const char* name, Play play = nullptr) : play_(std::move(play)) {
    client_ = jack_client_new(name);
    // The destructor doesn't run after this, and needn't: there is no client to close.
    if (!client_) throw std::runtime_error(std::string("Cannot open ") + name);
    in_ = jack_port_register(client_, "in", JACK_DEFAULT_AUDIO_TYPE, JackPortIsInput, 0);
    out_ = jack_port_register(client_, "out", JACK_DEFAULT_AUDIO_TYPE, JackPortIsOutput, 0);
    jack_set_process_callback(client_, Process, this);
    jack_on_shutdown(client_, ShutDown, this);
  }
  ~Player() { Close(); }

  int Close() {
    // The exchange hands the client to one caller only. A callback, the test and the destructor
    // may all come here; the later ones get -1.
    jack_client_t* const client = client_.exchange(nullptr);
    return client ? jack_client_close(client) : -1;
  }
  bool Activate() { return jack_activate(client_) == 0; }
  bool Connect(const char* source, const char* destination) {
    return jack_connect(client_, source, destination) == 0;
  }
  /// Waits until that many more periods were played.
  bool PlaysOn(int periods = 50) {
    // Counted from this call, so periods played earlier don't help.
    const int from = periods_;
    return WaitFor([=, this] { return periods_ - from >= periods; });
  }

  operator jack_client_t*() const { return client_; }
  int Periods() const { return periods_; }
  int ShutDowns() const { return shut_downs_; }

  /// Runs in the shutdown callback.
  std::function<void()> on_shutdown;
  /// What runs in the others. Not while the client is active.
  void OnBufferSize(std::function<void(jack_nframes_t)> call) {
    // Stored before the library learns of the callback, which calls it without a check for an
    // empty function.
    on_buffer_size_ = std::move(call);
    const auto run = [](jack_nframes_t frames, void* arg) {
      static_cast<Player*>(arg)->on_buffer_size_(frames);
      return 0;
    };
    jack_set_buffer_size_callback(client_, run, this);
  }
  void OnFreewheel(std::function<void(int)> call) {
    on_freewheel_ = std::move(call);
    const auto run = [](int on, void* arg) { static_cast<Player*>(arg)->on_freewheel_(on); };
    jack_set_freewheel_callback(client_, run, this);
  }

 private:
  static int Process(jack_nframes_t frames, void* arg) {
    Player& player = *static_cast<Player*>(arg);
    const auto buffer = [frames](jack_port_t* port) {
      return static_cast<Samples>(jack_port_get_buffer(port, frames));
    };
    // Counted before the function runs, so a period in which it blocks or closes the client counts
    // too.
    player.periods_++;
    return player.play_ ? player.play_(buffer(player.in_), buffer(player.out_), frames) : 0;
  }
  static void ShutDown(void* arg) {
    Player& player = *static_cast<Player*>(arg);
    // Counted first, so a test may see the new count before on_shutdown has ended.
    player.shut_downs_++;
    if (player.on_shutdown) player.on_shutdown();
  }

  const Play play_;
  std::function<void(jack_nframes_t)> on_buffer_size_;
  std::function<void(int)> on_freewheel_;
  std::atomic<jack_client_t*> client_;
  jack_port_t* in_;
  jack_port_t* out_;
  std::atomic<int> periods_ = 0;
  std::atomic<int> shut_downs_ = 0;
};
