#pragma once

#include <jack/transport.h>

#include <cstdint>

class VMR_DRIVEN_ENGINE;

/// Keeps the engine beside the audio server's transport. It looks at both once a period and says
/// what the engine has to do, from what it sees then: nothing is lost when nobody had time for it.
/// A live take that has begun is started and stopped by others, but not moved.
class JACK_TRANSPORT_FOLLOWER {
 public:
  enum ORDER {
    WAIT,
    PLAY,    ///< this period
    STOP,    ///< the transport knows already
    LOCATE,  ///< stand there, ready to start
    START,   ///< run from there; the transport waits for it
    JOIN,    ///< run from there, where the transport will soon be
    FINISH   ///< play the last period, though too late for its place
  };
  struct STEP {
    ORDER order = WAIT;
    int64_t position = 0;  ///< of the engine
  };

  /// The length of a period in frames.
  explicit JACK_TRANSPORT_FOLLOWER(int period)
      : period_(period), periods_ahead_(4096 / period + 1) {}

  /// In each period. The transport's `frame` is that of its first sample.
  STEP next(jack_transport_state_t state, int64_t frame, const VMR_DRIVEN_ENGINE& engine);
  /// A starting transport needn't wait for the engine.
  bool is_ready(int64_t frame, const VMR_DRIVEN_ENGINE& engine) const;

  /// The standing transport has got a new position. Only for the thread that calls next().
  void transport_has_moved() { has_moved_ = true; }
  /// The user has started, stopped or moved the engine. The transport gets some periods to obey.
  void engine_has_led();

 private:
  STEP catch_up(int64_t frame, const VMR_DRIVEN_ENGINE& engine);
  /// A live take plays on while a rolling transport gets to its new place.
  bool goes_on(jack_transport_state_t state, const VMR_DRIVEN_ENGINE& engine) const;
  /// Where the transport is for the engine: when others move it, a live take stays where it is.
  int64_t place(jack_transport_state_t state, int64_t frame, const VMR_DRIVEN_ENGINE& engine) const;

  int64_t period_;
  int64_t periods_ahead_;  ///< what the engine needs to get somewhere
  int64_t target_ = -1;    ///< the frame where it waits for the transport, or will soon
  int patience_ = 0;       ///< periods in which the transport may still do what it did before
  int standing_ = 0;       ///< periods that the engine has run beside a standing transport
  bool has_moved_ = false;
  bool has_played_ = false;  ///< since the user has led
  int64_t lead_ = 0;         ///< of a live take before a transport that others have moved
  /// Where that take will find the transport if nobody moves it; 0: none has begun, -1: unknown, as
  /// behind a new connection, which may find a take under way.
  int64_t expected_ = -1;
};
