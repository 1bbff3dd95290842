#pragma once

#include <string>

/// What the command line says. A number that is 0 follows from the audio server's.
struct Settings {
  std::string jack_name = "alsa_aux", device = "hw:0";
  int num_channels = 2;
  int period_size = 0, num_periods = 0, sample_rate = 0;  // the card's
  int target_delay = 0, max_diff = 0;                     // frames in its buffer
  int catch_factor = 1000;                                // how gently the delay is corrected
  bool capture_only = false, playback_only = false;
  bool debug_mode = false, reconnect = false;
};

/// Fixed before the sound starts.
inline Settings settings;
