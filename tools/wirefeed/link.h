#pragma once

#include <vector>

#include "tools/common/audio_client.h"

/// One end of the line. Whatever fails ends the program.
class Link {
 public:
  /// Between the audio thread and the network at most about `ring_frames` wait.
  Link(int channels, int ring_frames);

  /// Sends the sound of input ports until the program shall end.
  void send(const char* host, int port);

  /// Plays on output ports what comes to this port of the machine until the program shall end.
  void receive(int port);

 private:
  void process_send(jack_nframes_t frames);
  void process_receive(jack_nframes_t frames);

  const int channels_;
  const size_t frame_bytes_, ring_bytes_;
  std::vector<float> buffer_;  // the audio thread's
  Ring ring_;
  size_t rest_ = 0;  // bytes that the last period left in the ring
  Ports ports_;
};
