#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/vmr-audio-format.h"
#include "basics/relaxed.h"
#include "setup/vmr-chainsetup-parser.h"
#include "setup/vmr-chainsetup-position.h"

class AUDIO_IO;
class AUDIO_IO_DB_CLIENT;
class AUDIO_IO_DB_SERVER;
class AUDIO_IO_MANAGER;
class CHAIN;
class CHAIN_OPERATOR;
class GENERIC_CONTROLLER;
class LOOP_DEVICE;
class MIDI_IO;
class MIDI_SERVER;
class VMR_BUFFERING_PARAMETERS;
class VMR_ENGINE_DRIVER;
struct AUDIO_SIDE;

/// One complete set-up: inputs, outputs, chains, MIDI devices and how to buffer them.
///
/// It is configured while it is closed; enable() opens everything, and an engine may then run it.
/// Inputs, outputs, chains, MIDI devices and options change only while it isn't enabled; operators,
/// controllers and connections only while it isn't locked. It belongs to the control thread; while
/// it is locked the engine's thread uses the chains, inputs and outputs, and both may read the
/// position, the flags and the active indexes.
class VMR_CHAINSETUP : public VMR_CHAINSETUP_POSITION {
 public:
  /// Buffering modes.
  enum : int {
    bmode_auto = 0,
    bmode_nonrt = 1,
    bmode_rt = 2,
    bmode_rtlowlatency = 3,
    bmode_none = 4
  };
  /// How several chains are mixed into one output.
  enum : int { mixmode_avg = 0, mixmode_sum = 1 };

  // Parts of error messages, by which a program knows where advice of its own belongs.
  static constexpr char different_rates_message[] =
      "All audio objects must have a common sampling rate";
  static constexpr char unknown_type_advice[] =
      " You can check the list of supported audio object types by issuing the command "
      "'aio-register' in volmira's interactive mode.";

  /// The name of every chain setup that was made from a command line without one.
  static constexpr char command_line_name[] = "command-line-setup";

  VMR_CHAINSETUP();
  /// Loads a file. Throws VMR_ERROR when it can't be read; see interpret_result() for its options.
  explicit VMR_CHAINSETUP(const std::string& filename);
  /// From a command line's options; see interpret_result().
  explicit VMR_CHAINSETUP(const std::vector<std::string>& options);
  ~VMR_CHAINSETUP() override;
  VMR_CHAINSETUP(const VMR_CHAINSETUP&) = delete;
  VMR_CHAINSETUP& operator=(const VMR_CHAINSETUP&) = delete;

  const std::string& name() const { return setup_name_rep; }
  void set_name(const std::string& name) { setup_name_rep = name; }
  /// Where it was loaded from or last saved to; may be empty.
  const std::string& filename() const { return setup_filename_rep; }
  void set_filename(const std::string& filename) { setup_filename_rep = filename; }

  // Options; see VMR_CHAINSETUP_PARSER.

  void interpret_options(const std::vector<std::string>& options);
  void interpret_option(const std::string& argu);
  void interpret_global_option(const std::string& argu);
  void interpret_object_option(const std::string& argu);
  bool interpret_result() const { return parser_rep.interpret_result(); }
  const std::string& interpret_result_verbose() const {
    return parser_rep.interpret_result_verbose();
  }
  bool interpret_match_found() const { return parser_rep.interpret_match_found(); }
  std::string general_options_to_string() const { return parser_rep.general_options_to_string(); }

  // Files. All throw VMR_ERROR on failure; a file that can't be written stays as it was.

  void load_from_file(const std::string& filename, std::vector<std::string>& options) const;
  void save_to_file(const std::string& filename);
  /// To its own file, "<name>.vmc" when it has none yet.
  void save();

  // Chains and their selection, a list of names.

  /// Not "all", which options take for every chain: loaded again, two chains would have become one.
  static bool is_chain_name(const std::string& name) { return !name.empty() && name != "all"; }
  /// Those that don't exist yet. False, and none, when one of them is no name for a chain.
  bool add_new_chains(const std::vector<std::string>& names);
  void add_default_chain();
  void select_chains(const std::vector<std::string>& names) { selected_chainids = names; }
  void select_all_chains();
  const std::vector<std::string>& selected_chains() const { return selected_chainids; }
  /// The place in `chains` of the first selected one; the number of chains when there is none.
  size_t first_selected_chain() const;
  /// The first selected one. False when another chain has the name or none can have it.
  bool rename_chain(const std::string& name);
  // These act on the selected chains.
  void remove_chains();
  void clear_chains();
  void toggle_chain_bypass();
  void toggle_chain_muting();

  std::vector<std::string> chain_names() const;
  std::vector<std::string> chain_names_for_input(const AUDIO_IO* aiod) const;
  std::vector<std::string> chain_names_for_output(const AUDIO_IO* aiod) const;
  /// By label; an input comes before an output.
  std::vector<std::string> chain_names_for_audio_object(const std::string& label) const;
  int number_of_chain_operators() const;
  int number_of_chains_connected_to_input(const AUDIO_IO* aiod) const;
  int number_of_chains_connected_to_output(const AUDIO_IO* aiod) const;

  /// Adds to the first selected chain, and makes the operator the target of controllers that
  /// follow. Without a chain, or a target for the controller, the object is freed and the answer is
  /// false.
  bool add_chain_operator(std::unique_ptr<CHAIN_OPERATOR> cotmp);
  bool add_controller(std::unique_ptr<GENERIC_CONTROLLER> csrc);
  /// Controllers that follow will drive the selected controller.
  void selected_controllers_as_targets();

  // Inputs and outputs. A new one gets the default audio format and the selected chains.

  void add_input(std::unique_ptr<AUDIO_IO> aio);
  void add_output(std::unique_ptr<AUDIO_IO> aio, bool truncate);
  /// For the loop devices, which this chain setup holds already.
  void add_input(LOOP_DEVICE* loop);
  void add_output(LOOP_DEVICE* loop, bool truncate);
  /// By label: the first that has it.
  void remove_audio_input(const std::string& label);
  void remove_audio_output(const std::string& label);
  void remove_audio_input(const AUDIO_IO* obj);
  void remove_audio_output(const AUDIO_IO* obj);
  /// Chains that used the object and aren't selected lose it.
  void attach_input_to_selected_chains(const AUDIO_IO* obj);
  void attach_output_to_selected_chains(const AUDIO_IO* obj);
  /// For a chain setup that has inputs but no output.
  void add_default_output();
  /// Whether it is one of `inputs` or `outputs`.
  bool has_audio_object(const AUDIO_IO* aobj) const;
  std::vector<std::string> audio_input_names() const;
  std::vector<std::string> audio_output_names() const;

  VMR_AUDIO_FORMAT& default_audio_format();
  const VMR_AUDIO_FORMAT& default_audio_format() const;
  void set_default_audio_format(const VMR_AUDIO_FORMAT& format);

  int number_of_realtime_inputs() const;
  int number_of_realtime_outputs() const;
  int number_of_non_realtime_inputs() const;
  int number_of_non_realtime_outputs() const;
  bool has_realtime_objects() const;
  bool has_nonrealtime_objects() const;
  /// Whether everything that is written there comes straight from real-time inputs.
  bool is_slave_output(int index) const;

  // MIDI.

  void add_midi_device(std::unique_ptr<MIDI_IO> mididev);
  void remove_midi_device(const std::string& name);
  /// When an option needs MIDI and no device was given.
  void add_default_midi_device();

  // Buffering: what an option has set, else what the buffering mode gives on this machine. The
  // period is always the audio server's while that drives the chain setup.

  int buffersize() const;
  bool raised_priority() const;
  int sched_priority() const;
  bool double_buffering() const;
  int double_buffer_size() const;
  bool max_buffers() const;
  void set_buffersize(int value);
  void set_raised_priority(bool value);
  void set_sched_priority(int value);
  void set_double_buffering(bool value);
  void set_double_buffer_size(int value);
  void set_max_buffers(bool value);
  void set_buffering_mode(int value);
  const VMR_BUFFERING_PARAMETERS& active_buffering_parameters() const;
  const VMR_BUFFERING_PARAMETERS& override_buffering_parameters() const;

  /// Options for the manager of one kind of audio object, such as "jack".
  void set_manager_option(const std::string& mgrname, const std::string& optionstr);
  const std::map<std::string, std::string>& manager_options() const;

  // Connection.

  bool is_valid() const { return connection_problems().empty(); }
  /// Why it can't be connected, each reason a sentence.
  std::vector<std::string> connection_problems() const;
  /// Has inputs, outputs and chains that are all connected. Says why not when `verbose`.
  bool is_valid_for_connection(bool verbose) const;
  /// Opens everything. Throws VMR_ERROR; what was opened by then stays so until the next try.
  void enable();
  /// Closes everything. What was written may still be on its way to the disk.
  void disable();
  /// A real-time object has lost its sound card or the audio server, the server has changed, or a
  /// file takes no more sound.
  bool has_lost_objects() const;
  /// Before a new engine: opens lost devices again. Files that are being written stay open. Throws
  /// VMR_ERROR, also when such a file can't go on, and can be tried again.
  void renew_objects();
  /// The output is a file that takes no more sound after an error, or is gone from its place.
  bool has_failed(size_t output) const;
  /// Moves an output that has missed something to the chain setup's position. What is missing stays
  /// silent; a file that can go on is ready again.
  void realign_output(size_t output);
  bool is_enabled() const { return is_enabled_rep; }
  /// The first error of the inputs and outputs since they were opened, closing included; empty when
  /// all is well.
  std::string error() const;
  /// Their errors that this hasn't answered yet, also from before they were opened.
  std::vector<std::string> take_errors();
  /// Those whose file the output updates in place.
  std::vector<size_t> inputs_with_file_of(size_t output) const;
  /// An output that would lose the sound it has got if it was closed and opened again; none when
  /// there is no such output.
  const AUDIO_IO* output_at_risk() const;
  /// An engine is running it.
  bool is_locked() const { return is_locked_rep; }
  /// For the engine.
  void set_locked(bool locked) { is_locked_rep = locked; }

  /// Seeks all objects and chains.
  void seek_position() override;
  void set_samples_per_second(int rate) override;

  // What it is made of. Others than this class read these lists; they change through the operations
  // above.

  /// What the engine reads and writes: each object itself, or what buffers it.
  std::vector<AUDIO_IO*> inputs, outputs;
  /// The objects themselves, in the same order.
  std::vector<AUDIO_IO*> inputs_direct_rep, outputs_direct_rep;
  /// In seconds, in the same order.
  std::vector<double> input_start_pos_rep, output_start_pos_rep;
  /// As the user wanted them: a file or device may have given its object another one since.
  std::vector<VMR_AUDIO_FORMAT> input_formats_rep, output_formats_rep;
  /// They know their inputs and outputs by the places in the lists above.
  std::vector<std::unique_ptr<CHAIN>> chains;
  std::vector<std::unique_ptr<MIDI_IO>> midi_devices;
  std::map<int, std::unique_ptr<LOOP_DEVICE>> loop_devices_rep;

  // For the engine. The servers live as long as the chain setup; the driver may be none.

  AUDIO_IO_DB_SERVER* db_server_repp = nullptr;
  MIDI_SERVER* midi_server_repp = nullptr;
  VMR_ENGINE_DRIVER* engine_driver_repp = nullptr;

  // What the engine's commands act on: a place in `chains`, the others counted from 1.

  Relaxed<int> active_chain_index_rep = 0;
  Relaxed<int> active_chainop_index_rep = 0;
  Relaxed<int> active_chainop_param_index_rep = 0;
  Relaxed<int> active_ctrl_index_rep = 0;
  Relaxed<int> active_ctrl_param_index_rep = 0;

  // Settings.

  /// AUDIO_IO::io_write truncates the outputs that are added next, io_readwrite updates them.
  int output_openmode_rep;
  int mixmode_rep = mixmode_avg;
  bool precise_sample_rates_rep = false;
  bool ignore_xruns_rep = true;
  /// Recordings are moved so that they lie under what was played meanwhile.
  bool multitrack_mode_rep = false;
  /// The user has chosen the multitrack mode.
  bool multitrack_mode_override_rep = false;
  /// By how many samples; -1: as the devices' latencies ask.
  int multitrack_offset_rep = -1;
  int buffering_mode_rep = bmode_auto;
  int active_buffering_mode_rep = bmode_none;
  /// The process may lock its memory and use real-time scheduling.
  bool rtcaps_rep = false;
  bool midi_server_needed_rep = false;
  std::string default_midi_device_rep;

 private:
  void set_defaults();
  void interpret_start_options(std::vector<std::string> options);
  void add_new_chain(const std::string& name);

  void link_controller(const GENERIC_CONTROLLER& controller);

  void select_buffering_mode();
  void switch_to_direct_or_db_mode();
  /// Answers what the engine uses in place of the object: for a file, in db mode and while the
  /// chain setup loops, something in front of it.
  AUDIO_IO* add_proxies(AUDIO_IO* object, bool buffered);
  void remove_proxies(const AUDIO_IO* object, const AUDIO_IO* front);
  /// For all objects, unless they have what they need.
  void renew_proxies(bool buffered);

  void check_output_files() const;
  bool can_be_in_place(size_t in, size_t out) const;
  void align_inputs_in_place();
  void enable_objects();
  void restore_format(size_t output);
  void check_updated_format(size_t output) const;
  void refine_start_positions();
  void close_objects();
  std::vector<AUDIO_IO*> renewable_objects() const;
  std::vector<std::string> losses() const;
  void close_renewable_objects();
  void change_common_samplerate(int rate);
  static void check_object_samplerate(const AUDIO_IO* obj, int srate);
  void enable_audio_object(AUDIO_IO* aobj);
  void enable_midi();
  std::optional<int> probe_jack_buffersize() const;
  /// To that of the longest input.
  void update_length();
  /// Tells the files what to repeat.
  void set_loops();
  /// Where the nth object stands at the chain setup's beginning.
  int64_t start_in_samples(const AUDIO_SIDE& side, size_t n) const;
  void lock_all_memory();
  void unlock_all_memory();

  void register_audio_object_to_manager(AUDIO_IO* aio);
  void unregister_audio_object_from_manager(AUDIO_IO* aio);
  AUDIO_IO_MANAGER* get_manager_for_type(AUDIO_IO* aio) const;
  AUDIO_IO_MANAGER* get_manager_of_object(AUDIO_IO* aio) const;
  void apply_manager_options();
  void register_engine_driver(AUDIO_IO_MANAGER* mgr);

  void add_object(const AUDIO_SIDE& side, AUDIO_IO* aio, int io_mode);
  void remove_object(const AUDIO_SIDE& side, const std::string& label);
  void remove_object(const AUDIO_SIDE& side, size_t index);
  void attach_to_selected_chains(const AUDIO_SIDE& side, const AUDIO_IO* obj);

  std::unique_ptr<class VMR_CHAINSETUP_IMPL> impl_repp;
  VMR_CHAINSETUP_PARSER parser_rep;
  std::string setup_name_rep, setup_filename_rep;
  std::vector<std::string> selected_chainids;
  Relaxed<bool> is_enabled_rep = false;
  Relaxed<bool> is_locked_rep = false;
  bool memory_locked_rep = false;
};
