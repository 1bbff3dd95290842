#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/samplebuffer.h"
#include "base/vmr-audio-position.h"
#include "base/vmr-operator.h"

class CHAIN;
class GENERIC_CONTROLLER;

/// A chain operator made of others. One line of options defines it:
///
///   -ea:%1 -kos:1,0,%2,0.5,0 | -eac:%1,2 -ppn:gain,depth -ppd:100,200
///
/// "|" begins a chain beside the first one; every chain hears the input, and the result is their
/// average. "%1" makes an argument follow the preset's first parameter. Options that begin with
/// "-pp" hold one value for each of the preset's parameters: names (n), defaults (d), lower and
/// upper bounds (l, u) and kinds (t); "-" skips one. "-pd" describes the preset. After "-kx"
/// controllers drive the controller before them.
class PRESET : public CHAIN_OPERATOR, public VMR_SAMPLERATE_AWARE {
 public:
  /// Passes audio through until parse().
  PRESET();
  explicit PRESET(const std::string& definition);
  ~PRESET() override;
  PRESET(const PRESET&) = delete;
  PRESET& operator=(const PRESET&) = delete;

  /// Once for each object. Words that name nothing are skipped.
  void parse(const std::string& definition);
  bool is_parsed() const { return parsed_; }
  void set_name(const std::string& name) { preset_name_ = name; }
  /// What makes this preset again, such as "-pn:hall", without its parameters; empty when no option
  /// does.
  virtual std::string option() const { return ""; }

  /// Those that need a MIDI server or audio stamps get them from whoever holds the preset.
  const std::vector<GENERIC_CONTROLLER*>& inner_controllers() const { return inner_controllers_; }
  /// The outer chain has moved: fades begin again where it is now.
  void seek_controllers(int64_t position);

  std::string name() const override { return preset_name_; }
  std::string description() const override { return preset_description_; }
  std::string parameter_names() const override;
  void set_parameter(int param, float value) override;
  float get_parameter(int param) const override;
  /// Knows only parameters that have a default, a bound or a kind; `info` stays as it is for
  /// others.
  void describe_parameter(int param, PARAMETER_INFO* info) const override;
  bool is_parameter_count(int param) const override;
  void make_room(int param, float value) override;
  void glide_parameter(int param, float value) override;
  PRESET* clone() const override;
  PRESET* new_instance() const override { return new PRESET(definition_); }

  void init(SAMPLE_BUFFER* sbuf) override;
  void release() override;
  void process() override;
  void restart() override;
  void forget_sound() override;
  /// What the first chain makes of them.
  int output_channels(int input_channels) const override;
  void set_samples_per_second(int rate) override;

 private:
  /// A parameter of an inner operator or controller that follows one of the preset's.
  struct Slave {
    OPERATOR* object;
    int param;
  };

  void parse_operator_option(const std::string& word);
  void parse_preset_option(const std::string& word);
  OPERATOR* create_object(const std::string& keyword, const std::string& option);
  void set_parameter_info(char kind, int index, const std::string& argument);

  std::string definition_, preset_name_, preset_description_;
  bool parsed_ = false;

  SAMPLE_BUFFER* bound_buffer_ = nullptr;
  /// The first chain works in the bound buffer, each of the others in one of these.
  std::vector<std::unique_ptr<SAMPLE_BUFFER>> buffers_;
  std::vector<std::unique_ptr<CHAIN>> chains_;
  std::vector<GENERIC_CONTROLLER*> inner_controllers_;

  std::vector<std::string> param_names_;
  std::vector<std::vector<Slave>> slaves_;
  std::vector<PARAMETER_INFO> param_infos_;
};

/// A preset from the user's or the installed file of effect presets. Throws VMR_ERROR when neither
/// has the name.
class GLOBAL_PRESET : public PRESET {
 public:
  explicit GLOBAL_PRESET(const std::string& name);

  std::string option() const override;
  GLOBAL_PRESET* new_instance() const override { return new GLOBAL_PRESET(lookup_name_); }

 private:
  std::string lookup_name_;
};

/// A preset from a file of its own, "name = definition". Without that it isn't parsed.
class FILE_PRESET : public PRESET {
 public:
  explicit FILE_PRESET(const std::string& filename);

  const std::string& filename() const { return preset_file_; }
  std::string option() const override;
  FILE_PRESET* new_instance() const override { return new FILE_PRESET(preset_file_); }

 private:
  std::string preset_file_;
};

/// Stands for a preset or a plug-in that can't be found, so that a chain setup is saved as it was
/// loaded: keeps the place, the option with its values, and the controllers. Passes audio through.
class MISSING_OPERATOR : public PRESET {
 public:
  explicit MISSING_OPERATOR(const std::string& option);

  std::string option() const override { return option_; }
  MISSING_OPERATOR* new_instance() const override { return new MISSING_OPERATOR(option_); }

 private:
  std::string option_;
};
