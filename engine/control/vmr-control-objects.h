#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <memory>

#include "control/vmr-control-base.h"

class CHAIN;
class CHAIN_OPERATOR;
class GENERIC_CONTROLLER;
class OPERATOR;
class VMR_AUDIO_FORMAT;

/// Reads and changes the chain setups of a session and what they are made of.
///
/// Most operations act on the selected chain setup; those on operators and controllers act on its
/// first selected chain. A change reaches a running engine in one of three ways. Values, muting and
/// seeks are sent to the engine. Operators and controllers come and go while the engine stands
/// still for a moment; when it doesn't stop, nothing changes and an error is left. All other
/// changes need a chain setup that isn't connected.
///
/// Operators, controllers, parameters and objects "by index" count from 1; 0 means none. Failures
/// become the last error.
class VMR_CONTROL_OBJECTS : public VMR_CONTROL_BASE {
 public:
  explicit VMR_CONTROL_OBJECTS(VMR_SESSION* session) : VMR_CONTROL_BASE(session) {}

  // Chain setups of the session.

  /// Names; empty when there is none.
  std::string selected_chainsetup() const;
  std::string connected_chainsetup() const;
  std::vector<std::string> chainsetup_names() const;
  VMR_CHAINSETUP* chainsetup_by_filename(const std::string& filename) const;

  /// After a refusal none is selected.
  void add_chainsetup(const std::string& name);
  void remove_chainsetup();
  void select_chainsetup(const std::string& name);
  void select_chainsetup_by_index(int index_number);
  void load_chainsetup(const std::string& filename);
  /// With an empty name: to its own file.
  void save_chainsetup(const std::string& filename);
  /// Disconnects the one that is connected, which ends its engine. Starts none.
  void connect_chainsetup();
  /// Waits until the disk has all that was written. Leaves what no command has told of errors of
  /// inputs and outputs, also when none is connected.
  void disconnect_chainsetup();
  /// Opens it in the user's text editor, as a file, and waits.
  void edit_chainsetup();

  // Settings of the selected chain setup.

  std::string chainsetup_filename() const;
  void set_chainsetup_filename(const std::string& name);
  /// How outputs that are added later are opened: AUDIO_IO::io_write or io_readwrite.
  void set_chainsetup_output_mode(int output_mode);
  /// One option, such as "-b:256".
  void set_chainsetup_parameter(const std::string& name);
  /// As on a command line.
  void set_chainsetup_options(const std::vector<std::string>& options);
  /// Such as "s16_le,2,44100".
  void set_default_audio_format(const std::string& name);
  void set_default_audio_format(const std::string& sample_format, int channels, long sample_rate,
                                bool interleaved);
  void set_default_audio_format(const VMR_AUDIO_FORMAT& format);
  void set_default_audio_format_to_selected_input();
  void set_default_audio_format_to_selected_output();
  VMR_AUDIO_FORMAT default_audio_format() const;
  void set_buffersize(int samples);
  int buffersize() const;
  void set_processing_length(double seconds);
  void set_processing_length_samples(int64_t samples);
  void toggle_looping();

  void set_chainsetup_position(double seconds);
  void set_chainsetup_position_samples(int64_t samples);
  void change_chainsetup_position(double seconds);
  void change_chainsetup_position_samples(int64_t samples);

  // Chains. Their selection is a list of names; it may name chains that don't exist.

  std::vector<std::string> chain_names() const;
  std::vector<std::string> selected_chains() const;
  /// Those that don't exist yet; afterwards exactly the given names are selected.
  void add_chains(const std::vector<std::string>& new_chains);
  /// Names joined by commas.
  void add_chains_from_string(const std::string& text);
  void add_chain(const std::string& name);
  void select_chains(const std::vector<std::string>& chains);
  void select_chain(const std::string& name);
  void select_chains_by_index(const std::vector<int>& indexes);
  void select_all_chains();
  void deselect_chains(const std::vector<std::string>& chains);
  void remove_chains();
  void rename_chain(const std::string& name);
  /// Removes all operators and controllers of the selected chains.
  void clear_chains();
  void toggle_chain_muting();
  void toggle_chain_bypass();
  /// The first selected chain, or none.
  CHAIN* get_chain() const;

  // Operators of the first selected chain.

  std::vector<std::string> chain_operator_names() const;
  std::vector<std::string> chain_operator_parameter_names() const;
  int selected_chain_operator() const;
  int selected_chain_operator_parameter() const;
  CHAIN_OPERATOR* get_chain_operator() const;
  float get_chain_operator_parameter() const;
  void add_chain_operator(std::unique_ptr<CHAIN_OPERATOR> cotmp);
  /// An option, such as "-ea:120".
  void add_chain_operator(const std::string& name);
  /// In place of all operators and controllers that are there. A running engine stops only once.
  void replace_chain_operators(std::vector<std::unique_ptr<CHAIN_OPERATOR>> chainops);
  void remove_chain_operator();
  void select_chain_operator(int chainop_id);
  void select_chain_operator_parameter(int param);
  void set_chain_operator_parameter(float value);

  // Controllers of the first selected chain.

  std::vector<std::string> controller_names() const;
  std::vector<std::string> controller_parameter_names() const;
  int selected_controller() const;
  int selected_controller_parameter() const;
  /// The number of the operator that it drives; 0 when it drives another controller.
  int selected_controller_target() const;
  GENERIC_CONTROLLER* get_controller() const;
  float get_controller_parameter() const;
  /// An option, such as "-kos:1,0,100,0.5,0".
  void add_controller(const std::string& name);
  void remove_controller();
  void select_controller(int controller_id);
  void select_controller_parameter(int param);
  void set_controller_parameter(float value);

  // Inputs and outputs. Objects with the same label: the last one is selected.

  std::vector<std::string> audio_input_names() const;
  std::vector<std::string> audio_output_names() const;
  /// What stands behind "-i:" and "-o:". The new object is selected and gets the selected chains.
  void add_audio_input(const std::string& filename);
  void add_audio_output(const std::string& filename);
  void add_default_output();
  void remove_audio_input();
  void remove_audio_output();
  void attach_audio_input();
  void attach_audio_output();
  void select_audio_input(const std::string& name);
  void select_audio_output(const std::string& name);
  void select_audio_input_by_index(int index_number);
  void select_audio_output_by_index(int index_number);
  /// The selected ones, or none. One that is no part of the selected chain setup any more is
  /// forgotten.
  AUDIO_IO* get_audio_input();
  AUDIO_IO* get_audio_output();
  /// Opens the object for a moment if it is closed.
  VMR_AUDIO_FORMAT get_audio_format(AUDIO_IO* aobj) const;

  // These act on the input or output that was made the selected audio object last.

  void audio_input_as_selected();
  void audio_output_as_selected();
  void set_audio_object_position(double seconds);
  void set_audio_object_position_samples(int64_t samples);
  void audio_object_forward(double seconds);
  void audio_object_rewind(double seconds);
  /// Opens its file in the user's wave editor and waits.
  void wave_edit_audio_object();

 protected:
  /// Disconnects on the way to something else, which may be music that goes on: errors, and the
  /// disk, wait for disconnect_chainsetup().
  void close_chainsetup();
  /// Where the music ends: waits until the disk has all of the files that were closed. What it
  /// refuses only now is kept as an error.
  void sync_files();

  // What an operation needs. They answer false, and leave an error, when it isn't there.

  bool require_selected();
  bool require_not_connected();
  /// The connected chain setup may be disconnected for a moment: no output would lose a recording.
  bool require_reconnectable();
  bool require_possible_length(double seconds);
  bool require_audio_input();
  bool require_audio_output();
  /// The selected audio object, of a chain setup that isn't connected.
  bool require_audio_object();
  /// The chain that operations on operators and controllers act on, or none.
  CHAIN* require_chain();
  CHAIN* require_chain_operator();
  CHAIN* require_controller();

  /// An engine is there that has the selected chain setup.
  bool engine_runs_selected() const;
  /// Makes the engine stand still. Answers whether it has to go on afterwards.
  bool stop_for_edit();
  void resume_after_edit(bool was_running);

 private:
  /// After options, which may have renamed the selected chain setup.
  void finish_options(const std::string& old_name);
  CHAIN* first_chain() const;
  /// `kind` is what the error says.
  bool require_parameter(const OPERATOR* object, int param, const char* kind);
  void set_parameter_directly(OPERATOR& object, int param, float value);
  /// Changes operators or controllers while the engine stands still.
  void edit_chains(const std::function<void()>& edit);
  /// False when the option is refused.
  bool interpret_object_option(const std::string& option);
  void add_by_option(const std::string& option);
  void send_chain_command(int command, double value);

  AUDIO_IO* selected_audio_object_repp = nullptr;
  AUDIO_IO* selected_audio_input_repp = nullptr;
  AUDIO_IO* selected_audio_output_repp = nullptr;
  struct CLOSED_FILE {
    std::string name;  ///< as the user knows it
    const VMR_CHAINSETUP* csetup;
  };
  /// Those that sync_files() waits for.
  std::map<std::filesystem::path, CLOSED_FILE> closed_files_rep;
};
