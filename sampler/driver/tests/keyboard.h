/*
 * Plays notes into the running sampler through the ALSA sequencer: the constructor opens a client
 * with one port and subscribes the sampler to it, and every event then goes to that port's
 * subscribers. It keeps looking for the sampler for a while, since that may still be starting.
 */
#pragma once

#include <alsa/asoundlib.h>
#include <gtest/gtest.h>

#include "support/wait_for.h"

/// A MIDI keyboard, plugged into the sampler.
class Keyboard {
 public:
  Keyboard() {
    snd_seq_open(&sequencer_, "default", SND_SEQ_OPEN_OUTPUT, 0);
    port_ = snd_seq_create_simple_port(sequencer_, "keys", SND_SEQ_PORT_CAP_READ, 0);
    snd_seq_addr_t sampler;
    EXPECT_TRUE(house::WaitFor(
        [&] { return snd_seq_parse_address(sequencer_, &sampler, "Carvex Sampler") == 0; }));
    EXPECT_EQ(snd_seq_connect_to(sequencer_, port_, sampler.client, sampler.port), 0);
  }
  ~Keyboard() { snd_seq_close(sequencer_); }

  operator snd_seq_t*() const { return sequencer_; }

  // Takes the event by value, because the macros write source and destination into it.
  void Send(snd_seq_event_t event) {
    snd_seq_ev_set_source(&event, port_);
    snd_seq_ev_set_subs(&event);
    snd_seq_ev_set_direct(&event);
    EXPECT_GE(snd_seq_event_output_direct(sequencer_, &event), 0);
  }
  // By MIDI's convention, a velocity of 0 ends the note.
  void Press(int note, int velocity = 127) {
    snd_seq_event_t event = {};
    snd_seq_ev_set_noteon(&event, 0, note, velocity);
    Send(event);
  }

 private:
  snd_seq_t* sequencer_;
  int port_;
};
