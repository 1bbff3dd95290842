#pragma once

#include "operators/osc-gen.h"

/// A generic oscillator whose cycle is looked up by number in the user's or the installed file of
/// oscillator envelopes.
class GENERIC_OSCILLATOR_FILE : public GENERIC_OSCILLATOR {
 public:
  using GENERIC_OSCILLATOR::GENERIC_OSCILLATOR;

  std::string name() const override { return "Generic oscillator (preset)"; }
  std::string parameter_names() const override { return "freq,mode,preset-number"; }
  /// A new preset number reads the file.
  void set_parameter(int param, float value) override;
  float get_parameter(int param) const override;
  GENERIC_OSCILLATOR_FILE* clone() const override { return new GENERIC_OSCILLATOR_FILE(*this); }
  GENERIC_OSCILLATOR_FILE* new_instance() const override { return clone(); }

 private:
  void load_preset(int number);
  void parse_envelope(const std::string& text);

  int preset_number_ = 0;
  bool is_loaded_ = false;
};
