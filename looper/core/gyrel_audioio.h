// The looper as a client of the audio server.
#pragma once

#include <jack/jack.h>

#include <atomic>
#include <vector>

#include "basics/relaxed.h"
#include "looper/core/gyrel_app.h"

class AudioIO {
 public:
  explicit AudioIO(Gyrel& app) : app_(app) {}
  ~AudioIO() { close(); }
  AudioIO(const AudioIO&) = delete;
  AudioIO& operator=(const AudioIO&) = delete;

  /// Joins the server and makes the ports. Sets Gyrel's `srate` and `fragmentsize`. Answers 0 for
  /// success.
  int open();
  /// From here on the server calls the root processor, once a period. Answers 0 for success.
  int activate();
  /// When this returns, no period runs any more, whatever the server does.
  void Stop();
  /// Leaves the server. One that stands still keeps us waiting.
  void close();

  /// Moves the transport there if we set its tempo. Any thread.
  void RelocateTransport(nframes_t pos);

  /// The server has ended or changed its period. No period runs any more, and an ExitSessionEvent
  /// has been sent.
  bool IsLost() const { return lost_; }

  // For all threads to read.
  Relaxed<float> cpuload = 0;         ///< percent
  Relaxed<char> sync_active = 0;      ///< the transport has bars and beats
  Relaxed<char> timebase_master = 0;  ///< they are ours

 private:
  struct Port {
    jack_port_t *left = nullptr, *right = nullptr;  ///< the right one is null for mono
  };

  bool AddPort(Port& port, const char* name, bool stereo, JackPortFlags direction);

  // In the server's thread for notices.

  void ChangePeriod(nframes_t nframes);
  void Lose();

  // In the audio thread.

  template <typename Work>
  void RunUnlessStopped(Work work) {
    running_ = true;
    if (!stop_) work();
    running_ = false;
  }
  void process(nframes_t nframes);
  void QueryTransport();
  /// Bars and beats at `pos`, from the current pulse.
  void SetTimebase(jack_position_t& pos, bool new_pos);

  Gyrel& app_;
  jack_client_t* client_ = nullptr;
  std::vector<Port> iport_;
  Port oport_;
  std::atomic<bool> lost_ = false;
  std::atomic<bool> stop_ = false, running_ = false;  ///< see Stop and RunUnlessStopped
  bool asked_ = false;                                ///< the master, in the last period
  bool was_master_ = false;                           ///< after it
  /// Where we moved the transport ourselves, until that is done; -1: nowhere.
  int64_t repos_ = -1;
  /// Where a tap has taken it from, until it turns out who the master is; -1: nowhere.
  int64_t came_from_ = -1;
};
