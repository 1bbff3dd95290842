// LADSPA effects that show how Plugscan uses them.

#include <ladspa.h>

#include <algorithm>
#include <iterator>

namespace {

constexpr int MOST_PORTS = 20;

// The pointers start unset, so the ports that `run` uses must be connected before it; Filter does
// so.
struct Instance {
  float* ports[MOST_PORTS];
};

LADSPA_Handle instantiate(const LADSPA_Descriptor*, unsigned long) { return new Instance; }
void connect_port(LADSPA_Handle instance, unsigned long port, float* data) {
  static_cast<Instance*>(instance)->ports[port] = data;
}
void cleanup(LADSPA_Handle instance) { delete static_cast<Instance*>(instance); }

constexpr int AUDIO_IN = LADSPA_PORT_AUDIO | LADSPA_PORT_INPUT;
constexpr int AUDIO_OUT = LADSPA_PORT_AUDIO | LADSPA_PORT_OUTPUT;
constexpr int CONTROL = LADSPA_PORT_CONTROL | LADSPA_PORT_INPUT;
constexpr int METER = LADSPA_PORT_CONTROL | LADSPA_PORT_OUTPUT;
constexpr int BOUNDED = LADSPA_HINT_BOUNDED_BELOW | LADSPA_HINT_BOUNDED_ABOVE;
constexpr int OF_RATE = BOUNDED | LADSPA_HINT_SAMPLE_RATE;
constexpr int LOGARITHMIC = BOUNDED | LADSPA_HINT_LOGARITHMIC;

/// Changes sides, each sample after its own, so it can work in place.
void swap(LADSPA_Handle instance, unsigned long frames) {
  float** const ports = static_cast<Instance*>(instance)->ports;
  for (unsigned long i = 0; i < frames; ++i) {
    // Both are read before either is written, because an output may be the same memory as an
    // input.
    const float left = ports[0][i], right = ports[1][i];
    ports[2][i] = right;
    ports[3][i] = left;
  }
}
constexpr LADSPA_PortDescriptor swap_ports[] = {AUDIO_IN, AUDIO_IN, AUDIO_OUT, AUDIO_OUT};

/// Plays each block backwards.
void reverse(LADSPA_Handle instance, unsigned long frames) {
  float** const ports = static_cast<Instance*>(instance)->ports;
  // In place this would read what it has already overwritten: 1 2 3 4 would become 4 3 3 4.
  // Therefore "Reverse" gets the property INPLACE_BROKEN below.
  for (unsigned long i = 0; i < frames; ++i) ports[1][i] = ports[0][frames - 1 - i];
}
constexpr LADSPA_PortDescriptor plain_ports[] = {AUDIO_IN, AUDIO_OUT};

/// Puts the values of its controls in place of the first samples.
constexpr LADSPA_PortDescriptor control_ports[] = {AUDIO_IN, AUDIO_OUT, METER,   CONTROL, CONTROL,
                                                   CONTROL,  CONTROL,   CONTROL, CONTROL, CONTROL,
                                                   CONTROL,  CONTROL,   CONTROL, CONTROL};
constexpr int CONTROL_PORTS = std::size(control_ports);
void show_controls(LADSPA_Handle instance, unsigned long) {
  float** const ports = static_cast<Instance*>(instance)->ports;
  *ports[2] = 7;
  // The block needs at least 11 frames, one for each control input, as its length isn't looked at.
  // The meter at port 2 comes before them, so a host that counted it as a parameter would shift
  // the values.
  for (int i = 3; i < CONTROL_PORTS; ++i) ports[1][i - 3] = *ports[i];
}
// Indexed by port. The last name has the sign that also divides an assignment in main.cpp.
constexpr const char* control_names[CONTROL_PORTS] = {
    "",       "",        "",         "toggle",       "integer", "minimum", "maximum",
    "middle", "low log", "high log", "half bounded", "440",     "none",    "a=b"};
// Indexed by port, too. At 44100 Hz the suggestions are 1, 3, 5512.5, 22050, 13781.25, 2, 8, 0,
// 440, 0 and 100. The first 0 comes from a low default without an upper bound, the second from a
// port without a default, although its bounds are 1 and 2.
constexpr LADSPA_PortRangeHint control_hints[CONTROL_PORTS] = {
    {},
    {},
    {},
    {LADSPA_HINT_TOGGLED | LADSPA_HINT_DEFAULT_1, 0, 0},
    {BOUNDED | LADSPA_HINT_INTEGER | LADSPA_HINT_DEFAULT_MAXIMUM, -0.1f, 3.1f},
    {OF_RATE | LADSPA_HINT_DEFAULT_MINIMUM, 0.125f, 0.5f},
    {OF_RATE | LADSPA_HINT_DEFAULT_MAXIMUM, 0.125f, 0.5f},
    {OF_RATE | LADSPA_HINT_DEFAULT_MIDDLE, 0.125f, 0.5f},
    {LOGARITHMIC | LADSPA_HINT_DEFAULT_LOW, 1, 16},
    {LOGARITHMIC | LADSPA_HINT_DEFAULT_HIGH, 1, 16},
    {LADSPA_HINT_BOUNDED_BELOW | LADSPA_HINT_DEFAULT_LOW, 5, 0},
    {LADSPA_HINT_DEFAULT_440, 0, 0},
    {BOUNDED, 1, 2},
    {LADSPA_HINT_DEFAULT_100, 0, 0},
};

// With two inputs and one output `is_suitable` refuses this. It has to, as `swap` would write to a
// fourth port that isn't connected.
constexpr LADSPA_PortDescriptor mix_ports[] = {AUDIO_IN, AUDIO_IN, AUDIO_OUT};

// The number of ports comes from the array, so the two can't differ. The effects share names and
// hints, which works because Plugscan reads them only for control inputs, and only `control_ports`
// has those.
template <size_t Ports>
LADSPA_Descriptor describe(const char* name, const LADSPA_PortDescriptor (&ports)[Ports],
                           void (*run)(LADSPA_Handle, unsigned long)) {
  static_assert(Ports <= MOST_PORTS);
  // What isn't set below stays null, such as `activate` and `deactivate`, which Filter tests for.
  LADSPA_Descriptor descriptor = {};
  descriptor.Label = descriptor.Name = name;
  descriptor.Maker = descriptor.Copyright = "";
  descriptor.PortCount = Ports;
  descriptor.PortDescriptors = ports;
  descriptor.PortNames = control_names;
  descriptor.PortRangeHints = control_hints;
  descriptor.instantiate = instantiate;
  descriptor.connect_port = connect_port;
  descriptor.run = run;
  descriptor.cleanup = cleanup;
  return descriptor;
}

}  // namespace

const LADSPA_Descriptor* ladspa_descriptor(unsigned long index) {
  // Static, because Plugscan keeps the pointers after the call.
  static LADSPA_Descriptor effects[] = {
      describe("Swap", swap_ports, swap),       describe("Reverse", plain_ports, reverse),
      describe("Mix", mix_ports, swap),         describe("Controls", control_ports, show_controls),
      describe("Broken", plain_ports, reverse),
  };
  effects[1].Properties = LADSPA_PROPERTY_INPLACE_BROKEN;
  // "Broken" has an `instantiate`, so it is offered; that it makes no instance shows only when it
  // is applied, and `ladspa_meta_apply_filter` then answers null.
  effects[4].instantiate = [](const LADSPA_Descriptor*, unsigned long) -> LADSPA_Handle {
    return nullptr;
  };
  // Null after the last one ends the loop in `scan_file`.
  return index < std::size(effects) ? &effects[index] : nullptr;
}
