#pragma once

#include <vector>

#include "tools/common/audio_client.h"
#include "tools/rackhold/rack.h"

/// The rack's place in the audio server, which runs it as long as this object lives.
class RackClient {
 public:
  /// The program ends when the server refuses the ports.
  RackClient(Client client, Rack& rack);

  /// Connects the outputs to the sound card's, as many as there are, then from the first again.
  void connect_outputs();

 private:
  void register_ports();
  void audio_callback(jack_nframes_t nframes);

  Rack& rack_;
  Ports inputPorts_, outputPorts_;
  std::vector<float*> inputs_, outputs_;  // the period's buffers
  Client client_;
};
