#pragma once

#include <initializer_list>
#include <memory>
#include <string>
#include <vector>

class AUDIO_IO;
class PRESET;
class VMR_CHAINSETUP;

/// Turns options into changes of its chain setup, and the chain setup back into options.
///
/// Each interpret_ operation leaves its outcome in the three accessors below. Exceptions come only
/// from the objects that an option makes.
class VMR_CHAINSETUP_PARSER {
 public:
  explicit VMR_CHAINSETUP_PARSER(VMR_CHAINSETUP* csetup) : csetup_repp(csetup) {}

  /// The whole list: first the global options, then the objects in order. Ends at the first option
  /// that fails.
  void interpret_options(const std::vector<std::string>& options);
  /// As a global option and, when it is none, as an object option.
  void interpret_option(const std::string& argu);
  /// Settings of the chain setup, and the selection of chains.
  void interpret_global_option(const std::string& argu);
  /// What the chain setup is made of: chains, inputs, outputs, operators, controllers, MIDI.
  void interpret_object_option(const std::string& argu);

  /// The options come from a file: what isn't there any more keeps its place.
  void set_reads_file(bool reads) { reads_file_rep = reads; }

  bool interpret_result() const { return interpret_result_rep; }
  /// Why the last interpretation failed; empty when it didn't.
  const std::string& interpret_result_verbose() const { return interpret_result_verbose_rep; }
  /// Whether the last option was known at all.
  bool interpret_match_found() const { return istatus_rep; }

  /// Words that aren't options are taken for inputs: "a.wav" becomes "-i:a.wav".
  static void preprocess_options(std::vector<std::string>& options);

  // The chain setup as options, in lines as they stand in a file.

  std::string general_options_to_string() const;
  std::string midi_to_string() const;
  std::string inputs_to_string() const;
  std::string outputs_to_string() const;
  std::string chains_to_string() const;

 private:
  using HANDLER = void (VMR_CHAINSETUP_PARSER::*)(const std::string& argu);

  void interpret_entry();
  /// Calls the handlers in order until one knows the option.
  void interpret_with(std::initializer_list<HANDLER> handlers, const std::string& argu);
  void fail(const std::string& message);

  void interpret_general_option(const std::string& argu);
  void interpret_processing_control(const std::string& argu);
  void interpret_chains(const std::string& argu);
  void interpret_audio_format(const std::string& argu);
  void interpret_audio_objects(const std::string& argu);
  void interpret_manager_option(const std::string& argu);
  void interpret_midi(const std::string& argu);
  void interpret_chain_operator(const std::string& argu);
  void interpret_effect_preset(const std::string& argu);
  void interpret_controller(const std::string& argu);

  std::unique_ptr<PRESET> replace_missing(const std::string& argu, const char* kind);
  void add_audio_object(const std::string& argu, bool input);
  void set_start_position(const std::string& argu);
  void add_midi_device(const std::string& argu);
  /// Logs an error about those objects when it isn't so.
  bool one_chain_is_selected(const char* objects) const;

  VMR_CHAINSETUP* const csetup_repp;
  /// The chain setup's inputs or outputs, whichever got an object last: "-y" is for that object.
  const std::vector<AUDIO_IO*>* last_audio_object_list_repp = nullptr;
  bool reads_file_rep = false;
  bool istatus_rep = false;
  bool interpret_result_rep = true;
  std::string interpret_result_verbose_rep;
};
