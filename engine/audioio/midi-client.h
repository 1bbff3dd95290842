#pragma once

class MIDI_SERVER;

/// Mixin of what reads MIDI controllers' values from the MIDI server.
class MIDI_CLIENT {
 public:
  virtual ~MIDI_CLIENT() = default;

  /// The server must outlive the client.
  void register_server(MIDI_SERVER* server) { server_ = server; }
  MIDI_SERVER* server() const { return server_; }

 private:
  MIDI_SERVER* server_ = nullptr;
};
