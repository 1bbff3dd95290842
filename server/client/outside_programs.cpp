// Programs that were not written for this server resolve these at their start. Ports carry sound
// only, so there is never a MIDI event.

#include <jack/jack.h>

#include <cerrno>
#include <cstddef>
#include <cstdlib>

extern "C" {

struct jack_midi_event_t;
struct jack_latency_range_t {
  jack_nframes_t min;
  jack_nframes_t max;
};

void jack_free(void* memory) { free(memory); }

uint32_t jack_midi_get_event_count(void* /*port_buffer*/) { return 0; }

int jack_midi_event_get(jack_midi_event_t* /*event*/, void* /*port_buffer*/, uint32_t /*index*/) {
  return ENODATA;
}

void jack_port_get_latency_range(jack_port_t* port, int /*mode*/, jack_latency_range_t* range) {
  range->min = range->max = jack_port_get_latency(port);
}
}
