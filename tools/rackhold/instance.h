#pragma once

#include <dssi.h>

#include <array>
#include <atomic>
#include <deque>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "tools/rackhold/plugin.h"

/// A control input's bounds.
class Range {
 public:
  Range(const LADSPA_PortRangeHint& hint, float sample_rate);

  /// Where the control starts.
  float get_port_default() const;
  /// What a MIDI controller's value, 0 to 127, stands for; nothing without any bound.
  std::optional<float> from_midi(int value) const;

 private:
  /// 0 is the lower bound, 1 the upper one.
  float between(double position) const;

  LADSPA_PortRangeHintDescriptor hint_;
  double lower_, upper_;
};

/// The plug-in reads its value at any time, and may change it when it selects a program.
struct ControlIn {
  ControlIn(unsigned long port, const Range& range)
      : port(port), range(range), value(range.get_port_default()) {}

  float get() { return std::atomic_ref(value).load(std::memory_order_relaxed); }
  void set(float next) { std::atomic_ref(value).store(next, std::memory_order_relaxed); }

  const unsigned long port;
  const Range range;
  LADSPA_Data value;
  /// Which MIDI controller has changed it, times 128, plus its value; 0 when the GUI knows.
  std::atomic<int> pluginPortUpdated = 0;
};

struct Program {
  int bank, program;
};

/// A plug-in at work on a MIDI channel of its own.
class host_instance_t {
 public:
  /// The program ends when the plug-in cannot be instantiated. `projectDirectory` may be empty.
  host_instance_t(const host_plugin_t& plugin, int number, int channel, float sample_rate,
                  const std::string& projectDirectory);
  ~host_instance_t();
  host_instance_t(const host_instance_t&) = delete;
  host_instance_t& operator=(const host_instance_t&) = delete;

  const host_plugin_t& plugin;
  const int number, channel;
  const std::string friendly_name;  ///< "LIBRARY/LABEL/chan00"
  const LADSPA_Handle handle;

  std::vector<std::vector<float>> inputs, outputs;  ///< a period of each audio port
  std::deque<ControlIn> controls;

  // For the main thread.

  /// Answers the plug-in's complaint. It may have other programs now.
  std::optional<std::string> configure(const char* key, const char* value);
  /// Reads the plug-in's programs again, and forgets one that was requested.
  void query_programs();
  /// Null when the plug-in has no such program.
  const char* name_of(Program program) const;
  /// Lets the next period begin with this program.
  void request(Program program) { requested_ = program; }
  /// The program that holds, or will in the next period.
  Program program() const;
  /// Whether MIDI has selected a program since the last call.
  bool program_is_news() { return uiNeedsProgramUpdate_.exchange(false); }

  // For the audio thread.

  void select_requested_program();
  /// Answers whether it was a program, a bank or a control input's controller, which the plug-in
  /// doesn't get as an event.
  bool take(const snd_seq_event_t& event);
  /// The program that MIDI has asked for in `take`.
  void select_pending_program();
  /// In the last period it, or the first of its group, could not compute.
  bool fails = false, is_endless = false;
  /// Whether the GUI has something to learn since the last call.
  bool has_news() { return std::exchange(has_news_, false); }

 private:
  struct NamedProgram {
    unsigned long bank, program;
    std::string name;
  };
  static constexpr Program NONE = {-1, -1};

  void connect_ports(float sample_rate);
  void map_controller(ControlIn& control);
  void setControl(ControlIn& control, const snd_seq_ev_ctrl_t& event);
  void select(unsigned long bank, unsigned long program);

  std::vector<float> control_outs_;
  std::array<ControlIn*, 128> controllerMap_ = {};
  std::vector<NamedProgram> pluginPrograms_;

  bool has_news_ = false;
  int pendingBankMSB_ = -1, pendingBankLSB_ = -1, pendingProgramChange_ = -1;
  std::atomic<Program> current_ = Program{0, 0}, requested_ = NONE;
  std::atomic<bool> uiNeedsProgramUpdate_ = false;
};
