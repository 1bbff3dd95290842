/*
 * Opens JACK clients, registers their numbered ports and copies sound between the separate buffers
 * of the ports and one interleaved array. `client_open` leaves a failure to its caller; the other
 * functions that can fail end the program through `fail`.
 */
#include "tools/common/audio_client.h"

#include <unistd.h>

#include <algorithm>
#include <string>

#include "tools/common/program.h"

namespace {

/// The audio threads call it, too.
void report_jack_error(const char* text) { try_print(STDERR_FILENO, "jack error: %s\n", text); }

void report_jack_shutdown(void*) { fail("jack shutdown\n"); }

}  // namespace

Client client_open(const char* name) {
  // Set before the client is opened, so that errors of the opening itself are reported this way,
  // too.
  jack_set_error_function(report_jack_error);
  return Client(jack_client_new(name));
}

Client client_open_plain(const char* name) {
  Client client = client_open(name);
  if (!client) fail("jack_client_new() failed: %s\n", name);
  // JACK wants this callback set before the client is activated.
  jack_on_shutdown(client.get(), report_jack_shutdown, nullptr);
  return client;
}

Client client_open_unique(const char* prefix) {
  return client_open_plain((prefix + ("-" + std::to_string(getpid()))).c_str());
}

void client_activate(const Client& client) {
  if (jack_activate(client.get()) != 0) fail("jack_activate() failed\n");
}

Ports ports_register(const Client& client, int count, JackPortFlags direction) {
  Ports ports;
  for (int i = 1; i <= count; ++i) {
    const std::string name = (direction == JackPortIsInput ? "in_" : "out_") + std::to_string(i);
    ports.push_back(
        jack_port_register(client.get(), name.c_str(), JACK_DEFAULT_AUDIO_TYPE, direction, 0));
    if (!ports.back()) fail("jack_port_register() failed\n");
  }
  return ports;
}

void ports_read(const Ports& ports, jack_nframes_t frames, float* samples) {
  const size_t channels = ports.size();
  for (size_t channel = 0; channel < channels; ++channel) {
    // Asked for anew in each period, since JACK may move the buffer between periods.
    const auto* const in = static_cast<const float*>(jack_port_get_buffer(ports[channel], frames));
    // With 2 channels, frame 3 of channel 1 is samples[7].
    for (size_t i = 0; i < frames; ++i) samples[i * channels + channel] = in[i];
  }
}

void ports_write(const Ports& ports, jack_nframes_t frames, const float* samples,
                 jack_nframes_t ready) {
  const size_t channels = ports.size();
  for (size_t channel = 0; channel < channels; ++channel) {
    auto* const out = static_cast<float*>(jack_port_get_buffer(ports[channel], frames));
    for (size_t i = 0; i < ready; ++i) out[i] = samples[i * channels + channel];
    // `ready` must not exceed `frames`. When it is 0, the whole period is silent.
    std::fill(out + ready, out + frames, 0.0f);
  }
}

Ring ring_create(size_t bytes) {
  Ring ring(jack_ringbuffer_create(bytes));
  if (!ring) fail("malloc() failed: %zu\n", bytes);
  return ring;
}
