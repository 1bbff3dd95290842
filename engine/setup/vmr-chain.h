#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/vmr-audio-position.h"
#include "basics/relaxed.h"

class CHAIN_OPERATOR;
class GENERIC_CONTROLLER;
class OPERATOR;
class SAMPLE_BUFFER;

/// One signal path: operators that process a buffer in order, and controllers that move their
/// parameters. Operators, controllers and parameters are numbered from 1; 0 means none.
///
/// A chain belongs to one thread at a time: the control thread changes it, the engine's thread runs
/// it. Only the flags and the selected numbers may be read by both.
class CHAIN : public VMR_AUDIO_POSITION {
 public:
  CHAIN();
  ~CHAIN() override;
  CHAIN(const CHAIN&) = delete;
  CHAIN& operator=(const CHAIN&) = delete;

  const std::string& name() const { return name_rep; }
  void set_name(const std::string& name) { name_rep = name; }

  /// False after every change that init() has to follow.
  bool is_initialized() const { return initialized_rep; }
  bool is_muted() const { return muted_rep; }
  /// False while the chain is bypassed.
  bool is_processing() const { return processing_rep; }
  void toggle_muting() { muted_rep = !muted_rep; }
  void toggle_processing() { processing_rep = !processing_rep; }

  // The places of the chain's input and output in the chain setup's lists; -1 for none.

  void connect_input(int index);
  void connect_output(int index);
  void disconnect_input();
  void disconnect_output();
  int connected_input() const { return input_id_rep; }
  int connected_output() const { return output_id_rep; }
  /// Has an input and an output.
  bool is_valid() const { return input_id_rep != -1 && output_id_rep != -1; }

  // Operators and controllers. What is added is selected.

  const std::vector<std::unique_ptr<CHAIN_OPERATOR>>& chain_operators() const {
    return chainops_rep;
  }
  const std::vector<std::unique_ptr<GENERIC_CONTROLLER>>& controllers() const {
    return controllers_rep;
  }
  int number_of_chain_operators() const { return static_cast<int>(chainops_rep.size()); }
  int number_of_controllers() const { return static_cast<int>(controllers_rep.size()); }

  void add_chain_operator(std::unique_ptr<CHAIN_OPERATOR> chainop);
  /// The controller drives the present target; without one it is freed and the answer is false.
  bool add_controller(std::unique_ptr<GENERIC_CONTROLLER> gcontroller);
  /// Remove the selected one, with all controllers that drive it.
  void remove_chain_operator();
  void remove_controller();
  void clear();

  /// What controllers added next will drive: an operator or another controller, or none.
  OPERATOR* target() const { return selected_dynobj_repp; }
  void selected_chain_operator_as_target();
  void selected_controller_as_target();

  // The selection. An index out of range selects none.

  /// Also makes the operator the target.
  void select_chain_operator(int index);
  void select_controller(int index);
  void select_chain_operator_parameter(int index);
  void select_controller_parameter(int index);
  int selected_chain_operator() const { return selected_chainop_number_rep; }
  int selected_controller() const { return selected_controller_number_rep; }
  int selected_chain_operator_parameter() const { return selected_chainop_parameter_rep; }
  int selected_controller_parameter() const { return selected_controller_parameter_rep; }
  CHAIN_OPERATOR* get_selected_chain_operator() const;
  GENERIC_CONTROLLER* get_selected_controller() const;

  // Of the selected operator or controller and its selected parameter. With none selected they
  // answer nothing or 0 and change nothing.

  std::string selected_chain_operator_name() const;
  std::string selected_controller_name() const;
  int number_of_chain_operator_parameters() const;
  int number_of_controller_parameters() const;
  std::string chain_operator_parameter_name() const;
  std::string controller_parameter_name() const;
  float get_chain_operator_parameter() const;
  float get_controller_parameter() const;
  void set_chain_operator_parameter(float value);
  void set_controller_parameter(float value);

  // Processing.

  /// Binds the chain to a buffer, which must outlive the binding, and prepares all operators. What
  /// isn't given stays as it was.
  void init(SAMPLE_BUFFER* sbuf = nullptr, int in_channels = 0, int out_channels = 0);
  /// One period, in place. Allocates nothing.
  void process();
  void release();
  /// For a song that begins anew after a stop or in a file.
  void forget_sound();
  /// Forgets the buffer.
  void disconnect_buffer();

  /// Moves the controllers to the chain's position. At the beginning the operators restart.
  void seek_position() override;
  /// Moves them without the chain. Logs nothing, so that it may be called within a period.
  void seek_controllers(int64_t position);
  /// Passes the rate on; the position stays at the same sample.
  void set_samples_per_second(int rate) override;

  /// Operators and controllers as options, such as "-ea:120.00 ".
  std::string to_string() const;

 private:
  void controller_update();
  void refresh_parameters();
  void remove_controllers_of(const OPERATOR* target);
  std::string controllers_to_string(const OPERATOR* target) const;

  std::string name_rep;
  Relaxed<bool> initialized_rep = false;
  Relaxed<bool> muted_rep = false;
  Relaxed<bool> processing_rep = false;
  int in_channels_rep = 0;
  int out_channels_rep = 0;
  int input_id_rep = -1;
  int output_id_rep = -1;

  std::vector<std::unique_ptr<CHAIN_OPERATOR>> chainops_rep;
  std::vector<std::unique_ptr<GENERIC_CONTROLLER>> controllers_rep;
  Relaxed<OPERATOR*> selected_dynobj_repp = nullptr;
  Relaxed<int> selected_chainop_number_rep = 0;
  Relaxed<int> selected_chainop_parameter_rep = 0;
  Relaxed<int> selected_controller_number_rep = 0;
  Relaxed<int> selected_controller_parameter_rep = 0;

  SAMPLE_BUFFER* audioslot_repp = nullptr;
};
