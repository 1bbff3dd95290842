/*
 * Runs one plug-in on one MIDI channel: connects its ports to buffers and values kept here and
 * turns MIDI programs, banks and controllers into changes of them. Range derives start values and
 * the meaning of MIDI values from a port's hints. A program reaches the plug-in through select,
 * whether the main thread has requested it or take has gathered it from MIDI. Programs and control
 * values pass between the two threads as atomics; the pending bank and program belong to the audio
 * thread.
 */
#include "tools/rackhold/instance.h"

#include <tessaly/limits.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "tools/common/program.h"
#include "tools/rackhold/message_buffer.h"
#include "tools/rackhold/say.h"

// With the sample rate hint the bounds are fractions of the rate: an upper bound of 0.5 at 48000
// Hz becomes 24000.
Range::Range(const LADSPA_PortRangeHint& hint, float sample_rate)
    : hint_(hint.HintDescriptor), lower_(hint.LowerBound), upper_(hint.UpperBound) {
  if (LADSPA_IS_HINT_SAMPLE_RATE(hint_)) {
    lower_ *= sample_rate;
    upper_ *= sample_rate;
  }
}

float Range::between(double position) const {
  // The logarithm needs positive numbers, so a range that reaches zero or less is divided evenly
  // in spite of the hint. Halfway from 20 to 20000 lies about 632 with the hint and 10010 without.
  if (LADSPA_IS_HINT_LOGARITHMIC(hint_) && lower_ > 0 && upper_ > 0) {
    return std::exp(std::lerp(std::log(lower_), std::log(upper_), position));
  }
  return std::lerp(lower_, upper_, position);
}

float Range::get_port_default() const {
  const bool below = LADSPA_IS_HINT_BOUNDED_BELOW(hint_);
  const bool above = LADSPA_IS_HINT_BOUNDED_ABOVE(hint_);
  const bool both = below && above;
  switch (hint_ & LADSPA_HINT_DEFAULT_MASK) {
    case LADSPA_HINT_DEFAULT_NONE:
      // Zero, unless two bounds shut it out: 20 to 20000 starts at 20, but -1 to 1 at 0.
      return both && (lower_ > 0 || upper_ < 0) ? lower_ : 0;
    case LADSPA_HINT_DEFAULT_MINIMUM:
      return below ? lower_ : 0;
    case LADSPA_HINT_DEFAULT_MAXIMUM:
      return above ? upper_ : 0;
    case LADSPA_HINT_DEFAULT_LOW:
      return both ? between(0.25) : 0;
    case LADSPA_HINT_DEFAULT_MIDDLE:
      return both ? between(0.5) : 0;
    case LADSPA_HINT_DEFAULT_HIGH:
      return both ? between(0.75) : 0;
    case LADSPA_HINT_DEFAULT_1:
      return 1;
    case LADSPA_HINT_DEFAULT_100:
      return 100;
    case LADSPA_HINT_DEFAULT_440:
      return 440;
    default:
      return 0;
  }
}

std::optional<float> Range::from_midi(int value) const {
  const bool below = LADSPA_IS_HINT_BOUNDED_BELOW(hint_);
  const bool above = LADSPA_IS_HINT_BOUNDED_ABOVE(hint_);
  if (!below && !above) return {};
  // A lone bound is met by one end of the controller, in steps of 1: with only an upper bound of
  // 10, value 127 gives 10 and value 0 gives -117.
  const float next = below && above ? between(value / 127.0)
                     : below        ? lower_ + value
                                    : upper_ - 127 + value;
  return LADSPA_IS_HINT_INTEGER(hint_) ? std::round(next) : next;
}

host_instance_t::host_instance_t(const host_plugin_t& plugin, int number, int channel,
                                 float sample_rate, const std::string& projectDirectory)
    : plugin(plugin),
      number(number),
      channel(channel),
      friendly_name(plugin.dll.base + "/" + plugin.ladspa().Label +
                    (channel < 10 ? "/chan0" : "/chan") + std::to_string(channel)),
      handle(plugin.ladspa().instantiate(&plugin.ladspa(), sample_rate)) {
  if (!handle) {
    fail("\n%s: Error: Failed to instantiate instance %d!, plugin \"%s\"\n",
         program_invocation_short_name, number, plugin.ladspa().Label);
  }
  // Comes before query_programs, because configure may change the programs.
  if (!projectDirectory.empty()) {
    if (const auto complaint = configure(DSSI_PROJECT_DIRECTORY_KEY, projectDirectory.c_str())) {
      say(stderr, "Warning: plugin doesn't like project directory: \"%s\"\n", complaint->c_str());
    }
  }
  connect_ports(sample_rate);
  if (plugin.ladspa().activate) plugin.ladspa().activate(handle);
  query_programs();
  // The ports must be connected by now, as the plug-in may write new control values when it
  // selects a program.
  if (!pluginPrograms_.empty()) select(pluginPrograms_[0].bank, pluginPrograms_[0].program);
}

host_instance_t::~host_instance_t() {
  if (plugin.ladspa().deactivate) plugin.ladspa().deactivate(handle);
  if (plugin.ladspa().cleanup) plugin.ladspa().cleanup(handle);
}

// The plug-in keeps the addresses it gets here, so nothing may move later. An inner vector keeps
// its memory when the outer one grows, a deque leaves its elements in place, and control_outs_ has
// its full size before the first port.
void host_instance_t::connect_ports(float sample_rate) {
  const LADSPA_Descriptor& ladspa = plugin.ladspa();
  control_outs_.resize(ladspa.PortCount);
  for (unsigned long port = 0; port < ladspa.PortCount; ++port) {
    const LADSPA_PortDescriptor kind = ladspa.PortDescriptors[port];
    if (!LADSPA_IS_PORT_INPUT(kind) && !LADSPA_IS_PORT_OUTPUT(kind)) continue;
    if (LADSPA_IS_PORT_AUDIO(kind)) {
      auto& buffers = LADSPA_IS_PORT_INPUT(kind) ? inputs : outputs;
      ladspa.connect_port(handle, port, buffers.emplace_back(BUFFER_SIZE_MAX).data());
    } else if (LADSPA_IS_PORT_CONTROL(kind) && LADSPA_IS_PORT_INPUT(kind)) {
      ControlIn& control =
          controls.emplace_back(port, Range(ladspa.PortRangeHints[port], sample_rate));
      map_controller(control);
      ladspa.connect_port(handle, port, &control.value);
    } else if (LADSPA_IS_PORT_CONTROL(kind)) {
      ladspa.connect_port(handle, port, &control_outs_[port]);
    }
  }
}

void host_instance_t::map_controller(ControlIn& control) {
  if (!plugin.descriptor.get_midi_controller_for_port) return;
  const int answer = plugin.descriptor.get_midi_controller_for_port(handle, control.port);
  if (answer == 0) add_message("Buggy plugin: wants mapping for bank MSB\n");
  if (answer == 32) add_message("Buggy plugin: wants mapping for bank LSB\n");
  if (DSSI_CONTROLLER_IS_SET(answer) && DSSI_IS_CC(answer)) {
    controllerMap_[DSSI_CC_NUMBER(answer)] = &control;
  }
}

std::optional<std::string> host_instance_t::configure(const char* key, const char* value) {
  if (!plugin.descriptor.configure) return {};
  char* const text = plugin.descriptor.configure(handle, key, value);
  if (!text) return {};
  // The plug-in has allocated the text and leaves it to the caller, so it is copied and freed.
  const std::string complaint = text;
  std::free(text);
  return complaint;
}

void host_instance_t::query_programs() {
  pluginPrograms_.clear();
  requested_ = NONE;
  const DSSI_Descriptor& dssi = plugin.descriptor;
  if (!dssi.get_program || !dssi.select_program) return;
  while (const auto* const found = dssi.get_program(handle, pluginPrograms_.size())) {
    if (verbose) {
      say(stdout, "%s program %zu is MIDI bank %lu program %lu, named '%s'\n",
          friendly_name.c_str(), pluginPrograms_.size(), found->Bank, found->Program, found->Name);
    }
    pluginPrograms_.push_back({found->Bank, found->Program, found->Name});
  }
}

// The text belongs to pluginPrograms_ and is valid until query_programs runs again.
const char* host_instance_t::name_of(Program program) const {
  for (const NamedProgram& known : pluginPrograms_) {
    if (known.bank == static_cast<unsigned long>(program.bank) &&
        known.program == static_cast<unsigned long>(program.program)) {
      return known.name.c_str();
    }
  }
  return nullptr;
}

Program host_instance_t::program() const {
  const Program next = requested_;
  return next.program >= 0 ? next : current_.load();
}

void host_instance_t::select_requested_program() {
  Program next = requested_;
  if (next.program < 0) return;
  select(next.bank, next.program);
  // Clears only the request just carried out; a different one made meanwhile stays for the next
  // call. As select has set current_ already, program() doesn't fall back to the old program in
  // between.
  requested_.compare_exchange_strong(next, NONE);
}

bool host_instance_t::take(const snd_seq_event_t& event) {
  const snd_seq_ev_ctrl_t& control = event.data.control;
  if (event.type == SND_SEQ_EVENT_PGMCHANGE) {
    pendingProgramChange_ = control.value;
    return true;
  }
  if (event.type != SND_SEQ_EVENT_CONTROLLER) return false;
  if (control.param == 0) {
    pendingBankMSB_ = control.value & 127;
  } else if (control.param == 32) {
    pendingBankLSB_ = control.value & 127;
  } else if (control.param < controllerMap_.size()) {
    ControlIn* const mapped = controllerMap_[control.param];
    if (mapped) setControl(*mapped, control);
    return mapped;
  }
  return true;
}

void host_instance_t::setControl(ControlIn& control, const snd_seq_ev_ctrl_t& event) {
  const int value = std::clamp(event.value, 0, 127);
  const std::optional<float> next = control.range.from_midi(value);
  if (!next) return;
  control.set(*next);
  // Controller 7 with value 100 gives 996. take keeps controller 0 for the bank, so the sum is at
  // least 128 and can't be mistaken for 0.
  control.pluginPortUpdated = event.param * 128 + value;
  has_news_ = true;
}

void host_instance_t::select_pending_program() {
  if (pendingProgramChange_ < 0) return;
  const int bank = current_.load().bank;
  const int msb = std::exchange(pendingBankMSB_, -1), lsb = std::exchange(pendingBankLSB_, -1);
  // The half of the bank that MIDI hasn't sent stays as it was: from bank 130, which is 1 * 128 +
  // 2, a lone LSB of 5 leads to bank 133. The exchanges use up what was pending.
  select((msb < 0 ? bank / 128 : msb) * 128 + (lsb < 0 ? bank % 128 : lsb),
         std::exchange(pendingProgramChange_, -1));
  uiNeedsProgramUpdate_ = has_news_ = true;
}

void host_instance_t::select(unsigned long bank, unsigned long program) {
  current_ = Program{static_cast<int>(bank), static_cast<int>(program)};
  if (plugin.descriptor.select_program) plugin.descriptor.select_program(handle, bank, program);
}
