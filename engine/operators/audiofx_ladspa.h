#pragma once

#include <ladspa.h>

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
  void forget_sound() override;
  void process() override;

 private:
  /// Where a hand has been with a control since it began to draw.
  struct DRAWN {
    float back, front;       ///< all between these; `front` came last
    bool goes_back = false;  ///< far from `front`, and since then not far beyond either end
  };
  /// The way of a control port to its new value.
  struct GLIDE {
    bool is_meter;     ///< the plug-in's own value
    bool is_possible;  ///< there are values between
    float target = 0;
    float factor = 1, summand = 0;  ///< for each step
    int steps = 0;                  ///< that are left
    DRAWN drawn = {};
  };

  enum class STATE {
    STARTED,  ///< nothing was heard yet: values may jump
    PLAYS,
    MOVED,    ///< plays, and a value was set by hand: where it fails now, it gets one more try
    FAILED,   ///< made what isn't a number, and may keep it: the next value starts it anew
    CRASHED,  ///< divided by zero or the like, or came to no end: until then it doesn't run
  };

  void scan_ports();
  PARAMETER_INFO describe_port(unsigned long port) const;
  void create_instances();
  void end_instances();
  /// Starts all instances from silence.
  void activate();
  void deactivate();
  /// The same instances, without allocating. Not all of them forget everything.
  void reactivate();
  /// To what the buffer holds from sample `start` on.
  void connect_audio_ports(int start = 0);
  bool is_connected() const;
  /// Whether a hand that sets this value draws a control back and forth. Small steps back don't
  /// count: who turns a gain by ear wants to hear it.
  bool is_drawn_to_and_fro(int param, float value);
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
  STATE state_ = STATE::STARTED;
  /// It has crashed once. What it remembers may not fit the next value: each one starts it anew.
  bool is_fragile_ = false;
  BURST_LIMITER limiter_;
  const SignalGuard<SIGFPE> guard_;
  /// The channels that the audio ports are connected to.
  std::vector<const float*> connected_channels_;
};
