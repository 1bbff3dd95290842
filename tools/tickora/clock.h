#pragma once

#include <atomic>
#include <mutex>

#include "tools/common/audio_client.h"
#include "tools/tickora/subscribers.h"

/// The transport as a clock, and a time base that runs on the server's frames. It is set to the
/// system's clock again and again.
struct clock_state {
  double sample_rate = 0;
  double beats_per_bar = 0, beat_type = 0;
  double tempo = 0;  // beats a minute
  double beats_per_frame = 0;
  double beat_counter = 0;  // beats in the bar, from 1

  int64_t frame_count = 0;      // since the clock started
  int64_t transport_frame = 0;  // of the last period
  uint64_t ntp_time = 0;        // seconds since 1900 and, in the lower half, their fraction
  double time_seconds = 0;      // the same since 1970
  int32_t rolling = 0;          // 0 or 1
};

/// Tells the subscribers in every period what the clock does.
class Clock {
 public:
  /// Sets the time base to the system's clock every `correction_interval` periods.
  Clock(Subscribers& subscribers, int correction_interval);

  /// After the last period.
  clock_state state();

  jack_client_t* client() const { return client_.get(); }

 private:
  void clock_process(jack_nframes_t frames);
  void correct_drift();
  void set_tempo(double tempo);
  void send_pulse(const jack_position_t& position, jack_nframes_t frames);
  template <typename... Arguments>
  void broadcast(MessageClass message_class, const char* address, const char* dsc,
                 Arguments... arguments);

  Subscribers& subscribers_;
  const int correction_interval_;

  // The audio thread's.
  clock_state now_;
  int periods_since_correction_;
  int bar_ = 0, beat_ = 0;  // where the last period began; 0 when the transport stood
  bool announced_ = false;  // whether that period announced the next beat

  std::atomic<double> new_rate_ = 0;  // 0: no news

  std::mutex copying_;  // guards `copy_`; the audio thread only tries it
  clock_state copy_;
  Client client_;
};
