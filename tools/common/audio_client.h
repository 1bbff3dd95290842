// A program's place in the audio server.
#pragma once

#include <jack/jack.h>
#include <jack/ringbuffer.h>

#include <memory>
#include <vector>

struct ClientCloser {
  void operator()(jack_client_t* client) const { jack_client_close(client); }
};
using Client = std::unique_ptr<jack_client_t, ClientCloser>;

/// A client that isn't active yet; null when there is no server or the name is taken.
Client client_open(const char* name);

/// The same, but the program ends with status 1 instead, and also when the server is lost.
Client client_open_plain(const char* name);

/// The same, named "PREFIX-PROCESS", so that the program can run several times.
Client client_open_unique(const char* prefix);

/// Once the client is active, `object->Method(frames)` runs in the audio thread, once a period.
template <auto Method, class Object>
void client_set_process(const Client& client, Object* object) {
  jack_set_process_callback(
      client.get(),
      [](jack_nframes_t frames, void* object) {
        (static_cast<Object*>(object)->*Method)(frames);
        return 0;
      },
      object);
}

void client_activate(const Client& client);

using Ports = std::vector<jack_port_t*>;

/// Registers in_1, in_2, ... or out_1, out_2, ...
Ports ports_register(const Client& client, int count, JackPortFlags direction);

/// For the audio thread: the period's sound of input ports, interleaved.
void ports_read(const Ports& ports, jack_nframes_t frames, float* samples);

/// For the audio thread: plays `ready` interleaved frames and fills the period with silence.
void ports_write(const Ports& ports, jack_nframes_t frames, const float* samples,
                 jack_nframes_t ready);

/// Frames that a program's ring may be asked for.
constexpr int LONGEST_RING = 1 << 20;

struct RingFreer {
  void operator()(jack_ringbuffer_t* ring) const { jack_ringbuffer_free(ring); }
};
using Ring = std::unique_ptr<jack_ringbuffer_t, RingFreer>;

/// A ring for at least `bytes` - 1 bytes; the program ends when there isn't as much memory.
Ring ring_create(size_t bytes);
