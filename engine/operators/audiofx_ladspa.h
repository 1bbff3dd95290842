#pragma once

#include <ladspa.h>

#include <array>
#include <string>
#include <vector>

#include "basics/signal_guard.h"
#include "operators/audiofx.h"
#include "operators/burst-limiter.h"

/// Runs a LADSPA plug-in. Each of its control ports is a parameter.
///
/// A plug-in with one input and one output at most gets an instance for each channel, any other one
/// instance for the first channels.
class EFFECT_LADSPA : public EFFECT_BASE {
 public:
  /// The descriptor must stay for good. Throws VMR_ERROR when the plug-in can't work in place.
  explicit EFFECT_LADSPA(const LADSPA_Descriptor* descriptor);
  ~EFFECT_LADSPA() override;
  EFFECT_LADSPA(const EFFECT_LADSPA&) = delete;
  EFFECT_LADSPA& operator=(const EFFECT_LADSPA&) = delete;

  unsigned int unique_number() const { return static_cast<unsigned int>(descriptor_->UniqueID); }
  const std::string& label() const { return label_; }

  std::string name() const override { return name_; }
  std::string description() const override { return name_ + " - Author: '" + maker_ + "'"; }
  std::string parameter_names() const override { return parameter_names_; }
  void set_parameter(int param, float value) override;
  float get_parameter(int param) const override;
  void glide_parameter(int param, float value) override;
  void describe_parameter(int param, PARAMETER_INFO* info) const override;
  EFFECT_LADSPA* clone() const override;
  EFFECT_LADSPA* new_instance() const override { return new EFFECT_LADSPA(descriptor_); }

  void init(SAMPLE_BUFFER* sbuf) override;
  void release() override;
  void process() override;

 private:
  /// The way of a control port to its new value.
  struct GLIDE {
    bool is_possible;  ///< an input with continuous values
    float target = 0;
    float factor = 1, summand = 0;  ///< for each step
    int steps = 0;                  ///< that are left
    bool is_rising = false;
  };

  void scan_ports();
  PARAMETER_INFO describe_port(unsigned long port) const;
  void create_instances();
  void end_instances();
  /// Answers none when one can't be made.
  std::vector<LADSPA_Handle> instantiate(int count);
  void clean_up(std::vector<LADSPA_Handle>& instances);
  /// Starts all instances from silence.
  void activate();
  void deactivate();
  void restart();
  /// To what the buffer holds from sample `start` on.
  void connect_audio_ports(int start = 0);
  bool is_connected() const;
  /// Goes one step with each control that is on its way. Answers whether there was one.
  bool move_controls();
  void run(int samples);

  const LADSPA_Descriptor* const descriptor_;
  std::string name_, label_, maker_, parameter_names_;
  int audio_inputs_ = 0, audio_outputs_ = 0;
  /// The control ports are connected to these.
  std::vector<float> parameter_values_;
  std::vector<PARAMETER_INFO> parameter_infos_;
  std::vector<GLIDE> glides_;

  SAMPLE_BUFFER* bound_buffer_ = nullptr;
  std::vector<LADSPA_Handle> instances_;
  /// A plug-in without activate() starts from silence only as a new instance.
  std::array<std::vector<LADSPA_Handle>, 3> spares_;
  size_t next_spares_ = 0;
  /// It made what isn't a number, and may keep it for good: the next value starts it anew.
  bool has_failed_ = false;
  /// It divided by zero or the like, or came to no end. It doesn't run until it starts anew.
  bool has_crashed_ = false;
  /// It did so once. What it remembers may not fit the next value: each one starts it anew.
  bool is_fragile_ = false;
  /// It has worked since it started: only then a value that jumps can make it burst.
  bool is_heard_ = false;
  /// A value was set by hand since it started. Where it fails then, it may have met a value on the
  /// way that it can't stand, or its memory doesn't fit the new one: it gets one more try.
  bool has_moved_ = false;
  BURST_LIMITER limiter_;
  const SignalGuard<SIGFPE> guard_;
  /// The channels that the audio ports are connected to.
  std::vector<const float*> connected_channels_;
};
