#pragma once

#include <alsa/asoundlib.h>
#include <gtest/gtest.h>

#include "support/wait_for.h"

namespace house {

/// A MIDI keyboard, plugged into the program whose port in the ALSA sequencer has this name, as
/// soon as there is one.
class Keyboard {
 public:
  explicit Keyboard(const char* program) {
    snd_seq_open(&sequencer_, "default", SND_SEQ_OPEN_OUTPUT, 0);
    port_ = snd_seq_create_simple_port(sequencer_, "keys", SND_SEQ_PORT_CAP_READ, 0);
    // The program has its name a moment before its port.
    EXPECT_TRUE(WaitFor([&] {
      snd_seq_addr_t to;
      return snd_seq_parse_address(sequencer_, &to, program) == 0 &&
             snd_seq_connect_to(sequencer_, port_, to.client, to.port) == 0;
    }));
  }
  ~Keyboard() { snd_seq_close(sequencer_); }
  Keyboard(const Keyboard&) = delete;
  Keyboard& operator=(const Keyboard&) = delete;

  operator snd_seq_t*() const { return sequencer_; }

  void Send(snd_seq_event_t event) {
    snd_seq_ev_set_source(&event, port_);
    snd_seq_ev_set_subs(&event);
    snd_seq_ev_set_direct(&event);
    EXPECT_GE(snd_seq_event_output_direct(sequencer_, &event), 0);
  }
  /// Velocity 0 lets the key go.
  void Press(int note, int velocity = 127, int channel = 0) {
    snd_seq_event_t event = {};
    snd_seq_ev_set_noteon(&event, channel, note, velocity);
    Send(event);
  }
  void Control(int number, int value) {
    snd_seq_event_t event = {};
    snd_seq_ev_set_controller(&event, 0, number, value);
    Send(event);
  }
  void Program(int program) {
    snd_seq_event_t event = {};
    snd_seq_ev_set_pgmchange(&event, 0, program);
    Send(event);
  }

 private:
  snd_seq_t* sequencer_;
  int port_;
};

}  // namespace house
