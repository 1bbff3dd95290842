// Plug-ins for the tests. "one" counts the frames of a note: every sample tells which program plays
// which note, and where a frame is missing. "many" is the same, but runs all its instances at once.
// "fragile" divides by its gain, and never comes back from one below zero.

#include <dssi.h>

#include <atomic>
#include <csignal>
#include <cstring>
#include <iterator>

namespace {

// PORTS is the number of ports: it sizes the array in Synth and becomes the PortCount of the
// plug-ins.
enum Port { IN, OUT, GAIN, PITCH, PORTS };

struct Synth {
  float* ports[PORTS];
  unsigned long bank, program;
  std::atomic<float> sign = 1;  // configured while it runs
  int note = 0;                 // none
  int frame = 0;
};

// The events must be sorted by tick: only the first one left is looked at, so one that lies before
// the current frame holds up all behind it. A note-off ends the note whatever its number, and note
// 0 is silence. IN, OUT and GAIN must be connected before.
void Run(LADSPA_Handle handle, unsigned long frames, snd_seq_event_t* event, unsigned long events) {
  Synth& synth = *static_cast<Synth*>(handle);
  for (unsigned long i = 0; i < frames; ++i) {
    for (; events > 0 && event->time.tick == i; --events, ++event) {
      const bool on = event->type == SND_SEQ_EVENT_NOTEON;
      if (on || event->type == SND_SEQ_EVENT_NOTEOFF) synth.note = on ? event->data.note.note : 0;
      if (on) synth.frame = 0;
    }
    // Packs bank, program, note and frame count into one number, with 3 bits for the program, 7
    // for the note and 6 for the count. Bank 1, program 2 and note 60 start with (10 * 128 + 60) *
    // 64 + 1 = 85761. A float holds this exactly while bank * 8 + program is below 2048.
    const auto sound =
        ((synth.bank * 8 + synth.program) * 128 + synth.note) * 64 + ++synth.frame % 64;
    synth.ports[OUT][i] =
        synth.ports[IN][i] + (synth.note ? synth.sign * *synth.ports[GAIN] * sound : 0);
  }
}

void RunMany(unsigned long count, LADSPA_Handle* handles, unsigned long frames,
             snd_seq_event_t** events, unsigned long* event_counts) {
  while (count-- > 0) Run(*handles++, frames, *events++, *event_counts++);
}

void RunFragile(LADSPA_Handle handle, unsigned long frames, snd_seq_event_t* event,
                unsigned long events) {
  // Volatile, so that the loop below reads the port anew each time and ends once the value there
  // is no longer negative.
  const volatile float& gain = *static_cast<Synth*>(handle)->ports[GAIN];
  Run(handle, frames, event, events);
  // Together they are the dividend, 1. Run has already filled the block when the division by zero
  // raises its signal.
  int low = 1, high = 0;
  // As the processor does it: a sanitizer would catch the division itself.
  if (gain == 0) asm volatile("idivl %2" : "+a"(low), "+d"(high) : "r"(0));
  while (gain < 0) {
  }
}

char* Configure(LADSPA_Handle handle, const char* key, const char* value) {
  // Any key that contains "sign" will do. The message is a copy that the caller has to free; null
  // means success.
  if (!std::strstr(key, "sign")) return strdup("unknown key");
  static_cast<Synth*>(handle)->sign = *value == '-' ? -1 : 1;
  return nullptr;
}

const DSSI_Program_Descriptor* GetProgram(LADSPA_Handle, unsigned long index) {
  static const DSSI_Program_Descriptor programs[] = {{1, 2, "first"}, {130, 5, "second"}};
  return index < std::size(programs) ? &programs[index] : nullptr;
}

void SelectProgram(LADSPA_Handle handle, unsigned long bank, unsigned long program) {
  // These fields are not atomic as sign is, so a call must not overlap with Run.
  static_cast<Synth*>(handle)->bank = bank;
  static_cast<Synth*>(handle)->program = program;
}

int GetController(LADSPA_Handle, unsigned long port) {
  return port == GAIN ? DSSI_CC(7) : port == PITCH ? DSSI_CC(64) : DSSI_NONE;
}

// Port is the index into kinds, port_names and ranges, so all three must keep its order.
constexpr LADSPA_PortDescriptor kinds[] = {
    LADSPA_PORT_AUDIO | LADSPA_PORT_INPUT, LADSPA_PORT_AUDIO | LADSPA_PORT_OUTPUT,
    LADSPA_PORT_CONTROL | LADSPA_PORT_INPUT, LADSPA_PORT_CONTROL | LADSPA_PORT_INPUT};
constexpr const char* port_names[] = {"in", "out", "gain", "pitch"};
constexpr int BOUNDED = LADSPA_HINT_BOUNDED_BELOW | LADSPA_HINT_BOUNDED_ABOVE;
// The middle of a logarithmic range is the geometric mean, here sqrt(20 * 20000), about 632.
constexpr LADSPA_PortRangeHint ranges[] = {
    {},
    {},
    {BOUNDED | LADSPA_HINT_DEFAULT_1, 0, 1},
    {BOUNDED | LADSPA_HINT_LOGARITHMIC | LADSPA_HINT_DEFAULT_MIDDLE, 20, 20000}};

constexpr LADSPA_Descriptor Describe(const char* label, const char* name) {
  LADSPA_Descriptor plugin = {};
  plugin.Label = label;
  plugin.Name = name;
  plugin.PortCount = PORTS;
  plugin.PortDescriptors = kinds;
  plugin.PortNames = port_names;
  plugin.PortRangeHints = ranges;
  plugin.instantiate = [](const LADSPA_Descriptor*, unsigned long) -> LADSPA_Handle {
    // Each new instance removes the SIGFPE handler of its host, which has to set it again to
    // survive RunFragile.
    std::signal(SIGFPE, SIG_DFL);  // as some do
    return new Synth;
  };
  plugin.connect_port = [](LADSPA_Handle handle, unsigned long port, float* data) {
    static_cast<Synth*>(handle)->ports[port] = data;
  };
  plugin.cleanup = [](LADSPA_Handle handle) { delete static_cast<Synth*>(handle); };
  return plugin;
}
constexpr LADSPA_Descriptor one = Describe("one", "Test synthesizer");
constexpr LADSPA_Descriptor many =
    Describe("many", "A synthesizer with a name of more than 30 characters");
// In the first 30 bytes their names are the same, and half a letter.
constexpr LADSPA_Descriptor half = Describe("half", "A delay of which the time is \u00BD second");
// Both names begin with 29 ASCII bytes. In UTF-8, byte 30 is 0xC2 for either fraction, and only
// byte 31 differs.
constexpr LADSPA_Descriptor quarter =
    Describe("quarter", "A delay of which the time is \u00BC second");
constexpr LADSPA_Descriptor fragile = Describe("fragile", "A fragile synthesizer");
// "many" has no run_synth, so a host must use run_multiple_synths for it.
constexpr DSSI_Descriptor synths[] = {
    {1, &one, Configure, GetProgram, SelectProgram, GetController, Run, nullptr, nullptr, nullptr},
    {1, &many, Configure, GetProgram, SelectProgram, GetController, nullptr, nullptr, RunMany,
     nullptr},
    {1, &half, nullptr, nullptr, nullptr, nullptr, Run, nullptr, nullptr, nullptr},
    {1, &quarter, nullptr, nullptr, nullptr, nullptr, Run, nullptr, nullptr, nullptr},
    {1, &fragile, nullptr, nullptr, nullptr, nullptr, RunFragile, nullptr, nullptr, nullptr}};

}  // namespace

extern "C" const DSSI_Descriptor* dssi_descriptor(unsigned long index) {
  return index < std::size(synths) ? &synths[index] : nullptr;
}
