// The audio server: its real-time thread asks for the sound, a period at a time.

#include <jack/jack.h>
#include <tessaly/limits.h>

#include <array>
#include <cstdio>
#include <cstdlib>
#include <memory>

#include "sampler/driver/driver_table.h"
#include "sampler/driver/panel.h"
#include "sampler/engine/mixer.h"
#include "sampler/engine/patch.h"

namespace {

GtkWidget* panel = nullptr;
GtkWidget* sync_button = nullptr;

jack_client_t* client = nullptr;
jack_port_t *left_port, *right_port;

// ---- Real-time thread

std::array<float, 2 * BUFFER_SIZE_MAX> mix;
float last_tempo;

/// Takes each tempo over once, since that restarts the LFOs.
void follow_transport() {
  jack_position_t position = {};
  const bool rolling = jack_transport_query(client, &position) == JackTransportRolling;
  const bool follows = jack_sync && rolling && (position.valid & JackPositionBBT);
  const float tempo = follows ? static_cast<float>(position.beats_per_minute) : 0;
  if (tempo != last_tempo) tempo_from_jack(tempo);
  last_tempo = tempo;
}

int process(jack_nframes_t frames, void*) {
  auto* const left = static_cast<float*>(jack_port_get_buffer(left_port, frames));
  auto* const right = static_cast<float*>(jack_port_get_buffer(right_port, frames));
  follow_transport();
  mixer_mixdown(mix.data(), static_cast<int>(frames));
  for (jack_nframes_t i = 0; i < frames; ++i) {
    left[i] = mix[2 * i];
    right[i] = mix[2 * i + 1];
  }
  return 0;
}

// ---- GTK thread

jack_port_t* register_port(const char* name) {
  return jack_port_register(client, name, JACK_DEFAULT_AUDIO_TYPE, JackPortIsOutput, 0);
}

/// The program plays, but nobody hears it.
void report(const char* message) {
  std::fprintf(stderr, "start: %s\n", message);
  driver_set_status(message);
}

void connect_ports() {
  const std::unique_ptr<const char*, decltype(&std::free)> inputs(
      jack_get_ports(client, nullptr, nullptr, JackPortIsPhysical | JackPortIsInput), std::free);
  const char* const* const names = inputs.get();
  if (!names || !names[0]) return report("Cannot connect output ports");
  if (jack_connect(client, jack_port_name(left_port), names[0]) != 0) {
    report("Cannot connect left output port");
  }
  if (!names[1] || jack_connect(client, jack_port_name(right_port), names[1]) != 0) {
    report("Cannot connect right output port");
  }
}

void stop() {
  if (client) jack_client_close(client);
  client = nullptr;
  driver_set_status("not running");
}

int fail(const char* message) {
  stop();
  driver_report("start", message);
  return -1;
}

void shut_down(void*) { driver_report("shut_down", "The audio server has ended"); }

int start() {
  jack_status_t status;
  client = jack_client_open("carvex", JackUseExactName, &status);
  if (!client && (status & JackNameNotUnique)) {
    return fail("Failed to create new jack client.  Another sampler has its name");
  }
  if (!client) return fail("Failed to create new jack client.  Is the audio server running?");
  left_port = register_port("out_left");
  right_port = register_port("out_right");
  if (!left_port || !right_port) return fail("Failed to register output ports");
  jack_set_process_callback(client, process, nullptr);
  jack_on_shutdown(client, shut_down, nullptr);
  patch_set_samplerate(static_cast<int>(jack_get_sample_rate(client)));
  mixer_flush();
  last_tempo = 0;
  driver_set_status("running");
  if (jack_activate(client) != 0) return fail("Failed to activate client");
  connect_ports();
  return 0;
}

void restart() {
  stop();
  start();
}

void take_sync() { jack_sync = gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(sync_button)); }

void init() {
  panel = panel_new("JACK");
  panel_add_row(panel,
                {panel_button_new("Reconnect", restart), panel_button_new("Disconnect", stop)});
  sync_button = gtk_check_button_new_with_label("Sync to JACK Transport instead of MIDI");
  panel_add_row(panel, {sync_button});
  g_signal_connect(sync_button, "toggled", G_CALLBACK(take_sync), nullptr);
  g_signal_connect(panel, "show", G_CALLBACK(take_sync), nullptr);
}

GtkWidget* get_widget() { return panel; }

}  // namespace

const Driver jack_driver = {"JACK", init, start, stop, get_widget};
